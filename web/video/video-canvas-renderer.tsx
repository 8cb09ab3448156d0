import { useState } from 'react';
import type { VideoSceneItem } from '../../contracts/video.ts';
import type { CanvasRendererProps, VideoView } from '../canvas/canvas-view.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import { RecordingPlayer } from './recording-player.tsx';
import './video.css';

export default function VideoCanvasRenderer({ session, view, active, onContextChange }: CanvasRendererProps) {
  if (view.kind !== 'video') return null;
  return <VideoWorkspace session={session} view={view} active={active} onTime={(at) => onContextChange(at)} />;
}

interface VideoWorkspaceProps {
  readonly session: CanvasRendererProps['session'];
  readonly view: VideoView;
  readonly active: boolean;
  readonly onTime: (target: { kind: 'timestamp'; at: string }) => void;
}

/** Shows one recording, or two side by side while the user compares them. */
function VideoWorkspace({ session, view, active, onTime }: VideoWorkspaceProps) {
  const { item, compareItem, revision, presentedBy } = view;
  const { id: conversationId, liveSessionId } = session;
  const { t } = useTranslation();
  const [dismissed, setDismissed] = useState('');
  const comparison = compareItem ? `${revision}:${compareItem.id}` : '';
  // A new presentation of the same recording restarts the player.
  const identity = ({ id, initialSeekSeconds }: VideoSceneItem) =>
    [conversationId, id, initialSeekSeconds ?? 'start', presentedBy[id]].join(':');
  const player = { conversationId, liveSessionId, active };
  const compared = compareItem?.id === item.id || comparison === dismissed ? undefined : compareItem;
  return (
    <div className="recordings">
      <RecordingPlayer key={identity(item)} {...player} item={item} compact={compared !== undefined} onTime={onTime} />
      {compared && (
        <RecordingPlayer
          key={identity(compared)}
          {...player}
          item={compared}
          compact
          action={
            <Button variant="outline" onClick={() => setDismissed(comparison)}>
              {t('video.exitCompare')}
            </Button>
          }
        />
      )}
    </div>
  );
}

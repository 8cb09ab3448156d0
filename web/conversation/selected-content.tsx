import { DOCUMENT_CANVAS_ADAPTER_ID, parseDocumentCanvasTarget } from '../../contracts/canvas-document.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import {
  type AttachedCanvasContext,
  canvasContextStore,
  type MapContext,
  mapContextStore,
} from '../runtime/message-contexts.ts';
import { Icon, type IconName } from '../shared/icon.tsx';
import { PendingAttachmentList } from './pending-attachment-list.tsx';
import type { AttachmentUpload } from './use-attachment-upload.ts';

/** Everything that will be sent with the next message. */
export function SelectedContent({
  sessionId,
  upload: { pending, removeAttachment },
  maps,
  canvases,
}: {
  sessionId: string;
  upload: AttachmentUpload;
  maps: readonly MapContext[];
  canvases: readonly AttachedCanvasContext[];
}) {
  const { t } = useTranslation();
  const count = pending.length + maps.length + canvases.length;
  if (count === 0) return null;
  return (
    <section className="selected-content" aria-label={t('conversation.selectedContent')}>
      <p className="visually-hidden">{t('common.itemCount', { count })}</p>
      <PendingAttachmentList sessionId={sessionId} pending={pending} onRemove={removeAttachment} />
      {maps.length > 0 && (
        <fieldset aria-label={t('conversation.geoContexts')}>
          {maps.map(({ contextId, mode, summary }) => (
            <ContextCard
              key={contextId}
              icon="map"
              title={summary}
              about={[t('geo.map'), t(`geo.mode.${mode}`)]}
              removeLabel={t('conversation.removeGeoContext', { summary })}
              onRemove={() => mapContextStore.remove(sessionId, contextId)}
            />
          ))}
        </fieldset>
      )}
      {canvases.length > 0 && (
        <fieldset aria-label={t('conversation.canvasContexts')}>
          {canvases.map((context) => (
            <ContextCard
              key={context.contextId}
              icon="file"
              title={context.displayTitle || context.viewId}
              about={[t('canvas.title'), ...aboutCanvas(context, t)]}
              removeLabel={t('conversation.removeCanvasContext')}
              onRemove={() => canvasContextStore.remove(sessionId, context.contextId)}
            />
          ))}
        </fieldset>
      )}
    </section>
  );
}

/**
 * Describes a context by its revision. A document's revision is only its file's time, so its place in the document is
 * shown instead.
 */
function aboutCanvas(
  { adapterId, revision, target }: AttachedCanvasContext,
  t: ReturnType<typeof useTranslation>['t'],
): string[] {
  if (adapterId !== DOCUMENT_CANVAS_ADAPTER_ID) return [t('conversation.contextRevision', { revision })];
  const place = parseDocumentCanvasTarget(target);
  if (place?.kind === 'sheet') return [place.name];
  if (place?.kind === 'sheet-cell') return [`${place.sheet} ${place.cell}`];
  if (place?.kind === 'slide') return [t('conversation.contextSlide', { number: place.number })];
  return place?.kind === 'page' ? [t('conversation.contextPage', { number: place.number })] : [];
}

function ContextCard({
  icon,
  title,
  about,
  removeLabel,
  onRemove,
}: {
  icon: IconName;
  title: string;
  about: readonly string[];
  removeLabel: string;
  onRemove: () => void;
}) {
  const { t } = useTranslation();
  return (
    <div className="content-chip">
      <Icon name={icon} />
      <b title={title}>{title}</b>
      <small>{[...about, t('conversation.attachmentSelected')].join(' · ')}</small>
      <button type="button" className="mini-button" aria-label={removeLabel} onClick={onRemove}>
        <Icon name="close" />
      </button>
    </div>
  );
}

import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { VideoSceneItem } from '../../contracts/video.ts';
import { formatVideoTimestamp, parseVideoTimestamp } from '../../contracts/video-time.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { conversationUrl } from '../runtime/addresses.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { ConversationNeeded } from '../shared/conversation-starter.tsx';
import { type MetricSeries, parseMetricSeries, valueAt } from './metric-series.ts';

interface RecordingPlayerProps {
  readonly conversationId: string;
  /** Empty while the conversation isn't running. The host serves recordings only while it is. */
  readonly liveSessionId: string | null | undefined;
  readonly item: VideoSceneItem;
  readonly active: boolean;
  /** For narrow places. Hides the line about the recording. */
  readonly compact?: boolean;
  readonly action?: ReactNode;
  /** Called with the clock time of the picture whenever it changes. */
  readonly onTime?: ((target: { kind: 'timestamp'; at: string }) => void) | undefined;
}

/** Plays a recording, and shows the camera's clock and the counts at that moment. */
export function RecordingPlayer(props: RecordingPlayerProps) {
  const { conversationId, liveSessionId, item, active, compact, action, onTime } = props;
  const { t } = useTranslation();
  const video = useRef<HTMLVideoElement>(null);
  const [state, setState] = useState<'loading' | 'ready' | 'failed' | 'unplayable'>('loading');
  /** Where the picture stood when the player was hidden or lost its connection. */
  const place = useRef<number | undefined>(undefined);
  /** The moment that is shown, in the time of the recording. */
  const [moment, setMoment] = useState('');
  const [second, setSecond] = useState(0);
  const { resourceId, title, cameraId, kind, recordingStartTime, recordingEndTime, initialSeekSeconds = 0 } = item;
  const metrics = useMetrics(conversationId, liveSessionId, resourceId);
  const start = parseVideoTimestamp(recordingStartTime);
  const startDate = recordingStartTime.slice(0, 10);

  const address = `${conversationUrl(conversationId)}/video-resources/${encodeURIComponent(resourceId)}/data`;

  // A player goes on loading while it is hidden or removed, and browsers have only six connections to the host.
  useEffect(() => {
    const player = video.current;
    if (!player || !active) return undefined;
    setState('loading');
    player.src = address;
    return () => {
      if (player.readyState > 0) place.current = player.currentTime;
      player.removeAttribute('src');
      player.load();
    };
  }, [active, address]);

  const loadAgain = () => {
    const player = video.current;
    if (!liveSessionId || !player?.error) return;
    if (player.readyState > 0) place.current = player.currentTime;
    setState('loading');
    player.load();
  };
  useEffect(loadAgain, [liveSessionId]);
  useHostReturn(loadAgain);

  function report({ currentTime, readyState }: HTMLVideoElement): void {
    if (!start || readyState === 0) return;
    const at = formatVideoTimestamp(start.epochMs + currentTime * 1_000, start.offsetMinutes);
    setMoment(at);
    setSecond(Math.floor(currentTime));
    onTime?.({ kind: 'timestamp', at });
  }

  function begin(player: HTMLVideoElement): void {
    const seconds = place.current ?? initialSeekSeconds;
    if (seconds > 0) {
      const { duration } = player;
      player.currentTime = Number.isFinite(duration) ? Math.min(seconds, duration) : seconds;
    }
    report(player);
    // Some browsers play the sound of a recording whose pictures they can't decode.
    setState(player.videoWidth > 0 ? 'ready' : 'unplayable');
  }

  async function explainFailure(): Promise<void> {
    setState('failed');
    const isServed = await fetch(address, { headers: { Range: 'bytes=0-0' } }).then(
      ({ ok }) => ok,
      () => false,
    );
    if (isServed) setState((current) => (current === 'failed' ? 'unplayable' : current));
  }

  const shown = metrics.flatMap((series) => {
    const value = valueAt(series, second);
    return value === undefined ? [] : [{ ...series, value }];
  });
  return (
    <section className="recording" aria-label={title}>
      <header className="recording-bar">
        <h3 title={title}>{title}</h3>
        {action}
        {moment && (
          <time title={`${moment.slice(0, 10)} ${timeOfDay(moment)}`} dateTime={timeOfDay(moment)}>
            {t('video.currentTime', { time: timeOfDay(moment) })}
          </time>
        )}
        <span className="recording-kind" data-derived={kind === 'derived'}>
          {t(kind === 'derived' ? 'video.derivedClip' : 'video.sourceRecording')}
        </span>
      </header>
      {!compact && (
        <p className="recording-place">
          {cameraId && `${t('video.camera')} ${cameraId} · `}
          {t('video.recording')} {startDate} {timeOfDay(recordingStartTime)} – {timeOfDay(recordingEndTime)}
          {` · ${formatDuration(item.durationSeconds)}`}
        </p>
      )}
      <div className="recording-stage">
        {state === 'loading' && <p role="status">{t('video.loading')}</p>}
        {state === 'failed' && liveSessionId && <p role="alert">{t('video.loadFailed')}</p>}
        {state === 'unplayable' && <p role="alert">{t('video.unplayable')}</p>}
        {state === 'failed' && !liveSessionId && (
          <ConversationNeeded conversationId={conversationId} text={t('video.waits')} />
        )}
        <dl className="recording-metrics" aria-live="polite">
          {shown.map(({ id, label, value, unit }) => (
            <div key={id}>
              <dt>{label}</dt>
              <dd>
                {value} <small>{unit}</small>
              </dd>
            </div>
          ))}
        </dl>
        {/* biome-ignore lint/a11y/useMediaCaption: cameras at junctions record no speech */}
        <video
          ref={video}
          aria-label={title}
          controls
          preload="auto"
          hidden={state === 'failed' || state === 'unplayable'}
          onLoadedMetadata={({ currentTarget }) => begin(currentTarget)}
          onTimeUpdate={({ currentTarget }) => report(currentTarget)}
          onSeeked={({ currentTarget }) => report(currentTarget)}
          onError={() => void explainFailure()}
        />
      </div>
    </section>
  );
}

/** Returns nothing until the host has answered, or if it can't. */
function useMetrics(
  conversationId: string,
  liveSessionId: RecordingPlayerProps['liveSessionId'],
  resourceId: string,
): readonly MetricSeries[] {
  const [metrics, setMetrics] = useState<readonly MetricSeries[]>([]);
  const [attempt, setAttempt] = useState(0);
  useHostReturn(() => {
    if (metrics.length === 0) setAttempt(attempt + 1);
  });
  useEffect(() => {
    if (!liveSessionId) return undefined;
    let isWanted = true;
    setMetrics([]);
    browserKernel.commands.video.getMetrics(conversationId, resourceId).then(
      (answer) => {
        if (isWanted) setMetrics(parseMetricSeries(answer));
      },
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [conversationId, liveSessionId, resourceId, attempt]);
  return metrics;
}

/** Returns the time of day in the recording's own time zone. */
function timeOfDay(timestamp: string): string {
  return timestamp.slice(11, 19);
}

export function formatDuration(seconds: number): string {
  const whole = Math.round(seconds);
  const twoDigits = (value: number) => String(value).padStart(2, '0');
  const minutes = `${twoDigits(Math.floor(whole / 60) % 60)}:${twoDigits(whole % 60)}`;
  return whole < 3_600 ? minutes : `${Math.floor(whole / 3_600)}:${minutes}`;
}

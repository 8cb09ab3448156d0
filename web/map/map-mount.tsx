/*
 * Owns the map runtime: it is created once in the container, fed with each new envelope while the
 * tab is active, and destroyed on unmount. The parent gets the runtime through onReady only after
 * an envelope was applied, and gets undefined when the map goes away. Events of the runtime and
 * failed applies become state, from which the notes over the map are built.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { ConversationNeeded } from '../shared/conversation-starter.tsx';
import { isPageOutdated, OutdatedPage } from '../shared/outdated-page.ts';
import { createGeoMapRuntime, type GeoMapRuntime } from './geo-map-runtime.ts';

/**
 * The live map, with messages over its edges, so that the map doesn't move while the user selects something on it.
 * Revisions that arrive while another tab is in front are drawn when the map returns.
 */
export function MapMount({
  envelope,
  session,
  active,
  onReady,
  children,
}: {
  envelope: VisualizationEnvelope;
  session: ConversationView;
  active: boolean;
  onReady: (runtime: GeoMapRuntime | undefined) => void;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  const container = useRef<HTMLDivElement>(null);
  // Also tells whether an asynchronous result still belongs to the mounted map: a result counts
  // only while this holds the runtime that it started with.
  const live = useRef<GeoMapRuntime>(undefined);
  const [failure, setFailure] = useState('');
  // Raising this number reruns the apply effect for an unchanged envelope.
  const [attempt, setAttempt] = useState(0);
  const [isOutdated, setOutdated] = useState(false);
  const [missingData, setMissingData] = useState<string>();
  const [isLoading, setLoading] = useState(false);
  const [isBasemapMissing, setBasemapMissing] = useState(false);
  // Calls the latest onReady without being a dependency, so a new callback from the parent doesn't
  // rebuild the map.
  const report = useEffectEvent(onReady);

  useEffect(() => {
    if (!container.current) return;
    const runtime = createGeoMapRuntime(container.current, (message) => setFailure(failureText(message)));
    live.current = runtime;
    runtime.subscribe((event) => {
      if (event.type === 'data_failed') setMissingData(event.reason);
      if (event.type === 'data_loading') setLoading(event.isLoading);
      if (event.type === 'basemap_changed') {
        setBasemapMissing(event.isMissing);
        setMissingData(undefined);
      }
    });
    return () => {
      // Cleared before destroy, so that an apply that ends later finds another value here and
      // reports nothing.
      live.current = undefined;
      runtime.destroy();
      report(undefined);
    };
  }, []);

  // Stands after the effect that creates the runtime, since effects run in order and this one
  // needs live to be set on the first pass.
  useEffect(() => {
    const runtime = live.current;
    if (!active || !runtime) return;
    setFailure('');
    runtime.apply(envelope, session.id).then(
      () => {
        if (live.current === runtime) report(runtime);
      },
      async (cause) => {
        const isOld = await isPageOutdated();
        // Checked after the await, because the component can be unmounted while the page's age is
        // looked up.
        if (live.current !== runtime) return;
        setOutdated(isOld);
        setFailure(failureText(cause));
      },
    );
  }, [active, envelope, session.id, attempt]);

  const { liveSessionId } = session;
  useEffect(() => {
    if (liveSessionId) live.current?.retryFailedData();
  }, [liveSessionId]);

  useHostReturn(() => {
    live.current?.retryFailedData();
    // Applies the envelope again only if the last try failed; a map that was drawn is left alone.
    if (failure) setAttempt(attempt + 1);
  });

  // Thrown while rendering, because an error boundary doesn't catch what is thrown in a promise
  // callback.
  if (isOutdated) throw new OutdatedPage();
  // Data failed to load and no session is live. The request to start the conversation then
  // replaces the loading, basemap and data notes; a failed apply is still shown below it.
  const isWaiting = missingData !== undefined && !liveSessionId;
  const notes = [
    isBasemapMissing && !isWaiting && t('geo.basemapMissing'),
    missingData && !isWaiting && t('geo.loadFailed', { error: missingData }),
    failure && t('geo.loadFailed', { error: failure }),
  ].filter((note): note is string => Boolean(note));
  return (
    <div className="map-frame">
      <div ref={container} className="map-canvas" />
      {children}
      {isLoading && !isWaiting && (
        <p className="view-notice map-loading" role="status">
          {t('geo.dataLoading')}
        </p>
      )}
      {(isWaiting || notes.length > 0) && (
        <div className="map-notes" role="status">
          {isWaiting && <ConversationNeeded conversationId={session.id} text={t('geo.dataWaits')} />}
          {notes.map((note) => (
            <p key={note}>{note}</p>
          ))}
        </div>
      )}
    </div>
  );
}

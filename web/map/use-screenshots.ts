import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { asRecord } from '../../contracts/common.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import type { GeoScreenshotRequest } from '../../contracts/geo-interaction.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { browserKernel } from '../runtime/page.ts';
import type { GeoMapRuntime } from './geo-map-runtime.ts';
import { useGeoInteraction } from './use-agent-request.ts';

const NOTICE_MS = 10_000;

/** Takes pictures of the map, for the user and for an agent that asks for one. */
export function useScreenshots({
  session: { id },
  envelope: { visualizationId, revision },
  runtime,
  active,
  setError,
}: {
  session: ConversationView;
  envelope: VisualizationEnvelope;
  runtime: GeoMapRuntime | undefined;
  active: boolean;
  setError: (text: string) => void;
}) {
  const { t } = useTranslation();
  const { geo } = browserKernel.commands;
  const [isCapturing, setCapturing] = useState(false);
  const [notice, setNotice] = useState('');
  useEffect(() => {
    // A timer that runs out while the next notice appears would take it away at once.
    if (!notice) return;
    const timer = setTimeout(() => setNotice(''), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [notice]);
  const answered = useRef('');

  async function capture(take: () => Promise<{ readonly filename?: unknown }>): Promise<void> {
    setCapturing(true);
    setNotice('');
    setError('');
    try {
      const { filename } = await take();
      if (typeof filename === 'string') setNotice(t('geo.screenshotSaved', { filename }));
    } catch (cause) {
      setError(t('geo.screenshotFailed', { error: failureText(cause) }));
    }
    setCapturing(false);
  }

  const answer = useEffectEvent(async (map: GeoMapRuntime, { requestId, sceneRevision }: GeoScreenshotRequest) => {
    const fail = (reason: string) => geo.respondScreenshot(id, requestId, { status: 'failed', reason });
    await capture(async () => {
      if (revision > sceneRevision) return fail('scene_revision_changed');
      try {
        const dataUrl = await map.captureScreenshot(sceneRevision);
        return await geo.respondScreenshot(id, requestId, { status: 'captured', dataUrl });
      } catch (cause) {
        // Another window has already answered.
        if (isGone(cause)) return {};
        // The agent needs an answer in any case, and the user sees what went wrong.
        await fail('capture_failed').catch(() => undefined);
        throw cause;
      }
    });
  });

  const { waitingScreenshotRequest } = useGeoInteraction(id) ?? {};
  const request = waitingScreenshotRequest?.visualizationId === visualizationId ? waitingScreenshotRequest : undefined;
  useEffect(() => {
    // The request may arrive before the revision that it refers to.
    if (!request || !runtime || !active || revision < request.sceneRevision || answered.current === request.requestId) {
      return;
    }
    answered.current = request.requestId;
    void answer(runtime, request);
  }, [request, runtime, active, revision]);

  return {
    isCapturing,
    notice,
    save: () =>
      void capture(async () => {
        if (!runtime) return {};
        const dataUrl = await runtime.captureScreenshot(revision);
        return geo.saveScreenshot(id, { visualizationId, sceneRevision: revision, dataUrl });
      }),
  };
}

function isGone(cause: unknown): boolean {
  return asRecord(asRecord(cause)?.diagnostics)?.status === 404;
}

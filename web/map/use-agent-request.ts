import { useEffect, useEffectEvent } from 'react';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStoreSelector } from '../runtime/use-store.ts';
import type { GeoMapRuntime } from './geo-map-runtime.ts';

const { stores, commands } = browserKernel;

export function useGeoInteraction(conversationId: string) {
  return useStoreSelector(stores.session, ({ geoInteractionBySession }) => geoInteractionBySession[conversationId]);
}

/** Handles the agent's question on this map. While it waits, only what it asks for can be selected. */
export function useAgentRequest({
  session: { id },
  envelope: { visualizationId, revision },
  runtime,
  perform,
  setError,
}: {
  session: ConversationView;
  envelope: VisualizationEnvelope;
  runtime: GeoMapRuntime | undefined;
  perform: (work: () => Promise<void>) => Promise<void>;
  setError: (text: string) => void;
}) {
  const { t } = useTranslation();
  const { waitingRequest, lastResponse } = useGeoInteraction(id) ?? {};
  const request = waitingRequest?.visualizationId === visualizationId ? waitingRequest : undefined;
  // The question may arrive before the revision that it refers to.
  const isOutdated = request !== undefined && revision > request.sceneRevision;
  const waiting = isOutdated ? undefined : request;

  const enter = useEffectEvent(() => {
    if (waiting) setError('');
  });
  const waitingId = waiting?.requestId;
  useEffect(() => enter(), [waitingId]);

  const invalidate = useEffectEvent((requestId: string) => {
    const answer = { status: 'invalidated', reason: 'scene_revision_changed' } as const;
    commands.geo.respond(id, requestId, answer).catch((cause) => setError(failureText(cause)));
  });
  const outdatedId = isOutdated ? request.requestId : undefined;
  useEffect(() => {
    if (outdatedId) invalidate(outdatedId);
  }, [outdatedId]);

  const tellEnd = useEffectEvent(() => {
    if (!lastResponse) return;
    const isAnswered = lastResponse.status === 'submitted' || lastResponse.status === 'cancelled';
    // Once the question is answered, errors from selecting no longer matter.
    setError(isAnswered ? '' : t('geo.requestEnded', { status: lastResponse.status, reason: lastResponse.reason }));
  });
  useEffect(() => tellEnd(), [lastResponse]);

  const respond = (answer: Parameters<typeof commands.geo.respond>[2]) =>
    perform(async () => {
      if (!waiting) return;
      await commands.geo.respond(id, waiting.requestId, answer);
      runtime?.clearUserDraft();
    });
  return {
    waiting,
    submit() {
      const context = runtime?.getUserDraft();
      if (context) void respond({ status: 'submitted', context });
    },
    cancel: () => void respond({ status: 'cancelled' }),
  };
}

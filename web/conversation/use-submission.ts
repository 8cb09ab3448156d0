/*
 * Takes a snapshot of the draft, the ready attachments and the map and canvas contexts, then
 * activates the conversation if it has no live session, and sends. Only after the send succeeds
 * are the sent items removed from their stores. A failure on the way becomes an error text for the
 * caller, and the stores keep their content.
 */
import { useRef, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { composerDraftStore, type PendingAttachment } from '../runtime/composer-drafts.ts';
import { canvasContextStore, mapContextStore } from '../runtime/message-contexts.ts';
import { browserKernel } from '../runtime/page.ts';

type SubmissionMode = 'prompt' | 'steer';

const { commands, stores } = browserKernel;

export interface Submission {
  /** The current step of sending the message, or null if none is being sent. */
  readonly step: 'activating' | 'sending' | null;
  submit(mode: SubmissionMode): Promise<void>;
}

/**
 * Sends the user's message once, and starts the conversation first if necessary. What was sent leaves the field, while
 * anything that failed or was written meanwhile stays.
 */
export function useSubmission({
  conversationId,
  onActivate,
  setError,
}: {
  conversationId: string;
  onActivate: (conversationId: string) => Promise<void>;
  setError: (error: string) => void;
}): Submission {
  const { t } = useTranslation();
  const [step, setStep] = useState<Submission['step']>(null);
  // A ref changes at once, while the step changes only with the next render. A second call before
  // that render is therefore stopped too.
  const isInFlight = useRef(false);

  function prepare() {
    const draft = composerDraftStore.getMessage(conversationId);
    // Attachments that aren't ready are left out, and stay pending for a later message.
    const attachmentIds = composerDraftStore.getPending(conversationId).flatMap((entry) => sendableId(entry) ?? []);
    const geoContextIds = mapContextStore.get(conversationId).map(({ contextId }) => contextId);
    const canvasContextIds = canvasContextStore.get(conversationId).map(({ contextId }) => contextId);
    // Stands in for a blank draft. Two attachments and one map give 'attachmentOnly', and one map
    // alone gives 'geoContextOnly'.
    const wordless =
      attachmentIds.length > 0 ? 'attachmentOnly' : geoContextIds.length > 0 ? 'geoContextOnly' : 'canvasContextOnly';
    const message = draft.trim() || t(`conversation.${wordless}`);
    return { draft, prompt: { sessionId: conversationId, message, attachmentIds, geoContextIds, canvasContextIds } };
  }

  async function deliver(mode: SubmissionMode) {
    // Read before the first await, so whatever is written during activation isn't part of this
    // message.
    const { draft, prompt } = prepare();
    let finalMode = mode;
    if (!stores.session.liveSessionId(conversationId)) {
      setStep('activating');
      await onActivate(conversationId);
      // A message that had to start the conversation goes out as a prompt, even if the caller
      // asked to steer.
      finalMode = 'prompt';
    }
    // The user may have selected another conversation during the activation. Throwing here sends
    // nothing and keeps the draft.
    if (stores.session.get().activeSessionId !== conversationId) throw new Error(t('conversation.selectionChanged'));
    setStep('sending');
    await (finalMode === 'steer' ? commands.agent.steer(prompt) : commands.agent.sendPrompt(prompt));

    const sent = new Set(prompt.attachmentIds);
    // Compares the untrimmed draft, so any edit made during sending keeps the whole text in the
    // field.
    if (composerDraftStore.getMessage(conversationId) === draft) composerDraftStore.setMessage(conversationId, '');
    composerDraftStore.setPending(conversationId, (all) => all.filter((entry) => !sent.has(sendableId(entry) ?? '')));
    for (const id of prompt.geoContextIds) mapContextStore.remove(conversationId, id);
    for (const id of prompt.canvasContextIds) canvasContextStore.remove(conversationId, id);
  }

  return {
    step,
    async submit(mode) {
      if (isInFlight.current) return;
      isInFlight.current = true;
      setError('');
      try {
        await deliver(mode);
      } catch (cause) {
        setError(failureText(cause, t('conversation.sendFailed')));
      }
      // Reached after a failure as well, because the catch ends it. Otherwise no further message
      // could be sent.
      isInFlight.current = false;
      setStep(null);
    },
  };
}

export function sendableId({ status, attachment }: PendingAttachment): string | undefined {
  return status === 'ready' ? attachment?.id : undefined;
}

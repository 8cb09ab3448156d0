import { failureCode, failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { readOwnList, storeOwnList } from '../i18n/stored-value.ts';
import type { Prompt } from '../runtime/agent-commands.ts';
import { UNCERTAIN_DELIVERY } from '../runtime/agent-commands.ts';
import { composerDraftStore, type PendingAttachment, SENDING_PREFIX } from '../runtime/composer-drafts.ts';
import { createStore, watchChanges } from '../runtime/create-store.ts';
import { isAppError } from '../runtime/host-request.ts';
import { canvasContextStore, mapContextStore } from '../runtime/message-contexts.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStoreSelector } from '../runtime/use-store.ts';
import { afterComposition } from '../shared/writing.ts';

const { commands, stores } = browserKernel;

export type SubmissionMode = 'prompt' | 'steer';

interface Submission {
  /** The current step of sending the message, or null if none is being sent. */
  readonly step: 'activating' | 'sending' | null;
  /** Why the last message wasn't sent, or another fault of the message that is being prepared. */
  readonly error: string;
}

interface PreparedMessage {
  readonly draft: string;
  readonly prompt: Prompt;
  /** How often the conversation had these words before. */
  readonly earlierCount: number;
}

const NOTHING: Submission = { step: null, error: '' };

/** What is being sent in each conversation. It goes on while the user looks at another one. */
const submissions = createStore<Readonly<Record<string, Submission>>>({});
/** Ends the wait for messages of which nobody knows yet whether the agent has them. */
const waits = new Map<string, () => void>();

export function useSubmission(conversationId: string): Submission {
  return useStoreSelector(submissions, (all) => all[conversationId] ?? NOTHING);
}

export function setSubmissionError(conversationId: string, error: string): void {
  change(conversationId, { error });
}

function change(conversationId: string, changed: Partial<Submission>): void {
  submissions.set((all) => ({ ...all, [conversationId]: { ...(all[conversationId] ?? NOTHING), ...changed } }));
}

/**
 * Sends the user's message once, and starts the conversation first if necessary. What was sent leaves the field, while
 * anything that failed or was written meanwhile stays.
 */
export async function submitMessage(
  conversationId: string,
  mode: SubmissionMode,
  activate: (conversationId: string) => Promise<void>,
): Promise<void> {
  if (submissions.get()[conversationId]?.step) return;
  waits.get(conversationId)?.();
  change(conversationId, { step: 'sending', error: '' });
  const message = prepare(conversationId);
  storeOwnList(SENDING_PREFIX + conversationId, [message]);
  try {
    await deliver(message, mode, activate);
    clear(message);
    storeOwnList(SENDING_PREFIX + conversationId, []);
  } catch (cause) {
    const error = isTooLong(cause)
      ? i18n.t('conversation.tooLong')
      : ((await missingFile(message, cause)) ?? failureText(cause, i18n.t('conversation.sendFailed')));
    change(conversationId, { error });
    if (UNCERTAIN_DELIVERY.includes(String(failureCode(cause)))) clearOnArrival(message);
    else storeOwnList(SENDING_PREFIX + conversationId, []);
  }
  change(conversationId, { step: null });
}

/** Continues with a message that was on its way when the page was closed. */
export function resumeSubmission(conversationId: string): void {
  const [message] = readOwnList<PreparedMessage>(SENDING_PREFIX + conversationId);
  if (message && !submissions.get()[conversationId] && !waits.has(conversationId)) clearOnArrival(message);
}

function prepare(conversationId: string): PreparedMessage {
  const draft = composerDraftStore.getMessage(conversationId);
  const attachmentIds = composerDraftStore.getPending(conversationId).flatMap((entry) => sendableId(entry) ?? []);
  const geoContextIds = mapContextStore.get(conversationId).map(({ contextId }) => contextId);
  const canvasContextIds = canvasContextStore.get(conversationId).map(({ contextId }) => contextId);
  const wordless =
    attachmentIds.length > 0 ? 'attachmentOnly' : geoContextIds.length > 0 ? 'geoContextOnly' : 'canvasContextOnly';
  // A table from a spreadsheet often begins with an empty cell.
  const words = draft.trim() && draft.replace(/^[^\S\t]+|[^\S\t]+$/g, '');
  const message = words || i18n.t(`conversation.${wordless}`);
  // Without its history, an old message with the same words would be taken for this one.
  const isLoaded = stores.conversation.find(conversationId) !== undefined;
  const earlierCount = isLoaded ? countArrived(conversationId, message) : Number.MAX_SAFE_INTEGER;
  const prompt = { sessionId: conversationId, message, attachmentIds, geoContextIds, canvasContextIds };
  return { draft, prompt, earlierCount };
}

async function deliver(
  { prompt }: PreparedMessage,
  mode: SubmissionMode,
  activate: (conversationId: string) => Promise<void>,
): Promise<void> {
  const { sessionId } = prompt;
  const isLive = Boolean(stores.session.liveSessionId(sessionId));
  if (!isLive) {
    change(sessionId, { step: 'activating' });
    await activate(sessionId);
  }
  if (stores.session.get().activeSessionId !== sessionId) throw new Error(i18n.t('conversation.selectionChanged'));
  change(sessionId, { step: 'sending' });
  await (isLive && mode === 'steer' ? commands.agent.steer(prompt) : commands.agent.sendPrompt(prompt));
}

function clear({ draft, prompt }: PreparedMessage): void {
  const { sessionId, attachmentIds = [], geoContextIds = [], canvasContextIds = [] } = prompt;
  const sent = new Set(attachmentIds);
  afterComposition(() => {
    const written = composerDraftStore.getMessage(sessionId);
    // Whoever has gone on writing meanwhile keeps only the new words.
    if (written.startsWith(draft)) composerDraftStore.setMessage(sessionId, written.slice(draft.length).trimStart());
  });
  composerDraftStore.setPending(sessionId, (all) => all.filter((entry) => !sent.has(sendableId(entry) ?? '')));
  for (const id of geoContextIds) mapContextStore.remove(sessionId, id);
  for (const id of canvasContextIds) canvasContextStore.remove(sessionId, id);
}

/** If only the host's answer was lost, the message appears in the conversation, and must not be sent again. */
function clearOnArrival(message: PreparedMessage): void {
  const { sessionId, message: text } = message.prompt;
  const look = () => {
    if (countArrived(sessionId, text) <= message.earlierCount) return;
    waits.get(sessionId)?.();
    clear(message);
    change(sessionId, { error: '' });
  };
  const ends = [watchChanges(stores.conversation, look), watchChanges(stores.session, look)];
  waits.set(sessionId, () => {
    for (const end of ends) end();
    waits.delete(sessionId);
    storeOwnList(SENDING_PREFIX + sessionId, []);
  });
  // The message may have been faster than the failure.
  look();
}

/** Counts the messages with these words that the agent has. It reads guidance only at its next step. */
function countArrived(conversationId: string, text: string): number {
  const { steering = [], followUp = [] } = stores.session.find(conversationId)?.piQueue ?? {};
  const waiting = [...steering, ...followUp].filter((queued) => queued === text);
  return stores.conversation.countUserMessages(conversationId, text) + waiting.length;
}

/** Takes back that the host can't be reached. The messages only have to be sent again. */
export function hostAnswered(): void {
  const unreachable = i18n.t('app.error.unreachable');
  for (const [conversationId, { error }] of Object.entries(submissions.get())) {
    if (waits.has(conversationId) || error === unreachable) change(conversationId, { error: '' });
  }
}

function isTooLong(cause: unknown): boolean {
  return isAppError(cause) && cause.diagnostics?.status === 413;
}

/** The host only says that one of the files isn't there. */
async function missingFile({ prompt }: PreparedMessage, cause: unknown): Promise<string | undefined> {
  const { sessionId, attachmentIds = [] } = prompt;
  if (attachmentIds.length === 0 || UNCERTAIN_DELIVERY.includes(String(failureCode(cause)))) return undefined;
  const present = await commands.session.listAttachments(sessionId).catch(() => undefined);
  const ids = new Set(present?.map(({ id }) => id));
  const missing = composerDraftStore
    .getPending(sessionId)
    .find((entry) => attachmentIds.includes(sendableId(entry) ?? '') && !ids.has(sendableId(entry) ?? ''));
  return present && missing && i18n.t('conversation.attachmentGone', { name: missing.name });
}

export function sendableId({ status, attachment }: PendingAttachment): string | undefined {
  return status === 'ready' ? attachment?.id : undefined;
}

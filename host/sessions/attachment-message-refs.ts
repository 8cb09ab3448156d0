import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { messageText } from '../../contracts/message-text.ts';
import { matching } from '../../contracts/parser-kit.ts';
import { ATTACHMENT_ID_RE, acquireAttachmentLease } from './attachment-index.ts';
import { type MessageRef, MessageRefs, withMessageIds } from './message-refs.ts';

/** Records which message of a conversation used which attachments. */

export type AttachmentMessageRef = MessageRef<'attachmentIds'>;

const messageRefs = new MessageRefs('attachment-message-refs.json', 'attachmentIds', matching(ATTACHMENT_ID_RE, 36));

export function readAttachmentMessageRefs(directory: string, conversationId: string): AttachmentMessageRef[] {
  return messageRefs.read({ cwd: directory, conversationId });
}

/**
 * Returns the ids of all attachments in the conversation's messages, or nothing if the records are damaged. Throws if
 * they can't be read now.
 */
export function usedAttachments(directory: string, conversationId: string): string[] | undefined {
  return messageRefs.stored({ cwd: directory, conversationId })?.flatMap(({ attachmentIds }) => attachmentIds);
}

export function recordAttachmentMessageRefs(
  directory: string,
  conversationId: string,
  ref: AttachmentMessageRef,
): void {
  const release = acquireAttachmentLease(directory);
  try {
    messageRefs.record({ cwd: directory, conversationId }, ref);
  } finally {
    release();
  }
}

/** Returns the history entries, adding the ids of attachments to messages that lack them. */
export function applyAttachmentMessageRefs(
  entries: readonly JsonRecord[],
  refs: readonly AttachmentMessageRef[],
): JsonRecord[] {
  if (refs.length === 0) return [...entries];
  const times = new Set(entries.map(({ message }) => String(asRecord(message)?.timestamp)));
  const byTime = new Map<string, string[]>();
  const byText = new Map<string, string[]>();
  for (const { timestamp, text, attachmentIds } of refs) {
    const time = String(timestamp);
    if (timestamp !== undefined) byTime.set(time, attachmentIds);
    // If the message of an entry is itself in the history, the entry doesn't apply to other messages with the same
    // text.
    const isFound = timestamp !== undefined && times.has(time);
    if (!isFound && attachmentIds.length > 0 && !byText.has(text)) byText.set(text, attachmentIds);
  }
  return withMessageIds(
    entries,
    'attachmentIds',
    ({ timestamp, content }) => byTime.get(String(timestamp)) ?? byText.get(messageText(content)),
  );
}

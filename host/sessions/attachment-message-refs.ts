import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { messageText } from '../../contracts/message-text.ts';
import { anyText, listOf, matching, members } from '../../contracts/parser-kit.ts';
import { conflict } from '../util/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../util/json-storage.ts';
import { conversationStatePath } from '../util/workspace-metadata.ts';
import { ATTACHMENT_ID_RE, acquireAttachmentLease } from './attachment-index.ts';

/**
 * Which message of a conversation used which attachments. The agent's history only has their names in the text of a
 * message, so the host keeps the ids itself and puts them back when the history is shown.
 */

export interface AttachmentMessageRef {
  /** As the user wrote it. */
  text: string;
  /** Tells two messages with the same words apart. */
  timestamp?: number;
  attachmentIds: string[];
}

const reference = members({ text: anyText, attachmentIds: listOf(matching(ATTACHMENT_ID_RE, 36)) });

export function readAttachmentMessageRefs(directory: string, conversationId: string): AttachmentMessageRef[] {
  const { version, refs } = readJsonObject(refsFile(directory, conversationId), { version: 1, refs: [] });
  if (version !== 1 || !Array.isArray(refs) || !refs.every((ref) => reference(ref))) {
    throw conflict('metadata_corrupt', 'Attachment message reference metadata is corrupt.');
  }
  return refs;
}

export function recordAttachmentMessageRefs(
  directory: string,
  conversationId: string,
  ref: AttachmentMessageRef,
): void {
  const release = acquireAttachmentLease(directory);
  try {
    const refs = readAttachmentMessageRefs(directory, conversationId);
    const known = refs.findIndex((other) => keyOf(other) === keyOf(ref));
    if (known < 0) refs.push(ref);
    else refs[known] = ref;
    writeJsonAtomic(refsFile(directory, conversationId), { version: 1, refs });
  } finally {
    release();
  }
}

/** The history entries with the ids of their attachments on the messages that lack them. */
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
    // Whose own message is there belongs to no other that says the same.
    const isFound = timestamp !== undefined && times.has(time);
    if (!isFound && attachmentIds.length > 0 && !byText.has(text)) byText.set(text, attachmentIds);
  }
  return entries.map((entry) => {
    const message = asRecord(entry.message);
    if (message?.role !== 'user' || Object.hasOwn(message, 'attachmentIds')) return entry;
    const attachmentIds = byTime.get(String(message.timestamp)) ?? byText.get(messageText(message.content)) ?? [];
    return attachmentIds.length > 0 ? { ...entry, message: { ...message, attachmentIds } } : entry;
  });
}

function refsFile(directory: string, conversationId: string): string {
  return conversationStatePath({ cwd: directory, conversationId }, 'attachment-message-refs.json');
}

function keyOf({ timestamp, text }: AttachmentMessageRef): string {
  return `${timestamp || ''}\n${text}`;
}

import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { anyText, listOf, members, type Reader } from '../../contracts/parser-kit.ts';
import { isUnreadable, readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { putDamagedAside } from '../util/damaged-record.ts';
import { type ConversationScope, conversationStatePath } from '../util/workspace-metadata.ts';

/** A message of the user with the ids of what they attached. The member with the ids is named after their kind. */
export type MessageRef<Kind extends string> = Record<Kind, string[]> & {
  /** As the user wrote it. */
  text: string;
  /** Distinguishes two messages with the same text. */
  timestamp?: number | string;
};

/**
 * What the user attached to the messages of a conversation, with one file for each kind. The agent's history contains
 * this only as words in the message's text, so the host stores the ids itself and adds them when the history is shown.
 */
export class MessageRefs<Kind extends string> {
  private readonly path: string;
  private readonly isRef: Reader<object>;

  /** `path` is relative to the folder of the conversation. */
  constructor(path: string, kind: Kind, id: Reader<string>) {
    this.path = path;
    this.isRef = members({ text: anyText, [kind]: listOf(id) });
  }

  /** Returns nothing if the file is damaged, and throws if it can't be read now. Without a file there are no records. */
  stored(scope: ConversationScope): MessageRef<Kind>[] | undefined {
    try {
      const { version, refs } = readJsonObject(this.file(scope), { version: 1, refs: [] });
      return version === 1 && Array.isArray(refs) && refs.every((ref) => this.isRef(ref)) ? refs : undefined;
    } catch (error) {
      if (isUnreadable(error)) throw error;
      return undefined;
    }
  }

  /** For showing the conversation, which must open in any case. */
  read(scope: ConversationScope): MessageRef<Kind>[] {
    try {
      return this.stored(scope) ?? [];
    } catch {
      return [];
    }
  }

  /** Replaces an earlier record of the same message. */
  record(scope: ConversationScope, ref: MessageRef<Kind>): void {
    const file = this.file(scope);
    const stored = this.stored(scope);
    if (!stored) putDamagedAside(file);
    const refs = stored ?? [];
    const known = refs.findIndex(({ text, timestamp }) => text === ref.text && timestamp === ref.timestamp);
    if (known < 0) refs.push(ref);
    else refs[known] = ref;
    writeJsonAtomic(file, { version: 1, refs });
  }

  private file(scope: ConversationScope): string {
    return conversationStatePath(scope, this.path);
  }
}

/** Returns the history entries, adding the ids as `member` to those of the user's messages that lack them. */
export function withMessageIds(
  entries: readonly JsonRecord[],
  member: string,
  idsOf: (message: JsonRecord) => readonly string[] | undefined,
): JsonRecord[] {
  return entries.map((entry) => {
    const message = asRecord(entry.message);
    if (message?.role !== 'user' || Object.hasOwn(message, member)) return entry;
    const ids = idsOf(message) ?? [];
    return ids.length > 0 ? { ...entry, message: { ...message, [member]: ids } } : entry;
  });
}

import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { anyText, listOf, members, type Reader } from '../../contracts/parser-kit.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { type ConversationScope, conversationStatePath } from '../util/workspace-metadata.ts';

/** A message of the user with the ids of what they attached to it, under the name of their kind. */
export type MessageRef<Kind extends string> = Record<Kind, string[]> & {
  /** As the user wrote it. */
  text: string;
  /** Tells two messages with the same words apart. */
  timestamp?: number | string;
};

/**
 * What the user attached to the messages of a conversation, one file for each kind. The agent's history knows it only as words in
 * the text of a message, so the host keeps the ids itself and puts them back when the history is shown.
 */
export class MessageRefs<Kind extends string> {
  private readonly path: string;
  private readonly label: string;
  private readonly isRef: Reader<object>;

  /** `path` lies in the folder of the conversation, and `label` names the kind in the refusal of a damaged file. */
  constructor(path: string, label: string, kind: Kind, id: Reader<string>) {
    this.path = path;
    this.label = label;
    this.isRef = members({ text: anyText, [kind]: listOf(id) });
  }

  read(scope: ConversationScope): MessageRef<Kind>[] {
    const { version, refs } = readJsonObject(this.file(scope), { version: 1, refs: [] });
    if (version !== 1 || !Array.isArray(refs) || !refs.every((ref) => this.isRef(ref))) {
      throw conflict('metadata_corrupt', `${this.label} message reference metadata is corrupt.`);
    }
    return refs;
  }

  /** Replaces what is recorded of the same message. */
  record(scope: ConversationScope, ref: MessageRef<Kind>): void {
    const refs = this.read(scope);
    const known = refs.findIndex(({ text, timestamp }) => text === ref.text && timestamp === ref.timestamp);
    if (known < 0) refs.push(ref);
    else refs[known] = ref;
    writeJsonAtomic(this.file(scope), { version: 1, refs });
  }

  private file(scope: ConversationScope): string {
    return conversationStatePath(scope, this.path);
  }
}

/** The history entries with the ids, as `member`, on those of the user's messages that lack them. */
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

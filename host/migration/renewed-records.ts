import { existsSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { parseJsonRecord } from '../../contracts/common.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { type JsonForm, mutateJson, writeJsonAtomic } from '../../node/json-storage.ts';
import { recordAttachmentMessageRefs } from '../sessions/attachment-message-refs.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { readHistoryRows } from './history-rows.ts';
import { MessageEvidence } from './message-evidence.ts';
import { ATTACHMENT_INDEX, CITATION_REGISTRY, keepBeside, migrationJsonForm } from './migration-files.ts';
import type { ConvertCitations } from './migration-plan.ts';
import { sharedAttachments, uploadsInMessages } from './private-state-split.ts';

/** A conversation with its history. */
export interface SpokenConversation {
  conversationId: string;
  file: string;
}

/**
 * Brings a folder's records of uploads and citations into the present form. An earlier version may have left them in a
 * folder that people choose themselves, or have gone on with these conversations of a workspace. The old files stay
 * beside the new ones. A damaged file stays as it is, and whoever needs it is told.
 */
export async function renewRecords(
  directory: string,
  convertCitations: ConvertCitations,
  conversations: () => readonly SpokenConversation[] = () => [],
): Promise<void> {
  const renew = async (relative: string, convert: () => Promise<object | undefined> | object | undefined) => {
    const file = workspaceMetadataPath(directory, relative);
    if (!existsSync(file)) return;
    await mutateJson(file, async () => {
      const value = await convert();
      if (value) replace(file, value, migrationJsonForm(relative));
    }).catch((error) => logHostError('records_not_renewed', error, { file }));
  };
  const earlierIndex = () => {
    const file = workspaceMetadataPath(directory, ATTACHMENT_INDEX);
    const index = existsSync(file) ? parseJsonRecord(readFileSync(file, 'utf8')) : undefined;
    return index && 'messageRefs' in index && Array.isArray(index.attachments) ? index : undefined;
  };
  const uploads = uploadsInMessages(earlierIndex());
  if (uploads.length > 0) {
    for (const { conversationId, file } of conversations()) {
      const messages = new MessageEvidence(conversationId);
      await readHistoryRows(file, new AbortController().signal, (row) => messages.take(row));
      const own = uploads.filter(({ isIn }) => isIn(messages));
      for (const { ref } of own) recordAttachmentMessageRefs(directory, conversationId, ref);
    }
  }
  await renew(ATTACHMENT_INDEX, () => {
    const index = earlierIndex();
    return index && sharedAttachments(index.attachments as unknown[]);
  });
  await renew(CITATION_REGISTRY, async () => {
    const text = await readFile(workspaceMetadataPath(directory, CITATION_REGISTRY), 'utf8');
    // Only the earlier form has this member. Parsing a large registry takes long enough to be noticed.
    return text.includes('"occurrences":') ? (await convertCitations(directory))?.registry : undefined;
  });
}

function replace(file: string, value: object, form: JsonForm): void {
  keepBeside(file, readFileSync(file));
  writeJsonAtomic(file, value, form);
}

import { existsSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { parseJsonRecord } from '../../contracts/common.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { type JsonForm, mutateJson, writeJsonAtomic } from '../../node/json-storage.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { ATTACHMENT_INDEX, CITATION_REGISTRY, keepBeside, migrationJsonForm } from './migration-files.ts';
import type { ConvertCitations } from './migration-plan.ts';
import { sharedAttachments } from './private-state-split.ts';

/**
 * Brings a folder's records of uploads and citations into the present form. An earlier version may have left them in a
 * folder that people choose themselves, or have worked in a workspace since. The old files stay beside the new ones. A
 * damaged file stays as it is, and whoever needs it is told.
 */
export async function renewRecords(directory: string, convertCitations: ConvertCitations): Promise<void> {
  const renew = async (relative: string, convert: () => Promise<object | undefined> | object | undefined) => {
    const file = workspaceMetadataPath(directory, relative);
    if (!existsSync(file)) return;
    await mutateJson(file, async () => {
      const value = await convert();
      if (value) replace(file, value, migrationJsonForm(relative));
    }).catch((error) => logHostError('records_not_renewed', error, { file }));
  };
  await renew(ATTACHMENT_INDEX, () => {
    const index = parseJsonRecord(readFileSync(workspaceMetadataPath(directory, ATTACHMENT_INDEX), 'utf8'));
    return index && 'messageRefs' in index && Array.isArray(index.attachments)
      ? sharedAttachments(index.attachments)
      : undefined;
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

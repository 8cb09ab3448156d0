import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { parseWorkspaceManifestStructured, type WorkspaceManifest } from '../../../contracts/workspace.ts';
import { readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { workspaceMetadataPath } from '../../util/workspace-metadata.ts';

/**
 * A copied folder brings along the original's list of conversations. It is kept beside the copy's own one for the time
 * when the original is gone, because only then may they be continued here.
 */

const COPIED_RECORDS = '.brelk/copied-workspaces';

/** Keeps the list that came with a folder. What came earlier stays, because this list may be an older one. */
export function keepCopied(folder: string, records: WorkspaceManifest): void {
  const listed = new Set(records.conversations.map(({ id }) => id));
  const earlier = copiedRecords(folder).find((kept) => kept.records.id === records.id)?.records.conversations ?? [];
  const conversations = [...records.conversations, ...earlier.filter(({ id }) => !listed.has(id))];
  writeJsonAtomic(workspaceMetadataPath(folder, `${COPIED_RECORDS}/${records.id}.json`), { ...records, conversations });
}

/** Returns the lists that came with a folder. Whatever else is beside them is passed over. */
export function copiedRecords(folder: string): { file: string; records: WorkspaceManifest }[] {
  const kept = workspaceMetadataPath(folder, COPIED_RECORDS);
  if (!existsSync(kept)) return [];
  return readdirSync(kept).flatMap((name) => {
    const file = join(kept, name);
    try {
      const { value: records } = parseWorkspaceManifestStructured(readJsonObject(file));
      return records && name === `${records.id}.json` ? { file, records } : [];
    } catch {
      return [];
    }
  });
}

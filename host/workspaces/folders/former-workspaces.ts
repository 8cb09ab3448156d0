import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../../contracts/common.ts';
import type { WorkspaceEntry } from '../../../contracts/workspace.ts';
import { isUnreadable, readJsonObject, replaceFileAtomic } from '../../../node/json-storage.ts';

/**
 * Workspaces that have left the list, so that their folders, and copies of them, are still recognised: a deleted
 * workspace never comes back, and any other isn't taken for somebody else's. This is only a help. If it is lost,
 * nothing else is.
 */
export class FormerWorkspaces {
  private readonly file: string;

  constructor(userDataDirectory: string) {
    this.file = join(userDataDirectory, 'former-workspaces.json');
  }

  stateOf(workspaceId: string): 'deleted' | 'unlisted' | undefined {
    const state = this.read()?.[workspaceId];
    return state === 'deleted' || state === 'unlisted' ? state : undefined;
  }

  remember(entries: readonly WorkspaceEntry[]): void {
    if (entries.length === 0) return;
    const left = entries.map(({ workspaceId, state }) => [workspaceId, state === 'deleted' ? 'deleted' : 'unlisted']);
    const known = this.read();
    if (!known) return;
    const workspaces = { ...known, ...Object.fromEntries(left) };
    replaceFileAtomic(this.file, `${JSON.stringify({ schemaVersion: 1, workspaces }, null, 2)}\n`);
  }

  /** Returns nothing if the file can't be read now, so that it must not be replaced. */
  private read(): JsonRecord | undefined {
    try {
      return asRecord(readJsonObject(this.file).workspaces) ?? {};
    } catch (error) {
      return isUnreadable(error) ? undefined : {};
    }
  }
}

import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { asRecord, type JsonRecord } from '../../../contracts/common.ts';
import type { WorkspaceEntry } from '../../../contracts/workspace.ts';
import { conflict, type Failure } from '../../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { isSamePath, toPosixPath } from '../../../node/path.ts';
import { mayBeAway } from '../../util/remembered-place.ts';
import { workspaceCreationDigest } from '../../util/workspace-metadata.ts';

type Entries = readonly WorkspaceEntry[];
/** The data folders of the original and of the copy. */
type CopiedData = { from: string; to: string };

/**
 * The workspaces that copied data knows but whose folders weren't copied with it. They aren't in the list any more, so
 * nothing here touches them, and people still see them: choosing such a folder lists it again. This is only a help: if
 * it is lost, nothing else is.
 */
export interface ClosedWorkspace {
  workspaceId: string;
  path: string;
  /** The data folder from which the copy was made. */
  original: string;
}

export class ClosedWorkspaces {
  private readonly file: string;

  constructor(userDataDirectory: string) {
    this.file = join(userDataDirectory, 'closed-workspaces.json');
  }

  all(): ClosedWorkspace[] {
    return Object.entries(asRecord(this.read().workspaces) ?? {}).flatMap(([workspaceId, closed]) => {
      const { path, original } = asRecord(closed) ?? {};
      return typeof path === 'string' && typeof original === 'string' ? [{ workspaceId, path, original }] : [];
    });
  }

  /** Returns the folders at which `isOriginals` looks, so their drives must be asked first. */
  originals(): string[] {
    const known = Object.values(asRecord(this.read().originals) ?? {}).map((record) => asRecord(record)?.original);
    return [...new Set(known)].filter((original) => typeof original === 'string');
  }

  /** Whether the original works in this folder, of which the copy has one of its own. */
  isOriginals(folder: string, workspaceId: string): boolean {
    const known = asRecord(asRecord(this.read().originals)?.[toPosixPath(folder)]);
    const { original } = known?.workspaceId === workspaceId ? known : {};
    if (typeof original !== 'string' || isSamePath(original, dirname(this.file))) return false;
    return mayBeAway(original) || existsSync(original);
  }

  /** Closes what isn't in `own`, the list that the copy will have. */
  separate({ from, to }: CopiedData, own: Entries, entries: Entries): void {
    const copied = new Set(own.map(({ workspaceId }) => workspaceId));
    const all = new Map(this.all().map((closed) => [closed.workspaceId, closed]));
    const originals = { ...asRecord(this.read().originals) };
    for (const { workspaceId, path } of entries) {
      if (copied.has(workspaceId)) originals[path] = { workspaceId, original: from };
      else all.set(workspaceId, { workspaceId, path, original: from });
    }
    this.write([...all.values()], { separated: workspaceCreationDigest([from, to, own]), originals });
  }

  /** Whether this is the list of a copy that was already separated from its original. */
  isSeparated({ from, to }: CopiedData, entries: Entries): boolean {
    return this.read().separated === workspaceCreationDigest([from, to, entries]);
  }

  forget(workspaceId: string): void {
    const all = this.all();
    const others = all.filter((closed) => closed.workspaceId !== workspaceId);
    if (others.length < all.length) this.write(others, this.read());
  }

  private write(closed: readonly ClosedWorkspace[], { separated, originals }: JsonRecord): void {
    const workspaces = closed.map(({ workspaceId, path, original }) => [workspaceId, { path, original }]);
    writeJsonAtomic(this.file, { schemaVersion: 1, separated, originals, workspaces: Object.fromEntries(workspaces) });
  }

  private read(): JsonRecord {
    try {
      return readJsonObject(this.file);
    } catch {
      return {};
    }
  }
}

export function ofOriginal({ path, original }: ClosedWorkspace): Failure {
  return conflict(
    'workspace_of_original',
    `This data is a copy, and ${path} wasn’t copied with it: the original in ${original} works there. Choose the folder for a new conversation to use it here too. Whatever is deleted there is then gone for both.`,
  );
}

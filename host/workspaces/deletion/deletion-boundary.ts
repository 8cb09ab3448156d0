import { existsSync, realpathSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { WorkspaceEntry } from '../../../contracts/workspace.ts';
import { placeOf } from '../../../node/drives.ts';
import { conflict } from '../../../node/failure.ts';
import { areNested, comparablePath, isSamePath } from '../../../node/path.ts';
import { historyHeader, historySources, isCreatedHistory, protectedPathsOf } from '../../util/history-files.ts';
import { pathInside } from '../../util/path-bytes.ts';
import { WORKSPACE_MANIFEST } from '../../util/workspace-metadata.ts';
import { assertNothingMounted } from '../folders/mounted-folders.ts';

export interface DeletionSurroundings {
  entries: readonly WorkspaceEntry[];
  historyDirectories: readonly string[];
  /** These histories may still name the directory, because they are deleted with it. */
  ownHistories: { sessionsDirectory: string; keys: readonly string[] };
}

/** Throws if another workspace or another conversation needs the directory that is to be deleted. */
export async function assertDeletionBoundary(
  { workspaceId, path: root }: WorkspaceEntry,
  { entries, historyDirectories, ownHistories }: DeletionSurroundings,
): Promise<void> {
  const own = comparablePath(root);
  const overlaps = (path: string) => areNested(comparablePath(path), own);
  const sharing = entries.find(
    ({ workspaceId: id, state, path }) =>
      id !== workspaceId && state !== 'deleted' && [path, placeOf(path)].some(overlaps),
  );
  if (sharing) {
    throw conflict(
      'workspace_busy',
      `The folder can’t be deleted, because it overlaps another workspace: ${sharing.path}. Delete or move that one first.`,
    );
  }

  for (const directory of new Set(historyDirectories)) {
    const isOwn = isSamePath(realPath(directory), realPath(ownHistories.sessionsDirectory));
    for (const { key } of historySources(directory, () => {})) {
      // There may be thousands of histories, so let other requests run in between.
      await nextTurn();
      const cwd = namedDirectory(directory, key, overlaps);
      if (cwd === undefined || !overlaps(cwd) || (isOwn && ownHistories.keys.includes(key))) continue;
      // After the folder was restored, its records don't name all of its conversations. Their histories stay.
      if (isCreatedHistory(key) && isSamePath(cwd, root)) continue;
      throw conflict(
        'workspace_busy',
        `The folder can’t be deleted, because a conversation of an earlier version is in ${cwd}: ${join(directory, key)}`,
      );
    }
  }
  if (!existsSync(root)) return;
  await assertNothingMounted(root);
  await assertNoNestedWorkspace(root);
}

/**
 * Returns the directory that a history names. An unreadable history counts only if it may name the directory that is to
 * be deleted.
 */
function namedDirectory(directory: string, key: string, overlaps: (path: string) => boolean): string | undefined {
  try {
    return historyHeader(directory, key).cwd;
  } catch (error) {
    if (protectedPathsOf(error)?.some(overlaps)) throw error;
    return undefined;
  }
}

/** Throws if any folder below the directory is a workspace, which one of these files shows. Links are not followed. */
export async function assertNoNestedWorkspace(
  directory: string | Buffer,
  marks: readonly string[] = [WORKSPACE_MANIFEST],
): Promise<void> {
  for (const child of await readdir(directory, { withFileTypes: true, encoding: 'buffer' })) {
    if (!child.isDirectory()) continue;
    const path = pathInside(directory, child.name);
    if (marks.some((mark) => existsSync(pathInside(path, mark)))) {
      throw conflict(
        'workspace_busy',
        `The folder can’t be deleted, because there is another workspace in it: ${path}. Delete or move that one first.`,
      );
    }
    await assertNoNestedWorkspace(path, marks);
  }
}

function realPath(path: string): string {
  return existsSync(path) ? realpathSync(path) : path;
}

import { lstatSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import { Failure } from '../../node/failure.ts';
import { isWithin, relativePosixPath } from '../../node/path.ts';
import { sha256 } from '../../node/sha256.ts';
import { readFirstRow } from './first-row.ts';
import { removeWhenFree } from './remove-when-free.ts';
import { containedFile } from './resource-path.ts';

/**
 * The values from which the owner is derived. A live session has these members, and so does a conversation that is
 * being deleted.
 */
export interface ExecutionContext {
  readonly sessionFile?: string | null;
  readonly cwd: string;
  readonly resolvedSessionPlan?: { readonly workspace: string } | null;
}

/** The identity under which a conversation's executions are stored. It is always derived from the history file. */
export interface ExecutionOwner {
  historyKey: string;
  piSessionId: string;
}

export function executionOwner(context: ExecutionContext, sessionsDirectory: string): ExecutionOwner {
  const { sessionFile, cwd, resolvedSessionPlan } = context;
  if (!sessionFile?.endsWith('.jsonl')) throw new Failure('Execution owner requires a persisted Pi session');
  const history = realpathSync(containedFile(sessionsDirectory, sessionFile));
  const row = readFirstRow(history);
  if (!row) throw new Failure('Pi session header is not persisted or is too large');
  if (row.id === undefined) throw new Failure('Invalid Pi session owner header');
  // The header may still name a folder that people have renamed since.
  if (!resolvedSessionPlan || realpathSync(resolvedSessionPlan.workspace) !== realpathSync(cwd)) {
    throw new Failure('Pi session owner workspace mismatch');
  }
  return { historyKey: relativePosixPath(realpathSync(sessionsDirectory), history), piSessionId: row.id };
}

/** Returns the name of the owner's folder in every execution ledger. */
export function executionOwnerKey({ historyKey, piSessionId }: ExecutionOwner): string {
  return sha256(canonicalToolSchema({ historyKey, piSessionId }, 'data'));
}

/**
 * Removes the owner's folder from every root. If a removal fails, the folders in this root and the later ones stay.
 * `key` is the result of `executionOwnerKey`.
 */
export async function removeExecutionMetadata(roots: readonly string[], key: string): Promise<void> {
  for (const root of roots) {
    const directory = join(root, key);
    const info = lstatSync(directory, { throwIfNoEntry: false });
    if (!info) continue;
    const isOwnFolder =
      !info.isSymbolicLink() &&
      isWithin(realpathSync(root), realpathSync(directory)) &&
      statSync(directory).isDirectory();
    if (!isOwnFolder) throw new Failure('Invocation metadata directory is invalid.');
    await removeWhenFree(realpathSync(directory));
  }
}

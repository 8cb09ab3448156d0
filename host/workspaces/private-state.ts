import { constants, existsSync } from 'node:fs';
import { copyFile, mkdir, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ConversationRecord } from '../../contracts/workspace.ts';
import { sha256File } from '../util/asset-integrity.ts';
import { conflict } from '../util/failure.ts';
import { readJsonObject } from '../util/json-storage.ts';
import { conversationStatePath, workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';

/** The folder of one conversation's own files, as a move copies, compares and removes it. */

/** Every file's SHA-256 by its path in the folder. */
export type PrivateFiles = Record<string, string>;

/** Rewritten for the target, and left there with the version before beside it. */
const PLAN_FILES = new Set(['plan.json', 'plan.json.bak']);

/** What the folder holds; null without one. Whatever a copy would not carry over is refused. */
export async function privateFiles(directory: string, conversationId: string): Promise<PrivateFiles | null> {
  const folder = conversationStatePath({ cwd: directory, conversationId });
  if (!existsSync(folder)) return null;
  const files = new Map<string, string>();
  async function walk(below: string): Promise<void> {
    for (const entry of await readdir(join(folder, below), { withFileTypes: true })) {
      const relative = below ? `${below}/${entry.name}` : entry.name;
      const path = workspaceMetadataPath(folder, relative);
      if (entry.isDirectory()) await walk(relative);
      else if (entry.isFile()) files.set(relative, sha256File(path));
      else throw conflict('workspace_identity_conflict', 'Conversation private state contains an unsafe file.');
    }
  }
  await walk('');
  return Object.fromEntries(files);
}

export async function assertPrivateFiles(
  directory: string,
  conversationId: string,
  expected: PrivateFiles | null,
): Promise<void> {
  if (isSame(await privateFiles(directory, conversationId), expected)) return;
  throw conflict('workspace_revision_conflict', 'Conversation private state changed after the move intent.');
}

/** Removes the folder when it holds exactly what is expected or, where a removal was interrupted, a part of that. */
export async function removePrivateState(
  directory: string,
  conversationId: string,
  expected: PrivateFiles | null,
  isInterrupted: boolean,
): Promise<void> {
  const present = await privateFiles(directory, conversationId);
  if (!present) return;
  if (!isInterrupted) await assertPrivateFiles(directory, conversationId, expected);
  else if (!expected || Object.entries(present).some(([path, sha256]) => expected[path] !== sha256)) {
    throw conflict('workspace_revision_conflict', 'Conversation cleanup contains unverified private files.');
  }
  await rm(conversationStatePath({ cwd: directory, conversationId }), { recursive: true, force: true });
}

/** A copy that isn't in its place yet, so that nothing which fails meanwhile can leave half of it there. */
export interface StagedState {
  place(): Promise<void>;
  /** Takes back what was copied, also once it is in its place. */
  discard(): Promise<void>;
}

/**
 * Copies a conversation's files to the workspace that it moves to. Gives nothing when there is nothing to copy or an
 * earlier copy is there already; other content there is refused.
 */
export async function stagePrivateState(
  sourceDirectory: string,
  { id, plan }: ConversationRecord,
  targetDirectory: string,
): Promise<StagedState | undefined> {
  const files = await privateFiles(sourceDirectory, id);
  const existing = await privateFiles(targetDirectory, id);
  const source = conversationStatePath({ cwd: sourceDirectory, conversationId: id });
  const target = conversationStatePath({ cwd: targetDirectory, conversationId: id });
  if (existing) {
    if (!isSame(plan ? withoutPlan(files) : files, plan ? withoutPlan(existing) : existing)) {
      throw conflict(
        'workspace_revision_conflict',
        'An unrelated private-state version already occupies the move target.',
      );
    }
    if (plan && planDigest(source) !== planDigest(target)) {
      throw conflict('workspace_revision_conflict', 'A different frozen plan occupies the move target.');
    }
    return undefined;
  }
  if (!files) return undefined;
  const staging = workspaceMetadataPath(targetDirectory, `.brelk/moving-${id}`);
  // Of a move that was killed.
  await rm(staging, { recursive: true, force: true });
  let copy = staging;
  const discard = () => rm(copy, { recursive: true, force: true });
  try {
    await mkdir(staging, { recursive: true, mode: 0o700 });
    for (const path of Object.keys(files)) await copyDurably(join(source, path), join(staging, path));
  } catch (error) {
    await discard();
    throw error;
  }
  return {
    discard,
    async place() {
      await mkdir(dirname(target), { recursive: true, mode: 0o700 });
      await rename(staging, target);
      copy = target;
    },
  };
}

/** The source is removed soon after, so the copy must be on the disk and not only on its way there. */
async function copyDurably(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true, mode: 0o700 });
  await copyFile(source, target, constants.COPYFILE_EXCL);
  const { atime, mtime } = await stat(source);
  const file = await open(target, 'r+');
  try {
    await file.utimes(atime, mtime);
    await file.sync();
  } finally {
    await file.close();
  }
}

function isSame(first: PrivateFiles | null, second: PrivateFiles | null): boolean {
  return workspaceCreationDigest(first) === workspaceCreationDigest(second);
}

function withoutPlan(files: PrivateFiles | null): PrivateFiles | null {
  return files && Object.fromEntries(Object.entries(files).filter(([path]) => !PLAN_FILES.has(path)));
}

function planDigest(folder: string): string {
  return workspaceCreationDigest({ ...readJsonObject(join(folder, 'plan.json')), workspace: '' });
}

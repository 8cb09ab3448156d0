import { constants, existsSync } from 'node:fs';
import { copyFile, mkdir, open, readdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ConversationRecord } from '../../contracts/workspace.ts';
import { sha256File } from '../../node/asset-integrity.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { renameWhenFree } from '../../node/rename-when-free.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { conversationStatePath, workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';

/** The folder with one conversation's own files, and how a move copies, compares and removes it. */

/** The SHA-256 digest of every file, by its path in the folder. */
export type PrivateFiles = Record<string, string>;

/** The plan is written again for the target. The writer's own files beside it aren't copied either. */
const PLAN_FILES = /^plan\.json(?:\.|$)/;

/**
 * Returns the files in the folder, or null if it doesn't exist. Throws if it contains anything that a copy wouldn't
 * include.
 */
export async function privateFiles(directory: string, conversationId: string): Promise<PrivateFiles | null> {
  return filesIn(conversationStatePath({ cwd: directory, conversationId }));
}

async function filesIn(folder: string): Promise<PrivateFiles | null> {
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

/**
 * Removes the folder if it contains exactly the expected files, or only some of them because an earlier removal was
 * interrupted.
 */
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
  await removeWhenFree(conversationStatePath({ cwd: directory, conversationId }));
}

/**
 * The files of a conversation on their way to another workspace. Until they are in their final place, nobody there uses
 * them.
 */
export interface StagedState {
  /** The temporary path for the plan that names the new workspace. */
  planFile: string;
  /** Returns the files that the conversation will have there. */
  files(): Promise<PrivateFiles | null>;
  /** Moves everything to its final place in one step. */
  place(): Promise<void>;
}

/**
 * Copies everything except the plan. If there already is an identical copy, it is used; any other content is refused.
 */
export async function stagePrivateState(
  sourceDirectory: string,
  { id, plan }: ConversationRecord,
  targetDirectory: string,
): Promise<StagedState> {
  const files = await privateFiles(sourceDirectory, id);
  const existing = await privateFiles(targetDirectory, id);
  const source = conversationStatePath({ cwd: sourceDirectory, conversationId: id });
  const target = conversationStatePath({ cwd: targetDirectory, conversationId: id });
  const copied = plan ? withoutPlan(files) : files;
  if (existing) {
    if (!isSame(copied, plan ? withoutPlan(existing) : existing)) {
      throw conflict(
        'workspace_revision_conflict',
        'An unrelated private-state version already occupies the move target.',
      );
    }
    if (plan && planDigest(source) !== planDigest(target)) {
      throw conflict('workspace_revision_conflict', 'A different frozen plan occupies the move target.');
    }
    return { planFile: join(target, 'plan.json'), files: () => filesIn(target), place: async () => {} };
  }
  const staging = stagingFolder(targetDirectory, id);
  // This removes what a killed move has left.
  await discardStagedState(targetDirectory, id);
  for (const path of Object.keys(copied ?? {})) await copyDurably(join(source, path), join(staging, path));
  return {
    planFile: join(staging, 'plan.json'),
    files: () => filesIn(staging),
    async place() {
      if (!existsSync(staging)) return;
      await mkdir(dirname(target), { recursive: true, mode: 0o700 });
      await renameWhenFree(staging, target);
    },
  };
}

/** Removes files that were copied for a move and never reached their final place. */
export async function discardStagedState(targetDirectory: string, conversationId: string): Promise<void> {
  await removeWhenFree(stagingFolder(targetDirectory, conversationId));
}

function stagingFolder(directory: string, conversationId: string): string {
  return workspaceMetadataPath(directory, `.brelk/moving-${conversationId}`);
}

/** The source is removed soon afterwards, so the copy must really be on the disk by then. */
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
  return files && Object.fromEntries(Object.entries(files).filter(([path]) => !PLAN_FILES.test(path)));
}

function planDigest(folder: string): string {
  return workspaceCreationDigest({ ...readJsonObject(join(folder, 'plan.json')), workspace: '' });
}

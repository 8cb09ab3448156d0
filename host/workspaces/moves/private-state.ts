import { randomUUID } from 'node:crypto';
import { constants, existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, stat, utimes } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ConversationRecord } from '../../../contracts/workspace.ts';
import { sha256File } from '../../../node/asset-integrity.ts';
import { conflict } from '../../../node/failure.ts';
import { renameWhenFree } from '../../../node/rename-when-free.ts';
import { flushTree } from '../../util/flush.ts';
import { removeWhenFree } from '../../util/remove-when-free.ts';
import { conversationStatePath, workspaceMetadataPath } from '../../util/workspace-metadata.ts';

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
      else {
        throw conflict(
          'workspace_identity_conflict',
          `The conversation can’t be moved with ${path}, which is neither a file nor a folder. Remove that and try again.`,
        );
      }
    }
  }
  await walk('');
  return Object.fromEntries(files);
}

/**
 * Removes the folder of a conversation that has left. What the other workspace doesn't have, or what has changed since
 * it was copied, is left there.
 */
export async function removeCopiedState(
  directory: string,
  conversationId: string,
  copied: PrivateFiles | null,
  keptDirectory: string,
): Promise<void> {
  const present = withoutPlan(await privateFiles(directory, conversationId));
  const kept = await privateFiles(keptDirectory, conversationId);
  if (!present) return;
  const isCopied = ([path, sha256]: [string, string]) => copied?.[path] === sha256 && kept?.[path] !== undefined;
  if (!Object.entries(present).every(isCopied)) {
    throw conflict('workspace_revision_conflict', 'Conversation private state changed after the move intent.');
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

/** Copies everything except the plan. */
export async function stagePrivateState(
  sourceDirectory: string,
  { id, plan }: ConversationRecord,
  targetDirectory: string,
): Promise<StagedState> {
  const files = await privateFiles(sourceDirectory, id);
  const source = conversationStatePath({ cwd: sourceDirectory, conversationId: id });
  const staging = stagingFolder(targetDirectory, id);
  // This removes what a killed move has left.
  await discardStagedState(targetDirectory, id);
  const copied = plan ? withoutPlan(files) : files;
  for (const path of Object.keys(copied ?? {})) {
    const [original, copy] = [join(source, path), join(staging, path)];
    await mkdir(dirname(copy), { recursive: true, mode: 0o700 });
    await copyFile(original, copy, constants.COPYFILE_EXCL);
    const { atime, mtime } = await stat(original);
    await utimes(copy, atime, mtime);
  }
  return {
    planFile: join(staging, 'plan.json'),
    files: () => filesIn(staging),
    place: () => placeStagedState(targetDirectory, id),
  };
}

/**
 * Gives the copied files their final place. If the conversation was in this workspace before, its former files may still
 * be there, because the workspace was away when it left or has been restored since. They are kept beside the others.
 */
export async function placeStagedState(directory: string, conversationId: string): Promise<void> {
  const staging = stagingFolder(directory, conversationId);
  if (!existsSync(staging)) return;
  const place = conversationStatePath({ cwd: directory, conversationId });
  if (existsSync(place)) {
    const former = formerStates(directory);
    await mkdir(former, { recursive: true, mode: 0o700 });
    await renameWhenFree(place, join(former, `${conversationId}-${randomUUID()}`));
  }
  await flushTree(staging);
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  await renameWhenFree(staging, place);
}

/** Removes all files of a conversation that is deleted, with those that an earlier move has put aside. */
export async function removePrivateState(directory: string, conversationId: string): Promise<void> {
  await removeWhenFree(conversationStatePath({ cwd: directory, conversationId }));
  const former = formerStates(directory);
  const names = existsSync(former) ? await readdir(former) : [];
  for (const name of names) if (name.startsWith(conversationId)) await removeWhenFree(join(former, name));
}

function formerStates(directory: string): string {
  return workspaceMetadataPath(directory, '.brelk/former-conversations');
}

/** Removes files that were copied for a move and never reached their final place. */
export async function discardStagedState(targetDirectory: string, conversationId: string): Promise<void> {
  await removeWhenFree(stagingFolder(targetDirectory, conversationId));
}

function stagingFolder(directory: string, conversationId: string): string {
  return workspaceMetadataPath(directory, `.brelk/moving-${conversationId}`);
}

function withoutPlan(files: PrivateFiles | null): PrivateFiles | null {
  return files && Object.fromEntries(Object.entries(files).filter(([path]) => !PLAN_FILES.test(path)));
}

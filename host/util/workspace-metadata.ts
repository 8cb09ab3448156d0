import { lstatSync, statSync } from 'node:fs';
import { dirname, relative as relativePath, resolve } from 'node:path';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { CONVERSATION_ID } from '../../contracts/workspace.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { sha256 } from '../../node/sha256.ts';

/** The paths at which a workspace stores what belongs to the system, and the comparison of such records. */

/** The file that makes a folder a workspace, relative to that folder. */
export const WORKSPACE_MANIFEST = '.brelk/workspace.json';

/** Identifies the conversation whose private files are meant. A live session has these members. */
export interface ConversationScope {
  readonly cwd: string;
  readonly conversationId?: string | null;
}

/** Enough for the list of 20,000 conversations. */
const SOUND_BYTES = 16 * 1024 * 1024;

/**
 * Like `readJsonObject`, for the records and marks that make a folder a workspace. They may have come from anybody: a
 * small archive can hold a file that fills the memory, and reading a pipe never ends.
 */
export function readFolderRecord<Fallback>(file: string, fallback: Fallback): JsonRecord | Fallback {
  if (isSound(file)) return readJsonObject(file, fallback);
  throw conflict(
    'workspace_records_unsound',
    `${file} is too large, or no file at all, so it isn’t read. Rename the hidden folder .brelk, which can be undone, and choose this folder again.`,
  );
}

export function isSound(file: string): boolean {
  try {
    const info = statSync(file);
    return info.isDirectory() || (info.isFile() && info.size <= SOUND_BYTES);
  } catch {
    // Reading it says what is wrong.
    return true;
  }
}

/**
 * Returns the absolute path of `relative`, which must be strictly inside `workspace`. No part of it below the root may
 * be a link, whether or not the file exists yet. The caller is responsible for the root itself.
 */
export function workspaceMetadataPath(workspace: string, relative: string): string {
  const root = resolve(workspace);
  const target = resolve(root, relative);
  if (relativePath(root, target) === '' || !isWithin(root, target)) {
    throw conflict('workspace_identity_conflict', 'Metadata path escapes the workspace.');
  }
  for (let path = target; relativePath(root, path) !== ''; path = dirname(path)) {
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw conflict(
        'workspace_identity_conflict',
        `${path} is a link. Put what it leads to in its place, because nothing may be stored outside of the workspace.`,
      );
    }
  }
  return target;
}

/** Returns the private folder of one conversation, or a path inside it. */
export function conversationStatePath({ cwd, conversationId }: ConversationScope, relative = ''): string {
  if (!conversationId || !CONVERSATION_ID.test(conversationId)) {
    throw conflict('workspace_identity_conflict', 'A persistent conversation identity is required for private state.');
  }
  const folder = workspaceMetadataPath(cwd, `.brelk/conversations/${conversationId}`);
  return relative ? workspaceMetadataPath(folder, relative) : folder;
}

/**
 * The digest by which all stored records and repeated requests are compared. It doesn't depend on the order of members.
 * Members without a value don't count, but null does.
 */
export function workspaceCreationDigest(value: object | string | number | boolean | null): string {
  return sha256(canonicalToolSchema(value, 'data'));
}

/** Returns the plan in its stored form, in which all paths have forward slashes. */
export function workspaceDiskPlan(plan: ResolvedSessionPlan): ResolvedSessionPlan {
  const withPosixPath = <T extends { path: string }>(file: T): T => ({ ...file, path: toPosixPath(file.path) });
  return {
    ...plan,
    workspace: toPosixPath(plan.workspace),
    modules: plan.modules.map((module) => ({
      ...module,
      packageRoot: toPosixPath(module.packageRoot),
      entrypoints: module.entrypoints.map(withPosixPath),
      nativeRuntimes: module.nativeRuntimes.map((runtime) => ({
        ...runtime,
        ffmpeg: withPosixPath(runtime.ffmpeg),
        ffprobe: withPosixPath(runtime.ffprobe),
      })),
    })),
    assets: plan.assets.map((asset) => ({
      ...withPosixPath(asset),
      ...(asset.integrityFile && { integrityFile: toPosixPath(asset.integrityFile) }),
    })),
  };
}

import { lstatSync } from 'node:fs';
import { dirname, relative as relativePath, resolve } from 'node:path';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { CONVERSATION_ID } from '../../contracts/workspace.ts';
import { conflict } from '../../node/failure.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { sha256 } from '../../node/sha256.ts';

/** Where a workspace keeps what belongs to the system, and how such records are compared. */

/** What makes a folder a workspace, from that folder. */
export const WORKSPACE_MANIFEST = '.brelk/workspace.json';

/** Whose private files are meant: a live session has this shape. */
export interface ConversationScope {
  readonly cwd: string;
  readonly conversationId?: string | null;
}

/**
 * The absolute path of `relative` strictly inside `workspace`. No part of it below the root may be a link, whether or not
 * the file exists yet; the root itself is the caller's concern.
 */
export function workspaceMetadataPath(workspace: string, relative: string): string {
  const root = resolve(workspace);
  const target = resolve(root, relative);
  if (relativePath(root, target) === '' || !isWithin(root, target)) {
    throw conflict('workspace_identity_conflict', 'Metadata path escapes the workspace.');
  }
  for (let path = target; relativePath(root, path) !== ''; path = dirname(path)) {
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw conflict('workspace_identity_conflict', 'Workspace metadata contains a symbolic link.');
    }
  }
  return target;
}

/** The folder that belongs to one conversation alone, or a path inside it. */
export function conversationStatePath({ cwd, conversationId }: ConversationScope, relative = ''): string {
  if (!conversationId || !CONVERSATION_ID.test(conversationId)) {
    throw conflict('workspace_identity_conflict', 'A persistent conversation identity is required for private state.');
  }
  const folder = workspaceMetadataPath(cwd, `.brelk/conversations/${conversationId}`);
  return relative ? workspaceMetadataPath(folder, relative) : folder;
}

/**
 * The one digest by which stored records and repeated requests are compared: equal for the same members in any order.
 * Members without a value don't count, null does.
 */
export function workspaceCreationDigest(value: object | string | number | boolean | null): string {
  return sha256(canonicalToolSchema(value, 'data'));
}

/** The plan as it is stored: every path with forward slashes. */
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

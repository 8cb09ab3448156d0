/*
 * Gives a conversation its own folder under the user data directory and makes it a listed
 * workspace, and lists such folders again when the list lacks them. Both ways reserve an id for
 * the folder's path first and then publish a manifest with that id. The entry's state and the
 * files already in the folder tell how far an earlier run came, so a repeated call continues with
 * the same id instead of starting over.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  type ConversationTarget,
  parseWorkspaceManifestStructured,
  type WorkspaceEntry,
  type WorkspaceView,
} from '../../../contracts/workspace.ts';
import { logHostError } from '../../../node/diagnostic-log.ts';
import { conflict } from '../../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { toPosixPath } from '../../../node/path.ts';
import { realPath } from '../../util/location.ts';
import { WORKSPACE_MANIFEST, workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import type { WorkspaceStore } from '../workspace-store.ts';

export const STANDALONE_NAME = 'Standalone';

/**
 * Provides the storage that a conversation gets if it leaves its workspace without entering another. It is created in
 * steps, so that the next move can complete what an interrupted one began. If the conversation comes back, it uses the
 * same storage again.
 */
export async function ensureStandalone(
  store: WorkspaceStore,
  { conversation, manifest: { defaults, citationRegistryId } }: ConversationTarget,
): Promise<WorkspaceView> {
  const directory = join(store.userDataDirectory, 'standalone', conversation.id);
  // Entries are reserved with the resolved path, so a link above the folder must be resolved
  // before the comparison. A folder that doesn't exist yet can't be resolved, as realpathSync
  // would throw.
  const path = existsSync(directory) ? realpathSync(directory) : directory;
  const known = store
    .readCatalog()
    .entries.find((entry) => entry.kind === 'standalone' && entry.path === toPosixPath(path));
  if (known?.state === 'ready') return freeStorage(store, known.workspaceId, conversation.id);
  if (known && known.state !== 'creating') {
    throw conflict('workspace_revision_conflict', 'Standalone workspace is being removed; retry after its cleanup.');
  }
  createDirectory(directory, known);

  const root = realpathSync(directory);
  const owner = workspaceMetadataPath(root, '.brelk/workspace-owner.json');
  if (!existsSync(owner)) {
    writeJsonAtomic(owner, { version: 1, workspace: toPosixPath(root), parent: toPosixPath(dirname(root)) });
  }
  // A resumed run must keep the id reserved before, because a manifest that is already in the
  // folder is compared with it below.
  const { workspaceId } = known ?? (await store.reserveStandaloneWorkspace(`ws_${randomUUID()}`, root));
  const file = workspaceMetadataPath(root, WORKSPACE_MANIFEST);
  if (existsSync(file)) {
    const { value: interrupted } = parseWorkspaceManifestStructured(readJsonObject(file));
    // This also catches a manifest that couldn't be parsed, since undefined never equals the id.
    if (interrupted?.id !== workspaceId) {
      throw conflict('metadata_corrupt', 'Incomplete standalone workspace manifest is invalid.');
    }
    await store.publishWorkspace(workspaceId, interrupted);
  } else {
    const now = new Date().toISOString();
    // The defaults and the citation registry come from the workspace that the conversation leaves.
    // The conversation itself isn't entered here, so the list starts empty.
    await store.publishWorkspace(workspaceId, {
      schemaVersion: 1,
      id: workspaceId,
      revision: 1,
      name: STANDALONE_NAME,
      createdAt: now,
      updatedAt: now,
      defaultsRevision: 0,
      defaults,
      citationRegistryId,
      conversations: [],
    });
  }
  return freeStorage(store, workspaceId, conversation.id);
}

/**
 * Called at the start of a host. A list that was restored from a backup may lack such storage, and nobody can choose a
 * folder in the system's own data.
 */
export async function relistStandalone(store: WorkspaceStore): Promise<void> {
  const folder = realPath(join(store.userDataDirectory, 'standalone'));
  if (folder === undefined) return;
  // In a copy of the data, the folder may be a link to what the original works in.
  const listed = new Set([...store.catalog().entries, ...store.closed.all()].map(({ path }) => path));
  for (const name of readdirSync(folder)) {
    const directory = join(folder, name);
    // Entries count in whatever state they are, and closed workspaces count too, so neither is
    // listed a second time. A folder without a manifest has no id to list it by.
    if (listed.has(toPosixPath(directory)) || !existsSync(join(directory, WORKSPACE_MANIFEST))) continue;
    // One damaged folder is logged and doesn't keep the others from being listed.
    try {
      const { value: manifest } = parseWorkspaceManifestStructured(
        readJsonObject(workspaceMetadataPath(directory, WORKSPACE_MANIFEST)),
      );
      if (!manifest) continue;
      await store.reserveStandaloneWorkspace(manifest.id, directory);
      await store.publishWorkspace(manifest.id, manifest);
    } catch (error) {
      logHostError('standalone_not_listed', error, { path: directory });
    }
  }
}

/**
 * Because lstat doesn't follow links, a link at this path is refused even if it leads to a
 * directory. An existing directory without a manifest is accepted, but one with a manifest needs a
 * known entry.
 */
function createDirectory(directory: string, known: WorkspaceEntry | undefined): void {
  const info = lstatSync(directory, { throwIfNoEntry: false });
  if (!info) {
    mkdirSync(directory, { recursive: true, mode: 0o700 });
  } else if (!info.isDirectory()) {
    throw conflict('workspace_identity_conflict', 'Standalone workspace path is not a plain directory.');
  } else if (!known && existsSync(join(directory, WORKSPACE_MANIFEST))) {
    throw conflict('workspace_identity_conflict', 'An unregistered standalone workspace already occupies this path.');
  }
}

/**
 * The conversation's own record may be there in any state, which lets it come back. With records
 * for A and a deleted B, A gets the storage; if B isn't deleted, this throws.
 */
function freeStorage(store: WorkspaceStore, workspaceId: string, conversationId: string): WorkspaceView {
  const workspace = store.readWorkspace(workspaceId);
  if (workspace.manifest.conversations.some(({ id, state }) => id !== conversationId && state !== 'deleted')) {
    throw conflict('workspace_identity_conflict', 'Standalone workspace already contains another conversation.');
  }
  return workspace;
}

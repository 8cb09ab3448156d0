import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import {
  type ConversationRecord,
  conversationHistoryKey,
  conversationPlanPath,
  type WorkspaceManifest,
} from '../../contracts/workspace.ts';
import { workspaceCreationDigest } from '../../host/util/workspace-metadata.ts';
import { WorkspaceStore } from '../../host/workspaces/workspace-store.ts';

/**
 * User data with real workspaces in a folder of its own, made by the store's own operations.
 *
 *     const data = await createUserData();
 *     const { directory, manifest } = await data.addWorkspace('a', 2);
 *     data.writeHistory(manifest.conversations[0], directory);
 */
export async function createUserData() {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'workspaces-')));
  const store = new WorkspaceStore(join(root, 'data'), join(root, 'data', 'sessions'));
  await store.initializeCatalog({ schemaVersion: 1, revision: 0, entries: [] });

  async function addConversation(directory: string, change: Partial<ConversationRecord> = {}) {
    const id = change.id ?? `conv_${randomUUID()}`;
    const record = conversationRecord(id, change);
    if (record.plan) await store.savePlan(directory, id, frozenPlan(directory));
    return record;
  }

  return {
    root,
    store,
    remove: () => rmSync(root, { recursive: true, force: true }),

    /** Creates a workspace in `<root>/<name>` with this number of conversations that have never run. */
    async addWorkspace(name: string, conversations: number | Partial<ConversationRecord>[] = 1) {
      const directory = join(root, name);
      mkdirSync(directory, { recursive: true });
      const request = randomUUID();
      const { workspaceId } = await store.reserveWorkspace(request, workspaceCreationDigest(name), () => directory);
      const changes = typeof conversations === 'number' ? Array(conversations).fill({}) : conversations;
      const records = [];
      for (const change of changes) records.push(await addConversation(directory, change));
      const manifest = await store.publishWorkspace(workspaceId, workspaceManifest(workspaceId, records));
      return { workspaceId, directory, manifest };
    },

    addConversation,

    /** Writes the agent's history of a conversation: its header and then `rows`. Returns the file. */
    writeHistory(
      { history }: Pick<ConversationRecord, 'history'>,
      cwd: string,
      { id = 'header', rows = '{"type":"message"}\n' } = {},
    ): string {
      const file = join(store.sessionsDirectory, history.key);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, `${JSON.stringify({ type: 'session', version: 3, id, cwd, extra: 'é' })}\n${rows}`);
      return file;
    },
  };
}

export type UserData = Awaited<ReturnType<typeof createUserData>>;

export function frozenPlan(workspace: string): ResolvedSessionPlan {
  return {
    schemaVersion: 3,
    platform: { name: 'Orbanquel Agent', version: '3.24.0' },
    profile: defaultSessionProfile(),
    domain: { id: 'domain', version: '1.0.0' },
    modules: [],
    assets: [],
    runtime: {},
    workspace,
    createdAt: new Date(0).toISOString(),
  };
}

export function conversationRecord(id: string, change: Partial<ConversationRecord> = {}): ConversationRecord {
  const at = new Date().toISOString();
  return {
    id,
    creationRequestId: id,
    creationInputSha256: workspaceCreationDigest(id),
    name: 'Talk',
    createdAt: at,
    updatedAt: at,
    defaultsRevision: 0,
    modelSpec: null,
    appendSystemPrompt: '',
    state: 'created',
    history: { key: conversationHistoryKey(id), headerId: null },
    plan: { path: conversationPlanPath(id), source: 'created' },
    privateState: 'isolated',
    lastStartFailure: null,
    deletion: null,
    ...change,
  };
}

export function workspaceManifest(id: string, conversations: ConversationRecord[]): WorkspaceManifest {
  const at = new Date().toISOString();
  return {
    schemaVersion: 1,
    id,
    revision: 1,
    name: 'Roads',
    createdAt: at,
    updatedAt: at,
    defaultsRevision: 0,
    defaults: { domainId: null, modelSpec: null, profile: null },
    citationRegistryId: id,
    conversations,
  };
}

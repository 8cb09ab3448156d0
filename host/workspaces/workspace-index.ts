import { basename } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { asRecord } from '../../contracts/common.ts';
import type { ConversationRecord, WorkspaceCatalog, WorkspaceEntry, WorkspaceView } from '../../contracts/workspace.ts';
import {
  BEING_TAKEN_OVER,
  type ConversationIndexEntry,
  type ConversationSearchResult,
  type UnavailableWorkspaceEntry,
  type WorkspaceIndexEntry,
} from '../../contracts/workspace-index.ts';
import type { MigrationInventory, MigrationItem } from '../../contracts/workspace-migration.ts';
import { isSilent } from '../../node/drives.ts';
import { conflict, type Failure, failureCode } from '../../node/failure.ts';
import { isUnreadable } from '../../node/json-storage.ts';
import { explanation } from '../http/answers.ts';
import type { HistoryMatch } from '../sessions/history-search.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import type { SessionHistories } from '../sessions/session-histories.ts';
import { ofOriginal } from './folders/closed-workspaces.ts';
import type { LiveDirectories } from './folders/live-directories.ts';
import { ListedHistories } from './listed-histories.ts';
import { isUnfinished } from './unfinished-creations.ts';
import { entryOfPeople, type WorkspaceStore } from './workspace-store.ts';

/**
 * Every workspace and conversation, as people look for them. If something can't be read, it is listed with the reason
 * instead of being left out, so that nobody thinks that their work is lost.
 */

/** The workspaces of earlier layouts, as far as the index needs them. */
export interface MigratedWorkspaces {
  /** Returns a separate copy of the committed inventory. */
  read(): MigrationInventory;
  /** Whether the directory is in a place that is searched for workspaces of earlier layouts. */
  includesWorkspace(directory: string, scopes: MigrationInventory['scopes']): boolean;
  /** Returns the workspace if it may be used now. Callers share the object and must not change it. */
  readyWorkspace(workspaceId: string, live?: LiveDirectories): Readonly<WorkspaceView>;
}

export interface WorkspaceIndexOptions {
  store: WorkspaceStore;
  migration: MigratedWorkspaces;
  /** Says whether folders of earlier layouts are just being converted. */
  runner: { readonly isConverting: boolean };
  histories: Pick<SessionHistories, 'summary' | 'search'>;
  boundRuntime(conversationId: string, workspaceId: string): PiRpcSession | undefined;
}

/** How many entries are processed before others are served. */
const PROJECTED_AT_ONCE = 100;
/** The disk looks for the next files while the content of the previous ones is searched. */
const SEARCHED_AT_ONCE = 8;

interface SearchTarget {
  workspaceId: string;
  directory: string;
  record: ConversationRecord;
}

export class WorkspaceIndexReader {
  private readonly options: WorkspaceIndexOptions;

  constructor(options: WorkspaceIndexOptions) {
    this.options = options;
  }

  async read(): Promise<WorkspaceIndexEntry[]> {
    const { store, migration } = this.options;
    const live = await store.lookAround();
    const catalog = store.catalog();
    const inventory = migration.read();
    const histories = this.listedHistories();
    const shared = store.sharedConversations(live);
    const workspaces: WorkspaceIndexEntry[] = [];
    for (const id of this.visibleWorkspaces(inventory, catalog)) {
      // Other requests are served between two workspaces.
      await nextTurn();
      const workspace = await this.projectWorkspace(id, inventory, catalog, live, histories, shared);
      if (workspace.kind === 'workspace' || workspace.conversations.length > 0) workspaces.push(workspace);
    }
    const listed = new Set(catalog.entries.map(({ workspaceId }) => workspaceId));
    for (const closed of store.closed.all().filter(({ workspaceId }) => !listed.has(workspaceId))) {
      const { workspaceId, path } = closed;
      workspaces.push(unavailable(workspaceId, entryOfPeople(workspaceId, path), undefined, ofOriginal(closed)));
    }
    return workspaces;
  }

  /**
   * Returns the workspaces that the application created or that are where it looks for workspaces, and then everything
   * else in the inventory. Those whose creation failed go by themselves.
   */
  private visibleWorkspaces({ scopes, items }: MigrationInventory, { entries }: WorkspaceCatalog): Set<string> {
    const { migration } = this.options;
    const isOwn = ({ kind, creationRequestId, path }: WorkspaceEntry) =>
      kind === 'standalone' || creationRequestId !== null || migration.includesWorkspace(path, scopes);
    const deleted = new Set(entries.filter(({ state }) => state === 'deleted').map(({ workspaceId }) => workspaceId));
    const registered = entries.filter((entry) => entry.state !== 'deleted' && !isUnfinished(entry)).filter(isOwn);
    const listed = new Set(entries.map(({ workspaceId }) => workspaceId));
    const inventoried = items
      .filter(({ stage, workspaceId }) => stage !== 'published' || listed.has(workspaceId ?? ''))
      .flatMap(({ workspaceId }) => workspaceId ?? [])
      .filter((id) => !deleted.has(id));
    return new Set([...registered.map(({ workspaceId }) => workspaceId), ...inventoried]);
  }

  async projectWorkspace(
    workspaceId: string,
    inventory: MigrationInventory,
    catalog: WorkspaceCatalog,
    live?: LiveDirectories,
    histories = this.listedHistories(),
    shared = this.options.store.sharedConversations(live),
  ): Promise<WorkspaceIndexEntry> {
    const item = inventory.items.find((candidate) => candidate.workspaceId === workspaceId);
    const entry = catalog.entries.find((candidate) => candidate.workspaceId === workspaceId);
    if (!item && !entry) throw missing('Workspace is not registered.');
    if (entry?.state === 'deleted') throw missing('Workspace was deleted.');
    const { migration, runner } = this.options;
    try {
      if (item && item.state !== 'ready') {
        const details = { itemId: item.id };
        if (runner.isConverting && (item.state === 'pending' || item.state === 'converting')) {
          const message =
            'This folder of an earlier version is being taken over. Its conversations appear as soon as that is done.';
          throw conflict(BEING_TAKEN_OVER, message, details);
        }
        throw conflict(
          'workspace_migration_required',
          'This folder of an earlier version isn’t converted yet. Its migration report says what is missing.',
          details,
        );
      }
      const { directory, manifest } = migration.readyWorkspace(workspaceId, live);
      const { name, createdAt, revision, defaultsRevision, defaults } = manifest;
      const records = manifest.conversations.filter(
        ({ id, state }) => state !== 'deleted' && !(shared.has(id) && this.isElsewhere(id, workspaceId)),
      );
      const conversations: ConversationIndexEntry[] = [];
      while (conversations.length < records.length) {
        if (conversations.length > 0) await nextTurn();
        const next = records.slice(conversations.length, conversations.length + PROJECTED_AT_ONCE);
        const project = (record: ConversationRecord) =>
          this.projectConversation(workspaceId, directory, record, histories);
        conversations.push(...(await Promise.all(next.map(project))));
      }
      return {
        id: workspaceId,
        path: directory,
        name,
        createdAt,
        revision,
        defaultsRevision,
        defaults,
        conversations,
        availability: 'ready',
        kind: entry?.kind ?? 'workspace',
        migrationItemId: item?.id ?? null,
        error: null,
        ...(entry?.directoryOwnership && { directoryOwnership: entry.directoryOwnership }),
        deletion: entry?.deletion ?? null,
      };
    } catch (error) {
      const listed = unavailable(workspaceId, entry, item, error);
      // Until the drive is back, people know the workspace by its name.
      const name = isSilent(listed.path) ? this.options.store.lists.of(workspaceId)?.name : undefined;
      return name === undefined ? listed : { ...listed, name };
    }
  }

  /** Whether the conversation has moved, and only an outdated record is left here. */
  private isElsewhere(conversationId: string, workspaceId: string): boolean {
    return this.options.store.findConversation(conversationId).manifest.id !== workspaceId;
  }

  private async projectConversation(
    workspaceId: string,
    directory: string,
    record: ConversationRecord,
    histories: ListedHistories,
  ): Promise<ConversationIndexEntry> {
    const { boundRuntime } = this.options;
    const session = record.state === 'deleting' ? undefined : boundRuntime(record.id, workspaceId);
    const runtime = session?.metadata() ?? null;
    let lastConversationAt = session?.lastConversationAt || null;
    let hasMessages: boolean | null = session?.entries.some(isSpoken) ?? false;
    try {
      const history = await histories.find(directory, record);
      if (history) {
        const { hasMessages: isSpokenIn, lastConversationAt: written } = history.summary;
        hasMessages ||= isSpokenIn;
        if (written && written > (lastConversationAt ?? '')) lastConversationAt = written;
      }
    } catch {
      // The list can't say more about this history. Opening the conversation shows what is wrong with it.
      hasMessages ||= null;
    }
    return { record, runtime, lastConversationAt, hasMessages };
  }

  private listedHistories(): ListedHistories {
    return new ListedHistories(this.options.store, this.options.histories);
  }

  /**
   * Returns every conversation with the text in its name or history. If a history can't be searched, its conversation
   * is still found by its name. Reading all histories takes a long time, so the search ends soon after `signal` is
   * aborted: somebody who is typing starts a new one every few letters.
   */
  async search(query: string, signal: AbortSignal): Promise<ConversationSearchResult[]> {
    if (query.trim() === '') return [];
    const histories = this.listedHistories();
    const targets = this.searchTargets(await this.options.store.lookAround());
    const results: (ConversationSearchResult | null)[] = [];
    let begun = 0;
    const searchOn = async () => {
      for (const target of targets) {
        if (signal.aborted) return;
        const place = begun;
        begun += 1;
        results[place] = await this.searchConversation(target, query, histories);
      }
    };
    await Promise.all(Array.from({ length: SEARCHED_AT_ONCE }, searchOn));
    return results.filter((result) => result !== null);
  }

  private *searchTargets(live: LiveDirectories): Generator<SearchTarget> {
    const { store, migration } = this.options;
    const shared = store.sharedConversations(live);
    for (const { workspaceId, state } of store.catalog().entries) {
      if (state !== 'ready') continue;
      try {
        const { directory, manifest } = migration.readyWorkspace(workspaceId, live);
        for (const record of manifest.conversations) {
          if (record.state === 'deleting' || record.state === 'deleted') continue;
          if (shared.has(record.id) && this.isElsewhere(record.id, workspaceId)) continue;
          yield { workspaceId, directory, record };
        }
      } catch {
        // The index gives the reason.
      }
    }
  }

  private async searchConversation(
    { workspaceId, directory, record }: SearchTarget,
    query: string,
    histories: ListedHistories,
  ): Promise<ConversationSearchResult | null> {
    let found: { matches: HistoryMatch[] } | null = null;
    try {
      const history = await histories.find(directory, record);
      found = history && (await this.options.histories.search(history.file, query));
    } catch {
      // Opening the conversation shows what is wrong with its history.
    }
    if (!found && !record.name.toLocaleLowerCase().includes(query.toLocaleLowerCase())) return null;
    return { workspaceId, conversationId: record.id, name: record.name, matches: found?.matches ?? [] };
  }
}

function isSpoken({ message }: { message?: unknown }): boolean {
  const role = asRecord(message)?.role;
  return role === 'user' || role === 'assistant';
}

function missing(message: string): Failure {
  return conflict('workspace_missing', message, { status: 404 });
}

function unavailable(
  id: string,
  entry: WorkspaceEntry | undefined,
  item: MigrationItem | undefined,
  reason: unknown,
): UnavailableWorkspaceEntry {
  const path = entry?.path ?? item?.path ?? '';
  const itemId = asRecord(reason)?.itemId;
  return {
    id,
    path,
    name: basename(path) || id,
    revision: item?.revision ?? null,
    defaultsRevision: null,
    defaults: null,
    conversations: [],
    availability: item?.state === 'isolated' ? 'isolated' : entry?.state === 'deleting' ? 'deleting' : 'blocked',
    kind: entry?.kind ?? 'workspace',
    migrationItemId: typeof itemId === 'string' ? itemId : (item?.id ?? null),
    error: {
      code: isUnreadable(reason) ? 'workspace_unreadable' : (failureCode(reason) ?? 'workspace_migration_required'),
      message: explanation(reason),
    },
    ...(entry?.directoryOwnership && { directoryOwnership: entry.directoryOwnership }),
    deletion: entry?.deletion ?? null,
  };
}

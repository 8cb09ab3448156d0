import type { ParseResult } from './diagnostic.ts';
import type { DataHolder } from './host-protocol.ts';
import {
  dateTime,
  digest,
  distinct,
  finite,
  integer,
  listOf,
  matching,
  nullable,
  oneOf,
  parse,
  type Reader,
  shape,
  text,
} from './parser-kit.ts';
import { CONVERSATION_ID, isWorkspaceHistoryKey, WORKSPACE_ID } from './workspace.ts';

/**
 * What a host found of earlier layouts in its sessions directories and workspace roots, and how far each source has
 * been converted. Every decision about readiness depends on this record, so it is either completely valid or not used
 * at all.
 */

/** One configuration of the host whose directories were searched. All paths are real paths with forward slashes. */
export interface MigrationScope {
  userData: string;
  agentDir: string;
  sessionsDirectory: string;
  workspaceRoots: string[];
}

export interface InventoriedHistory {
  /** The path of the file below the item's sessions directory. */
  key: string;
  /**
   * The id of the conversation that the history becomes. It is assigned when the history is found and never changes.
   */
  conversationId: string;
  headerId: string | null;
  headerSha256: string | null;
  size: number | null;
  mtimeMs: number | null;
}

export interface MigrationDecision {
  requestId: string;
  inputSha256: string;
  /** The digest of the report that the user saw when deciding. */
  reportDigest: string;
  action: 'bind' | 'isolate' | 'retry' | 'reprepare';
  /** One source of private state, or null if the decision is about the whole item. */
  sourceId: string | null;
  conversationId: string | null;
}

export interface MigrationItem {
  id: string;
  /** A directory to convert, or a history or other object that needs review. */
  kind: 'workspace' | 'history' | 'path';
  path: string;
  sessionsDirectory: string;
  workspaceId: string | null;
  histories: InventoriedHistory[];
  /** No other workspace may overlap these paths while the item is unresolved. */
  protectedPaths: string[];
  state: 'pending' | 'converting' | 'needs-review' | 'failed' | 'ready' | 'isolated';
  stage: 'inventory' | 'prepared' | 'backed-up' | 'restoring' | 'published';
  revision: number;
  sourceDigest: string | null;
  preparedDigest: string | null;
  report: string | null;
  error: { code: string; message: string } | null;
  decisions: MigrationDecision[];
}

export type DataState = 'initializing' | 'blocked' | 'ready';
export type MigrationPhase = 'inventory' | 'converting' | 'needs-attention' | 'complete';

export interface MigrationInventory {
  schemaVersion: 1;
  targetWorkspaceSchema: 1;
  revision: number;
  scopes: MigrationScope[];
  systemReadiness: DataState;
  phase: MigrationPhase;
  items: MigrationItem[];
  report: string;
  updatedAt: string;
}

/** Whether the user's data may be used. Health, every refusal and the migration routes include this. */
export interface MigrationStatus {
  dataState: DataState;
  phase: MigrationPhase;
  /** Null if there is no reliable inventory to count in. */
  pending: number | null;
  blocked: number | null;
  report: string;
  /** The reason why the data isn't ready. Absent if the inventory itself says so. */
  code?: string;
  message?: string;
  /** Who is using the data, if another host does. */
  holder?: DataHolder | undefined;
}

const MAXIMUM_TEXT = 8_192;

const count = integer(0);
const note = text(MAXIMUM_TEXT);

function path(value: unknown): string | undefined {
  const found = note(value);
  return found !== undefined && /^(?:\/|[A-Za-z]:\/)/.test(found) && !/[\\\0]|(?:^|\/)\.\.?(?:\/|$)/.test(found)
    ? found
    : undefined;
}

const scope = shape<MigrationScope>({
  userData: path,
  agentDir: path,
  sessionsDirectory: path,
  workspaceRoots: distinct(path),
});

const conversationId = matching(CONVERSATION_ID, 100);

const history = shape<InventoriedHistory>({
  key: (value) => (isWorkspaceHistoryKey(value) ? value : undefined),
  conversationId,
  headerId: nullable(note),
  headerSha256: nullable(digest),
  size: nullable(count),
  mtimeMs: nullable(finite()),
});

const decision = shape<MigrationDecision>({
  requestId: note,
  inputSha256: digest,
  reportDigest: digest,
  action: oneOf(['bind', 'isolate', 'retry', 'reprepare']),
  sourceId: nullable(note),
  conversationId: nullable(conversationId),
});

const item = shape<MigrationItem>({
  id: matching(/^mig_[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/, 100),
  kind: oneOf(['workspace', 'history', 'path']),
  path,
  sessionsDirectory: path,
  workspaceId: nullable(matching(WORKSPACE_ID, 100)),
  histories: listOf(history),
  protectedPaths: listOf(path),
  state: oneOf(['pending', 'converting', 'needs-review', 'failed', 'ready', 'isolated']),
  stage: oneOf(['inventory', 'prepared', 'backed-up', 'restoring', 'published']),
  revision: count,
  sourceDigest: nullable(digest),
  preparedDigest: nullable(digest),
  report: nullable(path),
  error: nullable(shape({ code: note, message: note })),
  decisions: listOf(decision),
});

const inventory: Reader<MigrationInventory> = shape<MigrationInventory>({
  schemaVersion: oneOf([1]),
  targetWorkspaceSchema: oneOf([1]),
  revision: count,
  scopes: listOf(scope),
  systemReadiness: oneOf(['initializing', 'blocked', 'ready']),
  phase: oneOf(['inventory', 'converting', 'needs-attention', 'complete']),
  items: listOf(item),
  report: path,
  updatedAt: dateTime,
});

export function parseWorkspaceMigrationStructured(value: unknown): ParseResult<MigrationInventory> {
  return parse((findings) => {
    const found = inventory(value);
    if (found && isConsistent(found)) return found;
    findings.add({
      code: 'invalid_type',
      path: 'workspaceMigration',
      message:
        'Workspace migration inventory is corrupt or unsupported. Restore a verified inventory before business writes.',
    });
    return undefined;
  });
}

function isConsistent({ scopes, systemReadiness, phase, items }: MigrationInventory): boolean {
  const histories = items.flatMap((item) => item.histories.map((history) => ({ ...history, item })));
  return (
    scopes.length > 0 &&
    !(systemReadiness === 'ready' && phase === 'inventory') &&
    (phase !== 'complete' || items.every(isSettled)) &&
    areUnique(items.map(({ id }) => id)) &&
    areUnique(items.flatMap(({ workspaceId }) => workspaceId ?? [])) &&
    areUnique(histories.map(({ conversationId }) => conversationId)) &&
    areUnique(histories.map(({ key, item }) => `${item.sessionsDirectory}\0${key}`)) &&
    items.every(isConsistentItem)
  );
}

/** Whether nothing is left to do for the item. */
export function isSettled({ state }: MigrationItem): boolean {
  return state === 'ready' || state === 'isolated';
}

function isConsistentItem(item: MigrationItem): boolean {
  const { kind, state, stage, decisions } = item;
  const isPrepared = item.sourceDigest !== null && item.preparedDigest !== null && item.report !== null;
  return (
    (kind !== 'workspace' || item.workspaceId !== null) &&
    (state !== 'ready' || stage === 'published') &&
    (stage === 'inventory' || isPrepared) &&
    (stage !== 'restoring' || decisions.some(({ action }) => action === 'reprepare')) &&
    (state !== 'isolated' ||
      decisions.some(
        ({ action, sourceId, conversationId }) => action === 'isolate' && sourceId === null && conversationId === null,
      )) &&
    areUnique(decisions.map(({ requestId }) => requestId)) &&
    decisions.every((decision) => isConsistentDecision(decision, item))
  );
}

function isConsistentDecision({ action, sourceId, conversationId }: MigrationDecision, item: MigrationItem): boolean {
  if (action === 'isolate') return true;
  if (action !== 'bind') return sourceId === null && conversationId === null;
  return sourceId !== null && item.histories.some((history) => history.conversationId === conversationId);
}

function areUnique(values: readonly string[]): boolean {
  return new Set(values).size === values.length;
}

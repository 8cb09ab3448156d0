import { randomUUID } from 'node:crypto';
import type { InventoriedHistory, MigrationItem } from '../../contracts/workspace-migration.ts';
import { failureCode, messageOf } from '../../node/failure.ts';
import type { HistoryHeader } from '../util/history-files.ts';

type Kind = MigrationItem['kind'];

const MAXIMUM_MESSAGE = 4_096;

/** The items of one run in the order in which they are found, each with the identity that earlier runs gave it. */
export class InventoryItems {
  private readonly found = new Map<string, MigrationItem>();
  private readonly committed: ReadonlyMap<string, MigrationItem>;

  constructor(committed: readonly MigrationItem[]) {
    this.committed = new Map(committed.map((item) => [itemKey(item), item]));
  }

  /** Returns the object's item if this run or an earlier one has created one. */
  find(kind: Kind, path: string, sessionsDirectory: string): MigrationItem | undefined {
    const key = itemKey({ kind, path, sessionsDirectory });
    return this.found.get(key) ?? this.committed.get(key);
  }

  get earlier(): MigrationItem[] {
    return [...this.committed.values()];
  }

  get all(): MigrationItem[] {
    return [...this.found.values()];
  }

  /**
   * Keeps items that earlier runs found and this one didn't, because the disappearance may be exactly what needs
   * review. Only those that no longer matter are dropped.
   */
  keepVanished(isOver: (item: MigrationItem) => boolean): void {
    for (const [key, item] of this.committed) {
      if (!this.found.has(key) && !isOver(item)) this.found.set(key, item);
    }
  }

  /** Returns the item of an object: the one from this run or an earlier one, or a new one. */
  candidate(kind: Kind, path: string, sessionsDirectory: string): MigrationItem {
    const key = itemKey({ kind, path, sessionsDirectory });
    const known = this.found.get(key) ?? judgedAnew(this.committed.get(key));
    const isWorkspace = kind === 'workspace';
    const item: MigrationItem = known ?? {
      id: `mig_${randomUUID()}`,
      kind,
      path,
      sessionsDirectory,
      workspaceId: isWorkspace ? `ws_${randomUUID()}` : null,
      histories: [],
      protectedPaths: isWorkspace ? [path] : [],
      state: 'pending',
      stage: 'inventory',
      revision: 0,
      sourceDigest: null,
      preparedDigest: null,
      report: null,
      error: null,
      decisions: [],
    };
    this.found.set(key, item);
    return item;
  }
}

/**
 * What kept a folder from being converted may be over: its drive is back, the other folder is gone, or a file has been
 * repaired. If it isn't, this run or the next attempt finds it again.
 */
function judgedAnew(item: MigrationItem | undefined): MigrationItem | undefined {
  const isStuck = item && ['failed', 'needs-review'].includes(item.state);
  return item && { ...structuredClone(item), ...(isStuck && { state: 'pending', error: null }) };
}

/**
 * Marks an item for the user's review, unless the user has already isolated it. A published item is no longer a source:
 * whoever opens its workspace reads that directly and is told what is wrong with it.
 */
export function raiseIssue(
  item: MigrationItem,
  code: string,
  reason: unknown,
  protectedPaths: readonly string[] = [],
): void {
  item.protectedPaths = [...new Set([...item.protectedPaths, ...protectedPaths])];
  if (item.state === 'isolated' || item.stage === 'published') return;
  item.state = 'needs-review';
  // An error may have no message, but an inventory with an empty text is invalid.
  const message = messageOf(reason) || failureCode(reason) || code;
  item.error = { code, message: message.slice(0, MAXIMUM_MESSAGE) };
}

/** Records a history in its item. A conversion that was prepared with another version of it begins anew. */
export function observe(item: MigrationItem, key: string, { id, sha256, size, mtimeMs }: HistoryHeader): void {
  const known = item.histories.find((history) => history.key === key);
  const observed: InventoriedHistory = {
    key,
    conversationId: known?.conversationId ?? `conv_${randomUUID()}`,
    headerId: id,
    headerSha256: sha256,
    size,
    mtimeMs,
  };
  if (!known) {
    item.histories.push(observed);
  } else if (known.headerId !== null && known.headerId !== id) {
    const message =
      'The history of a conversation was replaced by another one. Restore it from a backup, or isolate this source.';
    raiseIssue(item, 'history_identity_mismatch', message);
  } else {
    Object.assign(known, observed);
  }
}

/** Forgets the item's other histories, and what the user has decided about their conversations. */
export function keepHistories(item: MigrationItem, isKept: (history: InventoriedHistory) => boolean): void {
  item.histories = item.histories.filter(isKept);
  const kept = new Set(item.histories.map(({ conversationId }) => conversationId));
  item.decisions = item.decisions.filter(({ conversationId }) => conversationId === null || kept.has(conversationId));
}

function itemKey({
  kind,
  path,
  sessionsDirectory,
}: Pick<MigrationItem, 'kind' | 'path' | 'sessionsDirectory'>): string {
  return [kind, path, sessionsDirectory].join('\0');
}

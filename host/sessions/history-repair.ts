import { randomUUID } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import type { JsonRecord } from '../../contracts/common.ts';
import { conflict } from '../../node/failure.ts';
import type { HistoryFile } from './history-file.ts';

const REPAIRED_VERSION = 3;
const EARLIER_NAME_ROW = ['type', 'name', 'explicit', 'timestamp'];

/**
 * Repairs histories of an earlier version, which appended a conversation's name without a place in the tree, so that
 * the agent would start a new branch there. One additional row that follows the last real one repairs this; existing
 * rows are never changed. The history must have been read, and no agent may have it open. Returns whether a row was
 * needed. Throws if the history isn't valid.
 *
 * A crash can leave an incomplete last line, which the agent removes itself.
 */
export function repairLegacySessionNameTail(history: HistoryFile, name: string): boolean {
  const { rows, tail } = history;
  if (history.malformedLines + history.foreignLines > 0) throw unverified();
  const last = rows.at(-1);
  if (rows[0]?.version !== REPAIRED_VERSION || last?.type !== 'session_info' || hasId(last)) return false;
  if (tail === 'torn') return false;
  if (tail !== 'none' || !isEarlierNameRow(last)) throw unverified();

  const anchor = rows.findLastIndex((row, index) => index === 0 || !isEarlierNameRow(row));
  const parentId = anchor === 0 ? null : rows[anchor]?.id;
  assertTree(rows.slice(1, anchor + 1), parentId);
  const timestamp = new Date().toISOString();
  const row = { type: 'session_info', id: randomUUID(), parentId, timestamp, name, explicit: true };
  appendFileSync(history.path, `${JSON.stringify(row)}\n`);
  return true;
}

/** Throws unless a chain of different rows leads from `id` to the root. */
function assertTree(rows: readonly JsonRecord[], id: unknown): void {
  const identified = rows.filter(hasId);
  const tree = new Map(identified.map((row) => [row.id, row]));
  if (tree.size !== identified.length) throw unverified();
  for (let current = id; current !== null; ) {
    const row = tree.get(current);
    if (!row) throw unverified();
    tree.delete(current);
    current = row.parentId;
  }
}

function isEarlierNameRow(row: JsonRecord): boolean {
  const { type, name, explicit = true, timestamp } = row;
  return (
    type === 'session_info' &&
    typeof name === 'string' &&
    explicit === true &&
    typeof timestamp === 'string' &&
    !Number.isNaN(Date.parse(timestamp)) &&
    Object.keys(row).every((member) => EARLIER_NAME_ROW.includes(member))
  );
}

function hasId({ id }: JsonRecord): boolean {
  return typeof id === 'string' && id !== '';
}

function unverified() {
  return conflict(
    'history_identity_mismatch',
    'Native name metadata has no verified continuation. Original history was preserved.',
  );
}

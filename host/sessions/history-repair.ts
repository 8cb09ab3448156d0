import { randomUUID } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import type { JsonRecord } from '../../contracts/common.ts';
import type { HistoryFile } from './history-file.ts';

const REPAIRED_VERSION = 3;

/**
 * Repairs histories of an earlier version, which appended a conversation's name without a place in the tree, so that
 * the agent would start a new branch there. One additional row that follows the last real one repairs this; existing
 * rows are never changed. The history must have been read, and no agent may have it open. Returns whether a row was
 * needed.
 *
 * Damaged lines are passed over, as by everybody who reads the file. A crash can leave an incomplete last line, which
 * the agent removes itself.
 */
export function repairLegacySessionNameTail({ path, rows, tail }: HistoryFile, name: string): boolean {
  const last = rows.at(-1);
  const isOutsideTree = last?.type === 'session_info' && !hasId(last);
  if (rows[0]?.version !== REPAIRED_VERSION || !isOutsideTree || tail === 'torn') return false;
  const parentId = rows.slice(1).findLast(hasId)?.id ?? null;
  const timestamp = new Date().toISOString();
  const row = { type: 'session_info', id: randomUUID(), parentId, timestamp, name, explicit: true };
  appendFileSync(path, `${tail === 'row' ? '\n' : ''}${JSON.stringify(row)}\n`);
  return true;
}

function hasId({ id }: JsonRecord): boolean {
  return typeof id === 'string' && id !== '';
}

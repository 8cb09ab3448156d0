import { open } from 'node:fs/promises';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { readFirstRow } from '../util/first-row.ts';
import { LineBuffer } from './line-buffer.ts';

/**
 * The agent's history files. They contain one JSON object a line, and while the agent runs, only the agent writes to
 * them.
 */

const CHUNK_BYTES = 64 * 1024;

/**
 * Yields the lines of a file without keeping the whole file in memory, and serves others in between. For a short file,
 * a stream would take twice as long.
 */
export async function* historyLines(file: string): AsyncGenerator<string> {
  const lines = new LineBuffer(Number.POSITIVE_INFINITY);
  const handle = await open(file);
  try {
    for (let isOver = false; !isOver; ) {
      const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(CHUNK_BYTES), 0, CHUNK_BYTES, null);
      yield* lines.add(buffer.subarray(0, bytesRead)) ?? [];
      isOver = bytesRead < CHUNK_BYTES;
    }
    yield lines.take();
  } finally {
    await handle.close();
  }
}

/** Whether the agent has created its file. Nothing else may be written to it before that. */
export function sessionFileReadyForNameAppend(file: string): boolean {
  try {
    return readFirstRow(file)?.id !== undefined;
  } catch {
    return false;
  }
}

/** Returns the time of a message in the form in which it is stored and compared, or an empty text if it has none. */
export function messageTime(timestamp: unknown): string {
  return isoTime(milliseconds(timestamp));
}

/** Returns the time of the latest message in a history, or an empty text if there are no messages. */
export function latestMessageTime(entries: readonly JsonRecord[]): string {
  let latest = Number.NEGATIVE_INFINITY;
  for (const entry of entries) {
    const message = asRecord(entry.message);
    if (message?.role !== 'user' && message?.role !== 'assistant') continue;
    const time = milliseconds(message.timestamp ?? entry.timestamp);
    if (time > latest) latest = time;
  }
  return isoTime(latest);
}

/** Agents write numbers, but earlier ones wrote dates. */
function milliseconds(timestamp: unknown): number {
  const isTime = typeof timestamp === 'number' || typeof timestamp === 'string';
  return isTime ? new Date(timestamp).getTime() : Number.NaN;
}

function isoTime(time: number): string {
  return Number.isFinite(time) ? new Date(time).toISOString() : '';
}

import { open } from 'node:fs/promises';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { readFirstLine } from '../util/first-line.ts';
import { LineBuffer } from './line-buffer.ts';

/** The agent's history files: one JSON object a line, written by the agent alone while it runs. */

/** The agent's own rows are short there; a longer first line is not one yet. */
const HEADER_BYTES = 4_096;
const CHUNK_BYTES = 64 * 1024;

/** Every line of a file that nobody wants to hold whole, while others are served. A stream would take a short one twice as long. */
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

/** Whether the agent has begun its file; only then may anything else be written into it. */
export function sessionFileReadyForNameAppend(file: string): boolean {
  try {
    const line = readFirstLine(file, HEADER_BYTES);
    return parseJsonRecord(line?.toString('utf8'))?.type === 'session';
  } catch {
    return false;
  }
}

/** The time of a message in the one form in which it is kept and compared; empty when it has none. */
export function messageTime(timestamp: unknown): string {
  return isoTime(milliseconds(timestamp));
}

/** The latest time among the messages of a history; empty without any. */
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

/** Agents write numbers, and earlier ones wrote dates. */
function milliseconds(timestamp: unknown): number {
  const isTime = typeof timestamp === 'number' || typeof timestamp === 'string';
  return isTime ? new Date(timestamp).getTime() : Number.NaN;
}

function isoTime(time: number): string {
  return Number.isFinite(time) ? new Date(time).toISOString() : '';
}

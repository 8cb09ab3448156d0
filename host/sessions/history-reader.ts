import { createReadStream } from 'node:fs';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { readFirstLine } from '../util/first-line.ts';
import { LineBuffer } from './line-buffer.ts';

/** The agent's history files: one JSON object a line, written by the agent alone while it runs. */

/** The agent's own rows are short there; a longer first line is not one yet. */
const HEADER_BYTES = 4_096;
const CHUNK_BYTES = 256 * 1024;

/** Every row of a file that nobody wants to hold whole, while others are served. Lines that are none are left out. */
export async function* streamHistory(file: string): AsyncGenerator<JsonRecord> {
  const buffer = new LineBuffer(Number.POSITIVE_INFINITY);
  for await (const chunk of createReadStream(file, { highWaterMark: CHUNK_BYTES })) {
    for (const line of buffer.add(chunk) ?? []) yield* rowOf(line);
  }
  yield* rowOf(buffer.take());
}

function rowOf(line: string): JsonRecord[] {
  const row = parseJsonRecord(line);
  return row ? [row] : [];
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

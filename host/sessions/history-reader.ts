import { createReadStream } from 'node:fs';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { readFirstLine } from '../util/first-line.ts';
import { LineBuffer } from './line-buffer.ts';

/** The agent's history files: one JSON object a line, written by the agent alone while it runs. */

/** The agent's own rows are short there; a longer first line is not one yet. */
const HEADER_BYTES = 4_096;
const CHUNK_BYTES = 1024 * 1024;

/** Every row of a file that nobody wants to hold whole, while others are served. Lines that are none are left out. */
export async function* streamHistory(file: string): AsyncGenerator<JsonRecord> {
  const buffer = new LineBuffer(Number.POSITIVE_INFINITY);
  for await (const chunk of createReadStream(file, { highWaterMark: CHUNK_BYTES })) {
    for (const line of buffer.add(chunk) ?? []) yield* rowOf(line);
  }
  yield* rowOf(buffer.take());
}

function rowOf(line: string): JsonRecord[] {
  if (line.trim() === '') return [];
  try {
    const row = asRecord(JSON.parse(line));
    return row ? [row] : [];
  } catch {
    return [];
  }
}

/** Whether the agent has begun its file; only then may anything else be written into it. */
export function sessionFileReadyForNameAppend(file: string): boolean {
  try {
    const line = readFirstLine(file, HEADER_BYTES);
    return line !== undefined && asRecord(JSON.parse(line.toString('utf8')))?.type === 'session';
  } catch {
    return false;
  }
}

/** The time of a message in the one form by which times are compared; empty when it has none. */
export function messageTime(timestamp: unknown): string {
  if (typeof timestamp !== 'number' && typeof timestamp !== 'string') return '';
  const time = new Date(timestamp);
  return Number.isNaN(time.getTime()) ? '' : time.toISOString();
}

import { createReadStream } from 'node:fs';
import { basename } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { readFirstLine } from '../util/first-line.ts';
import { HistoryFile } from './history-file.ts';
import { LineBuffer } from './line-buffer.ts';

/** The agent's history files: one JSON object a line, written by the agent alone while it runs. */

/** The agent's own rows are short there; a longer first line is not one yet. */
const HEADER_BYTES = 4_096;
const CHUNK_BYTES = 1024 * 1024;

const diagnose = boundedDiagnostics(200);

/** Every row of a history; lines that are none are left out, and a missing file has none. */
export function readSessionFileEntries(file: string, history = new HistoryFile(file)): readonly JsonRecord[] {
  const sessionId = basename(file);
  try {
    history.read();
  } catch (error) {
    diagnose('session_history_read_failed', { sessionId });
    throw error;
  }
  const count = history.malformedLines + (history.tail === 'torn' ? 1 : 0);
  if (count > 0) diagnose('session_history_malformed_rows', { sessionId, count });
  return history.rows;
}

/** The same rows one after another, for files that nobody wants to hold whole. Others are served in between. */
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

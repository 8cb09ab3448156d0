import { type FileHandle, open } from 'node:fs/promises';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { readFirstLine } from '../util/first-line.ts';
import { HISTORY_HEADER_LIMIT } from '../util/history-files.ts';
import { messageTime } from './history-reader.ts';

const FIRST_READ_BYTES = 64 * 1024;
const LINE_FEED = 0x0a;

export interface HistorySummary {
  hasMessages: boolean;
  /** Empty without messages. */
  lastConversationAt: string;
}

/**
 * What the list of conversations shows of each history. Rows are only ever added, so the newest message is looked for from the
 * end, and a file is looked into again only when its size or time has changed.
 */
export class HistorySummaries {
  private readonly known = new Map<string, { size: number; mtimeMs: number; summary: HistorySummary | null }>();

  /** Nothing for a file that doesn't begin with the agent's header. */
  async read(file: string): Promise<HistorySummary | null> {
    const handle = await open(file);
    try {
      const { size, mtimeMs } = await handle.stat();
      const known = this.known.get(file);
      if (known?.size === size && known.mtimeMs === mtimeMs) return known.summary;
      const summary = hasHeader(file) ? await summarize(handle, size) : null;
      this.known.set(file, { size, mtimeMs, summary });
      return summary;
    } finally {
      await handle.close();
    }
  }
}

function hasHeader(file: string): boolean {
  const { type, id } = parseJsonRecord(readFirstLine(file, HISTORY_HEADER_LIMIT)?.toString('utf8')) ?? {};
  return type === 'session' && typeof id === 'string' && id !== '';
}

async function summarize(handle: FileHandle, size: number): Promise<HistorySummary> {
  for await (const { type, timestamp, message: value } of rowsFromEnd(handle, size)) {
    const message = asRecord(value);
    if (type !== 'message' || (message?.role !== 'user' && message?.role !== 'assistant')) continue;
    return { hasMessages: true, lastConversationAt: messageTime(message.timestamp ?? timestamp) };
  }
  return { hasMessages: false, lastConversationAt: '' };
}

async function* rowsFromEnd(handle: FileHandle, size: number): AsyncGenerator<JsonRecord> {
  let end = size;
  /** The end of a line that begins further ahead. */
  let rest: Buffer = Buffer.alloc(0);
  for (let length = FIRST_READ_BYTES; end > 0; length *= 2) {
    const start = Math.max(0, end - length);
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(end - start), 0, end - start, start);
    let bytes = Buffer.concat([buffer.subarray(0, bytesRead), rest]);
    for (let lineFeed = bytes.lastIndexOf(LINE_FEED); lineFeed >= 0; lineFeed = bytes.lastIndexOf(LINE_FEED)) {
      const row = parseJsonRecord(bytes.toString('utf8', lineFeed + 1));
      if (row) yield row;
      bytes = bytes.subarray(0, lineFeed);
    }
    rest = bytes;
    end = start;
  }
  const first = parseJsonRecord(rest.toString('utf8'));
  if (first) yield first;
}

import { lstatSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { fileVersion } from '../util/file-version.ts';
import { readFirstRow } from '../util/first-row.ts';
import { messageTime } from './history-reader.ts';

const FIRST_READ_BYTES = 64 * 1024;
const LINE_FEED = 0x0a;

export interface HistorySummary {
  /** These two come from the first line: the id of the history, and the directory in which the agent works. */
  id: string;
  cwd: string;
  hasMessages: boolean;
  /** Empty if there are no messages. */
  lastConversationAt: string;
}

/**
 * What the list of conversations shows about each history. Rows are only ever added, so the search for the newest
 * message starts at the end, and a file is read again only if it was changed or replaced.
 */
export class HistorySummaries {
  private readonly known = new Map<string, { version: string; summary: HistorySummary | null }>();

  /** Returns null if there is no such file or it doesn't begin with the agent's header. */
  async read(file: string): Promise<HistorySummary | null> {
    const info = lstatSync(file, { bigint: true, throwIfNoEntry: false });
    if (!info?.isFile()) {
      this.known.delete(file);
      return null;
    }
    const version = fileVersion(info);
    const known = this.known.get(file);
    if (known?.version === version) return known.summary;
    const summary = await summarize(file);
    this.known.set(file, { version, summary });
    return summary;
  }
}

async function summarize(file: string): Promise<HistorySummary | null> {
  const { id, cwd } = readFirstRow(file) ?? {};
  if (id === undefined || cwd === undefined) return null;
  const handle = await open(file);
  try {
    const { size } = await handle.stat();
    return { id, cwd, ...(await newestMessage(handle, size)) };
  } finally {
    await handle.close();
  }
}

async function newestMessage(
  handle: FileHandle,
  size: number,
): Promise<Pick<HistorySummary, 'hasMessages' | 'lastConversationAt'>> {
  for await (const { type, timestamp, message: value } of rowsFromEnd(handle, size)) {
    const message = asRecord(value);
    if (type !== 'message' || (message?.role !== 'user' && message?.role !== 'assistant')) continue;
    return { hasMessages: true, lastConversationAt: messageTime(message.timestamp ?? timestamp) };
  }
  return { hasMessages: false, lastConversationAt: '' };
}

async function* rowsFromEnd(handle: FileHandle, size: number): AsyncGenerator<JsonRecord> {
  let end = size;
  /** The end of a line that begins in an earlier part of the file. */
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

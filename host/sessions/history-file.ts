import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../node/failure.ts';

/** How much is parsed at once. This takes some milliseconds, or ten times as long soon after the host's start. */
const SLICE_BYTES = 512 * 1024;
/** How many bytes before the last position must be unchanged for the earlier content to count as unchanged too. */
const ANCHOR_BYTES = 256;
const LINE_FEED = 0x0a;

/** What follows the last line feed: nothing, a complete row, or the incomplete row that a crash left. */
export type HistoryTail = 'none' | 'row' | 'torn';

/**
 * One history file of the agent. Rows are only ever added at its end, so each call reads just what is new. If the file
 * was replaced or shortened, it is read again from the start.
 */
export class HistoryFile {
  readonly path: string;
  /** All JSON objects of the file, in their order. */
  rows: readonly JsonRecord[] = [];
  tail: HistoryTail = 'none';
  /** The number of lines that aren't valid JSON, without an incomplete last one. */
  malformedLines = 0;
  /** The number of lines with JSON that isn't an object. */
  foreignLines = 0;

  private whole: JsonRecord[] = [];
  private end = 0;
  private inode: number | undefined;
  private anchor = Buffer.alloc(0);

  constructor(path: string) {
    this.path = path;
  }

  /** Reads what is new. Returns false if there is no file, and then there are no rows either. */
  read(): boolean {
    return this.withFile((descriptor) => {
      while (this.readSlice(descriptor)) {
        // Each call reads one slice.
      }
    });
  }

  /** Like `read`, but serves others after each slice. Rows that are added meanwhile are read by the next call. */
  async load(): Promise<boolean> {
    let hasMore = true;
    while (hasMore) {
      const exists = this.withFile((descriptor) => {
        hasMore = this.readSlice(descriptor);
      });
      if (!exists) return false;
      await nextTurn();
    }
    return true;
  }

  private withFile(work: (descriptor: number) => void): boolean {
    let descriptor: number;
    try {
      descriptor = openSync(this.path, 'r');
    } catch (error) {
      if (failureCode(error) !== 'ENOENT') throw error;
      this.forget();
      return false;
    }
    try {
      if (!this.isContinued(descriptor)) this.forget();
      this.inode = fstatSync(descriptor).ino;
      work(descriptor);
      return true;
    } finally {
      closeSync(descriptor);
    }
  }

  private isContinued(descriptor: number): boolean {
    const { ino, size } = fstatSync(descriptor);
    if (ino !== this.inode || size < this.end) return false;
    const { length } = this.anchor;
    return readBytes(descriptor, this.end - length, length).equals(this.anchor);
  }

  private forget(): void {
    this.whole = [];
    this.rows = [];
    this.tail = 'none';
    this.end = 0;
    this.anchor = Buffer.alloc(0);
    this.malformedLines = 0;
    this.foreignLines = 0;
  }

  /** Returns whether there is more to read after this slice. */
  private readSlice(descriptor: number): boolean {
    const { size } = fstatSync(descriptor);
    let bytes = readBytes(descriptor, this.end, Math.min(SLICE_BYTES, size - this.end));
    let lines = bytes.lastIndexOf(LINE_FEED) + 1;
    // One line may be longer than a slice.
    while (lines === 0 && this.end + bytes.length < size) {
      bytes = readBytes(descriptor, this.end, Math.min(bytes.length * 2, size - this.end));
      lines = bytes.lastIndexOf(LINE_FEED) + 1;
    }
    for (let start = 0; start < lines; ) {
      const next = bytes.indexOf(LINE_FEED, start) + 1;
      this.addLine(bytes.toString('utf8', start, next - 1));
      start = next;
    }
    this.end += lines;
    if (lines > 0) this.anchor = Buffer.from(bytes.subarray(Math.max(0, lines - ANCHOR_BYTES), lines));
    if (this.end + bytes.length - lines < size) return true;
    this.endWith(bytes.toString('utf8', lines));
    return false;
  }

  private addLine(line: string): void {
    if (line.trim() === '') return;
    const value = parseLine(line);
    const row = asRecord(value);
    if (row) this.whole.push(row);
    else if (value === undefined) this.malformedLines += 1;
    else this.foreignLines += 1;
  }

  /** The last line may still be being written, so it is read again each time. */
  private endWith(line: string): void {
    const row = asRecord(parseLine(line));
    this.tail = row ? 'row' : line.trim() === '' ? 'none' : 'torn';
    this.rows = [...this.whole, ...(row ? [row] : [])];
  }
}

function parseLine(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}

function readBytes(descriptor: number, position: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(Math.max(0, length));
  let filled = 0;
  while (filled < bytes.length) {
    const count = readSync(descriptor, bytes, filled, bytes.length - filled, position + filled);
    if (count === 0) break;
    filled += count;
  }
  return bytes.subarray(0, filled);
}

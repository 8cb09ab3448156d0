import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../node/failure.ts';

/** What is parsed in one go: some milliseconds, and ten times as long soon after the host's start. */
const SLICE_BYTES = 512 * 1024;
/** How much of what was read must still stand before its end for the rest to be taken as read. */
const ANCHOR_BYTES = 256;
const LINE_FEED = 0x0a;

/** What stands behind the last line feed: nothing, a whole row, or what a crash left of one. */
export type HistoryTail = 'none' | 'row' | 'torn';

/**
 * One history file of the agent, whose rows are only ever added at its end: each reading costs what has been added since the
 * last one. A file that was replaced or cut is read anew.
 */
export class HistoryFile {
  readonly path: string;
  /** Every JSON object of the file, in its order. */
  rows: readonly JsonRecord[] = [];
  tail: HistoryTail = 'none';
  /** Lines that are no JSON, the torn last one not counted. */
  malformedLines = 0;
  /** Lines that are JSON but no object. */
  foreignLines = 0;

  private whole: JsonRecord[] = [];
  private end = 0;
  private inode: number | undefined;
  private anchor = Buffer.alloc(0);

  constructor(path: string) {
    this.path = path;
  }

  /** Whether there is a file; without one there are no rows. */
  read(): boolean {
    return this.withFile((descriptor) => {
      while (this.readSlice(descriptor)) {
        // The rest follows.
      }
    });
  }

  /** The same, while others are served after each slice. What is added meanwhile comes with the next reading. */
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

  /** Whether there is more behind the slice. */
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

  /** The last line may still be written to, so it is looked at afresh each time. */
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

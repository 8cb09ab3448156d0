import { randomUUID } from 'node:crypto';
import {
  existsSync,
  fstatSync,
  fsyncSync,
  ftruncateSync,
  linkSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { type JsonRecord, parseJsonRecord } from '../contracts/common.ts';
import type { HistoryEntry } from '../contracts/extension.ts';
import { selectCurrentSessionBranch } from '../contracts/session.ts';
import { failureCode } from '../node/failure.ts';
import { entryMessage } from './messages.ts';

/**
 * The conversation's history: one JSON object a line, each row the child of the one before. When `append` returns, the
 * complete row is in the file; if it couldn't be written completely, nothing of it is. The file of a new conversation
 * is created with its first user message, and earlier rows are held back until then.
 */
export class History {
  /** The rows of the current branch, in file order. */
  readonly entries: HistoryEntry[];
  private readonly path: string | undefined;
  private readonly cwd: string;
  private descriptor: number | undefined;
  /** The length of the complete rows in the file. */
  private size = 0;
  private lastMessageTime: number;

  /** Continues the file at `path`, or creates it later if there is none. Without a path nothing is stored. */
  constructor(path: string | undefined, cwd: string) {
    this.path = path;
    this.cwd = cwd;
    this.entries = path !== undefined && existsSync(path) ? this.open(path) : [];
    this.lastMessageTime = this.entries.reduce(
      (latest, entry) => Math.max(latest, Number(entryMessage(entry)?.timestamp) || 0),
      0,
    );
  }

  get isStored(): boolean {
    return this.descriptor !== undefined;
  }

  /** Returns the time for the next message: now, but always later than all messages so far. */
  nextMessageTime(): number {
    this.lastMessageTime = Math.max(Date.now(), this.lastMessageTime + 1);
    return this.lastMessageTime;
  }

  append(type: string, members: JsonRecord): HistoryEntry {
    const entry: HistoryEntry = {
      type,
      id: randomUUID(),
      parentId: this.entries.at(-1)?.id ?? null,
      timestamp: new Date().toISOString(),
      ...members,
    };
    if (this.descriptor !== undefined) this.write(this.descriptor, line(entry));
    else if (this.path !== undefined && entryMessage(entry)?.role === 'user') this.begin(this.path, entry);
    this.entries.push(entry);
    return entry;
  }

  /** Makes sure that everything appended so far is on the disk. */
  flush(): void {
    if (this.descriptor !== undefined) fsyncSync(this.descriptor);
  }

  /**
   * Creates the file with everything that was held back, or fails if somebody else has created it. A crash leaves
   * either all of this or no file, because half a first line would make the conversation unreadable for good.
   */
  private begin(path: string, firstMessage: HistoryEntry): void {
    const header = {
      type: 'session',
      version: 3,
      id: randomUUID(),
      timestamp: new Date().toISOString(),
      cwd: this.cwd,
    };
    const text = [header, ...this.entries, firstMessage].map(line).join('');
    const temporary = `${path}.${randomUUID()}.tmp`;
    try {
      writeFileSync(temporary, text, { flag: 'wx', mode: 0o600, flush: true });
      linkSync(temporary, path);
    } catch (error) {
      if (!['EPERM', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS'].includes(failureCode(error) ?? '')) throw error;
      // This file system doesn't support hard links.
      writeFileSync(path, text, { flag: 'wx', mode: 0o600, flush: true });
    } finally {
      rmSync(temporary, { force: true });
    }
    this.descriptor = openSync(path, 'a', 0o600);
    this.size = fstatSync(this.descriptor).size;
  }

  private open(path: string): HistoryEntry[] {
    const bytes = readFileSync(path);
    const end = bytes.lastIndexOf('\n') + 1;
    const lastLine = parseJsonRecord(bytes.toString('utf8', end));
    const rows = bytes
      .toString('utf8', 0, end)
      .split('\n')
      .map(parseJsonRecord)
      .filter((row) => row !== undefined);
    if (lastLine) rows.push(lastLine);
    if (rows[0]?.type !== 'session') throw new Error(`Not a conversation history: ${path}`);

    this.descriptor = openSync(path, 'a', 0o600);
    this.size = bytes.length;
    if (lastLine) {
      this.write(this.descriptor, '\n');
    } else if (end < bytes.length) {
      // A crash cut this row short. Anything appended to it would make a line that isn't valid JSON.
      ftruncateSync(this.descriptor, end);
      this.size = end;
    }
    return selectCurrentSessionBranch(rows).filter((row): row is HistoryEntry => typeof row.id === 'string');
  }

  private write(descriptor: number, text: string): void {
    const bytes = Buffer.from(text);
    try {
      for (let written = 0; written < bytes.length; ) written += writeSync(descriptor, bytes, written);
    } catch (error) {
      ftruncateSync(descriptor, this.size);
      throw error;
    }
    this.size += bytes.length;
  }
}

function line(row: object): string {
  return `${JSON.stringify(row)}\n`;
}

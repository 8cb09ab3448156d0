import { mkdirSync, readFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { replaceFileAtomic } from '../../node/json-storage.ts';

/** Drafts change with every keystroke. */
const SAVE_DELAY_MS = 500;

/**
 * Keeps the page's local storage from one start of the host to the next, since the page's address changes each time.
 */
export class PageStorage {
  private readonly file: string;
  private readonly items: Map<string, string>;
  private timer: NodeJS.Timeout | undefined;

  constructor(file: string) {
    this.file = file;
    this.items = new Map(readItems(file));
  }

  entries(): [string, string][] {
    return [...this.items];
  }

  set(key: string, value: string): void {
    this.items.set(key, value);
    this.saveSoon();
  }

  delete(key: string): void {
    this.items.delete(key);
    this.saveSoon();
  }

  clear(): void {
    this.items.clear();
    this.saveSoon();
  }

  /** Writes changes that aren't on the disk yet. */
  flush(): void {
    if (!this.timer) return;
    clearTimeout(this.timer);
    this.timer = undefined;
    try {
      mkdirSync(dirname(this.file), { recursive: true, mode: 0o700 });
      replaceFileAtomic(this.file, JSON.stringify(this.entries()));
    } catch {
      // The page still has everything, and the next change tries again.
    }
  }

  private saveSoon(): void {
    this.timer ??= setTimeout(() => this.flush(), SAVE_DELAY_MS);
  }
}

function readItems(file: string): [string, string][] {
  try {
    const items: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return Array.isArray(items) ? items.filter(isItem) : [];
  } catch {
    // This is the first start, or the file is damaged. The page begins with its defaults.
    return [];
  }
}

function isItem(value: unknown): value is [string, string] {
  return Array.isArray(value) && value.length === 2 && value.every((text) => typeof text === 'string');
}

import { existsSync, realpathSync, statSync } from 'node:fs';
import { relative } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import type { HistoryEntry } from '../../contracts/extension.ts';
import { entryMessage } from '../messages.ts';

/**
 * What the agent knows of the user's files. People correct the reports that an agent wrote, and if it wrote them anew from
 * memory, their work would be lost.
 */
export class SeenFiles {
  private readonly cwd: string;
  private readonly history: readonly HistoryEntry[];
  /** By their paths relative to the workspace, which may be moved. */
  private readonly versions = new Map<string, string>();

  /**
   * The history tells what earlier processes of the conversation have seen, in the results of their tools. It goes on
   * growing.
   */
  constructor(cwd: string, history: readonly HistoryEntry[]) {
    this.cwd = cwd;
    this.history = history;
    for (const entry of history) {
      const message = entryMessage(entry);
      const details = message?.role === 'toolResult' ? asRecord(message.details) : undefined;
      const { path, version } = asRecord(details?.seenFile) ?? {};
      if (typeof path === 'string' && typeof version === 'string') this.versions.set(path, version);
    }
  }

  /** Called when the agent has read or written the file. Returns the details by which the next process knows it. */
  mark(file: string, version = versionOf(file)) {
    const path = this.nameOf(file);
    this.versions.set(path, version);
    return { seenFile: { path, version } };
  }

  /** Whether the file has changed since the agent last saw it. */
  isOutdated(file: string): boolean {
    if (!existsSync(file)) return false;
    const seen = this.versions.get(this.nameOf(file));
    return seen === undefined ? this.isFromOthers(file) : seen !== versionOf(file);
  }

  /**
   * Whether a file that the agent hasn't seen comes from the time before the conversation, or from one when the agent was
   * waiting for the user. All others may have been made by its scripts.
   */
  private isFromOthers(file: string): boolean {
    const { mtimeMs, ctimeMs } = statSync(file);
    const messages = this.history.filter((entry) => entryMessage(entry));
    const messageAfter = (time: number) => messages.find(({ timestamp }) => Date.parse(timestamp) > time);
    // Archives from other time zones contain dates that are yet to come.
    const afterDate = messageAfter(Math.min(mtimeMs, ctimeMs));
    // What the agent copies may keep a date from before the conversation, but not the time at which it was put there.
    const next = afterDate === messages[0] ? messageAfter(ctimeMs) : afterDate;
    return next !== undefined && entryMessage(next)?.role === 'user';
  }

  private nameOf(file: string): string {
    return relative(this.cwd, realpathSync(file));
  }
}

function versionOf(file: string): string {
  const { mtimeMs, size } = statSync(file);
  return `${mtimeMs} ${size}`;
}

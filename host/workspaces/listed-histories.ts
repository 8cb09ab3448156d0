import { existsSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { type ConversationRecord, isWorkspaceHistoryKey } from '../../contracts/workspace.ts';
import { conflict } from '../../node/failure.ts';
import { isSamePath } from '../../node/path.ts';
import type { HistorySummary } from '../sessions/history-summaries.ts';
import type { SessionHistories } from '../sessions/session-histories.ts';
import { realPath } from '../util/location.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import type { WorkspaceStore } from './workspace-store.ts';

type HistoryPlaces = Pick<WorkspaceStore, 'sessionsDirectory' | 'folders' | 'catalog'>;

export interface ListedHistory {
  file: string;
  summary: HistorySummary;
}

/**
 * Finds the histories of thousands of conversations at once. The content of a file is remembered as long as the file
 * doesn't change, but whether it belongs to the conversation is compared each time. When a conversation is opened, its
 * history is checked more thoroughly.
 */
export class ListedHistories {
  private readonly store: HistoryPlaces;
  private readonly sessionsDirectory: string;
  private readonly histories: Pick<SessionHistories, 'summary'>;
  /** Real paths of the few folders that all of them share, each resolved only once. */
  private readonly folders = new Map<string, string>();
  private readonly directories = new Map<string, string | undefined>();
  /** The histories that belong to a folder which some of them name. After a folder was renamed, all of its own do. */
  private readonly held = new Map<string, ReturnType<WorkspaceStore['folders']['historiesOf']>>();

  constructor(store: HistoryPlaces, histories: Pick<SessionHistories, 'summary'>) {
    this.store = store;
    this.sessionsDirectory = realPath(store.sessionsDirectory) ?? store.sessionsDirectory;
    this.histories = histories;
  }

  /**
   * Returns null if the agent hasn't created the history yet. Throws if the history is lost or belongs to another
   * conversation.
   */
  async find(directory: string, { history }: Pick<ConversationRecord, 'history'>): Promise<ListedHistory | null> {
    const { key, headerId } = history;
    if (!isWorkspaceHistoryKey(key)) throw unusable();
    const file = join(this.folder(dirname(key)), basename(key));
    const summary = await this.histories.summary(file);
    if (!summary && headerId === null && !existsSync(file)) return null;
    if (!summary || (headerId ?? summary.id) !== summary.id) throw unusable();
    if (!this.isSameDirectory(summary.cwd, directory) && this.isHeldBy(summary.cwd, key)) throw unusable();
    return { file, summary };
  }

  private isHeldBy(place: string, key: string): boolean {
    const held = this.held.get(place) ?? this.store.folders.historiesOf(place, this.store.catalog().entries);
    this.held.set(place, held);
    return held === 'any' || held.has(key);
  }

  private folder(path: string): string {
    const known = this.folders.get(path);
    if (known !== undefined) return known;
    const folder = path === '.' ? this.sessionsDirectory : workspaceMetadataPath(this.sessionsDirectory, path);
    this.folders.set(path, folder);
    return folder;
  }

  private isSameDirectory(one: string, other: string): boolean {
    if (one === other) return true;
    const [first, second] = [this.directory(one), this.directory(other)];
    return first !== undefined && second !== undefined && isSamePath(first, second);
  }

  private directory(path: string): string | undefined {
    if (!this.directories.has(path)) this.directories.set(path, realPath(path));
    return this.directories.get(path);
  }
}

function unusable() {
  return conflict('history_identity_mismatch', 'The history is missing or belongs to another conversation.');
}

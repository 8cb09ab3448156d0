import { basename } from 'node:path';
import type { JsonRecord } from '../../contracts/common.ts';
import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import type { SessionSnapshot } from '../../contracts/session.ts';
import { HistoryFile } from './history-file.ts';
import { repairLegacySessionNameTail } from './history-repair.ts';
import { type HistoryMatch, searchSessionFile } from './history-search.ts';
import { HistorySummaries, type HistorySummary } from './history-summaries.ts';
import type { SessionGeo } from './session-geo.ts';
import { projectHistory } from './session-projection.ts';
import { TimingMetricsStore } from './timing-metrics-store.ts';

/**
 * The agent's histories as the host reads them. Opening a conversation means showing, checking and starting it within
 * seconds. All of these steps share one reading of the file, and only new rows are read again.
 */
export class SessionHistories {
  private readonly geo: SessionGeo;
  private readonly summaries = new HistorySummaries();
  private readonly diagnose = boundedDiagnostics(200);
  private latest = new HistoryFile('');

  constructor(geo: SessionGeo) {
    this.geo = geo;
  }

  /** Returns the shared reading of a file. A live session keeps it until it ends. */
  open(file: string): HistoryFile {
    if (this.latest.path !== file) this.latest = new HistoryFile(file);
    return this.latest;
  }

  /**
   * Returns every row of a history, however long it is, and serves others meanwhile. If the file is missing, there are
   * no rows.
   */
  async read(file: string): Promise<readonly JsonRecord[]> {
    // The number of warnings is limited for each session. Here, each history counts as one.
    const source = { sessionId: basename(file) };
    const history = this.open(file);
    try {
      await history.load();
    } catch (error) {
      this.diagnose('session_history_read_failed', source);
      throw error;
    }
    const count = history.malformedLines + (history.tail === 'torn' ? 1 : 0);
    if (count > 0) this.diagnose('session_history_malformed_rows', { ...source, count });
    return history.rows;
  }

  /** Must be called before the agent opens the history. Returns whether a repair was needed. */
  async repairNameTail(file: string, name: string): Promise<boolean> {
    const history = this.open(file);
    await history.load();
    return repairLegacySessionNameTail(history, name);
  }

  /** Returns what a conversation that isn't running shows of these rows. */
  project(scope: { cwd: string; conversationId: string }, rows: readonly JsonRecord[]): SessionSnapshot {
    const timing = new TimingMetricsStore(scope.cwd, scope.conversationId);
    return projectHistory(scope, rows, timing, this.geo).snapshot();
  }

  summary(file: string): Promise<HistorySummary | null> {
    return this.summaries.read(file);
  }

  search(file: string, query: string): Promise<{ matches: HistoryMatch[] } | null> {
    return searchSessionFile(file, query);
  }
}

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
 * The agent's histories, as the host reads them. Whoever opens a conversation looks at it, proves it and starts it within
 * seconds: all of them share one reading of its file, and only what was added since is read again.
 */
export class SessionHistories {
  private readonly geo: SessionGeo;
  private readonly summaries = new HistorySummaries();
  private readonly diagnose = boundedDiagnostics(200);
  private latest = new HistoryFile('');

  constructor(geo: SessionGeo) {
    this.geo = geo;
  }

  /** The reading that is shared; a live session keeps it for as long as it lives. */
  open(file: string): HistoryFile {
    if (this.latest.path !== file) this.latest = new HistoryFile(file);
    return this.latest;
  }

  /** Every row of a history, however long it is, while others are served. A missing file has none. */
  async read(file: string): Promise<readonly JsonRecord[]> {
    // Warnings are limited for each session, and here for each history.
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

  /** Must be called before the agent opens the history. Gives whether the repair was needed. */
  async repairNameTail(file: string, name: string): Promise<boolean> {
    const history = this.open(file);
    await history.load();
    return repairLegacySessionNameTail(history, name);
  }

  /** What a conversation that doesn't run shows of these rows. */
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

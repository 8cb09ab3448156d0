import { restoreCanvasContextMessage } from '../../contracts/canvas.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { type SessionSnapshot, selectCurrentSessionBranch } from '../../contracts/session.ts';
import { SESSION_SNAPSHOT_SCHEMA_VERSION } from '../../contracts/version.ts';
import {
  type AttachmentMessageRef,
  applyAttachmentMessageRefs,
  readAttachmentMessageRefs,
} from './attachment-message-refs.ts';
import type { GeoMessageRef, SessionGeo } from './session-geo.ts';
import type { TimingMetricsStore } from './timing-metrics-store.ts';

/** Far more than an agent writes while the host is busy with something else. */
const RECENT_ENTRIES = 200;

/**
 * What a conversation shows: the current branch of its history, with the files and places that the user attached added
 * to each message. Between two readings of the history, new entries are added at the end.
 */
export class SessionProjection {
  entries: JsonRecord[] = [];
  private messageRefs: readonly AttachmentMessageRef[];
  private geoMessageRefs: readonly GeoMessageRef[];
  private readonly geo: SessionGeo;

  constructor(
    history: readonly JsonRecord[],
    messageRefs: readonly AttachmentMessageRef[],
    geoMessageRefs: readonly GeoMessageRef[],
    geo: SessionGeo,
  ) {
    this.messageRefs = messageRefs;
    this.geoMessageRefs = geoMessageRefs;
    this.geo = geo;
    this.replace(history);
  }

  /** Replaces everything by a new reading of the history. */
  replace(history: readonly JsonRecord[]): void {
    this.entries = selectCurrentSessionBranch(history);
    this.applyRefs();
  }

  /**
   * The branch isn't selected again. Entries that were added live are outside the tree, and a row of the tree among
   * them would cut off everything before it.
   */
  setMessageRefs(refs: readonly AttachmentMessageRef[]): void {
    this.messageRefs = refs;
    this.applyRefs();
  }

  setGeoMessageRefs(refs: readonly GeoMessageRef[]): void {
    this.geoMessageRefs = refs;
    this.applyRefs();
  }

  /**
   * The agent writes each row before reporting it, so a reading of the history may already have brought the entry. The
   * live entry then replaces it, because it contains more.
   */
  append(entry: JsonRecord): void {
    if (entry.type === 'session') return;
    const known = this.entries.slice(-RECENT_ENTRIES).find((other) => isSameEntry(other, entry));
    if (known) this.entries[this.entries.lastIndexOf(known)] = { ...known, ...entry };
    else this.entries.push(entry);
  }

  appendMessage(message: JsonRecord): void {
    this.append({ type: 'message', message });
  }

  /** The returned snapshot doesn't change afterwards. */
  snapshot(): SessionSnapshot {
    return { schemaVersion: SESSION_SNAPSHOT_SCHEMA_VERSION, entries: [...this.entries] };
  }

  private applyRefs(): void {
    const withAttachments = applyAttachmentMessageRefs(this.entries, this.messageRefs);
    this.entries = this.geo.applyGeoMessageRefs(withAttachments, this.geoMessageRefs);
  }
}

function isSameEntry(row: JsonRecord, entry: JsonRecord): boolean {
  if (row.id === undefined) return false;
  const [stored, told] = [asRecord(row.message), asRecord(entry.message)];
  if (!stored || !told) return row.id === entry.id;
  const { role, timestamp, toolCallId } = told;
  return (
    timestamp !== undefined &&
    stored.timestamp === timestamp &&
    stored.role === role &&
    stored.toolCallId === toolCallId
  );
}

/** Returns the rows of a history as the conversation shows them, before its branch is selected. */
export function restoredEntries(history: readonly JsonRecord[], timing: TimingMetricsStore): JsonRecord[] {
  return timing.enrichEntries(history.map(restoreCanvasContextMessage));
}

export function projectHistory(
  scope: { cwd: string; conversationId: string },
  history: readonly JsonRecord[],
  timing: TimingMetricsStore,
  geo: SessionGeo,
): SessionProjection {
  const { cwd, conversationId } = scope;
  return new SessionProjection(
    restoredEntries(history, timing),
    readAttachmentMessageRefs(cwd, conversationId),
    geo.readMessageRefs(cwd, conversationId),
    geo,
  );
}

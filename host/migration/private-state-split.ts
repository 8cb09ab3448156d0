/*
 * Tests each old record against the messages of the conversations and collects the outcome in
 * memory. `Split.run` first creates empty files for every conversation and then goes through one
 * kind of record after another. Each step hands `choose` a test for its kind. `choose` combines
 * the test with the user's decisions, notes the assignments and issues, and returns the owners, to
 * whose files the step adds the record. Adding relies on the empty files, so they must come first.
 * All steps share the maps and lists of one `Split`, which is used for a single run.
 */
import { posix } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { parseCanvasContext } from '../../contracts/canvas.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import {
  type GeoInteractionRequest,
  type GeoInteractionResponse,
  parseGeoClientContextStructured,
  parseGeoInteractionRequestStructured,
  parseGeoInteractionResponseStructured,
} from '../../contracts/geo-interaction.ts';
import {
  anyText,
  digest,
  finite,
  integer,
  list,
  listOf,
  matching,
  members,
  oneOf,
  type Reader,
  text,
} from '../../contracts/parser-kit.ts';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import type { AttachmentMessageRef } from '../sessions/attachment-message-refs.ts';
import { workspaceCreationDigest } from '../util/workspace-metadata.ts';
import type { MessageEvidence } from './message-evidence.ts';
import {
  ATTACHMENT_INDEX,
  CANVAS_CONTEXTS,
  damagedMetadata,
  GEO_FOLDER,
  GEO_MESSAGE_REFS,
  TIMING_RECORDS,
} from './migration-files.ts';

/**
 * Divides the private records that earlier versions kept for a whole folder among its conversations. A conversation
 * gets a record only if its messages prove the connection, if there is provably no other conversation, or if the user
 * has confirmed one of the candidates. What is damaged, or belongs to none of them, stays in its old file, because it
 * must not keep the conversations closed. Nothing is read or written here.
 */

export interface PrivateStateIssue {
  /**
   * Derived from `file` and `key` alone, so a decision finds the same record again in a later run.
   */
  sourceId: string;
  file: string;
  /**
   * The record's own id or, for entries of a list, their position, such as `messageRefs/3`.
   */
  key: string;
  reason: string;
  /** The conversations whose messages contain the complete evidence. */
  candidates: string[];
}

/**
 * A record with two owners has two assignments with the same `sourceId`.
 */
export interface PrivateStateAssignment {
  sourceId: string;
  /** Null if the user isolated the record. */
  conversationId: string | null;
  /**
   * With `single-history` the messages were not tested, because there is no other conversation.
   * With `verified-bind` the user's choice was also among the candidates.
   */
  basis: 'explicit-isolation' | 'verified-bind' | 'single-history' | 'complete-message-evidence';
}

export interface PrivateStateSplit {
  files: { relative: string; value: unknown }[];
  /** The index of the folder's uploads, which its conversations continue to share. Null if there is none. */
  sharedAttachments: { version: 1; attachments: JsonRecord[] } | null;
  issues: PrivateStateIssue[];
  assignments: PrivateStateAssignment[];
}

export interface SplitInput {
  item: Pick<MigrationItem, 'decisions'>;
  /**
   * A decision counts only if its `reportDigest` equals this.
   */
  sourceDigest: string;
  histories: readonly MessageEvidence[];
  /** The records by the path of their file, in the order in which they were read. */
  metadata: ReadonlyMap<string, unknown>;
  /**
   * Also serves as the time at which requests without an answer are closed, and decides whether
   * they had expired by then.
   */
  preparedAt: string;
  /** Whether `histories` certainly contains every conversation of the folder. */
  singleHistoryProven: boolean;
}

/**
 * The longest id that the pattern admits has 36 characters: 4 for `att_` and 32 after it.
 */
const attachment = members({
  id: matching(/^att_[a-z0-9]{12,32}$/, 36),
  relativePath: anyText,
  sha256: digest,
});
const attachmentRef = members({ text: anyText, attachmentIds: list }, { timestamp: finite() });
/**
 * The time isn't part of this check. `splitMapReferences` takes it from the original entry.
 */
const geoRef = members({ text: anyText, contextIds: listOf(matching(/^geoctx_[A-Za-z0-9_-]{12,64}$/, 71)) });
/**
 * A `feature-id` needs nothing else, but an `id-field` must name its field.
 */
const idStrategy = (value: unknown) => {
  const { kind, field } = asRecord(value) ?? {};
  const isKnown = kind === 'feature-id' || (kind === 'id-field' && typeof field === 'string' && field !== '');
  return isKnown ? asRecord(value) : undefined;
};
/**
 * Used as a test. What gets stored is the original value.
 */
const provenance = members({
  idStrategy,
  sourceKind: oneOf(['resource']),
  geoResourceId: matching(/^geo_[a-f0-9]{16,64}$/, 68),
  sha256: digest,
  bytes: integer(0),
});
/**
 * Whether the end lies before the start is not checked here but in `splitTimings`.
 */
const timing = members({
  kind: oneOf(['tool', 'thinking']),
  sourceId: text(),
  startedAt: finite(0),
  endedAt: finite(0),
  durationMs: finite(0),
});

/** These only add something to a conversation, which is also complete without them. So nobody is asked about them. */
const SIDE_RECORDS: readonly string[] = [TIMING_RECORDS, CANVAS_CONTEXTS];

/** How many records are processed before the host can answer other requests again. */
const RECORDS_AT_ONCE = 500;

export function migratePrivateState(input: SplitInput): Promise<PrivateStateSplit> {
  return new Split(input).run();
}

/**
 * Returns what an earlier version has recorded of uploads in messages, each with a test whether a conversation has the
 * message.
 */
export function uploadsInMessages(index: unknown) {
  const { attachments, messageRefs = [] } = asRecord(index) ?? {};
  // Damaged uploads are missing from this map, so references to them are dropped below. If an id
  // occurs twice, the later upload counts.
  const uploads = new Map(valid(attachments, attachment).map(({ record }) => [record.id, record]));
  return valid(messageRefs, attachmentRef).flatMap(({ position, record }) => {
    const { text, timestamp, attachmentIds } = record;
    // One unknown upload invalidates the whole reference, since its evidence could no longer be
    // complete.
    if (!attachmentIds.every((id) => uploads.has(id as string))) return [];
    // This is compared with whole lines of the messages, so any change to the label or its
    // punctuation would lose the match.
    const names = (id: unknown) => `相对路径：${uploads.get(id as string)?.relativePath}`;
    const isIn = (history: MessageEvidence) =>
      history.hasUserMessage(
        (message) =>
          message.text === text &&
          isSameTime(message.timestamp, timestamp) &&
          attachmentIds.every((id) => message.attachmentIds.has(id) || message.attachmentLines.has(names(id))),
      );
    // `position` refers to the original list, even if damaged entries before it were skipped. So
    // this returns the entry as it was stored, not the result of the reader.
    return [{ position, ref: (messageRefs as AttachmentMessageRef[])[position] as AttachmentMessageRef, isIn }];
  });
}

/** Returns the present form of the index of a folder's uploads. */
export function sharedAttachments(
  attachments: readonly unknown[],
): NonNullable<PrivateStateSplit['sharedAttachments']> {
  const sound = attachments.filter(attachment) as JsonRecord[];
  // The null comes after the spread, so it replaces any conversation that the old entry names. The
  // uploads belong to the folder as a whole.
  return { version: 1, attachments: sound.map((upload) => ({ ...upload, sourceConversationId: null })) };
}

class Split {
  private readonly input: SplitInput;
  /**
   * By relative path. The values are changed in place until `run` returns them.
   */
  private readonly files = new Map<string, unknown>();
  private readonly issues: PrivateStateIssue[] = [];
  private readonly assignments: PrivateStateAssignment[] = [];
  /**
   * Counts the calls of `choose` across all kinds of records, so that many small files also lead
   * to pauses.
   */
  private chosen = 0;

  constructor(input: SplitInput) {
    this.input = input;
  }

  async run(): Promise<PrivateStateSplit> {
    // Every conversation gets these files, even if no record belongs to it. `append` and
    // `splitTimings` expect them to exist.
    for (const { conversationId } of this.input.histories) {
      this.set(conversationId, 'attachment-message-refs.json', { version: 1, refs: [] });
      this.set(conversationId, 'canvas-contexts.json', { version: 1, contexts: [] });
      this.set(conversationId, 'geo-interactions/message-refs.json', { version: 1, refs: [] });
      // Remains at the start of 1970 unless the conversation receives a timing.
      const updatedAt = new Date(0).toISOString();
      this.set(conversationId, 'timing-metrics.v1.json', { schemaVersion: 1, updatedAt, records: {} });
    }
    const sharedAttachments = await this.splitAttachments();
    await this.splitCanvasContexts();
    await this.splitMapContexts();
    await this.splitMapReferences();
    await this.splitMapRequests();
    await this.splitTimings();
    return {
      files: [...this.files].map(([relative, value]) => ({ relative, value })),
      sharedAttachments,
      issues: this.issues,
      assignments: this.assignments,
    };
  }

  private async splitAttachments(): Promise<PrivateStateSplit['sharedAttachments']> {
    const file = ATTACHMENT_INDEX;
    const index = this.input.metadata.get(file);
    if (index === undefined) return null;
    const { version, attachments } = asRecord(index) ?? {};
    // A missing index is normal, but one whose version or list is wrong stops the split. Single
    // damaged entries are merely skipped.
    if (version !== 1 || !Array.isArray(attachments)) throw damagedMetadata(file);
    for (const { position, ref, isIn } of uploadsInMessages(index)) {
      const owners = await this.choose(file, `messageRefs/${position}`, isIn);
      for (const owner of owners) this.append(owner, 'attachment-message-refs.json', 'refs', ref);
    }
    return sharedAttachments(attachments);
  }

  private async splitCanvasContexts(): Promise<void> {
    const file = CANVAS_CONTEXTS;
    for (const { record: context } of valid(this.input.metadata.get(file), parseCanvasContext)) {
      const { contextId } = context;
      const owners = await this.choose(file, contextId, (history) =>
        history.hasUserMessage(({ canvasIds }) => canvasIds.has(contextId)),
      );
      for (const owner of owners) this.append(owner, 'canvas-contexts.json', 'contexts', context);
    }
  }

  private async splitMapContexts(): Promise<void> {
    for (const { file, value, folder } of this.geoRecords('contexts', 'context.json')) {
      const context = parseGeoClientContextStructured(value).value;
      // The new path is built from the id, so the id must match the folder in which the record
      // lay. This also skips a context that can't be parsed.
      if (context?.contextId !== posix.basename(folder)) continue;
      const { contextId } = context;
      const owners = await this.choose(file, contextId, (history) =>
        history.hasUserMessage(({ geoIds }) => geoIds.has(contextId)),
      );
      const place = `geo-interactions/contexts/${contextId}`;
      const origin = this.input.metadata.get(`${folder}/provenance.json`);
      for (const owner of owners) {
        this.set(owner, `${place}/context.json`, context);
        // The context is kept even if its provenance is missing or damaged.
        if (provenance(origin)) this.set(owner, `${place}/provenance.json`, origin);
      }
    }
  }

  private async splitMapReferences(): Promise<void> {
    const file = GEO_MESSAGE_REFS;
    const { version, refs } = asRecord(this.input.metadata.get(file)) ?? {};
    // A missing file also ends here, because it has no version.
    if (version !== 1) return;
    for (const { position, record } of valid(refs, geoRef)) {
      const { text, contextIds } = record;
      // Keeps the entry as it was stored, including the time, which `geoRef` doesn't check.
      const ref = asRecord((refs as unknown[])[position]);
      const owners = await this.choose(file, `refs/${position}`, (history) =>
        history.hasUserMessage(
          (message) =>
            message.text === text &&
            isSameTime(message.timestamp, ref?.timestamp) &&
            contextIds.every((id) => message.geoIds.has(id)),
        ),
      );
      for (const owner of owners) this.append(owner, 'geo-interactions/message-refs.json', 'refs', ref);
    }
  }

  private async splitMapRequests(): Promise<void> {
    for (const { file, value, folder } of this.geoRecords('requests', 'request.json')) {
      const request = parseGeoInteractionRequestStructured(value).value;
      if (request?.requestId !== posix.basename(folder)) continue;
      const { requestId } = request;
      const answer = this.mapAnswer(`${folder}/response.json`, requestId);
      const contextId = answer && 'contextId' in answer ? answer.contextId : undefined;
      const owners = await this.choose(file, requestId, (history) => {
        // If there is an answer, the conversation must contain the same one, compared by digest.
        // Without an answer, a response with the request's id is enough.
        const isTold = history.hasMapResponse(
          (told) =>
            told.requestId === requestId &&
            (!answer || workspaceCreationDigest(told) === workspaceCreationDigest(answer)),
        );
        // The second proof is a user message that names the context created by the answer.
        return isTold || (contextId !== undefined && history.hasUserMessage(({ geoIds }) => geoIds.has(contextId)));
      });
      const place = `geo-interactions/requests/${requestId}`;
      for (const owner of owners) {
        this.set(owner, `${place}/request.json`, request);
        // Each owner gets a response next to the request, so no copied request remains open.
        this.set(owner, `${place}/response.json`, answer ?? unanswered(request, this.input.preparedAt));
      }
    }
  }

  /**
   * An answer that is damaged or belongs to another request is treated as if there were none.
   */
  private mapAnswer(file: string, requestId: string): GeoInteractionResponse | undefined {
    const { value } = parseGeoInteractionResponseStructured(this.input.metadata.get(file));
    return value?.requestId === requestId ? value : undefined;
  }

  private async splitTimings(): Promise<void> {
    const file = TIMING_RECORDS;
    const { schemaVersion, updatedAt, records } = asRecord(this.input.metadata.get(file)) ?? {};
    if (schemaVersion !== 1 || typeof updatedAt !== 'string') return;
    for (const [key, value] of Object.entries(asRecord(records) ?? {})) {
      const record = timing(value);
      // The key must agree with the record: a tool run with the source `a1` is stored under
      // `tool:a1`, a thought with that source under `a1`.
      const isNamed = record && key === (record.kind === 'tool' ? `tool:${record.sourceId}` : record.sourceId);
      if (!isNamed || record.endedAt < record.startedAt) continue;
      const owners = await this.choose(file, key, (history) => isTimed(history, key, record));
      for (const owner of owners) {
        const own = this.file(owner, 'timing-metrics.v1.json');
        own.updatedAt = updatedAt;
        // A plain assignment to a key such as `__proto__` would change the prototype instead of
        // adding an entry. The property must be enumerable to appear in the JSON.
        Object.defineProperty(own.records, key, { value, enumerable: true, configurable: true, writable: true });
      }
    }
  }

  /**
   * Returns the conversations that get a record. A history may exist twice, and then both conversations show what the
   * message names.
   */
  private async choose(file: string, key: string, test: (history: MessageEvidence) => boolean): Promise<string[]> {
    this.chosen += 1;
    // With 1200 records this pauses twice, after 500 and after 1000.
    if (this.chosen % RECORDS_AT_ONCE === 0) await nextTurn();
    const { item, sourceDigest, histories, singleHistoryProven } = this.input;
    const sourceId = `source_${workspaceCreationDigest([file, key])}`;
    // With a single proven history the test is skipped, so even a record that no message mentions
    // goes to it.
    const isSingle = singleHistoryProven && histories.length === 1;
    const candidates = histories.filter((history) => isSingle || test(history)).map((found) => found.conversationId);
    // If the record has changed since, the decision was about something else.
    const decision = item.decisions.findLast(
      (candidate) => candidate.sourceId === sourceId && candidate.reportDigest === sourceDigest,
    );
    // Isolation takes precedence over all evidence and raises no issue, since the user has already
    // answered.
    if (decision?.action === 'isolate') {
      this.assignments.push({ sourceId, conversationId: null, basis: 'explicit-isolation' });
      return [];
    }
    const isBound = decision?.action === 'bind';
    // A decision can't replace evidence. It selects among the candidates, so binding to any other
    // conversation yields no owner.
    const owners = isBound ? candidates.filter((id) => id === decision.conversationId) : candidates;
    const evidence = isSingle ? 'single-history' : 'complete-message-evidence';
    for (const conversationId of owners) {
      this.assignments.push({ sourceId, conversationId, basis: isBound ? 'verified-bind' : evidence });
    }
    // Without a decision all candidates are owners, so this concerns a binding that names none of
    // them. If `a` and `b` are candidates and the decision says `c`, the issue offers `a` and `b`.
    // A record without candidates raises no issue and stays in its old file.
    if (owners.length < 1 && candidates.length > 0 && !SIDE_RECORDS.includes(file)) {
      const reason = 'No unique complete message/resource association can be proven.';
      this.issues.push({ sourceId, file, key, reason, candidates });
    }
    return owners;
  }

  /**
   * `folder` lets the callers find the files that belong to the record, such as the response
   * beside a request.
   */
  private geoRecords(kind: string, name: string): { file: string; value: unknown; folder: string }[] {
    return [...this.input.metadata]
      .filter(([file]) => file.startsWith(`${GEO_FOLDER}/${kind}/`) && file.endsWith(`/${name}`))
      .map(([file, value]) => ({ file, value, folder: posix.dirname(file) }));
  }

  /**
   * Replaces what was there, unlike `append`.
   */
  private set(conversationId: string, name: string, value: unknown): void {
    this.files.set(`.brelk/conversations/${conversationId}/${name}`, value);
  }

  /**
   * The file must have been set before, because the result isn't checked for being undefined.
   */
  private file(conversationId: string, name: string): JsonRecord {
    return this.files.get(`.brelk/conversations/${conversationId}/${name}`) as JsonRecord;
  }

  private append(conversationId: string, name: string, member: string, value: unknown): void {
    (this.file(conversationId, name)[member] as unknown[]).push(value);
  }
}

/** Returns the undamaged records of a list, with their positions in it. */
function valid<T>(values: unknown, read: Reader<T>): { position: number; record: T }[] {
  // Positions are counted before anything is dropped. If the first of three entries is damaged,
  // the others keep 1 and 2, and so do the keys made from them.
  return (list(values) ?? []).flatMap((value, position) => {
    const record = read(value);
    return record === undefined ? [] : [{ position, record }];
  });
}

/** If the record has no time, every message with the same text matches. */
function isSameTime(first: string | undefined, second: unknown): boolean {
  // Both are compared as text, so the number 1700000000000 equals the string `1700000000000`. If
  // only the message lacks a time, they differ.
  return second === undefined || first === String(second);
}

/** Returns the outcome of a question on the map that nobody answered. */
function unanswered({ requestId, expiresAt }: GeoInteractionRequest, preparedAt: string): GeoInteractionResponse {
  // A request that expires exactly at the time of preparation counts as expired. An expired one is
  // completed at its expiry, an aborted one at the preparation.
  return Date.parse(expiresAt) <= Date.parse(preparedAt)
    ? { version: 1, requestId, status: 'expired', reason: 'timeout', completedAt: expiresAt }
    : { version: 1, requestId, status: 'aborted', reason: 'session_closed', completedAt: preparedAt };
}

/**
 * The history must cover the period before its content is asked. Thoughts are looked up by key,
 * tool runs by `sourceId`, because their key has the prefix `tool:`.
 */
function isTimed(
  history: MessageEvidence,
  key: string,
  { kind, sourceId, startedAt, endedAt }: { kind: string; sourceId: string; startedAt: number; endedAt: number },
): boolean {
  if (!history.covers(startedAt, endedAt)) return false;
  return kind === 'thinking' ? history.hasThought(key) : history.hasRun(sourceId, startedAt, endedAt);
}

import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { finite, members, oneOf, text } from '../../contracts/parser-kit.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { conflict, Failure } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { thinkingKey } from '../util/thinking-key.ts';
import { conversationStatePath } from '../util/workspace-metadata.ts';

const FILE_NAME = 'timing-metrics.v1.json';
const SCHEMA_VERSION = 1;
/** The whole file is written each time, and it grows for as long as people talk. */
const WRITE_PAUSE_MS = 1_000;

/** Times in milliseconds since the epoch. */
interface TimingRecord {
  kind: 'thinking' | 'tool';
  /** The tool call's id, or the record's own key. */
  sourceId: string;
  startedAt: number;
  endedAt: number;
  durationMs: number;
}

const timingRecord = members<TimingRecord>({
  kind: oneOf(['thinking', 'tool']),
  sourceId: text(),
  startedAt: finite(0),
  endedAt: finite(0),
  durationMs: finite(0),
});

/**
 * How long each answer of a conversation thought and how long each tool ran. The agent's history doesn't say it, so it is kept
 * beside, and put back onto the messages whenever a history is read. A live session is its only writer, and calls `save` at its
 * end.
 */
export class TimingMetricsStore {
  private readonly scope: { cwd: string; conversationId: string };
  private readonly records: Map<string, TimingRecord>;
  private saving: NodeJS.Timeout | undefined;

  /** Fails for a damaged file, which then stays as it is. */
  constructor(directory: string, conversationId: string) {
    this.scope = { cwd: directory, conversationId };
    this.records = readRecords(this.file());
  }

  /** Gives the message with its thinking time; one that didn't think comes back unchanged. */
  recordThinking(message: JsonRecord, startedAt: number, endedAt: number, durationMs: number): JsonRecord {
    if (!hasThinking(message)) return message;
    const key = thinkingKey(message);
    this.record(key, { kind: 'thinking', sourceId: key, startedAt, endedAt, durationMs });
    return withThinkingTime(message, { startedAt, durationMs });
  }

  recordTool(toolCallId: string, startedAt: number, endedAt: number, durationMs: number): void {
    if (toolCallId === '') return;
    this.record(toolKey(toolCallId), { kind: 'tool', sourceId: toolCallId, startedAt, endedAt, durationMs });
  }

  enrichToolResult(message: JsonRecord): JsonRecord {
    const run = this.records.get(toolKey(message.toolCallId));
    if (run?.kind !== 'tool') return message;
    return { ...message, startedAt: run.startedAt, durationMs: run.durationMs };
  }

  /** The entries with their times; an entry without any is given on as it is. */
  enrichEntries(entries: readonly JsonRecord[]): JsonRecord[] {
    if (this.records.size === 0) return [...entries];
    return entries.map((entry) => {
      const message = asRecord(entry.message);
      const enriched = message && this.enrichMessage(message);
      return enriched === message ? entry : { ...entry, message: enriched };
    });
  }

  private enrichMessage(message: JsonRecord): JsonRecord {
    if (message.role === 'toolResult') {
      const { durationMs } = message;
      const enriched = this.enrichToolResult(message);
      return enriched === message || durationMs === undefined ? enriched : { ...enriched, durationMs };
    }
    if (message.role !== 'assistant' || !hasThinking(message)) return message;
    const thought = this.records.get(thinkingKey(message));
    return thought?.kind === 'thinking' ? withThinkingTime(message, thought) : message;
  }

  private record(key: string, record: TimingRecord): void {
    // A clock that was set back would otherwise leave a file that nobody reads again.
    this.records.set(key, { ...record, endedAt: Math.max(record.startedAt, record.endedAt) });
    this.saving ??= setTimeout(() => this.save(), WRITE_PAUSE_MS);
  }

  /** Writes what is new. Records that can't be written still count, and reach the file with the next one. */
  save(): void {
    if (!this.saving) return;
    clearTimeout(this.saving);
    this.saving = undefined;
    try {
      const file = this.file();
      if (lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) {
        throw new Failure('Timing metadata file cannot be a symbolic link');
      }
      const updatedAt = new Date().toISOString();
      writeJsonAtomic(file, { schemaVersion: SCHEMA_VERSION, updatedAt, records: Object.fromEntries(this.records) });
    } catch (error) {
      logHostError('timing_metrics_write_failed', error, { conversationId: this.scope.conversationId });
    }
  }

  private file(): string {
    return join(conversationStatePath(this.scope), FILE_NAME);
  }
}

function readRecords(file: string): Map<string, TimingRecord> {
  const { schemaVersion, records } = readJsonObject(file, { schemaVersion: SCHEMA_VERSION, records: {} });
  const listed = asRecord(records);
  if (schemaVersion !== SCHEMA_VERSION || !listed) throw conflict('metadata_corrupt', 'Timing metadata is corrupt.');
  return new Map(
    Object.entries(listed).map(([key, value]) => {
      const record = timingRecord(value);
      if (!record) throw conflict('metadata_corrupt', 'Timing metadata record is corrupt.');
      return [key, record];
    }),
  );
}

function toolKey(toolCallId: unknown): string {
  return `tool:${toolCallId}`;
}

/** The same for a message in an event and in the file, whose members stand in the same order. */
function hasThinking({ content }: JsonRecord): boolean {
  return Array.isArray(content) && content.some(isThinking);
}

function isThinking(block: unknown): boolean {
  return asRecord(block)?.type === 'thinking';
}

/** A duration that the message has already is kept. */
function withThinkingTime(
  message: JsonRecord,
  { startedAt, durationMs }: Pick<TimingRecord, 'startedAt' | 'durationMs'>,
): JsonRecord {
  const content = [...(Array.isArray(message.content) ? message.content : [])];
  const known = content.filter(isThinking).find((block) => typeof block.durationMs === 'number');
  const first = content.findIndex(isThinking);
  content[first] = { ...content[first], startedAt, durationMs: known?.durationMs ?? durationMs };
  return { ...message, content };
}

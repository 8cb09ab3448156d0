import { existsSync, lstatSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { finite, members, oneOf, text } from '../../contracts/parser-kit.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { askDrives, isSilent } from '../../node/drives.ts';
import { Failure } from '../../node/failure.ts';
import { isUnreadable, readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { putDamagedAside } from '../util/damaged-record.ts';
import { thinkingKey } from '../util/thinking-key.ts';
import { conversationStatePath, WORKSPACE_MANIFEST } from '../util/workspace-metadata.ts';

const FILE_NAME = 'timing-metrics.v1.json';
const SCHEMA_VERSION = 1;
/**
 * The whole file is written each time, and it grows for as long as the conversation does. If its drive loses the
 * connection at that moment, everybody waits.
 */
const WRITE_PAUSE_MS = 30_000;

/** All times are in milliseconds since the epoch. */
interface TimingRecord {
  kind: 'thinking' | 'tool';
  /** The id of the tool call, or the key of the message. */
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
 * How long the model thought for each answer of a conversation, and how long each tool ran. The agent's history doesn't
 * contain this, so it is stored separately and added to the messages whenever a history is read. A live session is the
 * only writer, and calls `end` at its end.
 */
export class TimingMetricsStore {
  private readonly scope: { cwd: string; conversationId: string };
  private records = new Map<string, TimingRecord>();
  private saving: NodeJS.Timeout | undefined;
  /** Whether the records in the file are among these. If it couldn't be read, it is read again before it is written. */
  private isLoaded = false;
  /** Whether something in the file can't be used, so that it must not be replaced. */
  private isDamaged = false;

  constructor(directory: string, conversationId: string) {
    this.scope = { cwd: directory, conversationId };
    this.load();
  }

  private load(): void {
    const stored = readRecords(this.file());
    if (!stored) return;
    this.records = new Map([...stored.records, ...this.records]);
    this.isDamaged = stored.isDamaged;
    this.isLoaded = true;
  }

  /**
   * Records how long the model thought, and returns the message with that time. A message without thinking is returned
   * unchanged.
   */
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

  /** Returns the entries with their times. An entry without any is returned unchanged. */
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
    // If the clock was set back, the end would otherwise be before the start, and the file could never be read again.
    this.records.set(key, { ...record, endedAt: Math.max(record.startedAt, record.endedAt) });
    this.saving ??= setTimeout(() => this.saveIfReached(), WRITE_PAUSE_MS);
  }

  /** The drive with the folder may have lost its connection while the agent works. */
  private async saveIfReached(): Promise<void> {
    const { cwd } = this.scope;
    await askDrives([cwd]);
    if (this.saving && isSilent(cwd)) this.saving = setTimeout(() => this.saveIfReached(), WRITE_PAUSE_MS);
    else this.save();
  }

  /** Also an agent that ends because its drive hangs must hold up nobody else. */
  async end(): Promise<void> {
    if (!this.saving) return;
    await askDrives([this.scope.cwd]);
    this.save();
  }

  /** Writes new records. If that fails, they still count and are written together with the next one. */
  save(): void {
    if (!this.saving) return;
    clearTimeout(this.saving);
    this.saving = undefined;
    // While a drive is away, the folder in which it appears must stay empty, because that is how it is recognised.
    if (isSilent(this.scope.cwd) || !existsSync(join(this.scope.cwd, WORKSPACE_MANIFEST))) return;
    try {
      const file = this.file();
      if (lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink()) {
        throw new Failure('Timing metadata file cannot be a symbolic link');
      }
      if (!this.isLoaded) this.load();
      if (!this.isLoaded) throw new Failure(`${file} can’t be read.`);
      if (this.isDamaged) putDamagedAside(file);
      this.isDamaged = false;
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

/** Damaged records are left out. Returns nothing if the file can't be read now. */
function readRecords(file: string): { records: Map<string, TimingRecord>; isDamaged: boolean } | undefined {
  const records = new Map<string, TimingRecord>();
  try {
    const { schemaVersion, records: stored } = readJsonObject(file, { schemaVersion: SCHEMA_VERSION, records: {} });
    const listed = Object.entries((schemaVersion === SCHEMA_VERSION && asRecord(stored)) || {});
    for (const [key, value] of listed) {
      const record = timingRecord(value);
      if (record) records.set(key, record);
    }
    const isWhole = schemaVersion === SCHEMA_VERSION && asRecord(stored) !== undefined;
    return { records, isDamaged: !isWhole || records.size < listed.length };
  } catch (error) {
    return isUnreadable(error) ? undefined : { records, isDamaged: true };
  }
}

function toolKey(toolCallId: unknown): string {
  return `tool:${toolCallId}`;
}

function hasThinking({ content }: JsonRecord): boolean {
  return Array.isArray(content) && content.some(isThinking);
}

function isThinking(block: unknown): boolean {
  return asRecord(block)?.type === 'thinking';
}

/** If the message already has a duration, that is kept. */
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

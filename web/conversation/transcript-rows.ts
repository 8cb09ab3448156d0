import { messageOutcome } from '../../contracts/run-feedback.ts';
import type { LiveOverlay } from '../runtime/conversation-store.ts';
import {
  contentParts,
  reasoningDurationMs,
  reasoningText,
  type TranscriptEntry,
  type TranscriptMessage,
  visibleMessageText,
} from '../runtime/transcript.ts';
import type { CitationProjection } from './citation-projection.ts';
import type { ThreadActivity } from './execution-timing.ts';
import type { CollectedToolCalls, ToolCallView } from './tool-calls.ts';
import { uncertainToolOutcome } from './tool-text.ts';

/** The thread as a list of messages, with the agent's activities between them. */

interface MessageRow {
  readonly kind: 'message';
  readonly message: TranscriptMessage;
  /** The message's place in the transcript. For a live row, this is the place that it will have. */
  readonly index: number;
  /** Absent if the transcript doesn't contain the message yet. */
  readonly entry?: TranscriptEntry;
  readonly streaming?: boolean;
  /** An earlier tool call may have taken effect without confirming it. */
  readonly unconfirmedTool?: boolean;
  /** The answer failed, and the agent has already tried again by itself. */
  readonly wasRetried?: boolean;
}

interface ActivityRow {
  readonly kind: 'activity';
  readonly activity: ThreadActivity;
}

interface ExecutionRow {
  readonly kind: 'execution';
  readonly id: string;
  /** The place that the next message has or will have in the transcript. */
  readonly index: number;
  readonly activities: readonly ThreadActivity[];
  readonly startedAt: number | null;
}

type TranscriptRow = MessageRow | ActivityRow;

/** Returns the rows for everything in the transcript. */
export function transcriptRows(
  entries: readonly TranscriptEntry[],
  { byEntry }: CollectedToolCalls,
  projections: ReadonlyMap<TranscriptEntry, CitationProjection>,
): TranscriptRow[] {
  const rows: TranscriptRow[] = [];
  let isUnconfirmed = false;
  entries.forEach((entry, index) => {
    const { message } = entry;
    if (!message) return;
    if (message.role === 'user') {
      isUnconfirmed = false;
      rows.push({ kind: 'message', message, index, entry });
    } else if (message.role === 'toolResult') {
      isUnconfirmed ||= uncertainToolOutcome(message) === 'unknown';
    } else if (message.role === 'assistant') {
      const text = reasoningText(message);
      if (text) {
        const startedAt = contentParts(message).find(({ type }) => type === 'thinking')?.startedAt ?? null;
        const durationMs = reasoningDurationMs(message) ?? null;
        rows.push(activity(`thinking-${index}`, { thinking: { text, active: false, startedAt, durationMs } }));
      }
      if (hasSomethingToSay(message, projections.get(entry))) {
        const wasRetried = messageOutcome(message)?.status === 'failed' && isFollowedByAnswer(entries, index);
        rows.push({ kind: 'message', message, index, entry, unconfirmedTool: isUnconfirmed, wasRetried });
      }
    }
    rows.push(...(byEntry.get(entry) ?? []).map(toolRow));
  });
  return rows;
}

/**
 * Returns the message that still lacks an answer: a question, or a tool call or its result. During a run, the answer may
 * just not have arrived yet. An answer that broke off doesn't count, because only this page has it, and only until it is
 * loaded again.
 */
export function unansweredMessage(entries: readonly TranscriptEntry[]): TranscriptMessage | undefined {
  const last = entries.findLast(({ message }) => isOfRun(message?.role) && !message?.isUnfinished)?.message;
  if (last?.role !== 'assistant') return last;
  const isCalling = contentParts(last).some(({ type }) => type === 'toolCall');
  return !messageOutcome(last) && isCalling ? last : undefined;
}

/** Whether the user stopped the last run. Messages that were waiting for its end are then left unanswered. */
export function wasStoppedBefore(entries: readonly TranscriptEntry[]): boolean {
  const answer = entries.findLast(({ message }) => message?.role === 'assistant')?.message;
  return messageOutcome(answer)?.status === 'cancelled';
}

function isOfRun(role: string | undefined): boolean {
  return role === 'user' || role === 'assistant' || role === 'toolResult';
}

function isFollowedByAnswer(entries: readonly TranscriptEntry[], index: number): boolean {
  const roles = entries.slice(index + 1).map(({ message }) => message?.role);
  return roles.find((role) => role === 'user' || role === 'assistant') === 'assistant';
}

function hasSomethingToSay(message: TranscriptMessage, projection: CitationProjection | undefined): boolean {
  return Boolean(
    messageOutcome(message) || message.leftOut || visibleMessageText(message) || projection?.citations.length,
  );
}

/**
 * Returns the rows for what is happening now. They have the same keys as later in the transcript, so that they needn't
 * be drawn again once they are part of it.
 */
export function liveRows(
  live: LiveOverlay,
  entryCount: number,
  liveOnly: readonly ToolCallView[],
): readonly TranscriptRow[] {
  const rows: TranscriptRow[] = [];
  const { optimisticPrompt: prompt, streamingText, streamingThinking } = live;
  let index = entryCount;
  if (prompt) {
    const message = { role: 'user', content: prompt.message, attachmentIds: prompt.attachmentIds };
    rows.push({ kind: 'message', message, index });
    index += 1;
  }
  if (isReasoningDue(live)) {
    if (streamingThinking || !streamingText) {
      const { thinkingStartedAt: startedAt, thinkingDurationMs: durationMs } = live;
      const thinking = { text: streamingThinking, active: !streamingText, startedAt, durationMs };
      rows.push(activity(`thinking-${index}`, { thinking }));
    }
    if (streamingText) {
      const message = { role: 'assistant', content: [{ type: 'text', text: streamingText }] };
      rows.push({ kind: 'message', message, index, streaming: true });
    }
  }
  return [...rows, ...liveOnly.map(toolRow)];
}

export function isReasoningDue({ active, thinkingStartedAt, streamingThinking, streamingText }: LiveOverlay): boolean {
  return active && (thinkingStartedAt !== null || streamingThinking !== '' || streamingText !== '');
}

function toolRow(tool: ToolCallView): ActivityRow {
  return activity(`tool-${tool.id}`, { tool });
}

function activity(
  id: string,
  content: Omit<Extract<ThreadActivity, { tool?: undefined }>, 'id'> | { readonly tool: ToolCallView },
): ActivityRow {
  return { kind: 'activity', activity: { id, ...content } };
}

export interface GroupedRows {
  readonly rows: readonly (MessageRow | ExecutionRow)[];
  /** The place after the last message in the transcript. */
  readonly nextPlace: number;
  /** The time of the last message, if it is the user's. */
  readonly askedAt: number | null;
  readonly isAnswerDue: boolean;
}

const NOTHING: GroupedRows = { rows: [], nextPlace: 0, askedAt: null, isAnswerDue: true };

/**
 * Groups the agent's activities between messages. The first group after a prompt is timed from the prompt. With
 * `before`, continues from rows that are already grouped.
 */
export function groupTranscriptRows(rows: readonly TranscriptRow[], before: GroupedRows = NOTHING): GroupedRows {
  const grouped = [...before.rows];
  let { nextPlace, askedAt, isAnswerDue } = before;
  let activities: ThreadActivity[] | undefined;
  for (const row of rows) {
    if (row.kind === 'message') {
      activities = undefined;
      grouped.push(row);
      nextPlace = row.index + 1;
      isAnswerDue = row.message.role === 'user';
      const { timestamp } = row.message;
      askedAt = isAnswerDue && typeof timestamp === 'number' && timestamp >= 0 ? timestamp : null;
      continue;
    }
    if (!activities) {
      const last = grouped.at(-1);
      const group = last?.kind === 'execution' ? last : undefined;
      if (group) grouped.pop();
      activities = [...(group?.activities ?? [])];
      const opened = { kind: 'execution', id: `execution-${nextPlace}`, index: nextPlace, startedAt: askedAt } as const;
      grouped.push({ ...(group ?? opened), activities });
    }
    activities.push(row.activity);
  }
  return { rows: grouped, nextPlace, askedAt, isAnswerDue };
}

/** Adds a group at the end that shows the agent at work, even if it hasn't done anything yet. */
export function withPendingGroup(grouped: GroupedRows, runStartedAt: number | null): GroupedRows['rows'] {
  const { rows, nextPlace, askedAt, isAnswerDue } = grouped;
  if (rows.at(-1)?.kind === 'execution') return rows;
  const startedAt = askedAt ?? (isAnswerDue ? runStartedAt : null);
  return [...rows, { kind: 'execution', id: `execution-${nextPlace}`, index: nextPlace, activities: [], startedAt }];
}

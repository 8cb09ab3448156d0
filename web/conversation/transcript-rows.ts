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

/** The thread as a list: messages, and between them what the agent did. */

interface MessageRow {
  readonly kind: 'message';
  readonly message: TranscriptMessage;
  /** Its place in the transcript, for a live row the one that it will have. */
  readonly index: number;
  /** Absent for what the transcript doesn't hold yet. */
  readonly entry?: TranscriptEntry;
  readonly streaming?: boolean;
  /** A tool before it may have done its work without saying so. */
  readonly unconfirmedTool?: boolean;
  /** It failed, and the agent has tried again by itself. */
  readonly wasRetried?: boolean;
}

interface ActivityRow {
  readonly kind: 'activity';
  readonly activity: ThreadActivity;
}

interface ExecutionRow {
  readonly kind: 'execution';
  readonly id: string;
  /** The place in the transcript of the message that may follow it. */
  readonly index: number;
  readonly activities: readonly ThreadActivity[];
  readonly startedAt: number | null;
}

type TranscriptRow = MessageRow | ActivityRow;

/** The rows of everything that is in the transcript. */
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
 * The message after which an answer is missing: a question, a tool call or its result, or an answer that broke off. While a run
 * goes on it is only not there yet.
 */
export function unansweredMessage(entries: readonly TranscriptEntry[]): TranscriptMessage | undefined {
  const last = entries.findLast(({ message }) => isOfRun(message?.role))?.message;
  if (last?.role !== 'assistant') return last;
  const isCalling = contentParts(last).some(({ type }) => type === 'toolCall');
  return !messageOutcome(last) && (last.isUnfinished || isCalling) ? last : undefined;
}

/** Stopping a run leaves the messages that waited for its end unanswered: nothing was written for them. */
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
  return Boolean(messageOutcome(message) || visibleMessageText(message) || projection?.citations.length);
}

/**
 * The rows of what is being said and done now. They are named as they will be in the transcript, so that nothing is drawn
 * anew when they get there.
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
  /** In the transcript, behind the last message. */
  readonly nextPlace: number;
  /** When the user spoke, if nobody has since. */
  readonly askedAt: number | null;
  readonly isAnswerDue: boolean;
}

const NOTHING: GroupedRows = { rows: [], nextPlace: 0, askedAt: null, isAnswerDue: true };

/**
 * Joins what the agent did between two messages. The first group after a prompt counts from the prompt. Given what was grouped
 * `before`, it goes on from there.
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

/** The rows with a group at the end in which the agent can be seen to work, even before it has done anything. */
export function withPendingGroup(grouped: GroupedRows, runStartedAt: number | null): GroupedRows['rows'] {
  const { rows, nextPlace, askedAt, isAnswerDue } = grouped;
  if (rows.at(-1)?.kind === 'execution') return rows;
  const startedAt = askedAt ?? (isAnswerDue ? runStartedAt : null);
  return [...rows, { kind: 'execution', id: `execution-${nextPlace}`, index: nextPlace, activities: [], startedAt }];
}

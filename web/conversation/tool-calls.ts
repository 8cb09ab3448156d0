import type { JsonRecord } from '../../contracts/common.ts';
import type { ToolExecution, ToolExecutions } from '../runtime/tool-execution-store.ts';
import { contentParts, type TranscriptEntry, type TranscriptMessage } from '../runtime/transcript.ts';

/** A tool call as the thread and its cards show it. */
export interface ToolCallView {
  readonly id: string;
  /** Empty if unknown. */
  readonly name: string;
  readonly args: JsonRecord;
  /** While the call is running, this is its output so far. */
  readonly result?: unknown;
  readonly isError?: boolean;
  readonly startedAt?: number;
  readonly durationMs?: number;
  readonly argumentChars?: number;
  readonly status: ToolExecution['status'];
}

export interface CollectedToolCalls {
  /** The calls shown below each entry of the transcript. */
  readonly byEntry: ReadonlyMap<TranscriptEntry, readonly ToolCallView[]>;
  /** The calls that aren't in the transcript yet. */
  readonly liveOnly: readonly ToolCallView[];
}

const NO_ARGUMENTS: JsonRecord = {};

/** Combines each call in the transcript with its result and with what the page has seen of it, as far as they exist. */
export function collectToolCalls(
  entries: readonly TranscriptEntry[],
  executions: ToolExecutions | undefined,
): CollectedToolCalls {
  const results = new Map<string, { entry: TranscriptEntry; message: TranscriptMessage }>();
  for (const entry of entries) {
    const { message } = entry;
    if (message?.role === 'toolResult' && message.toolCallId) results.set(message.toolCallId, { entry, message });
  }

  const byEntry = new Map<TranscriptEntry, readonly ToolCallView[]>();
  const seen = new Set<string>();
  for (const entry of entries) {
    if (entry.message?.role !== 'assistant') continue;
    const calls = contentParts(entry.message).flatMap(({ type, id, name, arguments: args }) => {
      if (type !== 'toolCall' || !id) return [];
      seen.add(id);
      return viewOf(id, executions?.get(id), results.get(id)?.message, { name, args });
    });
    if (calls.length > 0) byEntry.set(entry, calls);
  }

  const liveOnly: ToolCallView[] = [];
  for (const execution of executions?.values() ?? []) {
    const { toolCallId } = execution;
    if (seen.has(toolCallId)) continue;
    seen.add(toolCallId);
    const call = viewOf(toolCallId, execution);
    const entry = results.get(toolCallId)?.entry;
    if (entry) byEntry.set(entry, [call]);
    else liveOnly.push(call);
  }
  for (const [id, { entry, message }] of results) {
    if (!seen.has(id)) byEntry.set(entry, [viewOf(id, undefined, message, { name: message.toolName })]);
  }
  return { byEntry, liveOnly };
}

function viewOf(
  id: string,
  execution?: ToolExecution,
  message?: TranscriptMessage,
  call: { readonly name?: string; readonly args?: JsonRecord } = {},
): ToolCallView {
  const recorded = message?.isError ? 'error' : message ? 'completed' : 'running';
  return {
    id,
    name: execution?.toolName ?? call.name ?? '',
    args: execution?.args ?? call.args ?? NO_ARGUMENTS,
    result: execution?.result ?? execution?.partialResult ?? (message && resultOf(message)),
    isError: execution?.isError ?? message?.isError,
    startedAt: execution?.startedAt ?? message?.startedAt,
    durationMs: execution?.durationMs ?? message?.durationMs,
    argumentChars: execution?.argumentChars,
    status: execution?.status ?? recorded,
  };
}

/** Return the same object each time, so that the card of an unchanged call doesn't render again. */
const recordedResults = new WeakMap<TranscriptMessage, { content: unknown; details: unknown }>();

function resultOf(message: TranscriptMessage) {
  const { content, details } = message;
  const result = recordedResults.get(message) ?? { content, details };
  recordedResults.set(message, result);
  return result;
}

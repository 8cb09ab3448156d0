import type { JsonRecord } from '../../contracts/common.ts';
import { createStore } from './create-store.ts';

/** A tool call as the page has followed it. */
export interface ToolExecution {
  readonly toolCallId: string;
  readonly toolName?: string;
  readonly args?: JsonRecord;
  /** How much of the arguments the model has written so far. */
  readonly argumentChars?: number;
  readonly status: 'preparing' | 'running' | 'completed' | 'error';
  readonly startedAt?: number;
  readonly endedAt?: number;
  readonly durationMs?: number;
  readonly partialResult?: unknown;
  /** The model reads its `content`, while views and canvases show its `details`. */
  readonly result?: unknown;
  readonly isError?: boolean;
}

export type ToolEnd = Pick<ToolExecution, 'toolName' | 'result' | 'isError' | 'startedAt' | 'endedAt' | 'durationMs'>;

const RECENT_CALLS = 32;

/**
 * The tool calls of one conversation, oldest first. A change copies only the newest of them, however many there are.
 */
export class ToolExecutions {
  private readonly earlier: ReadonlyMap<string, ToolExecution>;
  private readonly recent: ReadonlyMap<string, ToolExecution>;

  constructor(earlier: ReadonlyMap<string, ToolExecution> = new Map(), recent: typeof earlier = new Map()) {
    this.earlier = earlier;
    this.recent = recent;
  }

  get(toolCallId: string): ToolExecution | undefined {
    return this.recent.get(toolCallId) ?? this.earlier.get(toolCallId);
  }

  *values(): Generator<ToolExecution> {
    for (const [id, execution] of this.earlier) yield this.recent.get(id) ?? execution;
    for (const [id, execution] of this.recent) if (!this.earlier.has(id)) yield execution;
  }

  with(execution: ToolExecution): ToolExecutions {
    const { toolCallId } = execution;
    if (this.recent.size < RECENT_CALLS || this.recent.has(toolCallId)) {
      return new ToolExecutions(this.earlier, new Map(this.recent).set(toolCallId, execution));
    }
    return new ToolExecutions(new Map([...this.earlier, ...this.recent]), new Map([[toolCallId, execution]]));
  }
}

interface ToolExecutionState {
  readonly bySession: Readonly<Record<string, ToolExecutions>>;
}

/** The tool calls of every conversation that the page follows. */
export class ToolExecutionStore {
  private readonly store = createStore<ToolExecutionState>({ bySession: {} });
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;
  private readonly now: () => number;

  constructor(now: () => number = Date.now) {
    this.now = now;
  }

  /** A member set to undefined is cleared. */
  patch(conversationId: string, toolCallId: string, changes: Partial<ToolExecution>): void {
    if (!toolCallId) return;
    const executions = this.get().bySession[conversationId] ?? new ToolExecutions();
    const execution = { status: 'running' as const, ...executions.get(toolCallId), ...changes, toolCallId };
    this.set(conversationId, executions.with(execution));
  }

  started(conversationId: string, execution: ToolExecution): void {
    const startedAt = execution.startedAt ?? this.now();
    this.patch(conversationId, execution.toolCallId, { ...execution, startedAt });
  }

  preparing(conversationId: string, execution: ToolExecution): void {
    const argumentChars = execution.argumentChars ?? 0;
    this.patch(conversationId, execution.toolCallId, { ...execution, status: 'preparing', argumentChars });
  }

  argumentsUpdated(
    conversationId: string,
    toolCallId: string,
    update: Pick<ToolExecution, 'toolName' | 'args'> & { readonly argumentChars: number },
  ): void {
    const known = this.find(conversationId, toolCallId);
    this.patch(conversationId, toolCallId, {
      toolName: update.toolName ?? known?.toolName,
      args: update.args ?? known?.args,
      argumentChars: (known?.argumentChars ?? 0) + update.argumentChars,
      // The last piece of the arguments may arrive when the call is already running or has even ended.
      status: known && known.status !== 'preparing' ? known.status : 'preparing',
    });
  }

  updated(conversationId: string, toolCallId: string, partialResult: unknown): void {
    this.patch(conversationId, toolCallId, { partialResult });
  }

  ended(conversationId: string, toolCallId: string, end: ToolEnd): void {
    this.patch(conversationId, toolCallId, endedExecution(end, this.find(conversationId, toolCallId), this.now()));
  }

  /** Replaces everything known about the conversation by these calls, all of which have ended. */
  replace(conversationId: string, ends: ReadonlyMap<string, ToolEnd>): void {
    const executions = [...ends].map(
      ([toolCallId, end]) => [toolCallId, { toolCallId, ...endedExecution(end) }] as const,
    );
    this.set(conversationId, new ToolExecutions(new Map(executions)));
  }

  dropSession(conversationId: string): void {
    const { [conversationId]: dropped, ...others } = this.get().bySession;
    if (dropped) this.store.set({ bySession: others });
  }

  private find(conversationId: string, toolCallId: string): ToolExecution | undefined {
    return this.get().bySession[conversationId]?.get(toolCallId);
  }

  private set(conversationId: string, executions: ToolExecutions): void {
    this.store.set(({ bySession }) => ({ bySession: { ...bySession, [conversationId]: executions } }));
  }
}

/** Without `now`, the call ended at some unknown earlier time. */
function endedExecution(end: ToolEnd, known?: ToolExecution, now?: number) {
  const { toolName, result, isError } = end;
  const endedAt = end.endedAt ?? now;
  const startedAt = end.startedAt ?? known?.startedAt;
  const isMeasured = startedAt !== undefined && endedAt !== undefined;
  const durationMs = end.durationMs ?? (isMeasured ? Math.max(0, endedAt - startedAt) : undefined);
  const status: ToolExecution['status'] = isError ? 'error' : 'completed';
  return { toolName, result, isError, startedAt, endedAt, durationMs, status };
}

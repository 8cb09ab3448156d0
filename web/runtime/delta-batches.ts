/*
 * Queues actions in `take`, merged by conversation or tool call, and hands them to `apply` in one
 * call. The first action taken schedules a frame. `flush` delivers the queue, at that frame or
 * earlier, and `drop` discards it.
 */
import type { AppAction, StreamDelta, ToolArguments } from './actions.ts';
import { onNextFrame } from './next-frame.ts';

/**
 * Collects the pieces of answers and of tool arguments until the next frame, so that views render once a frame however
 * fast an agent writes.
 */
export class DeltaBatches {
  private readonly apply: (actions: readonly AppAction[]) => void;
  private readonly texts = new Map<string, StreamDelta[]>();
  private readonly toolArguments = new Map<string, ToolArguments>();
  private cancelFrame: (() => void) | undefined;

  constructor(apply: (actions: readonly AppAction[]) => void) {
    this.apply = apply;
  }

  /** Returns false for actions that aren't batched. */
  take(action: AppAction): boolean {
    if (action.type === 'conversation/streamDelta') this.takeText(action);
    else if (action.type === 'tool/argumentsUpdated') this.takeArguments(action);
    else return false;
    this.cancelFrame ??= onNextFrame(() => this.flush());
    return true;
  }

  flush(): void {
    const actions = [...[...this.texts.values()].flat(), ...this.toolArguments.values()];
    // The queue is emptied before `apply` runs, so an action taken meanwhile starts a new batch
    // with its own frame.
    this.drop();
    if (actions.length > 0) this.apply(actions);
  }

  drop(): void {
    this.cancelFrame?.();
    this.cancelFrame = undefined;
    this.texts.clear();
    this.toolArguments.clear();
  }

  private takeText(action: StreamDelta): void {
    const pending = this.texts.get(action.sessionId) ?? [];
    const last = pending.at(-1);
    // Joins only neighbours of the same channel, so thinking, text, thinking stays three actions
    // in that order. The text is added to the copy made below, not to the caller's action.
    if (last?.channel === action.channel) last.delta += action.delta;
    else this.texts.set(action.sessionId, [...pending, { ...action }]);
  }

  private takeArguments(action: ToolArguments): void {
    const key = `${action.sessionId}:${action.toolCallId}`;
    const pending = this.toolArguments.get(key);
    // Pieces of 3 and 4 characters add up to 7, while name and arguments keep their latest known
    // value.
    this.toolArguments.set(key, {
      ...action,
      toolName: action.toolName ?? pending?.toolName,
      args: action.args ?? pending?.args,
      argumentChars: (pending?.argumentChars ?? 0) + action.argumentChars,
    });
  }
}

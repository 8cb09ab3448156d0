/*
 * Defines the activities of a group and works out their common timing. An active result carries a
 * start to count from, and a finished one a duration; both are null if the times don't suffice.
 */
import type { ToolCallView } from './tool-calls.ts';

/** An activity of the agent between two messages: a piece of reasoning or a tool call. */
export type ThreadActivity =
  | { readonly id: string; readonly thinking: ThinkingActivity; readonly tool?: undefined }
  | { readonly id: string; readonly tool: ToolCallView; readonly thinking?: undefined };

export interface ThinkingActivity {
  readonly text: string;
  readonly active: boolean;
  readonly startedAt: number | null;
  readonly durationMs: number | null;
}

interface ExecutionTiming {
  readonly active: boolean;
  readonly startedAt: number | null;
  readonly durationMs: number | null;
}

/**
 * Returns how long a group of activities took. If some of its times are unknown, it returns no duration rather than a
 * wrong one.
 */
export function executionTiming(
  activities: readonly ThreadActivity[],
  running: boolean,
  pending: boolean,
  groupStart: number | null,
): ExecutionTiming {
  // Pending counts as activity even in an empty group, but neither matters once the group is no
  // longer running.
  const active = running && (pending || activities.some(isActive));
  const unknown = { active, startedAt: null, durationMs: null };
  if (active && groupStart !== null) return { active, startedAt: groupStart, durationMs: null };

  const times = activities.map(({ thinking, tool }) => thinking ?? tool);
  const [only] = times;
  if (!only) return unknown;
  // A single finished activity can use its own duration, unless the group's earlier start is known
  // and can be compared with its own.
  const isMeasuredAlone = !active && times.length === 1 && (groupStart === null || !isTime(only.startedAt));
  if (isMeasuredAlone && isTime(only.durationMs)) return { ...unknown, durationMs: only.durationMs };

  const starts = times.map(({ startedAt }) => startedAt).filter(isTime);
  // Two activities starting at 1,000 and 1,200 and lasting 500 and 900 end at 1,500 and 2,100. The
  // group took 1,100, so overlaps aren't counted twice; with a group start of 800 it took 1,300.
  // The zeros for unknown times are harmless, because isWhole rejects a finished group that has
  // any.
  const ends = times.map(({ startedAt, durationMs }) => (startedAt ?? 0) + (isTime(durationMs) ? durationMs : 0));
  const isWhole = starts.length === times.length && (active || times.every(({ durationMs }) => isTime(durationMs)));
  if (!isWhole) return unknown;
  const startedAt = groupStart ?? Math.min(...starts);
  return { active, startedAt, durationMs: active ? null : Math.max(0, Math.max(...ends) - startedAt) };
}

function isActive({ thinking, tool }: ThreadActivity): boolean {
  return thinking ? thinking.active : tool.status === 'running' || tool.status === 'preparing';
}

function isTime(value: number | null | undefined): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0;
}

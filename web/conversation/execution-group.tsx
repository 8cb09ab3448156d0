/*
 * Draws a group of activities in one of two layouts. With showThinking, the tool cards and
 * thinking blocks stand open; without it, a button sums them up and unfolds them. The button's
 * time comes from executionTiming, and useElapsedMs keeps it counting while the group is active.
 */
import { useState } from 'react';
import type { Translate } from '../i18n/i18n.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Icon } from '../shared/icon.tsx';
import { formatSeconds, useElapsedMs } from './elapsed-time.ts';
import { executionTiming, type ThreadActivity } from './execution-timing.ts';
import { ThinkingBlock } from './thinking-block.tsx';
import { ToolCard, toolState } from './tool-card.tsx';

/** The agent's activities between two messages: a line with their duration, which unfolds to show the details. */
export function ExecutionGroup({
  activities,
  sessionId,
  running,
  pending = false,
  startedAt = null,
  showThinking,
  expandThinking,
}: {
  activities: readonly ThreadActivity[];
  sessionId: string;
  running: boolean;
  pending?: boolean;
  startedAt?: number | null;
  showThinking: boolean;
  expandThinking: boolean;
}) {
  const [isOpen, setOpen] = useState(false);
  // Holds the prop's value from the previous render. When the layout changes, the group is closed
  // during rendering, so a group unfolded earlier doesn't reappear open.
  const [shownBefore, setShownBefore] = useState(showThinking);
  if (shownBefore !== showThinking) {
    setShownBefore(showThinking);
    setOpen(false);
  }
  return (
    <div className="execution-group">
      {!showThinking && (
        <WorkingLine
          activities={activities}
          running={running}
          pending={pending}
          startedAt={startedAt}
          isOpen={isOpen}
          onToggle={() => setOpen(!isOpen)}
        />
      )}
      {(showThinking || isOpen) &&
        activities.map(({ id, thinking, tool }) =>
          tool ? (
            <ToolCard key={id} tool={tool} sessionId={sessionId} running={running} />
          ) : (
            <ThinkingBlock key={id} {...thinking} visible defaultExpanded={expandThinking} />
          ),
        )}
    </div>
  );
}

function WorkingLine({
  activities,
  running,
  pending,
  startedAt,
  isOpen,
  onToggle,
}: {
  activities: readonly ThreadActivity[];
  running: boolean;
  pending: boolean;
  startedAt: number | null;
  isOpen: boolean;
  onToggle: () => void;
}) {
  const { t } = useTranslation();
  const timing = executionTiming(activities, running, pending, startedAt);
  // An active group passes its start and no duration, so the hook counts. A finished one passes
  // null as its start and gets its fixed duration back, or null if that is unknown.
  const elapsed = useElapsedMs(timing.active ? timing.startedAt : null, timing.durationMs);
  // Don't show "0.0 s".
  const isMeasurable = elapsed !== null && (timing.active || elapsed >= 50);
  // Of finished groups, 49 ms is left out and 50 ms reads "0.1". An active group is exempt, so its
  // counter can start at "0.0" and doesn't pop in later.
  const duration = isMeasurable ? formatSeconds(elapsed) : '';
  const words = timing.active
    ? [t('conversation.working'), duration && t('conversation.thinkingDuration', { count: duration })]
    : [
        duration ? t('conversation.workedFor', { seconds: duration }) : t('conversation.worked'),
        failedSteps(activities, t),
      ];
  // Unknown durations and absent failures are empty strings and drop out here. The first word
  // remains in either case, as both lists begin with a text.
  const [first, ...more] = words.filter(Boolean);
  return (
    <button
      type="button"
      className="fold working-line"
      data-active={timing.active}
      disabled={activities.length === 0}
      aria-expanded={isOpen}
      aria-label={[t('conversation.executionDetails'), first, ...more].join(' · ')}
      title={t('conversation.workingTimeHelp')}
      onClick={onToggle}
    >
      <Icon name="chevron" />
      <span>{first}</span>
      {timing.active && (
        <span className="working-dots" aria-hidden="true">
          · · ·
        </span>
      )}
      {more.map((word) => (
        <span key={word}>· {word}</span>
      ))}
    </button>
  );
}

function failedSteps(activities: readonly ThreadActivity[], t: Translate): string {
  // Thinking contributes nothing, so the count covers tool calls alone. Two thoughts and four
  // calls, one of them failed, give 1 failed of 4.
  const calls = activities.flatMap(({ tool }) => tool ?? []);
  const failed = calls.filter((call) => toolState(call) === 'error').length;
  return failed > 0 ? t('conversation.stepsFailed', { count: calls.length, failed }) : '';
}

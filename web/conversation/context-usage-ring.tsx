/*
 * Turns a conversation's context usage into a small ring with a rounded percentage, a level for
 * styling and a label that serves both as hint and as accessible name.
 */
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { formatTokensK } from '../shared/conversation-labels.ts';
import { contextUsageOf } from '../shared/models.ts';

const WARNING_PERCENT = 70;
const CRITICAL_PERCENT = 90;

/** Shows how full the model's context is. */
export function ContextUsageRing({ session }: { session: ConversationView }) {
  const { t } = useTranslation();
  const { used, limit, percent } = contextUsageOf(session);
  const label =
    used !== null && limit !== null
      ? t('conversation.contextUsage', {
          used: formatTokensK(used),
          limit: formatTokensK(limit),
          percent: `${(percent ?? 0).toFixed(1)}%`,
        })
      : t('conversation.contextUsageUnavailable');
  // With a path length of 100, the dash length is the percentage itself. The arc stops at 100,
  // while the number beside it can go higher.
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: keyboard users also need the hint.
    <span className="context-ring" data-level={levelOf(percent)} role="img" aria-label={label} tabIndex={0}>
      <svg viewBox="0 0 20 20" aria-hidden="true">
        <circle cx="10" cy="10" r="7" />
        <circle cx="10" cy="10" r="7" pathLength="100" strokeDasharray={`${Math.min(100, percent ?? 0)} 100`} />
      </svg>
      {percent !== null && <small>{Math.round(percent)}%</small>}
      <span className="hint">{label}</span>
    </span>
  );
}

/**
 * Compares the unrounded value, so 89.6 is still "warning" although the ring shows 90%. Both
 * thresholds belong to the higher level.
 */
function levelOf(percent: number | null): string {
  if (percent === null) return 'unavailable';
  if (percent >= CRITICAL_PERCENT) return 'critical';
  return percent >= WARNING_PERCENT ? 'warning' : 'normal';
}

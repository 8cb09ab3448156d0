import { useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { Icon } from '../shared/icon.tsx';
import { formatSeconds, useElapsedMs } from './elapsed-time.ts';
import type { ThinkingActivity } from './execution-timing.ts';

export function ThinkingLabel({ active, startedAt, durationMs }: Omit<ThinkingActivity, 'text'>) {
  const { t } = useTranslation();
  const elapsed = useElapsedMs(active ? startedAt : null, durationMs);
  if (elapsed === null) return t(active ? 'conversation.thinkingActive' : 'conversation.thinking');
  const duration = t('conversation.thinkingDuration', { count: formatSeconds(elapsed) });
  const key = active ? 'conversation.thinkingActiveWithDuration' : 'conversation.thinkingCompleteWithDuration';
  return t(key, { duration });
}

/** The model's reasoning before it answered or acted, exactly as it wrote it. */
export function ThinkingBlock({
  text,
  visible,
  active,
  startedAt = null,
  durationMs = null,
  defaultExpanded,
}: Pick<ThinkingActivity, 'text' | 'active'> &
  Partial<ThinkingActivity> & { visible: boolean; defaultExpanded: boolean }) {
  const [isExpanded, setExpanded] = useState(defaultExpanded);
  const [wasDefault, setWasDefault] = useState(defaultExpanded);
  if (wasDefault !== defaultExpanded) {
    setWasDefault(defaultExpanded);
    setExpanded(defaultExpanded);
  }
  if (!visible || (!text && !active)) return null;
  return (
    <div className="thinking-block" data-active={active}>
      <button type="button" className="fold" aria-expanded={isExpanded} onClick={() => setExpanded(!isExpanded)}>
        <Icon name="chevron" />
        <span>
          <ThinkingLabel active={active} startedAt={startedAt} durationMs={durationMs} />
        </span>
      </button>
      {isExpanded && text && <pre>{text}</pre>}
    </div>
  );
}

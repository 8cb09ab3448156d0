/*
 * Chooses what fills the conversation area: the thread of the open conversation, a sign that it is
 * loading, or a welcome page with a button for a new task. It keeps no state and hands the
 * callbacks on. Because it is memoized, callers need to pass stable functions, or it renders again
 * each time they do.
 */
import { memo } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { BrandMark } from '../shared/brand-mark.tsx';
import { Button } from '../shared/button.tsx';
import { ConversationThread } from './conversation-thread.tsx';
import { Syncing } from './syncing.tsx';

/**
 * These names become parts of translation keys, such as `welcome.map.title`, so a new one needs
 * both a title and a detail there.
 */
const CAPABILITIES = ['query', 'map', 'report'] as const;

/** The conversation in view, or ways to open one. */
export const ConversationStage = memo(function ConversationStage({
  session,
  loading,
  onNewSession,
  onActivate,
  onReload,
  showThinking,
  expandThinking,
  isCovered,
}: {
  session: ConversationView | undefined;
  loading: boolean;
  onNewSession: () => void;
  onActivate: (conversationId: string) => Promise<void>;
  onReload: (conversationId: string) => void;
  showThinking: boolean;
  expandThinking: boolean;
  /** Whether the settings are in front of the conversation. */
  isCovered: boolean;
}) {
  // Loading replaces the page only while there is no session. With one, the thread stays and is
  // told through `isLoading`.
  if (!session) return loading ? <Syncing /> : <Welcome onNewSession={onNewSession} />;
  // The key gives each conversation a thread of its own, so local state doesn't carry over when
  // the user switches.
  return (
    <ConversationThread
      key={session.id}
      sessionId={session.id}
      isLoading={loading}
      showThinking={showThinking}
      expandThinking={expandThinking}
      onActivate={onActivate}
      onReload={onReload}
      isCovered={isCovered}
    />
  );
});

function Welcome({ onNewSession }: { onNewSession: () => void }) {
  const { t } = useTranslation();
  return (
    <div className="stage-welcome">
      <BrandMark />
      <h1>
        {t('welcome.titleBefore')}
        <br />
        <em>{t('welcome.titleEmphasis')}</em>
        {t('welcome.titleAfter')}
      </h1>
      <Button onClick={onNewSession}>
        {t('welcome.newTask')} <span aria-hidden="true">↗</span>
      </Button>
      <ul>
        {CAPABILITIES.map((name) => (
          <li key={name}>
            <b>{t(`welcome.${name}.title`)}</b>
            {t(`welcome.${name}.detail`)}
          </li>
        ))}
      </ul>
    </div>
  );
}

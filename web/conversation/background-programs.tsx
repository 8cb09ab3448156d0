import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';

/** What the agent has started and left running, such as a simulation or a server. */
export function BackgroundPrograms({ session }: { session: ConversationView | undefined }) {
  const { t } = useTranslation();
  const programs = session?.liveSessionId ? (session.backgroundCommands ?? []) : [];
  if (programs.length === 0) return null;
  return (
    <section className="background-programs" aria-label={t('conversation.background')}>
      <span className="beacon" />
      <small>{t('conversation.background')}</small>
      <ul>
        {programs.map((program, index) => (
          <li key={`${index} ${program}`} title={program}>
            <code>{program}</code>
          </li>
        ))}
      </ul>
    </section>
  );
}

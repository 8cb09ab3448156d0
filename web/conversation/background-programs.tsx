import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { focusWhileScrolling } from '../shared/scroll-focus.ts';

/**
 * What the agent has started and left running, such as a simulation or a server. If the agent ends unexpectedly, this
 * shows what ended with it, until the conversation is started again.
 */
export function BackgroundPrograms({ session }: { session: ConversationView | undefined }) {
  const { t } = useTranslation();
  const isRunning = Boolean(session?.liveSessionId);
  const programs = (isRunning ? session?.backgroundCommands : session?.endedPrograms) ?? [];
  if (programs.length === 0) return null;
  const label = t(isRunning ? 'conversation.background' : 'conversation.backgroundEnded');
  return (
    <section className="background-programs" aria-label={label}>
      {isRunning && <span className="beacon" />}
      <small>
        {label}
        {programs.length > 1 && ` · ${programs.length}`}
      </small>
      <ul ref={focusWhileScrolling}>
        {programs.map((program, index) => (
          <li key={`${index} ${program}`} title={program}>
            <code>{program}</code>
          </li>
        ))}
      </ul>
    </section>
  );
}

import { useTranslation } from '../i18n/use-translation.ts';

/** Shows whether a conversation's agent is working, or waits for its user. */
export function AgentBeacon({ isAsking, isWorking }: { isAsking: boolean; isWorking: boolean }) {
  const { t } = useTranslation();
  if (isAsking) {
    return (
      <span className="asking-beacon" role="img" aria-label={t('sessions.awaitingResponse')}>
        ?
      </span>
    );
  }
  return isWorking && <span className="beacon" role="img" aria-label={t('sessions.processing')} />;
}

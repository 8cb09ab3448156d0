/*
 * Shows the state of a run as a heading, buttons and the raw record. The component keeps no state
 * of its own: its buttons report to the caller through onRecover and onClose, and isBusy disables
 * them all. Which buttons appear depends on the generation and the conversation, not on the phase.
 */
import type { JsonRecord } from '../../contracts/common.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import { JsonText } from './json-text.tsx';

/** Describes the current or the last run in a workspace. */
export interface RuntimeDiagnostics extends JsonRecord {
  /**
   * Each value is also the end of a translation key, as in workspaceFlow.runtime.stop-unconfirmed,
   * so a new phase needs a text too.
   */
  readonly phase: 'available' | 'starting' | 'running' | 'stopping' | 'stop-unconfirmed' | 'stopped';
  /** Null if nothing has ever run there. */
  readonly generation: string | null;
  readonly conversationId?: string;
}

export function WorkspaceRuntime({
  runtime,
  isConversationKnown,
  isBusy,
  onRecover,
  onClose,
}: {
  runtime: RuntimeDiagnostics;
  isConversationKnown: boolean;
  isBusy: boolean;
  onRecover: (recovery: JsonRecord) => void;
  onClose: (conversationId: string) => void;
}) {
  const { t } = useTranslation();
  const { phase, generation, conversationId } = runtime;

  function stopOwned() {
    // Sends the generation on display along, so the request names that run. Rechecking sends the
    // same kind of record, but without asking first.
    if (window.confirm(t('workspaceFlow.confirmStopOwned'))) onRecover({ generation, action: 'stop-owned' });
  }

  function close(id: string) {
    if (window.confirm(t('workspaceFlow.confirmCloseRuntime'))) onClose(id);
  }

  return (
    <section className="diagnostics-section">
      <h3>
        {t('workspaceFlow.runtimeState')}
        {t('common.colon')}
        {t(`workspaceFlow.runtime.${phase}`)}
      </h3>
      <div className="diagnostics-actions">
        {generation && (
          <>
            <Button disabled={isBusy} onClick={() => onRecover({ generation, action: 'recheck' })}>
              {t('workspaceFlow.recheckProcesses')}
            </Button>
            <Button variant="outline" disabled={isBusy} onClick={stopOwned}>
              {t('workspaceFlow.stopOwnedAndRecheck')}
            </Button>
          </>
        )}
        {conversationId && isConversationKnown && (
          <Button variant="quiet" disabled={isBusy} onClick={() => close(conversationId)}>
            {t('workspaceFlow.stopRuntime')}
          </Button>
        )}
      </div>
      <JsonText value={runtime} />
    </section>
  );
}

/*
 * Renders the agent settings: the auto-compaction switch for the current conversation and, below
 * it, the panel for model access. The switch reads its value from the agent and writes changes
 * back through the shared operations, which also receive read failures. It gets the conversation's
 * id only while there is a live session, whereas the panel gets the id either way.
 */
import { useEffect, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { browserKernel } from '../runtime/page.ts';
import { SettingsGroup, SwitchRow } from '../shared/settings-parts.tsx';
import type { Operations } from '../shared/use-operations.ts';
import { ModelAccessPanel } from './model-access-panel.tsx';
import type { SettingsData } from './use-settings-data.ts';

export function AgentSection({
  data,
  session,
  onAddModel,
}: {
  data: SettingsData;
  session: ConversationView | undefined;
  onAddModel: () => void;
}) {
  const { t } = useTranslation();
  return (
    <>
      <SettingsGroup title={t('settings.session')}>
        <div className="settings-card">
          {/* Only a running agent can report its setting and change it. */}
          <AutoCompaction
            conversationId={session?.liveSessionId ? session.id : undefined}
            operations={data.operations}
          />
        </div>
      </SettingsGroup>
      <ModelAccessPanel data={data} sessionId={session?.id} onAddModel={onAddModel} />
    </>
  );
}

function AutoCompaction({
  conversationId,
  operations,
}: {
  conversationId: string | undefined;
  operations: Operations;
}) {
  const { t } = useTranslation();
  const [isEnabled, setEnabled] = useState(true);
  const { setError } = operations;
  const { agent } = browserKernel.commands;

  useEffect(() => {
    if (!conversationId) return;
    // The cleanup clears this, so a late answer for a conversation that is no longer shown can
    // neither move the switch nor report an error.
    let isShown = true;
    agent.getState(conversationId).then(
      ({ autoCompactionEnabled }) => {
        // Without a boolean in the answer, the switch stays as it was.
        if (isShown && typeof autoCompactionEnabled === 'boolean') setEnabled(autoCompactionEnabled);
      },
      (cause) => {
        if (isShown) setError(failureText(cause, t('settings.error.partial')));
      },
    );
    return () => {
      isShown = false;
    };
  }, [conversationId, setError]);

  function change(enabled: boolean) {
    if (!conversationId) return;
    // The switch moves before the agent has answered. If the request fails, the catch below moves
    // it back.
    setEnabled(enabled);
    void operations.run('compact', t('settings.error.autoCompact'), async () => {
      try {
        await agent.setAutoCompaction(conversationId, enabled);
      } catch (cause) {
        setEnabled(!enabled);
        // Passed on so that the operation itself fails. Swallowed here, the failure would look
        // like a success to `run`.
        throw cause;
      }
    });
  }

  return (
    <SwitchRow
      label={t('settings.autoCompact')}
      help={t(conversationId ? 'settings.autoCompactHelp' : 'settings.autoCompactNoSession')}
      checked={isEnabled}
      disabled={!conversationId || operations.isRunning('compact')}
      onChange={change}
    />
  );
}

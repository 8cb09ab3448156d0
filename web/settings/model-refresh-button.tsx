import { useState } from 'react';
import type { AvailableModel } from '../../contracts/model.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { FailureLine } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';

/**
 * Asks every provider for new models. Providers that can't be reached are named below the button, and the models of the
 * others are still updated.
 */
export function ModelRefreshButton({
  sessionId,
  ...refresh
}: {
  /** This conversation's agent also receives the new models. */
  sessionId: string | undefined;
  disabled: boolean;
  onModels: (models: AvailableModel[]) => void | Promise<void>;
  onBusy?: (isBusy: boolean) => void;
}) {
  // Start afresh for each conversation, so that no message appears under the wrong one.
  return <RefreshButton key={sessionId} sessionId={sessionId} {...refresh} />;
}

function RefreshButton({ sessionId, disabled, onModels, onBusy }: Parameters<typeof ModelRefreshButton>[0]) {
  const { t } = useTranslation();
  const [isRunning, setRunning] = useState(false);
  const [message, setMessage] = useState('');

  async function refresh() {
    setRunning(true);
    onBusy?.(true);
    setMessage('');
    try {
      const { models, errors } = await browserKernel.commands.platform.refreshModels(sessionId);
      await onModels(models);
      const failures = errors.map(({ provider, message }) =>
        [provider, failureText(message)].filter(Boolean).join(': '),
      );
      setMessage(failures.join('\n'));
    } catch (cause) {
      setMessage(failureText(cause, t('model.error.list')));
    } finally {
      setRunning(false);
      onBusy?.(false);
    }
  }

  return (
    <div className="model-refresh">
      <Button variant="outline" disabled={disabled || isRunning} onClick={() => void refresh()}>
        <Icon name="refresh" />
        {t(isRunning ? 'model.refreshing' : 'model.refresh')}
      </Button>
      <FailureLine text={message} />
    </div>
  );
}

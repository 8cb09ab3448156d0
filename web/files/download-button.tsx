/*
 * Downloads one file and shows the progress on the button itself. `state` selects the label, the
 * icon and the look. It goes from idle to loading and then either to saved, which returns to idle
 * after five seconds, or to error, which stays until the next click.
 */
import { useEffect, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import { downloadFile } from '../shared/download-file.ts';
import { Icon } from '../shared/icon.tsx';

const SAVED_MS = 5_000;

/**
 * After an error the label offers the download again, while the icon and the title tell of the
 * failure.
 */
const LABELS = {
  idle: 'workspace.downloadOriginal',
  loading: 'workspace.downloading',
  saved: 'workspace.downloaded',
  error: 'workspace.downloadOriginal',
} as const;

export function DownloadButton({ address }: { address: string }) {
  const { t } = useTranslation();
  const [state, setState] = useState<keyof typeof LABELS>('idle');
  const [error, setError] = useState('');

  useEffect(() => {
    if (state !== 'saved') return;
    const timer = setTimeout(() => setState('idle'), SAVED_MS);
    // Stops the timer if the button disappears or a new download begins first.
    return () => clearTimeout(timer);
  }, [state]);

  async function download() {
    setState('loading');
    setError('');
    try {
      await downloadFile(address);
      setState('saved');
    } catch (cause) {
      setError(failureText(cause, t('workspace.downloadFailed')));
      setState('error');
    }
  }

  return (
    <Button
      variant="quiet"
      className={state === 'error' ? 'alert' : undefined}
      title={error || undefined}
      disabled={state === 'loading'}
      onClick={download}
    >
      <Icon name={state === 'error' ? 'warning' : 'download'} />
      {t(LABELS[state])}
    </Button>
  );
}

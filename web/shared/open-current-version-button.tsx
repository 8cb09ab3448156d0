/*
 * Asks with a HEAD request whether the file still exists, and renders nothing until the answer
 * confirms it. The request is sent only for session files that pass the path and format checks. A
 * click hands the session, title and path to the document opener from the context and then tells
 * the caller.
 */
import { useEffect, useState } from 'react';
import { citationRelativePath, type SourceVersion } from '../../contracts/citation.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { rawFileUrl } from '../runtime/addresses.ts';
import { Button } from './button.tsx';
import { documentFormatOf } from './documents.ts';
import { useDocumentOpener } from './openers.ts';

/**
 * Opens the current version of a file whose cited version is gone. The button appears once the file is known to exist.
 */
export function OpenCurrentVersionButton({
  sessionId,
  source: { title, content },
  onOpened,
}: {
  sessionId: string;
  source: SourceVersion;
  onOpened?: () => void;
}) {
  const { t } = useTranslation();
  const openDocument = useDocumentOpener();
  const isDocument =
    content.kind === 'file' &&
    content.scope === 'session' &&
    citationRelativePath(content.path) &&
    documentFormatOf(content.path, content.mimeType) !== undefined;
  const path = isDocument ? content.path : undefined;
  const address = path && rawFileUrl(sessionId, path);
  const [there, setThere] = useState<string>();

  useEffect(() => {
    if (!address) return;
    const end = new AbortController();
    fetch(address, { method: 'HEAD', cache: 'no-store', signal: end.signal }).then(
      ({ ok }) => {
        // Keeps the address instead of a flag, so that an answer about an earlier file doesn't
        // show the button once the source has changed.
        if (ok) setThere(address);
      },
      () => undefined,
    );
    return () => end.abort();
  }, [address]);

  if (!path || there !== address) return null;
  return (
    <Button
      variant="outline"
      onClick={() => {
        openDocument({ sessionId, title, path });
        onOpened?.();
      }}
    >
      {t('citation.openCurrent')}
    </Button>
  );
}

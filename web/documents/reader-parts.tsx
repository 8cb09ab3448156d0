import { type RefObject, useEffect, useRef } from 'react';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { useTranslation } from '../i18n/use-translation.ts';

/** What the readers of all formats share. */

export interface ReaderProps {
  readonly view: DocumentView;
  readonly active: boolean;
}

/**
 * The keyboard follows to where the user is brought, except from the tabs that they are moving through and from a text that they
 * are writing while the agent shows something.
 */
export function useReaderFocus({ view: { navigationId }, active }: ReaderProps): RefObject<HTMLElement | null> {
  const region = useRef<HTMLElement>(null);
  useEffect(() => {
    if (!active || document.activeElement?.matches('[role="tab"], input, textarea')) return;
    region.current?.focus({ preventScroll: true });
  }, [active, navigationId]);
  return region;
}

export function SourceLabel({ view: { source, path } }: { view: DocumentView }) {
  const { t } = useTranslation();
  return (
    <span className="reader-source" title={source ? `${path} · ${source.content.sha256}` : path}>
      {t(source ? 'document.citationVersion' : 'document.currentFile')}
    </span>
  );
}

import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import type { DocumentView } from '../../canvas/canvas-view.ts';
import { useTranslation } from '../../i18n/use-translation.ts';
import { IconButton } from '../../shared/button.tsx';
import { ConversationNeeded } from '../../shared/conversation-starter.tsx';
import type { ReadingFailure } from './document-resource.ts';

/** What the readers of all formats share. */

export interface ReaderProps {
  readonly view: DocumentView;
  readonly active: boolean;
}

/** The frame of a reader, with its toolbars, messages about the document, and the document itself. */
export function ReaderFrame({
  view,
  active,
  label,
  toolbar,
  tools,
  notice,
  isWaiting,
  children,
}: ReaderProps & {
  label: string;
  toolbar: ReactNode;
  /** A second toolbar, for formats that need one. */
  tools?: ReactNode;
  notice: string;
  isWaiting: boolean;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  const region = useReaderFocus({ view, active });
  return (
    <section ref={region} className="document-reader" aria-label={label} tabIndex={-1}>
      <header className="view-tools reader-toolbar">{toolbar}</header>
      {tools}
      {notice && (
        <p className="reader-notice" role="status">
          {notice}
        </p>
      )}
      {isWaiting && <ConversationNeeded conversationId={view.sessionId} text={t('citation.waits')} />}
      {children}
    </section>
  );
}

/** Buttons that reload and download the document. Neither is offered for a cited version that isn't available. */
export function ReaderFileButtons({
  failure,
  isBusy,
  isDownloading,
  onRefresh,
  onDownload,
}: {
  failure: ReadingFailure | undefined;
  isBusy: boolean;
  isDownloading: boolean;
  onRefresh: () => void;
  onDownload: () => void;
}) {
  const { t } = useTranslation();
  return (
    <>
      <IconButton
        icon="refresh"
        label={t('document.refresh')}
        disabled={failure?.code === 'content-changed'}
        onClick={onRefresh}
      />
      <IconButton
        icon="download"
        label={t(isDownloading ? 'workspace.downloading' : 'workspace.downloadOriginal')}
        disabled={isBusy || failure?.code !== undefined}
        onClick={onDownload}
      />
    </>
  );
}

/**
 * Moves the focus to the reader when the user is taken there. Users who are moving through tabs, or writing while the
 * agent shows something, aren't interrupted.
 */
function useReaderFocus({ view: { navigationId }, active }: ReaderProps): RefObject<HTMLElement | null> {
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

import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { IconButton } from '../shared/button.tsx';
import { ConversationNeeded } from '../shared/conversation-starter.tsx';
import type { ReadingFailure } from './document-resource.ts';

/** What the readers of all formats share. */

export interface ReaderProps {
  readonly view: DocumentView;
  readonly active: boolean;
}

/** The frame of a reader: its toolbars, what there is to say of the document, and the document. */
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
  /** A second line of tools, for formats that need one. */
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

/** Reads the document again, or gives its file. A cited version that can't be had is offered neither way. */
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
 * The keyboard follows to where the user is brought, except from the tabs that they are moving through and from a text that they
 * are writing while the agent shows something.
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

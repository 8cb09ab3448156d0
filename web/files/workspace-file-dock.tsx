import { useEffect, useMemo, useRef, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { IconButton } from '../shared/button.tsx';
import { taskNameFromPath } from '../shared/conversation-labels.ts';
import { copyText } from '../shared/copy-text.ts';
import { documentFormatOf, isDrawing, parentPathOf } from '../shared/documents.ts';
import { classifyFile } from '../shared/files.ts';
import { useDocumentOpener } from '../shared/openers.ts';
import { WindowedList } from '../shared/windowed-list.tsx';
import { WorkspaceEmptyState } from '../shared/workspace-empty-state.tsx';
import { FilePreviewCard, type WorkspaceFileEntry } from './file-preview-card.tsx';
import { useFileListing } from './use-file-listing.ts';
import { FILE_ROW_HEIGHT, WorkspaceFileRow } from './workspace-file-row.tsx';

const NOTICE_MS = 5_000;

interface DockedConversation {
  readonly id: string;
  readonly cwd?: string;
  readonly workspaceId?: string | null;
}

const heightOfRow = () => FILE_ROW_HEIGHT;

/** Whether the canvas can show this file. */
function isOnCanvas(path: string): boolean {
  return documentFormatOf(path) !== undefined || isDrawing(path);
}

/**
 * Shows the files of the conversation's workspace, one folder at a time. Files that the canvas can't show open in
 * floating cards.
 */
export function WorkspaceFileDock({
  open,
  session,
  onClose,
}: {
  open: boolean;
  session: DockedConversation | null;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const openDocument = useDocumentOpener();
  const { folder, items, isLoading, error, setError, list } = useFileListing(session?.id, session?.cwd, open);
  const rows = useMemo(() => items.map((item) => ({ key: item.path, item })), [items]);
  const parent = folder === undefined ? undefined : parentPathOf(folder);
  /** The last card is on top. */
  const [cards, setCards] = useState<readonly WorkspaceFileEntry[]>([]);
  /** The cards that the user has moved or resized, and that are therefore where the user wants them. */
  const placed = useRef(new Set<string>());
  const [copied, setCopied] = useState<{ readonly name: string }>();

  // Cards belong to the conversation in which they were opened, and to the workspace in which it was.
  const place = `${session?.id} ${session?.cwd}`;
  const [cardPlace, setCardPlace] = useState(place);
  if (cardPlace !== place) {
    setCardPlace(place);
    setCards([]);
  }

  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(undefined), NOTICE_MS);
    return () => clearTimeout(timer);
  }, [copied]);

  function openItem(item: WorkspaceFileEntry) {
    if (!session) return;
    // It was about another file.
    setError(undefined);
    if (item.isDirectory) void list(item.path);
    else if (isOnCanvas(item.path)) {
      // Close the cards that are still in the middle of the window, because they would cover the canvas.
      setCards((former) => former.filter(({ path }) => placed.current.has(path)));
      openDocument({ sessionId: session.id, title: item.name, path: item.path }, (cause) =>
        setError(failureText(cause, t('canvas.cad.openFailed'))),
      );
    } else if (classifyFile(item).preview) raise(item);
    else {
      copyText(item.path).then(
        () => setCopied({ name: item.path.split(/[/\\]/).at(-1) ?? item.name }),
        () => undefined,
      );
    }
  }

  function raise(item: WorkspaceFileEntry) {
    setCards((former) => [...former.filter(({ path }) => path !== item.path), item]);
  }

  function close(item: WorkspaceFileEntry) {
    placed.current.delete(item.path);
    setCards((former) => former.filter(({ path }) => path !== item.path));
  }

  async function openInSystem() {
    if (!session || !folder) return;
    try {
      await browserKernel.commands.session.openInSystem(session.id, folder);
    } catch (cause) {
      setError(failureText(cause, ''));
    }
  }

  const shownFolder = folder ?? (session?.cwd ? taskNameFromPath(session.cwd) : t('workspace.noTask'));
  return (
    <>
      {open && (
        <aside className="file-dock" aria-label={t('workspace.filePanel')}>
          <header>
            <h2>{t('workspace.files')}</h2>
            <IconButton icon="close" label={t('workspace.closeFiles')} onClick={onClose} />
          </header>
          <div className="file-dock-tools">
            <IconButton
              icon="back"
              label={t('workspace.parent')}
              disabled={!parent}
              onClick={() => void list(parent)}
            />
            <button
              type="button"
              className="file-dock-location"
              title={folder && t('workspace.openInSystem', { path: folder })}
              disabled={!session || !folder}
              onClick={openInSystem}
            >
              {/* A long path is cut at its beginning, because its end tells where the user is. */}
              <bdi>{shownFolder}</bdi>
            </button>
            <IconButton
              icon="refresh"
              label={t('workspace.refresh')}
              disabled={!session || isLoading}
              onClick={() => void list(folder)}
            />
          </div>
          {/* Takes the focus when the dock opens, so that the first file is only one step away. */}
          <section aria-label={t('workspace.taskFiles')} aria-busy={isLoading} tabIndex={-1}>
            <WindowedList
              // Start at the top of each new folder.
              key={folder}
              className="file-dock-list"
              rows={rows}
              heightOf={heightOfRow}
              above={
                <>
                  {!session && (
                    <WorkspaceEmptyState
                      title={t('workspace.noTask')}
                      description={t('workspace.waitingDescription')}
                    />
                  )}
                  {session && isLoading && items.length === 0 && <p className="note">{t('workspace.loading')}</p>}
                  {error !== undefined && <Alert>{error || t('workspace.loadFailed')}</Alert>}
                  {session && !isLoading && error === undefined && folder !== undefined && items.length === 0 && (
                    <WorkspaceEmptyState
                      title={t('workspace.emptyDirectory')}
                      description={t('workspace.emptyDirectoryDescription')}
                    />
                  )}
                </>
              }
            >
              {({ key, item }) => <WorkspaceFileRow key={key} item={item} onOpen={openItem} />}
            </WindowedList>
          </section>
          <footer>
            {copied ? (
              <p role="status">
                <b>{t('workspace.noPreview')}</b> {t('workspace.copiedPath', copied)}
              </p>
            ) : (
              <>
                <span>{t('workspace.sharedFiles')}</span>
                <code>{session ? session.workspaceId?.slice(-8) : t('workspace.noSession')}</code>
              </>
            )}
          </footer>
        </aside>
      )}
      {session &&
        // Raising a card must not change this order. If its element moved in the page, the pointer that drags it would
        // be lost.
        [...cards]
          .sort((one, other) => (one.path < other.path ? -1 : 1))
          .map((item) => (
            <FilePreviewCard
              key={item.path}
              item={item}
              sessionId={session.id}
              stackIndex={cards.indexOf(item)}
              initialOffset={cards.indexOf(item)}
              onActivate={() => {
                if (cards.at(-1) !== item) raise(item);
              }}
              onPlace={() => placed.current.add(item.path)}
              onClose={() => close(item)}
            />
          ))}
    </>
  );
}

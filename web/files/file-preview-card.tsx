/*
 * Shows a file of the workspace, or an external source, in a floating card above the page. The
 * card handles placement, focus and the Escape key, and `Preview` chooses how the content is
 * shown. Workspace files wait for a version from `useFileVersion`, and a new version loads the
 * content again. External sources do not wait and are wrapped in `SourcePreview`. Several cards
 * can be open; `stackIndex` sets the z-index by which `isInFront` finds the topmost.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { downloadUrl, filePreviewUrl, rawFileUrl } from '../runtime/addresses.ts';
import { versionedUrl } from '../runtime/file-versions.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import type { FileContent } from '../runtime/session-commands.ts';
import { Alert } from '../shared/alert.tsx';
import { IconButton } from '../shared/button.tsx';
import { classifyFile, externalSourceKind, type FileClassification, shownFileName } from '../shared/files.ts';
import { Icon } from '../shared/icon.tsx';
import { isInputMethodKey } from '../shared/key-guard.ts';
import { lazyView } from '../shared/lazy-view.tsx';
import { useFileVersion } from '../shared/use-file-version.ts';
import { useCardPlacement } from './card-placement.ts';
import { CodePreview } from './code-preview.tsx';
import { DownloadButton } from './download-button.tsx';
import { SourcePreview } from './source-preview.tsx';
import { TablePreview } from './table-preview.tsx';

/** A file of the workspace. Its path may be relative to the workspace. */
export interface WorkspaceFileEntry {
  readonly name: string;
  readonly path: string;
  readonly isDirectory: boolean;
  readonly size?: number | null;
  readonly mtime?: number;
}

/** A file that another route serves, such as the content of a cited source. */
export interface ExternalSource {
  readonly url: string;
  readonly kind: 'image' | 'document';
  readonly mimeType?: string;
}

const PdfReader = lazyView(() => import('../documents/pdf/pdf-reader.tsx'));

const CORNERS = ['nw', 'ne', 'se', 'sw'] as const;
const LOWEST_LEVEL = 80;

/** A floating card with a file. It can be moved, resized and stacked. */
export function FilePreviewCard({
  item,
  sessionId,
  stackIndex,
  initialOffset,
  externalSource,
  onActivate,
  onPlace,
  onClose,
}: {
  item: WorkspaceFileEntry;
  sessionId: string;
  stackIndex: number;
  initialOffset: number;
  externalSource?: ExternalSource;
  /**
   * Called on a press anywhere in the card, before the header or a corner handles it.
   */
  onActivate: () => void;
  /** Called when the user moves or resizes the card. */
  onPlace?: () => void;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const { placement, moving, sizing } = useCardPlacement(initialOffset, onPlace);
  const classification = externalSource ? externalSourceKind(externalSource.kind) : classifyFile(item);
  const { x, y, width, height } = placement;

  // The card takes the focus, and gives it back when it closes.
  const card = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Has to be read before the card takes the focus, or it would be the card itself.
    const opener = document.activeElement;
    const own = card.current;
    own?.focus({ preventScroll: true });
    // The cleanup of a layout effect runs while the card is still in the document, so it can tell
    // whether the focus is inside. If the user has moved on to another element, the focus stays
    // there.
    return () => {
      if (own?.contains(document.activeElement) && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);

  // Lets the listener call the newest `onClose` without being added again at each render.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // Leaves the key to an element that has handled it already, to an input method, and to
      // whatever lies above this card.
      if (event.key !== 'Escape' || event.defaultPrevented || isInputMethodKey(event) || !isInFront(card.current))
        return;
      // Other open cards listen too. They see `defaultPrevented` and stay open, so one press
      // closes one card.
      event.preventDefault();
      close();
    };
    // Listening on the body lets the focused element handle a key first, but comes before the page's own shortcuts.
    document.body.addEventListener('keydown', press);
    return () => document.body.removeEventListener('keydown', press);
  }, []);

  // The portal puts the card directly into the body, so that containers around the calling
  // component do not clip it.
  return createPortal(
    <div
      ref={card}
      className="file-card"
      role="dialog"
      aria-modal="false"
      aria-label={t('workspace.preview', { name: item.name })}
      tabIndex={-1}
      style={{ width, height, translate: `${x}px ${y}px`, zIndex: LOWEST_LEVEL + stackIndex }}
      onPointerDownCapture={onActivate}
    >
      <div className="file-card-header" {...moving}>
        <span className="file-badge">
          <Icon name={classification.icon} />
          {classification.label}
        </span>
        <b title={shownFileName(item.path)}>{shownFileName(item.name)}</b>
        <DownloadButton
          address={externalSource ? downloadUrl(externalSource.url) : rawFileUrl(sessionId, item.path, true)}
        />
        <IconButton icon="close" label={t('workspace.previewClose')} onClick={onClose} />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: makes it scrollable with the keyboard. */}
      <div className="file-card-body" tabIndex={0} data-preview={classification.preview}>
        <Preview item={item} sessionId={sessionId} classification={classification} externalSource={externalSource} />
      </div>
      {CORNERS.map((corner) => (
        <span key={corner} className="file-card-corner" data-corner={corner} {...sizing(corner)} />
      ))}
    </div>,
    document.body,
  );
}

/** Whether this is the topmost card and no dialog or menu is open above it. */
function isInFront(card: HTMLElement | null): boolean {
  // Cards are dialogs themselves but have `aria-modal` set to false, so only other dialogs and
  // menus hold the key back.
  if (!card || document.querySelector('[role="dialog"]:not([aria-modal="false"]), [role="menu"]')) return false;
  // Reads the inline style, where the card writes `LOWEST_LEVEL + stackIndex`. A z-index from a
  // style sheet would not be seen here.
  const level = (element: HTMLElement) => Number(element.style.zIndex);
  return [...document.querySelectorAll<HTMLElement>('.file-card')].every((other) => level(other) <= level(card));
}

function Preview({
  item,
  sessionId,
  classification,
  externalSource,
}: {
  item: WorkspaceFileEntry;
  sessionId: string;
  classification: FileClassification;
  externalSource: ExternalSource | undefined;
}) {
  const { t } = useTranslation();
  const { name, path } = item;
  const address = rawFileUrl(sessionId, path);
  // Called for external sources as well, because hooks must run in the same order at each render
  // and so cannot follow the early return.
  const version = useFileVersion(address, !externalSource);
  if (externalSource) {
    return (
      <SourcePreview url={externalSource.url} sessionId={sessionId}>
        <ExternalPreview name={name} source={externalSource} />
      </SourcePreview>
    );
  }
  // Comes before the check of the version, since this notice does not depend on it.
  if (classification.preview === null) {
    return <p className="note">{t('conversation.tool.previewUnsupported', { name })}</p>;
  }
  if (version === undefined) return <p className="note">{t('workspace.reading')}</p>;
  if (classification.preview === 'image') {
    // The version as key mounts a new image, which also forgets an earlier failure.
    return <ImagePreview key={version} name={name} url={versionedUrl(filePreviewUrl(sessionId, path), version)} />;
  }
  // The address is the same for all versions, so it is the key that makes the reader start over.
  if (classification.preview === 'pdf') return <PdfReader key={version} url={address} title={name} />;
  return <ContentPreview path={path} version={version} sessionId={sessionId} classification={classification} />;
}

function ExternalPreview({ name, source: { url, kind, mimeType } }: { name: string; source: ExternalSource }) {
  const { t } = useTranslation();
  if (kind === 'image') return <ImagePreview name={name} url={url} />;
  // Removes parameters and capitals: "Application/PDF; charset=binary" becomes "application/pdf".
  const type = mimeType?.split(';')[0]?.trim().toLowerCase();
  if (type === 'application/pdf') return <PdfReader url={url} title={name} />;
  return <iframe title={t('workspace.sourceTitle', { name })} src={url} sandbox="" />;
}

function ImagePreview({ name, url }: { name: string; url: string }) {
  const { t } = useTranslation();
  const [hasFailed, setFailed] = useState(false);
  // Clearing the flag mounts the image again, and with it the browser's attempt to load it.
  useHostReturn(() => setFailed(false));
  if (hasFailed) {
    return <Alert>{t('workspace.imageLoadFailed', { name })}</Alert>;
  }
  return <img src={url} alt={name} onError={() => setFailed(true)} />;
}

function ContentPreview({
  path,
  version,
  sessionId,
  classification,
}: {
  path: string;
  version: string;
  sessionId: string;
  classification: FileClassification;
}) {
  const { t } = useTranslation();
  const [file, setFile] = useState<FileContent>();
  const [error, setError] = useState<string>();
  // Not shown anywhere; raising it makes the effect below run again.
  const [attempt, setAttempt] = useState(0);
  useHostReturn(() => {
    // Only a failed reading is repeated, not one that has succeeded or is still running for the
    // first time.
    if (error !== undefined) setAttempt(attempt + 1);
  });

  useEffect(() => {
    let isCurrent = true;
    // `file` is not cleared, so the previous content stays on the screen until the new one
    // arrives.
    setError(undefined);
    browserKernel.commands.session.readFileContent(sessionId, path).then(
      (content) => {
        // An answer for an earlier path or version could arrive after the newer one and is
        // dropped.
        if (isCurrent) setFile(content);
      },
      (cause) => {
        if (isCurrent) setError(failureText(cause, ''));
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [sessionId, path, version, attempt]);

  // Comes first, so that a failed update is not hidden behind older content. The comparison is
  // with undefined because an error without a text is still an error and gets the general message.
  if (error !== undefined) {
    return <Alert>{error || t('workspace.previewLoadFailed')}</Alert>;
  }
  if (!file) return <p className="note">{t('workspace.reading')}</p>;
  // Whatever is not a table and reaches this point is shown as source text.
  return classification.preview === 'table' ? (
    <TablePreview classification={classification} file={file} />
  ) : (
    <CodePreview source={file.content} extension={classification.extension} />
  );
}

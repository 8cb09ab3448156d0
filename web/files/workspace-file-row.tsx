/*
 * Draws one entry of a file list as a button with its icon, name and, except for folders, size. A
 * click passes the whole item to onOpen, so the caller decides what opening means.
 */
import { useTranslation } from '../i18n/use-translation.ts';
import { classifyFile, formatFileSize, shownFileName } from '../shared/files.ts';
import { Icon } from '../shared/icon.tsx';
import type { WorkspaceFileEntry } from './file-preview-card.tsx';

/** Must match the style sheet. The list needs the height before it draws the rows. */
export const FILE_ROW_HEIGHT = 31;

export function WorkspaceFileRow({
  item,
  onOpen,
}: {
  item: WorkspaceFileEntry;
  onOpen: (item: WorkspaceFileEntry) => void;
}) {
  const { t } = useTranslation();
  // The label appears only in the tooltip, before the path, and kind only as an attribute.
  const { icon, label, kind } = classifyFile(item);
  return (
    <button
      type="button"
      className="file-row"
      data-kind={kind}
      style={{ height: FILE_ROW_HEIGHT }}
      title={`${label}${t('common.colon')}${shownFileName(item.path)}`}
      onClick={() => onOpen(item)}
    >
      <Icon name={icon} />
      <span>{shownFileName(item.name)}</span>
      {!item.isDirectory && <small>{formatFileSize(item.size)}</small>}
    </button>
  );
}

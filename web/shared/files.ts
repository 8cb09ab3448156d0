import { i18n } from '../i18n/i18n.ts';
import type { MessageKey } from '../i18n/messages.ts';
import type { IconName } from './icon.tsx';

/** Determines the kind of a file from its path, and how the workbench shows it. Also formats names and sizes. */

export const PREVIEW_IMAGE_EXTENSIONS = new Set(['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'avif', 'ico']);
export const PREVIEW_PDF_EXTENSIONS = new Set(['pdf']);
export const PREVIEW_TABLE_EXTENSIONS = new Set(['csv', 'tsv', 'xlsx', 'xls', 'ods']);
export const PREVIEW_CODE_EXTENSIONS = new Set(
  'ts tsx js jsx mjs cjs py sh bash zsh css scss html sql json yaml yml xml java c h cpp hpp go rs'.split(' '),
);

const HIGHLIGHTER_LANGUAGES = new Map([
  ['ts', 'typescript'],
  ['js', 'javascript'],
  ['mjs', 'javascript'],
  ['cjs', 'javascript'],
  ['py', 'python'],
  ['sh', 'bash'],
  ['zsh', 'bash'],
  ['yml', 'yaml'],
  ['hpp', 'cpp'],
]);

/** The smallest size of a preview, in pixels. */
export const PREVIEW_MIN_WIDTH = 420;
export const PREVIEW_MIN_HEIGHT = 300;

export interface FileClassification {
  readonly kind: 'directory' | 'report' | 'image' | 'pdf' | 'table' | 'code' | 'document';
  readonly icon: IconName;
  /** The kind's name in the page's language. */
  readonly label: string;
  /** How the preview shows the file, or null if it can't. */
  readonly preview: 'report' | 'image' | 'pdf' | 'table' | 'code' | 'document' | null;
  readonly extension: string;
}

/**
 * Returns a file's name in a form that is safe to show. Characters that change the direction of writing could make
 * "gnp.exe" look like "exe.png", so each is replaced by a visible symbol.
 */
export function shownFileName(name: string): string {
  return name.replace(/[\p{Bidi_Control}\p{Cc}]/gu, '\ufffd');
}

export function classifyFile(file: { name: string; path: string; isDirectory: boolean }): FileClassification {
  if (file.isDirectory) return classification('directory', 'workspace', 'workspace.type.directory', null);
  const name = file.path.split(/[/\\]/).at(-1) || file.name;
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  const kind = previewOf(extension);
  if (!kind) return classification('document', 'file', 'workspace.type.document', null, extension);
  return classification(kind, kind === 'pdf' ? 'file' : kind, `workspace.type.${kind}`, kind, extension);
}

/** Returns the kind of preview for a cited source instead of a workspace file. */
export function externalSourceKind(kind: 'image' | 'document'): FileClassification {
  return kind === 'image'
    ? classification('image', 'image', 'workspace.type.originalImage', 'image')
    : classification('document', 'file', 'workspace.type.source', 'document');
}

export function languageForExtension(extension: string): string {
  return HIGHLIGHTER_LANGUAGES.get(extension) ?? (extension || 'text');
}

export function defaultPreviewSize(): { width: number; height: number } {
  return { width: Math.min(720, window.innerWidth - 44), height: Math.min(540, window.innerHeight - 44) };
}

export function formatByteSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`;
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** Formats a size as briefly as a file list needs it. */
export function formatFileSize(bytes: number | null | undefined): string {
  if (bytes === null || bytes === undefined) return '';
  if (bytes < 1024) return `${bytes}B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)}K`;
  return `${(bytes / 1024 ** 2).toFixed(1)}M`;
}

/** Names a pasted image by its position, because browsers supply it without a name. */
export function clipboardFileName(index: number): string {
  const now = new Date();
  const padded = (value: number) => String(value).padStart(2, '0');
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(padded).join('');
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(padded).join('');
  return `clipboard-${day}-${time}-${index + 1}.png`;
}

function previewOf(extension: string): 'report' | 'image' | 'pdf' | 'table' | 'code' | undefined {
  if (extension === 'md' || extension === 'mdx') return 'report';
  if (PREVIEW_IMAGE_EXTENSIONS.has(extension)) return 'image';
  if (PREVIEW_PDF_EXTENSIONS.has(extension)) return 'pdf';
  if (PREVIEW_TABLE_EXTENSIONS.has(extension)) return 'table';
  return PREVIEW_CODE_EXTENSIONS.has(extension) ? 'code' : undefined;
}

function classification(
  kind: FileClassification['kind'],
  icon: IconName,
  label: Extract<MessageKey, `workspace.type.${string}`>,
  preview: FileClassification['preview'],
  extension = '',
): FileClassification {
  return { kind, icon, label: i18n.t(label), preview, extension };
}

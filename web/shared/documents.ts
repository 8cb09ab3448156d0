import {
  type DocumentCanvasFormat,
  type DocumentCanvasTarget,
  documentCanvasFormat,
} from '../../contracts/canvas-document.ts';
import type { CitationLocator, SourceVersion } from '../../contracts/citation.ts';

/** A request to show a workspace file on the canvas or, with a source, the cited version of a file. */
export interface DocumentOpenRequest {
  readonly sessionId: string;
  readonly title: string;
  /** Relative to the conversation's working directory, or absolute. */
  readonly path: string;
  readonly source?: SourceVersion;
  readonly locator?: CitationLocator;
  readonly canvasTarget?: DocumentCanvasTarget;
}

/**
 * Returns the format in which the canvas shows a file. PDF, Markdown and CSV are recognised by the ending or the type.
 * For all others, the ending counts first.
 */
export function documentFormatOf(path: string, mimeType?: string): DocumentCanvasFormat | undefined {
  const byEnding = documentCanvasFormat(path);
  const byType = documentCanvasFormat('', mimeType);
  const plain = (['pdf', 'markdown', 'csv'] as const).find((format) => format === byEnding || format === byType);
  return plain ?? byEnding ?? byType;
}

/** The canvas has a separate viewer for drawings, so they have no document format. */
export function isDrawing(path: string): boolean {
  return /\.dxf$/i.test(path);
}

export type OfficeFormat = 'docx' | 'xlsx' | 'pptx';

export function isOfficeFormat(format: unknown): format is OfficeFormat {
  return format === 'docx' || format === 'xlsx' || format === 'pptx';
}

/** Joins a path to its base and resolves "." and "..". The result never leaves the drive. */
export function joinWorkspacePath(path: string, base: string): string {
  const wanted = path.replaceAll('\\', '/');
  const isAbsolute = /^(?:\/|[a-z]:\/)/i.test(wanted);
  const joined = isAbsolute ? wanted : `${base.replaceAll('\\', '/')}/${wanted}`;
  const [root = ''] = /^\/{0,2}/.exec(joined) ?? [];
  const steps: string[] = [];
  for (const step of joined.split('/')) {
    if (step === '' || step === '.') continue;
    if (step !== '..') steps.push(step);
    else if (!/^[a-z]:$/i.test(steps.at(-1) ?? '')) steps.pop();
  }
  return root + steps.join('/');
}

/**
 * Returns the folder that contains a path, with the same kind of separators, or nothing if that would be a whole drive.
 */
export function parentPathOf(path: string): string | undefined {
  const separator = path.includes('\\') ? '\\' : '/';
  const whole = path.endsWith(separator) ? path.slice(0, -1) : path;
  const parent = whole.slice(0, Math.max(0, whole.lastIndexOf(separator)));
  if (parent) return /^[a-z]:$/i.test(parent) ? undefined : parent;
  return whole.startsWith('/') ? '/' : undefined;
}

import type { Dirent } from 'node:fs';
import { access, readdir, readFile, realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename, extname, join, resolve } from 'node:path';
import { decodeText } from '../../contracts/text-encoding.ts';
import { failureCode } from '../../node/failure.ts';
import { openNativeTarget } from '../../node/host-platform.ts';
import { isWithin } from '../../node/path.ts';
import { errorMessage, errorStatus, resourceSecurityHeaders, writeJson } from './answers.ts';
import { encodedFilename } from './encoded-filename.ts';
import { writeLongJson } from './long-answer.ts';
import { sendFile } from './send-file.ts';

/**
 * Serves the files of a workspace. Access is checked before: every path here is the real path of something that the
 * conversation may see.
 */

export const FILE_PREVIEW_MAX_BYTES = 1_000_000;
/** A folder may contain every frame of a video, so other requests are served after each batch of this size. */
const FILES_AT_ONCE = 100;

/**
 * Folders that programs make for themselves. Users are looking for their own files, which may have any other name:
 * planners call their scenarios "build" and "no-build".
 */
const HIDDEN_NAMES = new Set(['node_modules', '__pycache__']);
/** This file is in every environment that Python makes, whatever the folder is called. */
const ENVIRONMENT_FILE = 'pyvenv.cfg';
const SPREADSHEETS = ['.xlsx', '.xls', '.ods'];

const PREVIEW_TYPES = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.avif', 'image/avif'],
  ['.svg', 'image/svg+xml'],
  ['.ico', 'image/x-icon'],
]);

const RAW_TYPES = new Map([
  ['.pdf', 'application/pdf'],
  ['.csv', 'text/csv; charset=utf-8'],
  ['.tsv', 'text/tab-separated-values; charset=utf-8'],
  ['.md', 'text/markdown; charset=utf-8'],
  ['.txt', 'text/plain; charset=utf-8'],
  ['.json', 'application/json; charset=utf-8'],
  ['.jsonl', 'application/x-ndjson; charset=utf-8'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.svg', 'image/svg+xml'],
  ['.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['.pptx', 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ['.xls', 'application/vnd.ms-excel'],
  ['.zip', 'application/zip'],
]);

interface ListedFile {
  name: string;
  path: string;
  /** Also true for a link to a directory. */
  isDirectory: boolean;
  /** In bytes, or null for a directory. */
  size: number | null;
  /** In milliseconds since 1970. */
  mtime: number;
}

/** Lists a directory, leaving out links that lead outside `root` or to the system's own records. */
export async function serveFiles(res: ServerResponse, directory: string, root = directory): Promise<void> {
  try {
    const path = resolve(directory);
    if (!(await isDirectory(path))) return writeJson(res, 400, { error: 'Not a directory' });
    const realRoot = await realpath(root);
    const entries = (await readdir(path, { withFileTypes: true })).filter(({ name }) => !isHidden(name));
    const items: ListedFile[] = [];
    for (let start = 0; start < entries.length; start += FILES_AT_ONCE) {
      const some = entries.slice(start, start + FILES_AT_ONCE);
      const listed = await Promise.all(some.map((entry) => listedFile(path, entry, realRoot)));
      items.push(...listed.filter((item) => item !== undefined));
    }
    const { compare } = new Intl.Collator();
    items.sort((a, b) => Number(b.isDirectory) - Number(a.isDirectory) || compare(a.name, b.name));
    await writeLongJson(res, { path, items });
  } catch (error) {
    writeJson(res, 500, { error: errorMessage(error) });
  }
}

async function isDirectory(path: string): Promise<boolean> {
  try {
    return (await stat(path)).isDirectory();
  } catch (error) {
    if (failureCode(error) === 'ENOENT') return false;
    throw error;
  }
}

function isHidden(name: string): boolean {
  return HIDDEN_NAMES.has(name) || (name.startsWith('.') && name !== '.env');
}

async function listedFile(directory: string, entry: Dirent, root: string): Promise<ListedFile | undefined> {
  const path = join(directory, entry.name);
  try {
    if (entry.isSymbolicLink()) {
      const target = await realpath(path);
      if (!isWithin(root, target) || isWithin(join(root, '.brelk'), target)) return undefined;
    }
    const info = await stat(path);
    const { size, mtimeMs } = info;
    const isDirectory = info.isDirectory();
    if (isDirectory && (await isPresent(join(path, ENVIRONMENT_FILE)))) return undefined;
    return { name: entry.name, path, isDirectory, size: isDirectory ? null : size, mtime: mtimeMs };
  } catch {
    return undefined; // The link is broken, or the user has no access to its target.
  }
}

function isPresent(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

/** Serves the content for a preview: text as it is, spreadsheets in Base64. */
export async function serveFileContent(res: ServerResponse, path: string): Promise<void> {
  try {
    const size = await fileSize(path);
    if (size === undefined) return writeJson(res, 404, { error: 'File not found' });
    if (size > FILE_PREVIEW_MAX_BYTES) {
      const error = `File is too large to preview (limit ${FILE_PREVIEW_MAX_BYTES} bytes)`;
      return writeJson(res, 413, { error });
    }
    const bytes = await readFile(path);
    if (SPREADSHEETS.includes(extname(path).toLowerCase())) {
      return writeJson(res, 200, { content: bytes.toString('base64'), encoding: 'base64', size });
    }
    const content = decodeText(bytes);
    if (content === undefined) return writeJson(res, 415, { error: 'Binary files cannot be previewed as text' });
    writeJson(res, 200, { content, encoding: 'utf8', size });
  } catch (error) {
    writeJson(res, 500, { error: errorMessage(error) });
  }
}

async function fileSize(path: string): Promise<number | undefined> {
  const info = await stat(path).catch(() => undefined);
  return info?.isFile() ? info.size : undefined;
}

export async function servePreview(req: IncomingMessage, res: ServerResponse, path: string): Promise<void> {
  const type = PREVIEW_TYPES.get(extname(path).toLowerCase());
  if (!type) return writeJson(res, 415, { error: 'Not a previewable image' });
  const headers = { 'Content-Type': type, 'Cache-Control': 'private, no-store', ...resourceSecurityHeaders(type) };
  await sendFile(req, res, path, headers).catch(() => writeJson(res, 404, { error: 'Not a file' }));
}

/** Serves a file or one range of it, for display or download. */
export async function serveRawFile(
  req: IncomingMessage,
  res: ServerResponse,
  path: string,
  isDownload: boolean,
): Promise<void> {
  const type = RAW_TYPES.get(extname(path).toLowerCase()) ?? 'application/octet-stream';
  try {
    await sendFile(req, res, path, {
      'Content-Type': type,
      'Content-Disposition': `${isDownload ? 'attachment' : 'inline'}; ${encodedFilename(basename(path))}`,
      'Cache-Control': 'private, no-store',
      ...resourceSecurityHeaders(type),
    });
  } catch (error) {
    const isMissing = failureCode(error) === 'ENOENT' || errorStatus(error) === 404;
    writeJson(res, isMissing ? 404 : 500, { error: errorMessage(error) });
  }
}

/** Opens a file or a folder in the user's own program for it. */
export async function openNative(path: string): Promise<void> {
  if (!(await isPresent(path))) throw new Error('File not found');
  await openNativeTarget(path);
}

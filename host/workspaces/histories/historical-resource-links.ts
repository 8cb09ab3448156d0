import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { asRecord, type JsonRecord } from '../../../contracts/common.ts';
import { relativePosixPath } from '../../../node/path.ts';

const LINK = /https?:\/\/[^\s<>"')\]]+|\/api\/file\/(?:raw|preview)\?[^\s<>"')\]]+/g;
/** Part of every old link. Most texts have none, and a full search for links takes ten times as long. */
const OLD_ROUTES = '/api/file/';
const LOCAL_HOSTS = new Set(['localhost', '127.0.0.1', '[::1]']);

/**
 * Finds the present places of the files to which old links in a history point. Earlier hosts linked files by their
 * absolute path and the port of that day. The link itself proves nothing: `resolveFile` decides what belongs to the
 * conversation, and if it refuses a link, that stays as it is.
 */
export function historicalResourceLinks(
  entries: readonly JsonRecord[],
  conversationId: string,
  directory: string,
  resolveFile: (path: string) => string,
): Record<string, string> {
  const texts = entries.flatMap(textsOf).filter((text) => text.includes(OLD_ROUTES));
  const candidates = new Set(texts.flatMap((text) => text.match(LINK) ?? []));
  const links = new Map<string, string>();
  for (const link of candidates) {
    try {
      const target = currentAddress(link, conversationId, directory, resolveFile);
      if (target) links.set(link, target);
    } catch {
      // This isn't a valid address, or the file is gone or belongs to somebody else.
    }
  }
  return Object.fromEntries(links);
}

function textsOf(entry: JsonRecord): string[] {
  const content = asRecord(entry.message)?.content;
  if (typeof content === 'string') return [content];
  if (!Array.isArray(content)) return [];
  return content.flatMap((part) => {
    const { type, text } = asRecord(part) ?? {};
    return type === 'text' && typeof text === 'string' ? [text] : [];
  });
}

function currentAddress(
  link: string,
  conversationId: string,
  directory: string,
  resolveFile: (path: string) => string,
): string | undefined {
  const { hostname, pathname, searchParams } = new URL(link, 'http://localhost');
  const view = /^\/api\/file\/(raw|preview)$/.exec(pathname)?.[1];
  const [path, ...others] = searchParams.getAll('path');
  if (!LOCAL_HOSTS.has(hostname) || !view || !path || others.length > 0 || !isAbsolute(path)) return undefined;
  const file = resolveFile(path);
  if (!statSync(file).isFile()) return undefined;
  const query = new URLSearchParams({ path: relativePosixPath(directory, file) });
  if (view === 'raw' && searchParams.get('download') === '1') query.set('download', '1');
  return `/api/conversations/${encodeURIComponent(conversationId)}/files/${view}?${query}`;
}

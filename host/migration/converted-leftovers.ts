import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { replaceFileAtomic } from '../../node/json-storage.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { ATTACHMENT_INDEX, CANVAS_CONTEXTS, EARLIER, GEO_MESSAGE_REFS, TIMING_RECORDS } from './migration-files.ts';
import { BACKUPS } from './migration-plan.ts';
import { stagedPath } from './prepared-report.ts';
import { BACKUP_MANIFEST } from './workspace-conversion.ts';

/** The files in which an earlier version kept records of all conversations together. */
const SHARED_FILES = [
  `${BACKUPS}/${ATTACHMENT_INDEX}`,
  `${ATTACHMENT_INDEX}.bak`,
  CANVAS_CONTEXTS,
  GEO_MESSAGE_REFS,
  TIMING_RECORDS,
];
const MAP_RECORD = /^geo-interactions\/(?:contexts|requests)\//;

/**
 * Removes what the conversion of a workspace kept of one conversation: the originals of its private records and the
 * copies made on the way. Records of other conversations stay, and so do those that were not assigned to any.
 */
export async function forgetConverted(directory: string, conversationId: string): Promise<void> {
  const place = (relative: string) => workspaceMetadataPath(directory, relative);
  const { targets } = stored(place(BACKUP_MANIFEST));
  const folder = `.brelk/conversations/${conversationId}/`;
  const own = listed(targets).flatMap((target, index) => {
    const { relative } = asRecord(target) ?? {};
    const isOwn = typeof relative === 'string' && relative.startsWith(folder);
    return isOwn ? { name: relative.slice(folder.length), staged: place(stagedPath(index)) } : [];
  });
  const records = own.flatMap(({ staged }) => {
    const { refs, contexts, records: timings } = stored(staged);
    return [...listed(refs), ...listed(contexts), ...Object.values(asRecord(timings) ?? {})];
  });
  const kept = readdirSync(place('.brelk')).filter((name) => name.endsWith(EARLIER));
  const shared = [...SHARED_FILES, ...kept.map((name) => `.brelk/${name}`)];
  if (records.length > 0) removeShared(shared.map(place), new Set(records.map(identityOf)));
  for (const { name, staged } of own) {
    const original = place(dirname(`.brelk/${name}`));
    if (MAP_RECORD.test(name)) await removeWhenFree(original);
    await rm(staged, { force: true });
  }
}

function removeShared(files: readonly string[], identities: ReadonlySet<string>): void {
  const isOther = (record: unknown) => !identities.has(identityOf(record));
  const without = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.filter(isOther);
    const { records, ...members } = asRecord(value) ?? {};
    const kept = Object.entries(members).map(([name, member]) => [
      name,
      Array.isArray(member) ? without(member) : member,
    ]);
    const timings = Object.entries(asRecord(records) ?? {}).filter(([, record]) => isOther(record));
    return { ...Object.fromEntries(kept), ...(records !== undefined && { records: Object.fromEntries(timings) }) };
  };
  for (const file of files) {
    const content = contentOf(file);
    // This way of writing makes no backup, which would contain what is to be removed.
    if (content !== undefined) replaceFileAtomic(file, `${JSON.stringify(without(content), null, 2)}\n`);
  }
}

function stored(file: string): JsonRecord {
  return asRecord(contentOf(file)) ?? {};
}

/** A missing or damaged file must not keep the conversation from being deleted. */
function contentOf(file: string): unknown {
  const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** A selection from the canvas was completed during the conversion, but kept its id. */
function identityOf(record: unknown): string {
  const { contextId, ...members } = (asRecord(record) ?? {}) as JsonRecord;
  return typeof contextId === 'string' ? contextId : workspaceCreationDigest(members);
}

function listed(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

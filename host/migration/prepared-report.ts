import { existsSync, readFileSync } from 'node:fs';
import { parseJsonRecord } from '../../contracts/common.ts';
import { parseWorkspaceManifestStructured } from '../../contracts/workspace.ts';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { migrationBytesHash, migrationJsonBytes } from './migration-files.ts';
import { BACKUPS, type MigrationPlan, type PreparedWrite } from './migration-plan.ts';

/**
 * The record of a conversion. It is written once during the preparation. From then on it is only read, and checked
 * against the digest in the inventory. The permitted targets are fixed here, whatever the file says.
 */

export type StoredWrite = Omit<PreparedWrite, 'value'> & {
  /** The path at which the output waits until it replaces the target. */
  staged: string;
};

export type PreparedReport = Omit<MigrationPlan, 'writes'> & { writes: StoredWrite[] };

const STAGED = '.brelk/migrations/workspace-v1/staged';
const SHARED_TARGETS = ['.brelk/attachments.json', '.brelk/citations.json'];
const PRIVATE_TARGET = new RegExp(
  `^\\.brelk/conversations/([^/]+)/(?:${[
    'plan\\.json',
    'attachment-message-refs\\.json',
    'canvas-contexts\\.json',
    'timing-metrics\\.v1\\.json',
    'geo-interactions/message-refs\\.json',
    'geo-interactions/contexts/geoctx_[A-Za-z0-9_-]{12,64}/(?:context|provenance)\\.json',
    'geo-interactions/requests/georeq_[A-Za-z0-9_-]{12,64}/(?:request|response)\\.json',
  ].join('|')})$`,
);

export function reportFile(userData: string, { id }: MigrationItem): string {
  return workspaceMetadataPath(userData, `migrations/workspace-v1/reports/${id}.json`);
}

export function storedReport(plan: MigrationPlan): PreparedReport {
  const writes = plan.writes.map(({ value: _, ...write }, index) => ({ ...write, staged: stagedPath(index) }));
  return { ...plan, writes };
}

/** Reads the report with which the item's conversion was prepared. */
export function loadReport(userData: string, item: MigrationItem): PreparedReport {
  const canonical = reportFile(userData, item);
  const archive = `${canonical}.${item.preparedDigest}.archived`;
  // An interrupted repair may already have archived the report.
  const file = item.stage === 'restoring' && !existsSync(canonical) ? archive : canonical;
  const bytes = item.report === toPosixPath(canonical) ? committedReport(file, item) : undefined;
  if (!bytes) throw corrupt('Prepared migration report differs from the committed inventory digest.');
  const report = parseJsonRecord(bytes.toString('utf8')) as PreparedReport | undefined;
  const manifest = parseWorkspaceManifestStructured(report?.manifest).value;
  const isOwn =
    report?.schemaVersion === 1 &&
    report.itemId === item.id &&
    report.workspaceId === item.workspaceId &&
    // The workspace may have moved after its conversion.
    (item.stage === 'published' ||
      (report.directory === item.path && report.sessionsDirectory === item.sessionsDirectory)) &&
    report.sourceDigest === item.sourceDigest &&
    Number.isFinite(Date.parse(String(report.preparedAt))) &&
    [report.sources, report.writes, report.issues].every(Array.isArray) &&
    manifest?.id === item.workspaceId;
  if (!isOwn) throw corrupt('Prepared migration identity or Manifest is invalid.');
  if (typeof report.singleHistoryProven !== 'boolean') throw corrupt('Prepared history-scope evidence is missing.');
  if (!report.writes.every((write, index) => isWithinScope(write, index, item))) {
    throw corrupt('Prepared migration target escaped its fixed metadata scope.');
  }
  return report;
}

/**
 * Returns the report that the inventory knows for the item. If an attempt ended after writing a new report and before
 * updating the inventory, the known one is in the backup.
 */
export function committedReport(file: string, { preparedDigest }: MigrationItem): Buffer | undefined {
  return [file, `${file}.bak`]
    .filter((candidate) => existsSync(candidate))
    .map((candidate) => readFileSync(candidate))
    .find((bytes) => migrationBytesHash(bytes) === preparedDigest);
}

/**
 * Makes room for a new report if an earlier attempt left one that the inventory doesn't know. Nothing was written
 * according to that report, and its sources may have changed since, so no later attempt could use it.
 */
export function putUncommittedReportAway(userData: string, item: MigrationItem): void {
  const file = reportFile(userData, item);
  if (item.stage !== 'inventory' || !existsSync(file)) return;
  const digest = migrationBytesHash(readFileSync(file));
  if (digest !== item.preparedDigest) renameWhenFreeSync(file, `${file}.${digest}.archived`);
}

function isWithinScope(write: StoredWrite, index: number, { histories }: MigrationItem): boolean {
  const { relative, staged, backup, bytes } = write;
  const owner = PRIVATE_TARGET.exec(String(relative))?.[1];
  return (
    (SHARED_TARGETS.includes(relative) || histories.some(({ conversationId }) => conversationId === owner)) &&
    staged === stagedPath(index) &&
    (backup === null || backup === `${BACKUPS}/${relative}`) &&
    Number.isSafeInteger(bytes) &&
    bytes >= 0 &&
    !('value' in write)
  );
}

export function stagedPath(index: number): string {
  return `${STAGED}/${index}.json`;
}

export function reportBytes(report: PreparedReport): Buffer {
  return migrationJsonBytes(report);
}

function corrupt(message: string) {
  return conflict('metadata_corrupt', message);
}

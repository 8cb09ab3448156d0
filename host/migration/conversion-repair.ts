import { existsSync, lstatSync, readdirSync, readFileSync, rmdirSync, rmSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { parseJsonRecord } from '../../contracts/common.ts';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject, replaceFileAtomic, writeJsonAtomic } from '../../node/json-storage.ts';
import { toPosixPath } from '../../node/path.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { assertWorkspaceProcessesStopped } from '../processes/process-inspection.ts';
import { historyHeader } from '../util/history-files.ts';
import { WORKSPACE_MANIFEST, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { type MigrationContext, migrationItem, recordFailure } from './migration-context.ts';
import { ATTACHMENT_INDEX, digestOf, type FileVersion, keepBeside } from './migration-files.ts';
import { BACKUPS, digestOfSources } from './migration-plan.ts';
import { loadReport, type PreparedReport, reportFile } from './prepared-report.ts';
import { isSameSet } from './source-proof.ts';
import { sourceReport } from './source-report.ts';

/**
 * Undoes a conversion that was prepared but never published. Only its own outputs are removed, every replaced file gets
 * its previous content back, and the records of the conversion are archived. Everything is checked before anything
 * changes.
 */

const PRIVATE_STATE = '.brelk/conversations';
const RECORDS = ['.brelk/migrations/workspace-v1/staged', '.brelk/migrations/workspace-v1/backup-manifest.json'];

/** What a host was writing when it was killed. */
const UNFINISHED = /\.[0-9a-f-]{36}\.tmp$/;

type Snapshot = (FileVersion & { path: string })[];

/** Returns the path of the file with the versions that the user saw when requesting the repair. */
export function repairSnapshotFile({ migration }: MigrationContext, item: MigrationItem, inputSha256: string): string {
  return `${reportFile(migration.scope.userData, item)}.repair-${inputSha256}`;
}

/**
 * Takes a conversion back that can't continue, because its folder has changed since it was prepared: somebody went on
 * there with the earlier version, or has removed the records. Whatever isn't exactly as the conversion has written it
 * stays as it is, so this can also be repeated. Returns the item, whose conversion can begin anew.
 */
export async function takeBack({ migration }: MigrationContext, item: MigrationItem): Promise<MigrationItem> {
  const report = loadReport(migration.scope.userData, item);
  const place = (relative: string) => workspaceMetadataPath(item.path, relative);
  const manifest = place(WORKSPACE_MANIFEST);
  // The workspace was still closed, so nobody has used it.
  if (existsSync(manifest) && isDeepStrictEqual(readJsonObject(manifest), report.manifest)) rmSync(manifest);
  const folders = outputFolders(item.path, report);
  for (const { relative, sha256, previousSha256, backup } of report.writes) {
    const target = place(relative);
    const current = await digestOf(target);
    if (current === previousSha256) continue;
    const original = backup && existsSync(place(backup)) ? readFileSync(place(backup)) : undefined;
    if (current !== sha256) {
      if (original) keepOriginal(target, original);
    } else if (original) replaceFileAtomic(target, original);
    else if (previousSha256 === null) rmSync(target);
    await nextTurn();
  }
  for (const folder of folders) if (readdirSync(folder).length === 0) rmdirSync(folder);
  rmSync(place(dirname(BACKUPS)), { recursive: true, force: true });
  return migration.updateItem(item.id, (stored) => {
    const cleared = { sourceDigest: null, preparedDigest: null, report: null, error: null };
    Object.assign(stored, cleared, { stage: 'inventory', state: 'pending' });
  });
}

/**
 * Keeps what only the backup still has of a file that somebody has changed since the conversion. It had taken the
 * records of the uploads in messages out of their index, and they belong to the new ones there.
 */
function keepOriginal(target: string, original: Buffer): void {
  const present = existsSync(target) ? parseJsonRecord(readFileSync(target, 'utf8')) : undefined;
  const earlier = parseJsonRecord(original.toString('utf8'))?.messageRefs;
  if (basename(target) !== basename(ATTACHMENT_INDEX) || !present || !Array.isArray(earlier)) {
    if (existsSync(target)) keepBeside(target, original);
    return;
  }
  const added = Array.isArray(present.messageRefs) ? present.messageRefs : [];
  const missing = earlier.filter((ref) => !added.some((other) => isDeepStrictEqual(other, ref)));
  writeJsonAtomic(target, { ...present, messageRefs: [...missing, ...added] });
}

/** Called in the queue of the item's directory. Does nothing if another call has already done the work. */
export async function restorePrepared(context: MigrationContext, id: string): Promise<void> {
  const { migration, gate, pythonCommand } = context;
  const item = migrationItem(context, id);
  if (item.stage !== 'restoring') return;
  const report = loadReport(migration.scope.userData, item);
  const snapshot = readSnapshot(context, item);
  const lease = gate.takeMaintenance(item.path, String(item.workspaceId));
  try {
    await assertWorkspaceProcessesStopped(item.path, pythonCommand);
    await verify(context, item, report, snapshot);
    if (existsSync(workspaceMetadataPath(item.path, WORKSPACE_MANIFEST))) {
      const message = 'A committed Manifest must finish publication instead of rolling back.';
      throw conflict('workspace_revision_conflict', message);
    }
    const folders = outputFolders(item.path, report);
    await assertRestorable(item.path, report);
    await restoreFiles(item.path, report);
    for (const folder of folders) if (readdirSync(folder).length === 0) rmdirSync(folder);
    for (const record of RECORDS) archive(workspaceMetadataPath(item.path, record), item);
    await assertWorkspaceProcessesStopped(item.path, pythonCommand);
    await verify(context, item, report, snapshot);
    lease.stopping();
    await migration.updateItem(id, (stored) => {
      archive(reportFile(migration.scope.userData, stored), stored, 'A report repair archive already exists.');
      const cleared = { sourceDigest: null, preparedDigest: null, report: null, error: null };
      Object.assign(stored, cleared, { stage: 'inventory', state: 'pending' });
    });
  } catch (error) {
    await recordFailure(context, id, error);
    throw error;
  } finally {
    lease.finishWhenPossible();
  }
}

function readSnapshot(context: MigrationContext, item: MigrationItem): Snapshot {
  const decision = item.decisions.findLast(({ action }) => action === 'reprepare');
  const snapshot = decision ? readJsonObject(repairSnapshotFile(context, item, decision.inputSha256)) : {};
  const sources = Array.isArray(snapshot.sources) ? (snapshot.sources as Snapshot) : undefined;
  const isConfirmed =
    snapshot.schemaVersion === 1 &&
    snapshot.itemId === item.id &&
    snapshot.inputSha256 === decision?.inputSha256 &&
    sources !== undefined &&
    digestOfSources(sources) === decision?.reportDigest;
  if (isConfirmed) return sources;
  throw conflict('metadata_corrupt', 'Repair source snapshot differs from the confirmed report.');
}

/** Every source must be as the user saw it, or as it was before the conversion changed it. */
async function verify(
  context: MigrationContext,
  item: MigrationItem,
  report: PreparedReport,
  snapshot: Snapshot,
): Promise<void> {
  const { sources, observations } = await sourceReport(context, item.id);
  const isSame = isSameSet(
    sources.map(({ path }) => path),
    snapshot.map(({ path }) => path),
  );
  if (observations.length > 0 || !isSame) {
    throw conflict('migration_source_changed', 'Repair source membership changed.');
  }
  const seen = new Map(snapshot.map(({ path, sha256 }) => [path, sha256]));
  const originals = new Map(
    report.writes.map(({ relative, previousSha256 }) => [
      toPosixPath(workspaceMetadataPath(item.path, relative)),
      previousSha256,
    ]),
  );
  if (sources.some(({ path, sha256 }) => sha256 !== seen.get(path) && sha256 !== originals.get(path))) {
    throw conflict('migration_source_changed', 'An unapproved source version prevents repair.');
  }
  for (const { history } of report.manifest.conversations) {
    if (historyHeader(item.sessionsDirectory, history.key).id !== history.headerId) {
      throw conflict('history_identity_mismatch', 'Repair cannot replace native history identities.');
    }
  }
}

/**
 * Returns the folders with the conversation's outputs, inner ones first. Throws if they contain any other file, except
 * those that a killed host has left unfinished, which are removed.
 */
function outputFolders(workspace: string, { writes }: PreparedReport): string[] {
  const outputs = new Set(writes.map(({ relative }) => relative));
  const folders: string[] = [];
  const walk = (relative: string) => {
    const folder = workspaceMetadataPath(workspace, relative);
    for (const name of readdirSync(folder)) {
      const below = `${relative}/${name}`;
      const file = workspaceMetadataPath(workspace, below);
      const info = lstatSync(file);
      if (info.isDirectory()) walk(below);
      else if (UNFINISHED.test(name) && outputs.has(below.replace(UNFINISHED, ''))) rmSync(file);
      else if (!info.isFile() || !outputs.has(below)) {
        throw conflict('migration_target_exists', 'Unknown private data prevents restoring migration outputs.');
      }
    }
    folders.push(folder);
  };
  if (existsSync(workspaceMetadataPath(workspace, PRIVATE_STATE))) walk(PRIVATE_STATE);
  return folders;
}

async function assertRestorable(workspace: string, { writes }: PreparedReport): Promise<void> {
  for (const { relative, sha256, previousSha256, backup } of writes) {
    const current = await digestOf(workspaceMetadataPath(workspace, relative));
    if (current !== previousSha256 && current !== sha256) {
      throw conflict('migration_target_exists', 'Unknown target bytes prevent migration repair.');
    }
    const kept = backup && (await digestOf(workspaceMetadataPath(workspace, backup)));
    const isNeeded = backup !== null && (kept !== null || current !== previousSha256);
    if (isNeeded && kept !== previousSha256) {
      throw conflict('metadata_corrupt', 'Repair requires the verified original backup.');
    }
  }
}

async function restoreFiles(workspace: string, { writes }: PreparedReport): Promise<void> {
  for (const { relative, previousSha256, backup } of writes) {
    const target = workspaceMetadataPath(workspace, relative);
    if (previousSha256 === null) rmSync(target, { force: true });
    else if (backup && (await digestOf(target)) !== previousSha256) {
      replaceFileAtomic(target, readFileSync(workspaceMetadataPath(workspace, backup)));
    }
    await nextTurn();
  }
}

/** Archives a record under the name of its conversation, never replacing another one. */
function archive(
  path: string,
  { preparedDigest }: MigrationItem,
  refusal = 'A repair archive already exists; preserve both versions for review.',
): void {
  if (!existsSync(path)) return;
  const target = `${path}.${preparedDigest}.archived`;
  if (lstatSync(target, { throwIfNoEntry: false })) throw conflict('migration_target_exists', refusal);
  renameWhenFreeSync(path, target);
}

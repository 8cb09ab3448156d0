/*
 * Guards a conversion with two kinds of check against its report. One goes through the planned
 * writes, compares staged files, backups and targets with the recorded digests, and adds up the
 * bytes that still have to be written for the space check. The other goes through the inputs and
 * compares the metadata files, the histories that name the workspace and each source's digest with
 * what the report recorded. Neither returns a value: a mismatch is thrown as a conflict, whose
 * code tells the caller what kind of change it was.
 */
import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { toPosixPath } from '../../node/path.ts';
import { protectedPathsOf } from '../util/history-files.ts';
import { WORKSPACE_MANIFEST, workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { readHeaders } from './history-headers.ts';
import { type MigrationContext, singleHistoryProven } from './migration-context.ts';
import {
  compareCodeUnits,
  digestOf,
  legacyMetadataPaths,
  migrationFileVersion,
  migrationJsonBytes,
} from './migration-files.ts';
import { assertMigrationSpace, migrationSpaceRequirements } from './migration-space.ts';
import type { PreparedReport } from './prepared-report.ts';

/** The conditions that are checked before a conversion writes anything, and again before its result is published. */

const CATALOG_GROWTH_BYTES = 16_384;

/** Throws unless the outputs can be written to the workspace and the disks have enough room. */
export async function preflight(
  { migration }: MigrationContext,
  { path }: MigrationItem,
  report: PreparedReport,
): Promise<void> {
  const manifest = workspaceMetadataPath(path, WORKSPACE_MANIFEST);
  // A manifest that is already there passes if its creation digest equals the report's, so an
  // attempt that ended after publishing its manifest can still continue.
  if (
    existsSync(manifest) &&
    workspaceCreationDigest(readJsonObject(manifest)) !== workspaceCreationDigest(report.manifest)
  ) {
    const message = 'A different Manifest already exists; conversion cannot write its private targets.';
    throw conflict('workspace_revision_conflict', message);
  }
  let staged = 0;
  let backups = 0;
  let targets = 0;
  let atomic = 0;
  for (const write of report.writes) {
    const stagedDigest = await digestOf(workspaceMetadataPath(path, write.staged));
    // A null digest counts as a file still to be written and adds its size. A file that is present
    // must match and adds nothing, so a continued conversion asks only for the room that it still
    // needs.
    if (stagedDigest === null) staged += write.bytes;
    else if (stagedDigest !== write.sha256) throw conflict('metadata_corrupt', 'Staged output checksum is invalid.');
    if (write.backup) {
      const backupDigest = await digestOf(workspaceMetadataPath(path, write.backup));
      if (backupDigest === null) backups += write.previousBytes;
      else if (backupDigest !== write.previousSha256) {
        throw conflict('metadata_corrupt', 'Original backup checksum is invalid.');
      }
    }
    const current = await digestOf(workspaceMetadataPath(path, write.relative));
    // An earlier attempt has already replaced this target, so it needs no more room.
    if (current === write.sha256) continue;
    // The previous digest is null for a target that didn't exist. A file that has appeared there
    // since then is therefore refused, too.
    if (current !== write.previousSha256) {
      throw conflict('migration_target_exists', 'An unknown target version blocks conversion.');
    }
    targets += write.bytes;
    // An output of 300 bytes that replaces 100 bytes adds 300 to `targets` and 300 + 2 * 100 = 500
    // here.
    atomic += write.bytes + 2 * write.previousBytes;
  }

  const { store, scope } = migration;
  const reportSize = migrationJsonBytes(report).length;
  const inventorySize = migrationJsonBytes(migration.inventoryFile.committed()).length;
  const catalogSize = statSync(store.catalogFile).size + CATALOG_GROWTH_BYTES;
  const manifestSize = migrationJsonBytes(report.manifest).length;
  // The workspace and the user data are listed separately because they can lie on different disks.
  const volumes = await migrationSpaceRequirements([
    {
      path,
      backupBytes: backups,
      newBytes: staged + targets + manifestSize + 2 * reportSize,
      atomicBytes: atomic + staged + 2 * reportSize,
    },
    {
      path: scope.userData,
      backupBytes: 0,
      newBytes: reportSize + 2 * inventorySize + 2 * catalogSize,
      atomicBytes: 2 * reportSize + 4 * inventorySize + 4 * catalogSize,
    },
  ]);
  assertMigrationSpace(volumes);
}

/** Throws if anything on which the report was based has changed, except by the conversion itself. */
export async function verifySources(
  context: MigrationContext,
  item: MigrationItem,
  report: PreparedReport,
): Promise<void> {
  // This is only asked again if the report relied on the proof. Otherwise further histories are
  // left to the comparison of keys below.
  if (report.singleHistoryProven && !singleHistoryProven(context, item)) {
    throw changed('Additional unresolved histories invalidate the single-history ownership proof.');
  }
  const known = report.sources.filter(({ kind }) => kind === 'metadata').map(({ path }) => path);
  const present = legacyMetadataPaths(item.path).map((relative) => toPosixPath(join(item.path, relative)));
  if (!isSameSet(known, present)) throw changed('Legacy metadata membership changed after preparation.');

  const planned = report.manifest.conversations.map(({ history }) => history.key);
  if (!isSameSet(planned, await historiesOf(context, item)))
    throw changed('Workspace history membership changed after preparation.');

  // Keyed by the joined path, as the metadata sources are, so that a source which is also a target
  // can be found below.
  const outputs = new Map(
    report.writes.map(({ relative, sha256 }) => [toPosixPath(join(item.path, relative)), sha256]),
  );
  for (const { path, kind, sha256 } of report.sources) {
    context.ending.throwIfAborted();
    const file = workspaceMetadataPath(kind === 'history' ? item.sessionsDirectory : item.path, path);
    const current = (await migrationFileVersion(file)).sha256;
    // A source recorded with digest A whose output has digest B may now have A or B, and any other
    // digest is a change. A source without an output finds undefined here and must still have A.
    if (current !== sha256 && current !== outputs.get(path)) {
      throw changed('A frozen source changed outside the known conversion writes.');
    }
  }
}

/** Returns the keys of all histories that name the workspace, without those that the user has isolated. */
async function historiesOf(
  { migration }: MigrationContext,
  { sessionsDirectory, path }: MigrationItem,
): Promise<string[]> {
  const isolated = isolatedPaths(migration);
  const keys: string[] = [];
  for await (const { file, key, header } of readHeaders(sessionsDirectory)) {
    if (isolated.has(toPosixPath(file))) continue;
    if (header instanceof Error) {
      // A header that can't be read has no `cwd` to compare. It only matters here if the paths
      // that it protects include this workspace; other damaged histories don't block the
      // conversion.
      if (protectedPathsOf(header)?.includes(path)) throw changed('A related history header became invalid.');
    } else if (header.cwd === path) keys.push(key);
  }
  return keys;
}

/** Returns the paths of everything that the user has decided to do without. */
export function isolatedPaths({ inventoryFile }: MigrationContext['migration']): ReadonlySet<string> {
  return new Set(inventoryFile.committed().items.flatMap(({ state, path }) => (state === 'isolated' ? path : [])));
}

/**
 * Compares sorted copies, so order doesn't matter but duplicates do: a, a differs from a. The
 * separator can't occur in a path, so a, b can't be confused with ab.
 */
export function isSameSet(first: readonly string[], second: readonly string[]): boolean {
  const sorted = (texts: readonly string[]) => [...texts].sort(compareCodeUnits).join('\0');
  return sorted(first) === sorted(second);
}

/**
 * Only creates the error; callers must throw it. `convertWorkspace` recognises this code and may
 * take back a continued conversion because of it.
 */
function changed(message: string) {
  return conflict('migration_source_changed', message);
}

/*
 * Takes a snapshot of an inventory item's source and reduces it to one digest. For a workspace,
 * the paths come from its metadata, its recorded histories and a scan of the session headers; for
 * other items, it is just the item's own path. Each path then yields either a file version or an
 * observation, and the digest covers both. Problems with single paths become observations instead
 * of ending the report, so a damaged source can still be described.
 */
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { failureCode } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';
import { protectedPathsOf } from '../util/history-files.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { readHeaders } from './history-headers.ts';
import { type MigrationContext, migrationItem } from './migration-context.ts';
import { compareCodeUnits, type FileVersion, legacyMetadataPaths, migrationFileVersion } from './migration-files.ts';
import { versionsOf } from './migration-plan.ts';
import { loadReport, type PreparedReport } from './prepared-report.ts';

/**
 * Describes the present state of a source, on which the user decides and against which the decision is checked. It
 * never includes any contents.
 */
export interface SourceReport {
  item: MigrationItem;
  reportDigest: string;
  sources: (FileVersion & { path: string })[];
  observations: SourceObservation[];
  /**
   * Null for items that aren't workspaces, for workspaces without a report, and if loading fails.
   * Only the last case sets `reportError`.
   */
  prepared: PreparedReport | null;
  reportError: string | null;
}

/** A path that isn't a readable file, with the reason or what it is instead. */
type SourceObservation =
  | { path: string; code: string }
  | { path: string; kind: 'symlink' | 'directory'; mtimeMs: number; ino: number; dev: number };

export async function sourceReport(context: MigrationContext, id: string): Promise<SourceReport> {
  const item = migrationItem(context, id);
  const observations: SourceObservation[] = [];
  const paths = item.kind === 'workspace' ? await workspacePaths(item, observations) : [item.path];
  const sources: SourceReport['sources'] = [];
  // A history can be recorded in the item and also be found by its header, so duplicates are
  // removed. Sorting keeps the order in which files were found from influencing the digest.
  for (const path of [...new Set(paths)].sort(compareCodeUnits)) {
    try {
      // Doesn't follow links, so a link is described as itself and its target isn't read.
      const info = lstatSync(path);
      if (info.isFile()) sources.push({ path, ...(await migrationFileVersion(path)) });
      else {
        const { mtimeMs, ino, dev } = info;
        // There is no content digest for these. The time and the file's identity take its place,
        // so replacing a link changes the report's digest.
        observations.push({ path, kind: info.isSymbolicLink() ? 'symlink' : 'directory', mtimeMs, ino, dev });
      }
    } catch (error) {
      observations.push({ path, code: failureCode(error) ?? 'unreadable' });
    }
  }
  const versions = versionsOf(sources);
  // The observations are part of the digest, so a decision made while a path was unreadable no
  // longer matches once that path can be read.
  const reportDigest = workspaceCreationDigest(observations.length > 0 ? { versions, observations } : versions);
  return { item, reportDigest, sources, observations, ...preparedReport(context, item) };
}

async function workspacePaths(item: MigrationItem, observations: SourceObservation[]): Promise<string[]> {
  const { path, sessionsDirectory, histories } = item;
  const paths: string[] = [];
  try {
    // If the listing fails, no metadata path is added, but the histories below are still
    // collected.
    paths.push(...legacyMetadataPaths(path).map((relative) => toPosixPath(join(path, relative))));
  } catch (error) {
    observations.push({ path, code: failureCode(error) ?? 'metadata_corrupt' });
  }
  for (const { key } of histories) {
    try {
      paths.push(toPosixPath(workspaceMetadataPath(sessionsDirectory, key)));
    } catch {
      // No path could be formed from the key, so the key itself is noted.
      observations.push({ path: key, code: 'history_identity_mismatch' });
    }
  }
  const noteProblem = (problem: string, code: string) => observations.push({ path: problem, code });
  for await (const { file, header } of readHeaders(sessionsDirectory, noteProblem)) {
    // A damaged header may still tell which paths it protects. If it doesn't, the history isn't
    // counted as part of this workspace.
    const names = header instanceof Error ? protectedPathsOf(header) : [header.cwd];
    if (names?.includes(path)) paths.push(toPosixPath(file));
  }
  return paths;
}

function preparedReport(
  { migration }: MigrationContext,
  item: MigrationItem,
): Pick<SourceReport, 'prepared' | 'reportError'> {
  if (item.kind !== 'workspace' || !item.report) return { prepared: null, reportError: null };
  try {
    return { prepared: loadReport(migration.scope.userData, item), reportError: null };
  } catch {
    // A report that can't be loaded must not hide the state of the sources, so the failure is
    // returned as text.
    const reportError = 'Prepared report is unavailable or differs from its committed digest.';
    return { prepared: null, reportError };
  }
}

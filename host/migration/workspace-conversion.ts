/*
 * Carries one item from its inventory entry to a published workspace while holding a maintenance
 * lease on its folder. The item is prepared into a report, the outputs are staged and copied over
 * their targets, the sources are verified once more, and the store publishes the manifest. The
 * stage stored with the item decides which of these steps a later attempt repeats, and digests
 * decide it for single files. Each stage must therefore be saved only after the work that it
 * stands for is complete.
 */
import { existsSync, mkdirSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { parseJsonRecord } from '../../contracts/common.ts';
import { isSettled, type MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict, failureCode } from '../../node/failure.ts';
import { replaceFileAtomic, writeJsonAtomic } from '../../node/json-storage.ts';
import { toPosixPath } from '../../node/path.ts';
import { assertWorkspaceProcessesStopped } from '../processes/process-inspection.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { takeBack } from './conversion-repair.ts';
import { keepHistories } from './inventory-items.ts';
import {
  covers,
  isRetriedWith,
  type MigrationContext,
  migrationItem,
  recordFailure,
  singleHistoryProven,
} from './migration-context.ts';
import { digestOf, migrationBytesHash, migrationJsonForm } from './migration-files.ts';
import { type MigrationPlan, planWorkspaceMigration } from './migration-plan.ts';
import {
  committedReport,
  loadReport,
  type PreparedReport,
  reportBytes,
  reportFile,
  storedReport,
} from './prepared-report.ts';
import { isolatedPaths, preflight, verifySources } from './source-proof.ts';

/**
 * Turns a folder from an earlier version into a workspace, in stages that are recorded in the inventory. If an attempt
 * ends at any point, even together with its host, the next one continues it. No file is replaced before a verified copy
 * of it exists, and the workspace opens only in the very last step.
 */

export const BACKUP_MANIFEST = '.brelk/migrations/workspace-v1/backup-manifest.json';

/** These failures of a conversion that continues say that somebody has changed the folder since it was prepared. */
const CHANGES = ['migration_source_changed', 'migration_target_exists', 'metadata_corrupt', 'ENOENT'];

/**
 * Converts the item. Called in the queue of its directory. Failures for which `isPassing` returns true aren't recorded
 * on the item.
 */
export async function convertWorkspace(
  context: MigrationContext,
  id: string,
  isPassing: (error: unknown) => boolean,
): Promise<MigrationItem> {
  // Looks the item up anew at each call, so that after `prepare` has asked for a review, the
  // caller gets the state recorded then and not the one from the start.
  const current = () => context.migration.betweenRuns(() => migrationItem(context, id));
  const item = await current();
  if (isSettled(item)) return item;
  // Stands outside the `try`, so a refusal is thrown without being recorded on the item.
  assertConvertible(context, item);
  try {
    const lease = context.gate.takeMaintenance(item.path, String(item.workspaceId));
    // Takes the item as an argument because it may run a second time, with the item that
    // `takeBack` returned.
    const convert = async (found: MigrationItem) => {
      await assertWorkspaceProcessesStopped(found.path, context.pythonCommand);
      const source = await withoutDeleted(context, found);
      const prepared = await prepare(context, source);
      if (!prepared) return current();
      await writeOutputs(context, source, prepared);
      // Preparing and writing take time in which a process may have started or a source may have
      // changed. Both are checked again right before publishing; the conversion's own outputs are
      // accepted as sources by then.
      await assertWorkspaceProcessesStopped(source.path, context.pythonCommand);
      await verifySources(context, source, prepared.report);
      lease.stopping();
      return publish(context, source, prepared.report);
    };
    // The returns below have to await. Otherwise the `finally` block would give up the lease while
    // the conversion is still running.
    try {
      // Read before the conversion starts, since `advance` changes `item.stage` on the way. The
      // handler below needs the stage at which this attempt began.
      const { stage } = item;
      // The user decided on this repair, and it ended together with its host.
      if (stage === 'restoring') return await convert(await takeBack(context, item));
      return await convert(item).catch(async (error) => {
        // An attempt that began at 'inventory' just fails. One that began at 'prepared' or
        // 'backed-up' and meets one of the changes is taken back and converted once more; a
        // failure of that second run isn't caught here, so there is no endless repetition.
        if (stage === 'inventory' || !CHANGES.includes(failureCode(error) ?? '')) throw error;
        return convert(await takeBack(context, item));
      });
    } finally {
      lease.finishWhenPossible();
    }
  } catch (error) {
    if (!isPassing(error)) await recordFailure(context, id, error);
    throw error;
  }
}

/** Since its conversations were found, somebody may have deleted some with the earlier version, or isolated them. */
async function withoutDeleted({ migration }: MigrationContext, item: MigrationItem): Promise<MigrationItem> {
  const { id, stage, sessionsDirectory, histories } = item;
  const isolated = isolatedPaths(migration);
  const isThere = ({ key }: { key: string }) => {
    const file = join(sessionsDirectory, key);
    return existsSync(file) && !isolated.has(toPosixPath(file));
  };
  // From 'prepared' on, the report has fixed the histories, and a missing one has to show up as a
  // change. If the whole sessions directory is missing, that isn't taken as the deletion of every
  // conversation.
  if (stage !== 'inventory' || !existsSync(sessionsDirectory) || histories.every(isThere)) return item;
  return migration.updateItem(id, (stored) => keepHistories(stored, isThere));
}

function assertConvertible({ migration }: MigrationContext, item: MigrationItem): void {
  const { workspaceId, path, sessionsDirectory } = item;
  // The path has to be its own real path. If /a/link leads to /b, the real path is /b, and the
  // item is refused. Existence is checked first because `realpathSync` throws for a missing path.
  const isInPlace = workspaceId !== null && existsSync(path) && realpathSync(path) === resolve(path);
  if (!isInPlace || sessionsDirectory !== migration.scope.sessionsDirectory) {
    throw conflict('workspace_identity_conflict', 'Migration target path or sessions scope changed.');
  }
  // Another item blocks this one if it is unsettled, protects this path and isn't retried together
  // with this item. Those that are retried with it are settled by `publish`.
  const isProtected = migration.inventoryFile
    .committed()
    .items.some(
      (other) =>
        other.id !== item.id && !isSettled(other) && !isRetriedWith(item, other) && other.protectedPaths.includes(path),
    );
  if (isProtected) {
    const message = 'Another unresolved source protects this workspace. Review the related report first.';
    throw conflict('workspace_migration_required', message);
  }
}

/**
 * The report holds only digests and sizes of the outputs, while the plan also holds their values.
 * An attempt that merely loaded the report has to plan again if staged files are missing.
 */
interface Prepared {
  report: PreparedReport;
  /** Present if this attempt created the report itself. */
  plan?: MigrationPlan;
}

/**
 * Creates the conversion's report, or reads the one from an earlier attempt. Returns nothing while the user still has
 * to assign records.
 */
async function prepare(context: MigrationContext, item: MigrationItem): Promise<Prepared | undefined> {
  const { migration } = context;
  // From here on, the saved report is binding. It is loaded and checked, but not replaced by a new
  // one.
  if (item.stage !== 'inventory') {
    const report = loadReport(migration.scope.userData, item);
    await preflight(context, item, report);
    return { report };
  }
  const file = reportFile(migration.scope.userData, item);
  const earlier = earlierReport(file, item);
  // Keeps the time of an earlier preparation, so that the passing of time alone doesn't alter the
  // report.
  const plan = await planAgain(context, item, earlier?.preparedAt ?? new Date().toISOString());
  const report = storedReport(plan);
  const bytes = reportBytes(report);
  // Comes before the report is written, so a lack of room or an unknown target leaves both the
  // report file and the inventory as they were.
  await preflight(context, item, report);
  const needsReview = report.issues.length > 0;
  await migration.updateItem(item.id, (stored) => {
    // Until the inventory is saved, the backup must contain the report that it knows.
    if (earlier && stored.preparedDigest) replaceFileAtomic(file, earlier.bytes);
    writeJsonAtomic(file, report);
    stored.sourceDigest = report.sourceDigest;
    // Later attempts compare this with the hash of the file, so `writeJsonAtomic` above has to
    // write exactly the bytes that `reportBytes` returns.
    stored.preparedDigest = migrationBytesHash(bytes);
    stored.report = toPosixPath(file);
    stored.state = needsReview ? 'needs-review' : 'converting';
    stored.error = needsReview
      ? {
          code: 'private_state_ambiguous',
          message: 'Review unproven private-state associations before publishing this workspace.',
        }
      : null;
  });
  // The stage is still 'inventory', so the next attempt plans anew and takes the user's decisions
  // into account.
  if (needsReview) return undefined;
  await advance(context, item, 'prepared');
  return { report, plan };
}

function earlierReport(file: string, item: MigrationItem): { bytes: Buffer; preparedAt: string } | undefined {
  // Prefers the report that the inventory knows to a file that an interrupted attempt may have
  // left.
  const bytes = committedReport(file, item) ?? (existsSync(file) ? readFileSync(file) : undefined);
  if (!bytes) return undefined;
  const { itemId, workspaceId, preparedAt } = parseJsonRecord(bytes.toString('utf8')) ?? {};
  // Without a saved digest, identity and a valid date are enough. That is the case if the host
  // ended after writing the report but before saving the inventory. With a saved digest, the bytes
  // have to match it as well. Text that can't be parsed has no matching identity and ends in the
  // conflict below, so it isn't overwritten.
  const isOwn =
    itemId === item.id &&
    workspaceId === item.workspaceId &&
    typeof preparedAt === 'string' &&
    Number.isFinite(Date.parse(preparedAt)) &&
    (!item.preparedDigest || migrationBytesHash(bytes) === item.preparedDigest);
  if (isOwn) return { bytes, preparedAt };
  throw conflict('metadata_corrupt', 'Existing target report differs from its committed identity or digest.');
}

/**
 * The caller supplies the time, so that outputs which have to be created again carry the report's
 * time and not the present one. Whether there is only a single history is determined anew at each
 * call.
 */
export function planAgain(context: MigrationContext, item: MigrationItem, preparedAt: string): Promise<MigrationPlan> {
  const { convertCitations, ending } = context;
  return planWorkspaceMigration({
    item,
    preparedAt,
    singleHistoryProven: singleHistoryProven(context, item),
    convertCitations,
    ending,
  });
}

/** Records that the item's conversion has reached a stage. */
async function advance(context: MigrationContext, item: MigrationItem, stage: MigrationItem['stage']): Promise<void> {
  await context.migration.updateItem(item.id, (stored) => {
    stored.stage = stage;
    stored.state = 'converting';
    stored.error = null;
  });
  // Follows the saved update, so the item in memory is never ahead of the inventory.
  // `writeOutputs` reads this stage to decide whether to stage the outputs.
  item.stage = stage;
  await nextTurn();
}

async function writeOutputs(context: MigrationContext, item: MigrationItem, prepared: Prepared): Promise<void> {
  const { report } = prepared;
  await verifySources(context, item, report);
  // An attempt that begins at 'backed-up' skips this block and relies on the staged files and
  // backups, which the loop below checks again.
  if (item.stage === 'prepared') {
    await stageOutputs(context, item, prepared);
    // Written before the stage changes, so 'backed-up' implies that the copies and their manifest
    // exist.
    writeJsonAtomic(workspaceMetadataPath(item.path, BACKUP_MANIFEST), backupManifest(item, report));
    await advance(context, item, 'backed-up');
  }
  for (const write of report.writes) {
    const staged = workspaceMetadataPath(item.path, write.staged);
    if ((await digestOf(staged)) !== write.sha256) {
      throw conflict('metadata_corrupt', 'Prepared stage data is no longer valid.');
    }
    // Checked right before the target is overwritten, since the copy may have been made by an
    // earlier attempt. A target that has no backup skips this.
    if (write.backup && (await digestOf(workspaceMetadataPath(item.path, write.backup))) !== write.previousSha256) {
      throw conflict('metadata_corrupt', 'Verified original backup is unavailable.');
    }
    const target = workspaceMetadataPath(item.path, write.relative);
    const current = await digestOf(target);
    // If the host ended after two of five targets, the next attempt finds the first two with their
    // new digest, leaves them alone and goes on with the third.
    if (current !== write.sha256) {
      if (current !== write.previousSha256) {
        const message = 'Target contains bytes outside the known original/prepared versions.';
        throw conflict('migration_target_exists', message);
      }
      // Uses the same form as for the staged file, so that the target gets the same bytes and its
      // digest is recognised later.
      writeJsonAtomic(target, JSON.parse(readFileSync(staged, 'utf8')), migrationJsonForm(write.relative));
    }
    await nextTurn();
  }
}

/** Writes every output beside its target, and makes a verified copy of every file that will be replaced. */
async function stageOutputs(
  context: MigrationContext,
  item: MigrationItem,
  { report, plan: made }: Prepared,
): Promise<void> {
  const place = (relative: string) => workspaceMetadataPath(item.path, relative);
  const isComplete = report.writes.every(({ staged }) => existsSync(place(staged)));
  // Planning again is only needed if the report was loaded and at least one staged file is
  // missing.
  const plan = made ?? (isComplete ? undefined : await planAgain(context, item, report.preparedAt));
  // A new plan may only fill gaps if it leads to the same outputs in the same order, because the
  // loop below pairs plan and report by index.
  if (plan && (plan.sourceDigest !== report.sourceDigest || outputsOf(plan) !== outputsOf(report))) {
    throw conflict('migration_source_changed', 'Prepared outputs cannot be reproduced from the frozen source.');
  }
  for (const [index, write] of report.writes.entries()) {
    const staged = place(write.staged);
    // A staged file that exists isn't written again, but it has to pass the same digest check as a
    // new one.
    if (plan && !existsSync(staged)) {
      writeJsonAtomic(staged, plan.writes[index]?.value as object, migrationJsonForm(write.relative));
    }
    if ((await digestOf(staged)) !== write.sha256) {
      throw conflict('metadata_corrupt', 'Staged private metadata checksum differs from its prepared output.');
    }
    if (write.backup) {
      const backup = place(write.backup);
      if (!existsSync(backup)) {
        // The bytes that are hashed are the very bytes that are written to the backup, so a change
        // of the file in between can't get into the copy unnoticed.
        const original = readFileSync(place(write.relative));
        if (migrationBytesHash(original) !== write.previousSha256) {
          throw conflict('migration_source_changed', 'Backup input no longer matches the frozen original.');
        }
        mkdirSync(dirname(backup), { recursive: true, mode: 0o700 });
        replaceFileAtomic(backup, original);
      }
      // Reads the copy back from the disk. This also covers a backup that an earlier attempt left.
      if ((await digestOf(backup)) !== write.previousSha256) {
        const message = 'Backup checksum is invalid; original metadata cannot be overwritten.';
        throw conflict('metadata_corrupt', message);
      }
    }
    await nextTurn();
  }
}

function outputsOf({ writes }: { writes: readonly { relative: string; sha256: string }[] }): string {
  return JSON.stringify(writes.map(({ relative, sha256 }) => [relative, sha256]));
}

function backupManifest(item: MigrationItem, { sourceDigest, sources, writes }: PreparedReport): object {
  // Keyed by absolute path to match the metadata sources. A source that isn't a target gets no
  // backup and isn't marked for overwriting.
  const byTarget = new Map(writes.map((write) => [toPosixPath(resolve(item.path, write.relative)), write]));
  // `verified` isn't determined here. It rests on `verifySources` and `stageOutputs` having
  // succeeded before.
  return {
    schemaVersion: 1,
    itemId: item.id,
    sourceDigest,
    entries: sources.map(({ path, bytes, sha256, kind }) => ({
      path,
      bytes,
      sha256,
      kind,
      overwrite: byTarget.has(path),
      backup: byTarget.get(path)?.backup ?? null,
      verified: true,
    })),
    targets: writes.map(({ relative, previousSha256, previousBytes, sha256, bytes, backup }) => ({
      relative,
      previousSha256,
      previousBytes,
      sha256,
      bytes,
      backup,
      existed: previousSha256 !== null,
    })),
  };
}

/** Opens the workspace and settles the sources that were waiting for it. */
async function publish(
  { migration }: MigrationContext,
  { id, workspaceId, path }: MigrationItem,
  { manifest }: PreparedReport,
): Promise<MigrationItem> {
  // The inventory is updated last. If the host ends before that, the item is still at 'backed-up',
  // and the next attempt repeats the checks, finds the targets in place and calls the store again.
  await migration.store.reserveMigratedWorkspace(String(workspaceId), path);
  await nextTurn();
  await migration.store.publishWorkspace(String(workspaceId), manifest);
  await nextTurn();
  return migration.updateItem(id, (item, { items }) => {
    // Unsettled sources that are retried with this workspace are finished by its publication. They
    // get the same report and digests, in the same update as the workspace itself.
    const taken = items.filter((other) => other !== item && !isSettled(other) && isRetriedWith(item, other));
    const { report, sourceDigest, preparedDigest } = item;
    for (const settled of [item, ...taken]) {
      Object.assign(settled, { report, sourceDigest, preparedDigest, stage: 'published', state: 'ready', error: null });
    }
  });
}

/** Returns the workspaces whose conversion can start after a decision on the item. */
export function affectedWorkspaces({ migration }: MigrationContext, item: MigrationItem): string[] {
  // Works on the saved inventory, so the decision has to be saved before this is called. The item
  // itself is included only if it is an unsettled workspace; a decision on another kind of item
  // yields the unsettled workspaces that cover it.
  return migration.inventoryFile
    .committed()
    .items.filter((other) => other.kind === 'workspace' && !isSettled(other))
    .filter((other) => other.id === item.id || covers(other, item))
    .map(({ id }) => id);
}

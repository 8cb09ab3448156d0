/*
 * Checks a user's decision about a migration source, stores it on the inventory item and starts
 * the work that follows. Both kinds of decision take the same path: validate the input, look for a
 * repeated request, wait for the turn of the directories concerned, check the state again and
 * commit through updateItem. The revision and the report digest tie a decision to what the user
 * saw, and a commit raises the revision. Conversion comes in as a callback and runs only after the
 * commit has given its turn back.
 */
import { existsSync, realpathSync, statSync } from 'node:fs';
import type { JsonRecord } from '../../contracts/common.ts';
import { digest, integer, matching, oneOf, text } from '../../contracts/parser-kit.ts';
import { isSettled, type MigrationDecision, type MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { assertWorkspaceProcessesStopped } from '../processes/process-inspection.ts';
import { WORKSPACE_MANIFEST, workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { repairSnapshotFile, restorePrepared } from './conversion-repair.ts';
import { type MigrationContext, migrationItem } from './migration-context.ts';
import { compareCodeUnits } from './migration-files.ts';
import { loadReport, putUncommittedReportAway } from './prepared-report.ts';
import { sourceReport } from './source-report.ts';
import { affectedWorkspaces, planAgain } from './workspace-conversion.ts';

/**
 * The user's decisions about sources, each checked against exactly the state that the user saw. A decision is stored
 * with the id of its request. If the request is repeated, nothing is decided again, and work that the decision started
 * continues if it was interrupted.
 */

type Convert = (id: string) => Promise<MigrationItem>;

const MAXIMUM_REQUEST_ID = 8_192;

const isRequestId = text(MAXIMUM_REQUEST_ID);
/**
 * Zero is a valid revision, so the result must be compared with undefined and not tested for
 * truth.
 */
const isRevision = integer(0);
const isSourceAction = oneOf(['isolate', 'retry', 'reprepare']);
const isPrivateAction = oneOf(['bind', 'isolate']);
/**
 * The prefix has 7 characters and the digits are 64, which gives 71.
 */
const isSourceId = matching(/^source_[0-9a-f]{64}$/, 71);

/** Decides whether to convert a source, isolate it for good or prepare it again. */
export async function decideSource(
  context: MigrationContext,
  id: string,
  input: JsonRecord,
  convert: Convert,
): Promise<MigrationItem> {
  const { requestId, reportDigest } = input;
  const action = isSourceAction(input.action);
  if (!isRequest(input) || !action) {
    throw conflict('invalid_migration_action', 'Migration source decision input is invalid.');
  }
  // The digest is taken over the whole input, so the same request ID with another action, revision
  // or report digest counts as different input.
  const decision: MigrationDecision = {
    requestId: requestId as string,
    inputSha256: workspaceCreationDigest(input),
    reportDigest: reportDigest as string,
    action,
    sourceId: null,
    conversationId: null,
  };
  const item = migrationItem(context, id);
  if (findRepeated(item, decision)) {
    // Later decisions exist, so what this one started is no longer wanted.
    if (item.decisions.at(-1)?.requestId !== requestId) return item;
  } else {
    await serializeAll(context, item, () => commitSourceDecision(context, id, input, decision));
  }
  // Also runs for a repeated request that is still the last decision. That is how work resumes if
  // it stopped between the commit and the conversion.
  return followUp(context, id, convert);
}

/**
 * Must run while the item's directories are held, because it awaits the report before it commits.
 * The checks come before the first change to the stored item, so a refused decision leaves no
 * trace on it.
 */
async function commitSourceDecision(
  context: MigrationContext,
  id: string,
  { expectedRevision }: JsonRecord,
  decision: MigrationDecision,
): Promise<void> {
  // The same request may have been committed while this one waited for its turn. Returning quietly
  // lets the caller go on with the follow-up.
  if (findRepeated(migrationItem(context, id), decision)) return;
  const { item, reportDigest, prepared, observations, sources } = await sourceReport(context, id);
  if (item.revision !== expectedRevision || reportDigest !== decision.reportDigest) {
    const message = 'Source revision or report digest changed. Refresh its report before deciding.';
    throw conflict('workspace_revision_conflict', message);
  }
  if (item.state === 'ready' || item.stage === 'published') {
    throw conflict('invalid_migration_action', 'Published sources use the normal workspace lifecycle.');
  }
  const isRepair = decision.action === 'reprepare';
  if (isRepair) {
    const isPrepared = item.kind === 'workspace' && item.stage !== 'inventory' && prepared !== null;
    // A repair needs a prepared conversion to go back from. Once the manifest is on disk,
    // publication has begun and can only be finished.
    if (!isPrepared || existsSync(workspaceMetadataPath(item.path, WORKSPACE_MANIFEST))) {
      const message =
        'Reprepare requires a verified conversion that has not committed its Manifest. Finish publication of an existing Manifest instead.';
      throw conflict('invalid_migration_action', message);
    }
    if (observations.length > 0) {
      throw conflict('migration_source_changed', 'Repair cannot freeze unreadable or unknown source versions.');
    }
  }
  // The report took time to build, so the item is compared once more inside the update. Stage and
  // prepared digest are checked besides the revision, so that progress of a conversion counts as a
  // change too.
  await context.migration.updateItem(id, (stored) => {
    if (findRepeated(stored, decision)) return;
    if (
      stored.revision !== item.revision ||
      stored.stage !== item.stage ||
      stored.preparedDigest !== item.preparedDigest
    ) {
      throw conflict('workspace_revision_conflict', 'Source progress changed before the decision committed.');
    }
    if (isRepair) {
      const { inputSha256 } = decision;
      const snapshot = { schemaVersion: 1, itemId: id, inputSha256, sources };
      // The snapshot must exist before the stage says restoring, because that stage makes followUp
      // call restorePrepared. If writing fails, the error leaves here before the stage and the
      // decisions are touched.
      writeJsonAtomic(repairSnapshotFile(context, stored, inputSha256), snapshot);
      stored.stage = 'restoring';
    }
    if (decision.action === 'retry') putUncommittedReportAway(context.migration.scope.userData, stored);
    stored.decisions.push(decision);
    // With expectedRevision 3 the item goes to 4 here, and another decision still based on 3 is
    // then refused.
    stored.revision += 1;
    stored.error = null;
    stored.state = decision.action === 'isolate' ? 'isolated' : 'pending';
  });
}

/**
 * Derives what is left to do from the stored state and not from the request, so it can run again
 * after an interruption. An isolated item only needs the new search, an item being restored is put
 * back first, and then the workspaces it affects are converted.
 */
async function followUp(context: MigrationContext, id: string, convert: Convert): Promise<MigrationItem> {
  const { migration, gate } = context;
  const current = () => migration.betweenRuns(() => migrationItem(context, id));
  const item = await current();
  // The folders that it overlaps are then free.
  if (item.state === 'isolated') await migration.initialize();
  if (isSettled(item)) return item;
  if (item.stage === 'restoring') await gate.serialize(item.path, () => restorePrepared(context, id));
  const { items } = await migration.initialize();
  // The search drops items that no longer matter. The workspace that such an item was blocking can then be converted.
  const isKept = items.some((found) => found.id === id);
  // An item that the search dropped can no longer be read, so the copy from before the search has
  // to tell which workspaces it affected.
  for (const workspace of affectedWorkspaces(context, isKept ? await current() : item)) await convert(workspace);
  return isKept ? current() : item;
}

/** Decides to which conversation a private record belongs, or that it belongs to none. */
export async function decidePrivateState(
  context: MigrationContext,
  id: string,
  input: JsonRecord,
  convert: Convert,
): Promise<MigrationItem> {
  const { requestId, reportDigest, conversationId } = input;
  const action = isPrivateAction(input.action);
  const sourceId = isSourceId(input.sourceId);
  if (!isRequest(input) || !action || !sourceId) {
    throw conflict('invalid_migration_action', 'Migration decision input is invalid.');
  }
  const item = migrationItem(context, id);
  // Isolating must name no conversation, and binding must name one of the item's own. A mixed
  // input, such as isolate with a conversation ID, is refused.
  const isTarget =
    action === 'isolate'
      ? conversationId === null
      : item.histories.some((history) => history.conversationId === conversationId);
  if (!isTarget) throw conflict('invalid_migration_action', 'Migration decision target is invalid.');
  const decision: MigrationDecision = {
    requestId: requestId as string,
    inputSha256: workspaceCreationDigest(input),
    reportDigest: reportDigest as string,
    action,
    sourceId,
    conversationId: conversationId as string | null,
  };
  if (findRepeated(item, decision)) return item;
  await context.gate.serialize(item.path, () => commitPrivateDecision(context, id, input, decision));
  const decided = migrationItem(context, id);
  return decided.state === 'pending' ? convert(id) : decided;
}

/**
 * Works only on an item still in the inventory stage. It plans the conversion again from the files
 * on disk, so the evidence for a binding is current and not taken from the stored report.
 */
async function commitPrivateDecision(
  context: MigrationContext,
  id: string,
  { expectedRevision }: JsonRecord,
  decision: MigrationDecision,
): Promise<void> {
  const { migration, gate, pythonCommand } = context;
  const item = migrationItem(context, id);
  const report = loadReport(migration.scope.userData, item);
  if (findRepeated(item, decision)) return;
  const isCurrent = item.stage === 'inventory' && item.revision === expectedRevision;
  if (!isCurrent || report.sourceDigest !== decision.reportDigest) {
    throw conflict('workspace_revision_conflict', 'Migration report or revision changed.');
  }
  // Maintenance is taken before the process check, and the finally block ends it on success and
  // failure alike.
  const lease = gate.takeMaintenance(item.path, String(item.workspaceId));
  try {
    await assertWorkspaceProcessesStopped(item.path, pythonCommand);
    // Planning uses the preparation time of the report, because the plan depends on it as well as
    // on the sources. A different source digest then means that the files changed.
    const { sourceDigest, issues, assignments } = await planAgain(context, item, report.preparedAt);
    if (sourceDigest !== decision.reportDigest) {
      throw conflict('migration_source_changed', 'Migration source changed; old decisions cannot be applied.');
    }
    const { sourceId, conversationId } = decision;
    const issue = issues.find((candidate) => candidate.sourceId === sourceId);
    const assignment = assignments.find((candidate) => candidate.sourceId === sourceId);
    // A binding is proved if the plan already assigns the record to this conversation, or if its
    // issue has this conversation as sole candidate. With candidates a and b, binding to a is
    // refused; with a alone it is accepted.
    const isProved =
      assignment?.conversationId === conversationId ||
      (issue?.candidates.length === 1 && issue.candidates[0] === conversationId);
    // Isolation needs no proof, but the record must still occur in the new plan.
    if (!(issue || assignment) || (decision.action === 'bind' && !isProved)) {
      const message = 'The chosen binding has no unique verified evidence. Explicitly isolate the association instead.';
      throw conflict('private_state_ambiguous', message);
    }
    await migration.updateItem(id, (stored) => {
      if (stored.revision !== expectedRevision) {
        throw conflict('workspace_revision_conflict', 'Migration decision revision changed.');
      }
      stored.decisions.push(decision);
      stored.revision += 1;
      stored.state = 'pending';
      stored.error = null;
    });
  } finally {
    lease.finishWhenPossible();
  }
}

/**
 * A request ID of nothing but white space is refused, although it is text.
 */
function isRequest({ requestId, expectedRevision, reportDigest }: JsonRecord): boolean {
  return Boolean(isRequestId(requestId)?.trim() && isRevision(expectedRevision) !== undefined && digest(reportDigest));
}

/** Returns the stored decision of the same request. If the same id comes with different input, that is refused. */
function findRepeated({ decisions }: MigrationItem, decision: MigrationDecision): MigrationDecision | undefined {
  const stored = decisions.find(({ requestId }) => requestId === decision.requestId);
  if (!stored || stored.inputSha256 === decision.inputSha256) return stored;
  throw conflict('workspace_revision_conflict', 'Migration request ID was used for different input.');
}

/** Runs the work while nothing else happens in any directory that the item protects. */
function serializeAll(context: MigrationContext, item: MigrationItem, work: () => Promise<void>): Promise<void> {
  const directories = itemDirectories(
    item,
    (path) => statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false,
  );
  // Without a directory, inTurn would run the work at once and unguarded. The user data folder
  // gives such decisions a common place to wait.
  if (directories.length === 0) directories.push(realpathSync(context.migration.scope.userData));
  return inTurn(context, directories, work);
}

/**
 * Returns the real paths of the item's own directories. They are always sorted in the same way, so that no two callers
 * wait for each other.
 */
export function itemDirectories(item: MigrationItem, isDirectory: (path: string) => boolean): string[] {
  // Links are resolved before duplicates are removed, so a directory reached by two paths is
  // entered once.
  const directories = [item.path, ...item.protectedPaths].filter(isDirectory).map((path) => realpathSync(path));
  return [...new Set(directories)].sort(compareCodeUnits);
}

export function inTurn<Result>(
  { gate }: MigrationContext,
  directories: readonly string[],
  work: () => Promise<Result>,
): Promise<Result> {
  // Builds the nesting from the inside out. For directories a and b it gives serialize(a, () =>
  // serialize(b, work)), so the first is entered first and all are held while the work runs.
  const nested = directories.reduceRight<() => Promise<Result>>(
    (inner, directory) => () => gate.serialize(directory, inner),
    work,
  );
  return nested();
}

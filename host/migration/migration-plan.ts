/*
 * Reads the histories and metadata of an inventoried folder and works out the files and the
 * manifest that turn it into a workspace. Each plan has its own Planning object, whose readers
 * record every file they read as a source and collect notes on what could not be carried over.
 * Reading comes first and also gathers proof that the application used the folder. Only then is
 * the digest of the sources taken, private state split among the conversations, and each output
 * compared with the file it would replace. Problems that would lose content stop the plan with a
 * failure, while lesser ones are skipped or noted.
 */
import { existsSync, lstatSync, readFileSync, realpathSync, type Stats, statSync } from 'node:fs';
import { basename, dirname, posix, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { type CitationRegistry, parseCitationRegistryStructured } from '../../contracts/citation.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { contentText } from '../../contracts/content-text.ts';
import { list } from '../../contracts/parser-kit.ts';
import { selectCurrentSessionBranch } from '../../contracts/session.ts';
import {
  PLATFORM_NAMES,
  parseResolvedSessionPlanStructured,
  type ResolvedSessionPlan,
} from '../../contracts/session-plan.ts';
import {
  type ConversationRecord,
  conversationPlanPath,
  MAXIMUM_NAME_LENGTH,
  parseWorkspaceManifestStructured,
  type WorkspaceManifest,
} from '../../contracts/workspace.ts';
import type { InventoriedHistory, MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict, type Failure, failureCode } from '../../node/failure.ts';
import { isSamePath, toPosixPath } from '../../node/path.ts';
import { deriveSessionName } from '../util/conversation-title.ts';
import { readFirstRow } from '../util/first-row.ts';
import { workspaceCreationDigest, workspaceDiskPlan, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { readHistoryRows } from './history-rows.ts';
import { MessageEvidence } from './message-evidence.ts';
import {
  ATTACHMENT_INDEX,
  CANVAS_CONTEXTS,
  CITATION_REGISTRY,
  compareCodeUnits,
  compareSourcePaths,
  damagedMetadata,
  type FileVersion,
  GEO_MESSAGE_REFS,
  geoRecordPaths,
  migrationBytesHash,
  migrationJsonBytes,
  migrationJsonForm,
  OWNER_MARKER,
  SAVED_PLANS,
  savedPlan,
  TIMING_RECORDS,
} from './migration-files.ts';
import { migratePrivateState, type PrivateStateAssignment, type PrivateStateIssue } from './private-state-split.ts';

/**
 * Plans what becomes of a folder from an earlier version: every file that was read, every file to write, and the
 * manifest of the new workspace. Planning writes nothing. The same sources and the same preparation time always give an
 * identical plan, which is how an interrupted conversion proves that it can continue.
 */

export interface MigrationSource extends FileVersion {
  /**
   * Written with toPosixPath, the form in which preparedWrite looks up whether a target was read.
   */
  path: string;
  kind: 'history' | 'metadata';
}

/**
 * One file to write, together with what is needed to check the result and to keep what was there
 * before.
 */
export interface PreparedWrite {
  /** The path of the target, relative to the workspace. */
  relative: string;
  value: unknown;
  /**
   * Size and digest belong to the exact bytes that the JSON storage writes, so a file on disk can
   * be compared with them directly.
   */
  bytes: number;
  sha256: string;
  /** The digest of the file that this one replaces, or null if there is none. */
  previousSha256: string | null;
  /**
   * Zero if no file is replaced. An empty file would give zero too, so previousSha256 is what
   * tells the two apart.
   */
  previousBytes: number;
  /** The path at which the replaced file is kept. */
  backup: string | null;
}

/**
 * Something the user should know that doesn't stop the plan.
 */
export interface PlanNote {
  code: 'history_time_fallback' | 'legacy_plan_requires_confirmation' | 'invalid_session_plan';
  file: string;
  message: string;
}

/**
 * The complete result of planning. It holds the values to write and not just their digests, so
 * carrying it out needs no second conversion.
 */
export interface MigrationPlan {
  schemaVersion: 1;
  itemId: string;
  workspaceId: string;
  directory: string;
  sessionsDirectory: string;
  sourceDigest: string;
  preparedAt: string;
  singleHistoryProven: boolean;
  /**
   * In the order of reading, which differs from the sorted order used for the digest. Damaged
   * metadata files are listed as well.
   */
  sources: MigrationSource[];
  writes: PreparedWrite[];
  manifest: WorkspaceManifest;
  issues: PrivateStateIssue[];
  assignments: PrivateStateAssignment[];
  notes: PlanNote[];
}

/** Converts the citations of an earlier version. Returns nothing if the registry is up to date. It only reads. */
export type ConvertCitations = (
  directory: string,
) => Promise<{ registry: CitationRegistry } | undefined> | { registry: CitationRegistry } | undefined;

/**
 * The whole relative path is repeated below this folder, so the attachment index is kept at
 * .brelk/migrations/workspace-v1/backups/.brelk/attachments.json. A late plan reads it from there
 * again.
 */
export const BACKUPS = '.brelk/migrations/workspace-v1/backups';

/**
 * That is 16,777,216 bytes. A file of exactly this size is still accepted.
 */
const METADATA_LIMIT = 16 * 1024 * 1024;
/**
 * Stands in when the folder's own name is empty after cleaning, as for the root of a file system.
 */
const UNNAMED = '历史工作区';

export interface PlanInput {
  item: MigrationItem;
  preparedAt: string;
  /** Whether no other source can contain another conversation of the workspace. */
  singleHistoryProven: boolean;
  /** Whether the folder already is a workspace, and only these histories aren't in it yet. */
  isLate?: boolean;
  convertCitations: ConvertCitations;
  /** Aborts the planning. */
  ending: AbortSignal;
}

/**
 * A planner collects sources and notes while it runs, so each plan needs a new one.
 */
export async function planWorkspaceMigration(input: PlanInput): Promise<MigrationPlan> {
  return new Planning(input).run();
}

/**
 * What remains of a history after its rows have been read once: the outline serves the manifest,
 * and the evidence serves the split of private state.
 */
interface ParsedHistory {
  key: string;
  headerId: string;
  /** The time at which the conversation began, as ISO text. */
  timestamp: string;
  outline: JsonRecord[];
  evidence: MessageEvidence;
}

/**
 * Holds what the reading steps share. The order in run matters: all sources must be read before
 * the digest is taken, and all proofs of use gathered before isManaged is tested.
 */
class Planning {
  /**
   * Filled by readHistory and readMetadata. A file read by other means would be missing from the
   * digest, and preparedWrite would take it for an unexpected target.
   */
  private readonly sources: MigrationSource[] = [];
  private readonly notes: PlanNote[] = [];
  /** The contents of the folder's own files by their path, in the order of reading. */
  private readonly metadata = new Map<string, unknown>();
  private readonly input: PlanInput;
  private readonly item: MigrationItem;
  /** Whether there is any proof that the application created or used the folder. */
  private isManaged = false;

  constructor(input: PlanInput) {
    this.input = input;
    this.item = input.item;
  }

  async run(): Promise<MigrationPlan> {
    const { preparedAt, singleHistoryProven } = this.input;
    const { id, workspaceId, path: directory, sessionsDirectory } = this.item;
    // The path must already be the real one. If it led through a link, the same folder could be
    // planned under two paths.
    if (
      this.item.kind !== 'workspace' ||
      !workspaceId ||
      !existsSync(directory) ||
      realpathSync(directory) !== resolve(directory)
    ) {
      throw conflict('workspace_identity_conflict', 'Migration target is not its canonical inventoried workspace.');
    }
    // Conversation records without a known manifest point to a newer workspace, which must not be
    // planned over. A late plan expects them, since its folder already is a workspace.
    if (!this.input.isLate && existsSync(workspaceMetadataPath(directory, '.brelk/conversations'))) {
      const message =
        'This folder has records of a newer version without their list. Restore .brelk/workspace.json from a backup, or isolate this source.';
      throw conflict('workspace_identity_conflict', message);
    }
    const histories: ParsedHistory[] = [];
    // One after the other, so that only one history is being read at a time.
    for (const history of this.item.histories) histories.push(await this.readHistory(history));
    // readHistory throws for a history that names another folder, so a single one that got through
    // is proof enough.
    this.isManaged = histories.length > 0;
    const frozenPlan = this.readSavedPlan();
    const { version, workspace } = asRecord(this.readIfValid(OWNER_MARKER)) ?? {};
    if (version === 1 && this.isOwnPath(workspace)) this.isManaged = true;
    // Unlike the files below, a damaged attachment index stops the plan, because messages would
    // lose their uploads.
    this.readMetadata(ATTACHMENT_INDEX);
    // Has to follow the reading of the index, since it extends the value stored in the metadata
    // map.
    if (this.input.isLate) this.addFormerUploads();
    for (const file of [CANVAS_CONTEXTS, TIMING_RECORDS, GEO_MESSAGE_REFS]) this.readIfValid(file);
    for (const file of geoRecordPaths(directory)) {
      this.readIfValid(file);
      // Reading is synchronous, so this gives the event loop a turn between files. The same holds
      // for the writes below.
      await nextTurn();
    }
    const { registryId, converted } = await this.readCitations(workspaceId);
    // Tested only now because a history, the saved plan or the owner marker can each supply the
    // proof. The path in the marker, if any, helps to tell where the folder used to be.
    if (!this.isManaged) throw this.unproven(workspace);

    const sourceDigest = digestOfSources(this.sources);
    const split = await migratePrivateState({
      item: this.item,
      sourceDigest,
      histories: histories.map(({ evidence }) => evidence),
      metadata: this.metadata,
      preparedAt,
      singleHistoryProven,
    });
    const manifest = this.manifest(workspaceId, histories, registryId, frozenPlan !== undefined);
    const versions = new Map(this.sources.map((source) => [source.path, source]));
    // Each conversation gets its own copy of the saved plan, so three histories lead to three plan
    // files with the same value. Shared files are written only if they have new content.
    const outputs = [
      ...split.files,
      ...(frozenPlan
        ? histories.map(({ evidence }) => ({
            relative: `.brelk/${conversationPlanPath(evidence.conversationId)}`,
            value: frozenPlan,
          }))
        : []),
      ...(split.sharedAttachments ? [{ relative: ATTACHMENT_INDEX, value: split.sharedAttachments }] : []),
      ...(converted ? [{ relative: CITATION_REGISTRY, value: converted }] : []),
    ];
    const writes: PreparedWrite[] = [];
    // Sorted by path, so that the list doesn't depend on the order in which outputs were produced.
    for (const output of outputs.sort((first, second) => compareCodeUnits(first.relative, second.relative))) {
      writes.push(this.preparedWrite(output, versions));
      await nextTurn();
    }
    return {
      schemaVersion: 1,
      itemId: id,
      workspaceId,
      directory,
      sessionsDirectory,
      sourceDigest,
      preparedAt,
      singleHistoryProven,
      sources: this.sources,
      writes,
      manifest,
      issues: split.issues,
      assignments: split.assignments,
      notes: this.notes,
    };
  }

  /** The folder or its home may have another path now, for example on a new computer. Then no history names it either. */
  private unproven(former: unknown): Failure {
    // Drops equal names from the end of both paths until they differ. From /old/work/app and
    // /new/work/app it leaves /old and /new, so one link at /old repairs everything below. The
    // test against dirname ends the loop at the root.
    let [from, to] = [typeof former === 'string' ? former : '', this.item.path];
    while (basename(from) === basename(to) && from !== dirname(from)) [from, to] = [dirname(from), dirname(to)];
    let message =
      'Nothing proves that this folder was a workspace. Rename its hidden folder .brelk and rescan: then you can choose it for a new conversation. Or isolate it.';
    // Advice about the former place is given only if nothing exists there now, since a link or a
    // rename would otherwise collide with it.
    if (from && !existsSync(from)) {
      // If the paths differ from the inventoried one, at least the last name was equal and a
      // parent has moved. Otherwise the folder itself has another name, and renaming helps only
      // within the same parent.
      if (to !== this.item.path) {
        message = `The conversations of this folder still name its former place. Create a link at ${from} that leads to ${to}, and start again. After that start, the link is no longer needed.`;
      } else if (dirname(from) === dirname(to)) {
        message = `The conversations of this folder still have its former name. Rename it to ${basename(from)}, and start again. After that start, it can have any name.`;
      }
    }
    return conflict('workspace_ownership_unproven', message);
  }

  /** Reads the whole history and makes sure that it is the one in the inventory and doesn't change meanwhile. */
  private async readHistory(inventoried: InventoriedHistory): Promise<ParsedHistory> {
    const { key, conversationId } = inventoried;
    const file = workspaceMetadataPath(this.item.sessionsDirectory, key);
    const info = statSync(file);
    // Size and time are a cheap first test before the file is read. The header digest and the
    // identity in it are checked next, so a changed history fails before its many rows are parsed.
    if (info.size !== inventoried.size || info.mtimeMs !== inventoried.mtimeMs) {
      const message = 'History changed after inventory; rescan the source before conversion.';
      throw conflict('migration_source_changed', message);
    }
    const header = readFirstRow(file);
    if (!header || migrationBytesHash(header.bytes) !== inventoried.headerSha256) {
      throw conflict('migration_source_changed', 'History header changed after inventory.');
    }
    if (header.id !== inventoried.headerId || !this.isOwnPath(header.cwd)) {
      throw conflict('history_identity_mismatch', 'History no longer belongs to the inventoried workspace.');
    }
    const evidence = new MessageEvidence(conversationId);
    const outline: JsonRecord[] = [];
    // Each row is seen once: the evidence takes it in full, and only its outline is kept. The
    // returned size and digest go into the source entry.
    const version = await readHistoryRows(file, this.input.ending, (row) => {
      evidence.take(row);
      outline.push(outlineOf(row));
    });
    this.sources.push({ path: toPosixPath(file), ...version, kind: 'history' });
    const timestamp = conversationTime(header.members.timestamp, info);
    if (timestamp !== header.members.timestamp) {
      const message = 'Missing/invalid header timestamp uses the inventoried file modification time.';
      this.notes.push({ code: 'history_time_fallback', file: key, message });
    }
    return { key, headerId: header.id, timestamp, outline, evidence };
  }

  /** Returns the folder's saved plan, which its conversations keep, if there is a valid one. */
  private readSavedPlan(): ResolvedSessionPlan | undefined {
    const file = savedPlan(this.item.path);
    if (!file) {
      const message =
        'No historical plan exists. Explicit current-configuration confirmation is required before activation.';
      this.notes.push({ code: 'legacy_plan_requires_confirmation', file: SAVED_PLANS[1], message });
      return undefined;
    }
    // A corrupt plan costs the conversations their plan but not their conversion, so it becomes a
    // note. Other errors pass through.
    let saved: unknown;
    try {
      saved = this.readMetadata(file);
    } catch (error) {
      if (failureCode(error) !== 'metadata_corrupt') throw error;
      const message = 'Original plan is corrupt and is preserved; current configuration cannot be substituted for it.';
      this.notes.push({ code: 'invalid_session_plan', file, message });
      return undefined;
    }
    const { schemaVersion, platform, workspace } = asRecord(saved) ?? {};
    // Ownership is judged apart from validity. A plan with schema version 2 can prove that the
    // folder was used even if it can't be carried over.
    const isOurs =
      [2, 3].includes(Number(schemaVersion)) && PLATFORM_NAMES.some((name) => name === asRecord(platform)?.name);
    if (isOurs && this.isOwnPath(workspace)) this.isManaged = true;
    const { value: plan } = parseResolvedSessionPlanStructured(saved);
    if (plan && this.isOwnPath(plan.workspace)) return workspaceDiskPlan(plan);
    // Schema version 2 leads to a request for confirmation. Anything else that was not accepted,
    // including a valid plan for another folder, is reported as invalid.
    const code = schemaVersion === 2 ? 'legacy_plan_requires_confirmation' : 'invalid_session_plan';
    const message = 'Original plan is preserved; this history has no verified v3 plan and cannot activate.';
    this.notes.push({ code, file, message });
    return undefined;
  }

  /**
   * The history may have been away when the folder was taken over, or named another path. Then only the backup still says
   * which uploads belong to its messages.
   */
  private addFormerUploads(): void {
    const index = asRecord(this.metadata.get(ATTACHMENT_INDEX));
    const former = asRecord(this.readIfValid(`${BACKUPS}/${ATTACHMENT_INDEX}`));
    // With two former references and one current, the result has three, former ones first.
    // Duplicates are not removed here. Only the value in memory changes, while the sources keep
    // the digests of the files as read.
    const messageRefs = [former, index].flatMap((version) => list(version?.messageRefs) ?? []);
    if (index) this.metadata.set(ATTACHMENT_INDEX, { ...index, messageRefs });
  }

  private async readCitations(workspaceId: string): Promise<{ registryId: string; converted?: CitationRegistry }> {
    const stored = this.readMetadata(CITATION_REGISTRY);
    // JSON can't yield undefined, so this means that there is no file. The workspace ID then
    // serves as registry ID.
    if (stored === undefined) return { registryId: workspaceId };
    const conversion = await this.convertCitations();
    const { value: registry } = parseCitationRegistryStructured(conversion?.registry ?? stored);
    if (!registry) throw damagedMetadata(CITATION_REGISTRY);
    // An existing registry keeps its own ID, which the manifest records and which may differ from
    // the workspace ID. Without a conversion the file is left as it is and no write is planned.
    return { registryId: registry.sessionId, ...(conversion && { converted: registry }) };
  }

  private async convertCitations() {
    try {
      return await this.input.convertCitations(this.item.path);
    } catch (error) {
      // An error without a failure code is taken as damage to the registry. Known failures keep
      // their code.
      throw failureCode(error) === undefined ? damagedMetadata(CITATION_REGISTRY, error) : error;
    }
  }

  /** For records without which a conversation is still complete. A damaged file stays where it is. */
  private readIfValid(relative: string): unknown {
    // Only damage is tolerated. A damaged file is still among the sources, so repairing it later
    // changes the source digest.
    try {
      return this.readMetadata(relative);
    } catch (error) {
      if (failureCode(error) !== 'metadata_corrupt') throw error;
      return undefined;
    }
  }

  /** Returns nothing if there is no such file. */
  private readMetadata(relative: string): unknown {
    const file = workspaceMetadataPath(this.item.path, relative);
    // lstat doesn't follow links, so a link in place of the file counts as damaged, just like a
    // directory.
    const info = lstatSync(file, { throwIfNoEntry: false });
    if (!info) return undefined;
    const bytes = info.isFile() ? readFileSync(file) : Buffer.alloc(0);
    const version = { bytes: bytes.length, sha256: migrationBytesHash(bytes) };
    // Recorded before the content is judged, so that the digest covers damaged files too.
    this.sources.push({ path: toPosixPath(file), ...version, kind: 'metadata' });
    if (!info.isFile() || bytes.length > METADATA_LIMIT) {
      throw conflict('metadata_corrupt', `Migration metadata exceeds its bound: ${relative}`);
    }
    let value: unknown;
    try {
      value = JSON.parse(bytes.toString('utf8'));
    } catch {
      throw damagedMetadata(relative);
    }
    this.metadata.set(relative, value);
    return value;
  }

  private isOwnPath(path: unknown): boolean {
    // realpathSync throws for a missing path, so existence is tested first. Resolving both sides
    // lets a path through a link count as the same folder.
    if (typeof path !== 'string' || !existsSync(path)) return false;
    return isSamePath(realpathSync(path), realpathSync(this.item.path));
  }

  private manifest(
    id: string,
    histories: readonly ParsedHistory[],
    citationRegistryId: string,
    hasPlan: boolean,
  ): WorkspaceManifest {
    const { path, revision } = this.item;
    // ISO times sort as text in order of time, so the first is the beginning of the oldest
    // conversation. The folder's modification time is used only if there are no histories.
    const [began = statSync(path).mtime.toISOString()] = histories.map(({ timestamp }) => timestamp).sort();
    // The manifest goes through the parser that reads it, so one that it rejects fails now and not
    // after files have been written.
    const { value } = parseWorkspaceManifestStructured({
      schemaVersion: 1,
      id,
      revision,
      name: nameOf(basename(path)) || UNNAMED,
      createdAt: began,
      updatedAt: began,
      defaultsRevision: 0,
      defaults: { domainId: null, modelSpec: null, profile: null },
      citationRegistryId,
      conversations: histories.map((history) => conversationRecord(history, hasPlan)),
    } satisfies WorkspaceManifest);
    if (!value) throw conflict('metadata_corrupt', 'Migration generated an invalid Manifest.');
    return value;
  }

  private preparedWrite(
    { relative, value }: { relative: string; value: unknown },
    versions: ReadonlyMap<string, FileVersion>,
  ): PreparedWrite {
    const target = workspaceMetadataPath(this.item.path, relative);
    const source = versions.get(toPosixPath(target));
    // The target exists but was not read, so its content is in no digest and would get no backup.
    // Late plans are exempt from this test.
    if (!source && !this.input.isLate && existsSync(target)) {
      const message = 'An unexpected private target already exists; do not overwrite it.';
      throw conflict('migration_target_exists', message);
    }
    const bytes = migrationJsonBytes(value, migrationJsonForm(relative));
    return {
      relative,
      value,
      bytes: bytes.length,
      sha256: migrationBytesHash(bytes),
      previousSha256: source?.sha256 ?? null,
      previousBytes: source?.bytes ?? 0,
      backup: source ? `${BACKUPS}/${relative}` : null,
    };
  }
}

/** The same sources always give the same digest. */
export function digestOfSources(sources: readonly (FileVersion & { path: string })[]): string {
  return workspaceCreationDigest(versionsOf(sources));
}

/**
 * Sorts a copy, so the plan's own list keeps its order. The path is part of each entry, hence
 * equal files at another place give another digest.
 */
export function versionsOf(sources: readonly (FileVersion & { path: string })[]): [string, number, string][] {
  return [...sources]
    .sort((first, second) => compareSourcePaths(first.path, second.path))
    .map(({ path, bytes, sha256 }) => [path, bytes, sha256]);
}

/**
 * Returns the members from which a conversation gets its name and its model. Keeping whole histories would need too
 * much memory, because a folder may have hundreds of them.
 */
function outlineOf({ type, id, parentId, name, explicit, provider, modelId, message }: JsonRecord): JsonRecord {
  // Rows without text still keep id and parentId. Without them, the current branch could not be
  // followed through the answers.
  if (type !== 'message') return { type, id, parentId, name, explicit, provider, modelId };
  const { role, content } = asRecord(message) ?? {};
  return { type, id, parentId, ...(role === 'user' && { message: { role, content: contentText(content) } }) };
}

/** Names have only one line, but pasted tables contain tabs and line ends. */
function nameOf(text: string): string {
  // A tab and a line end in a row become one space. The second trim is needed because the cut may
  // fall just after a space.
  return text
    .replace(/[\0-\x1f]+/g, ' ')
    .trim()
    .slice(0, MAXIMUM_NAME_LENGTH)
    .trim();
}

function conversationTime(written: unknown, { mtime }: Stats): string {
  const time = typeof written === 'string' ? new Date(written) : undefined;
  // An unreadable date has NaN as its time, and toISOString would throw for it, so the file's
  // modification time takes its place.
  return time && Number.isFinite(time.getTime()) ? time.toISOString() : mtime.toISOString();
}

function conversationRecord(
  { key, headerId, timestamp, outline, evidence: { conversationId } }: ParsedHistory,
  hasPlan: boolean,
): ConversationRecord {
  // Name and model come from the current branch only, so a model chosen on an abandoned branch has
  // no effect.
  const branch = selectCurrentSessionBranch(outline);
  const model = branch.findLast(
    ({ type, provider, modelId }) =>
      type === 'model_change' && typeof provider === 'string' && typeof modelId === 'string',
  );
  // The name falls back from the one derived from the branch to the file name without .jsonl, and
  // then to the conversation ID. Provider p and model m give the model p/m; without a valid model
  // change it is null.
  return {
    id: conversationId,
    creationRequestId: null,
    creationInputSha256: null,
    name: nameOf(deriveSessionName(branch) ?? '') || nameOf(posix.basename(key, '.jsonl')) || conversationId,
    createdAt: timestamp,
    updatedAt: timestamp,
    defaultsRevision: null,
    modelSpec: model ? `${model.provider}/${model.modelId}` : null,
    appendSystemPrompt: '',
    state: 'ready',
    history: { key, headerId },
    plan: hasPlan ? { path: conversationPlanPath(conversationId), source: 'legacy-workspace' } : null,
    privateState: 'isolated',
    lastStartFailure: null,
    deletion: null,
  };
}

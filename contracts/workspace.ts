/*
 * Validates the stored records of workspaces and conversations and the requests that create
 * conversations. Each parser first refuses members it doesn't know, then checks the rest and
 * collects findings instead of stopping at the first one. Rules that span members come on top:
 * deletion must match the state, paths must derive from the id, and identities must be unique
 * across a list through a set that its records share. Only without errors does a parser return a
 * value, which is a deep copy of the input with the profile replaced by its parsed form.
 */
import { asRecord } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import {
  anyText,
  digest,
  distinct,
  type Fields,
  type Findings,
  fault,
  integer,
  list,
  listOf,
  matching,
  nullable,
  oneOf,
  parse,
  type Reader,
  record,
  text,
} from './parser-kit.ts';
import { parseSessionProfileStructured, type SessionProfileV1 } from './session-profile.ts';

/**
 * The permanent identity of workspaces and conversations: the catalog of all workspaces, the manifest of each workspace
 * with its conversation records, and the request that creates a conversation. A record that violates a rule here is
 * never written.
 */

export const WORKSPACE_SCHEMA_VERSION = 1;
/** The longest name of a workspace or a conversation. It may only grow, because stored names are checked with it too. */
export const MAXIMUM_NAME_LENGTH = 120;
/**
 * Lower case only and anchored at both ends. Conversation ids become part of file paths, so
 * widening that pattern would also widen what such a path can contain.
 */
export const WORKSPACE_ID = /^ws_[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;
export const CONVERSATION_ID = /^conv_[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export interface WorkspaceCatalog {
  schemaVersion: 1;
  revision: number;
  /** Every workspace that was ever registered. Deleted ones keep their entry for good. */
  entries: WorkspaceEntry[];
}

/**
 * Identifies the request that created a record, so that the request can be repeated with the same input. Both are null
 * if no request created it.
 */
export interface CreationRequest {
  creationRequestId: string | null;
  creationInputSha256: string | null;
}

export interface WorkspaceEntry extends CreationRequest {
  workspaceId: string;
  /** The directory's real path, with forward slashes. */
  path: string;
  /**
   * `deleting` and `deleted` require a deletion record, and the other two states forbid one.
   */
  state: 'creating' | 'ready' | 'deleting' | 'deleted';
  deletion: WorkspaceDeletionRecord | null;
  /** Marks the system's storage for one conversation that was moved out of its workspace. */
  kind?: 'standalone';
  /** Marks a folder of the user's own. The application never removes such a folder as a whole. */
  directoryOwnership?: 'external';
}

/** What was to be deleted when the deletion began, and how far it has got. */
export interface WorkspaceDeletionRecord {
  requestId: string;
  manifestRevision: number;
  /**
   * A digest in the same form as the owner keys. The parser checks its form but compares it with
   * nothing.
   */
  rootIdentity: string;
  /**
   * Neither this list nor `historyKeys` may contain a value twice, whereas `invocationOwnerKeys`
   * may.
   */
  conversationIds: string[];
  historyKeys: string[];
  invocationOwnerKeys: string[];
  error: DeletionError | null;
  /** The last completed stage. */
  stage: 'frozen' | 'invocations-cleaned' | 'history-cleaned' | 'workspace-cleaned';
}

/**
 * Both are single lines without surrounding white space, the message with at most 4,000
 * characters. A message with a line break makes the whole record invalid.
 */
export interface DeletionError {
  code: string;
  message: string;
}

export interface WorkspaceManifest {
  schemaVersion: 1;
  id: string;
  revision: number;
  name: string;
  /**
   * Needs a time and either `Z` or an offset. The order of the two timestamps isn't checked.
   */
  createdAt: string;
  updatedAt: string;
  /** Counts only the changes of `defaults`. */
  defaultsRevision: number;
  defaults: WorkspaceDefaults;
  /**
   * Any line of text is accepted. It needn't have the form of a workspace id or equal `id`.
   */
  citationRegistryId: string;
  /** In the order of their creation, including deleted ones. */
  conversations: ConversationRecord[];
}

/** A workspace as it is on the disk. */
export interface WorkspaceView {
  directory: string;
  manifest: WorkspaceManifest;
}

/** A conversation and its workspace. */
export interface ConversationTarget extends WorkspaceView {
  conversation: ConversationRecord;
}

/** The values for a new conversation if its request doesn't give any. */
export interface WorkspaceDefaults {
  domainId: string | null;
  modelSpec: string | null;
  profile: SessionProfileV1 | null;
}

export interface ConversationRecord extends CreationRequest {
  id: string;
  /** Empty only if the conversation is deleted. */
  name: string;
  createdAt: string;
  updatedAt: string;
  /**
   * May be null, even for a conversation that a request created.
   */
  defaultsRevision: number | null;
  modelSpec: string | null;
  appendSystemPrompt: string;
  state: 'created' | 'ready' | 'start-failed' | 'deleting' | 'deleted';
  history: HistoryBinding;
  /**
   * Null is allowed if the conversation is deleted or no request created it.
   */
  plan: PlanPointer | null;
  privateState: 'isolated' | 'needs-review';
  lastStartFailure: StartFailure | null;
  deletion: ConversationDeletionRecord | null;
}

export interface HistoryBinding {
  /** The history file's path, relative to the sessions directory. */
  key: string;
  /**
   * The id in the file's first line. It is null until the agent has written that line, and never changes afterwards.
   */
  headerId: string | null;
}

export interface PlanPointer {
  /** Relative to the workspace's metadata folder. */
  path: string;
  source: 'created' | 'legacy-workspace' | 'confirmed-current';
}

/**
 * Unlike the message of a deletion error, this one may be empty or contain line breaks, up to
 * 4,000 characters.
 */
export interface StartFailure {
  code: string;
  message: string;
  at: string;
}

export interface ConversationDeletionRecord {
  requestId: string;
  invocationOwnerKey: string | null;
  error: DeletionError | null;
  /** The last completed stage. */
  stage: 'frozen' | 'invocations-cleaned' | 'history-cleaned';
}

/**
 * Model, domain and profile are optional only for an existing workspace. The other two targets
 * require them.
 */
export interface CreateConversationInput {
  requestId: string;
  workspace: CreationTarget;
  name: string;
  model?: string;
  profile?: SessionProfileV1;
  domainId?: string;
  appendSystemPrompt?: string;
}

/**
 * `kind` decides which other members are allowed: a `new` target with a `directory` is refused, as
 * is a `folder` with a `parentDirectory`.
 */
export type CreationTarget =
  | { kind: 'new'; name: string; parentDirectory?: string }
  | { kind: 'folder'; name: string; directory: string }
  | { kind: 'existing'; workspaceId: string; expectedRevision: number; defaultsRevision: number };

const INVALID = fault('invalid_type', 'Invalid or missing field.');
const NO_OBJECT = fault('invalid_type', 'Expected an object.');
const UNKNOWN_MEMBER = fault('unsupported_value', 'Unknown field.');

/**
 * Checks the form only. `2026-13-01T00:00:00Z` matches, so `timestamp` also has to parse the date.
 */
const TIMESTAMP = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/;

const count = integer(0);
const workspaceId = matching(WORKSPACE_ID, 100);
const conversationId = matching(CONVERSATION_ID, 100);

/** Accepts a text of one line without surrounding white space. */
function line(maximum = 200): Reader<string> {
  const read = text(maximum);
  return (value) => {
    const found = read(value);
    // Text that would need trimming is refused, not corrected, so an accepted value is exactly the
    // stored one. The pattern refuses control characters inside the line too.
    return found !== undefined && found === found.trim() && !/[\0-\x1f]/.test(found) ? found : undefined;
  };
}

function timestamp(value: unknown): string | undefined {
  const found = matching(TIMESTAMP, 200)(value);
  return found !== undefined && !Number.isNaN(Date.parse(found)) ? found : undefined;
}

function directoryPath(value: unknown): string | undefined {
  const path = line(4_096)(value);
  // Requires an absolute path, either from the root or from a drive such as `C:/`. Backslashes and
  // dot segments are refused, so `/w/../x` fails while `/w/..x` passes.
  return path !== undefined && /^(?:\/|[A-Za-z]:\/)/.test(path) && !hasDotSegment(path) && !path.includes('\\')
    ? path
    : undefined;
}

/** Whether the list of workspaces can contain a folder with this path. Some names would make it unreadable. */
export function canBeListed(path: string): boolean {
  return directoryPath(path) !== undefined;
}

function hasDotSegment(path: string): boolean {
  // Compares whole segments, since names that merely begin with dots are legitimate.
  return path.split('/').some((segment) => segment === '.' || segment === '..');
}

/** Whether the value is the path of a history file, relative to the sessions directory. */
export function isWorkspaceHistoryKey(value: unknown): value is string {
  // The key is relative to a directory and must stay below it. That excludes drive prefixes,
  // backslashes, dot segments and empty segments; the last rule also catches a leading slash,
  // because `/a.jsonl` splits into an empty segment and `a.jsonl`.
  return (
    typeof value === 'string' &&
    value.length <= 4_096 &&
    value.endsWith('.jsonl') &&
    !/^[A-Za-z]:|[\\\0-\x1f]/.test(value) &&
    !hasDotSegment(value) &&
    !value.split('/').includes('')
  );
}

function historyKey(value: unknown): string | undefined {
  return isWorkspaceHistoryKey(value) ? value : undefined;
}

/** Returns the path of a conversation's stored plan, relative to the workspace's metadata folder. */
export function conversationPlanPath(id: string): string {
  return `conversations/${id}/plan.json`;
}

/** Returns the history key that is reserved for a conversation created by a request. */
export function conversationHistoryKey(id: string): string {
  // The manifest parser requires exactly this key for conversations that a request created.
  // Changing the format would make stored manifests with such conversations invalid.
  return `orbanquel/${id}.jsonl`;
}

export function parseWorkspaceCatalogStructured(value: unknown): ParseResult<WorkspaceCatalog> {
  return parse((findings) => {
    const catalog = exactly(value, 'catalog', findings, ['schemaVersion', 'revision', 'entries']);
    if (!catalog) return undefined;
    checkSchemaVersion(catalog);
    catalog.required('revision', count, INVALID);
    // Shared by all entries, including deleted ones, so the path of a deleted workspace can't be
    // registered again in a second entry.
    const taken = new Set<string>();
    catalog.required('entries', list, INVALID)?.forEach((entry, index) => {
      checkEntry(entry, `catalog.entries[${index}]`, findings, taken);
    });
    // The cast holds because each member was checked above and unknown ones were refused. Cloning
    // separates the result from the caller's value.
    return findings.hasError ? undefined : (structuredClone(value) as WorkspaceCatalog);
  });
}

function checkEntry(value: unknown, path: string, findings: Findings, taken: Set<string>): void {
  const entry = exactly(value, path, findings, [
    'workspaceId',
    'path',
    'creationRequestId',
    'creationInputSha256',
    'state',
    'deletion',
    'kind',
    'directoryOwnership',
  ]);
  if (!entry) return;
  entry.required('workspaceId', workspaceId, INVALID);
  entry.required('path', directoryPath, INVALID);
  checkCreation(entry);
  entry.required('state', oneOf(['creating', 'ready', 'deleting', 'deleted']), INVALID);
  entry.optional('kind', oneOf(['standalone']), INVALID);
  entry.optional('directoryOwnership', oneOf(['external']), INVALID);
  // Works on the raw values, so an entry with some other mistake still reserves its identity, and
  // a later duplicate is found in the same pass.
  checkUnique(
    entry,
    { id: entry.raw('workspaceId'), path: entry.raw('path'), request: entry.raw('creationRequestId') },
    taken,
    'Catalog identity, path and creation request must be unique.',
  );

  // Only an explicit null means that there is no deletion. A missing member is undefined, goes on
  // to `exactly` and is reported as not being an object.
  if (entry.raw('deletion') === null) {
    if (isBeingDeleted(entry)) entry.fail('deletion', INVALID);
    return;
  }
  const deletion = exactly(entry.raw('deletion'), entry.at('deletion'), findings, [
    'requestId',
    'manifestRevision',
    'rootIdentity',
    'conversationIds',
    'historyKeys',
    'invocationOwnerKeys',
    'error',
    'stage',
  ]);
  if (!deletion) return;
  // These members share one finding at `deletion`. The error and the conversation ids are checked
  // separately below and get their own.
  const isValid = accepts(deletion, {
    requestId: line(),
    manifestRevision: count,
    rootIdentity: digest,
    historyKeys: distinct(historyKey),
    invocationOwnerKeys: listOf(digest),
    stage: oneOf(['frozen', 'invocations-cleaned', 'history-cleaned', 'workspace-cleaned']),
  });
  // A complete deletion record is still wrong if the state says that nothing is being deleted.
  if (!isValid || !isBeingDeleted(entry)) entry.fail('deletion', INVALID);
  checkDeletionError(deletion);
  deletion.required('conversationIds', distinct(conversationId), INVALID);
}

export function parseWorkspaceManifestStructured(value: unknown): ParseResult<WorkspaceManifest> {
  return parse((findings) => {
    const workspace = exactly(value, 'workspace', findings, [
      'schemaVersion',
      'id',
      'revision',
      'name',
      'createdAt',
      'updatedAt',
      'defaultsRevision',
      'defaults',
      'citationRegistryId',
      'conversations',
    ]);
    if (!workspace) return undefined;
    checkSchemaVersion(workspace);
    workspace.required('id', workspaceId, INVALID);
    // One finding at `revision` stands for both counters, so it can also mean that
    // `defaultsRevision` is wrong.
    if (!accepts(workspace, { revision: count, defaultsRevision: count })) workspace.fail('revision', INVALID);
    workspace.required('name', line(MAXIMUM_NAME_LENGTH), INVALID);
    if (!accepts(workspace, { createdAt: timestamp, updatedAt: timestamp })) workspace.fail('createdAt', INVALID);
    workspace.required('citationRegistryId', line(), INVALID);

    const defaults = exactly(workspace.raw('defaults'), workspace.at('defaults'), findings, [
      'domainId',
      'modelSpec',
      'profile',
    ]);
    defaults?.required('domainId', nullable(line()), INVALID);
    defaults?.required('modelSpec', nullable(line(500)), INVALID);
    // Null is a valid profile, whereas undefined means that it couldn't be read. The return below
    // depends on this difference.
    const profile = defaults?.required('profile', nullable(sessionProfile), INVALID);

    const taken = new Set<string>();
    workspace.required('conversations', list, INVALID)?.forEach((conversation, index) => {
      checkConversation(conversation, `workspace.conversations[${index}]`, findings, taken);
    });
    if (findings.hasError || profile === undefined) return undefined;
    const manifest = structuredClone(value) as WorkspaceManifest;
    // The clone still contains the profile as it was stored. The parsed one replaces it, which
    // removes members that the profile parser doesn't keep.
    manifest.defaults.profile = profile;
    return manifest;
  });
}

function checkConversation(value: unknown, path: string, findings: Findings, taken: Set<string>): void {
  const conversation = exactly(value, path, findings, [
    'id',
    'creationRequestId',
    'creationInputSha256',
    'name',
    'createdAt',
    'updatedAt',
    'defaultsRevision',
    'modelSpec',
    'appendSystemPrompt',
    'state',
    'history',
    'plan',
    'privateState',
    'lastStartFailure',
    'deletion',
  ]);
  if (!conversation) return;
  // Converting to text lets the comparisons with derived paths run even if the id is invalid. The
  // id gets its own finding below.
  const id = String(conversation.raw('id'));
  const isDeleted = conversation.raw('state') === 'deleted';
  // A missing member counts as requested, because only null says that no request created the
  // conversation.
  const isRequested = conversation.raw('creationRequestId') !== null;

  conversation.required('id', conversationId, INVALID);
  checkCreation(conversation);
  // A deleted conversation may have an empty name. If it still has one, the usual rules apply to
  // it.
  if (!isDeleted || conversation.raw('name') !== '') conversation.required('name', line(MAXIMUM_NAME_LENGTH), INVALID);
  if (!accepts(conversation, { createdAt: timestamp, updatedAt: timestamp })) conversation.fail('createdAt', INVALID);
  conversation.required('defaultsRevision', nullable(count), INVALID);
  conversation.required('modelSpec', nullable(line(500)), INVALID);
  conversation.required('appendSystemPrompt', anyText, INVALID);
  conversation.required('state', oneOf(['created', 'ready', 'start-failed', 'deleting', 'deleted']), INVALID);
  conversation.required('privateState', oneOf(['isolated', 'needs-review']), INVALID);

  const history = exactly(conversation.raw('history'), conversation.at('history'), findings, ['key', 'headerId']);
  history?.required('key', historyKey, INVALID);
  history?.required('headerId', nullable(line()), INVALID);
  // Applies to deleted conversations as well, as their creation request remains. A conversation
  // that no request created may keep a history file elsewhere.
  if (isRequested && history && history.raw('key') !== conversationHistoryKey(id)) {
    history.fail('key', fault('invalid_type', 'New conversation history must use its reserved identity path.'));
  }

  if (conversation.raw('plan') !== null) {
    const plan = exactly(conversation.raw('plan'), conversation.at('plan'), findings, ['path', 'source']);
    // A plan's path is fixed by the conversation's id, whatever its source, so a record can't
    // point to another conversation's plan.
    plan?.required('path', oneOf([conversationPlanPath(id)]), INVALID);
    plan?.required('source', oneOf(['created', 'legacy-workspace', 'confirmed-current']), INVALID);
  } else if (isRequested && !isDeleted) {
    conversation.fail('plan', fault('invalid_type', 'New conversations require a frozen plan.'));
  }

  if (conversation.raw('lastStartFailure') !== null) {
    const failure = exactly(conversation.raw('lastStartFailure'), conversation.at('lastStartFailure'), findings, [
      'code',
      'message',
      'at',
    ]);
    // Yields undefined instead of false for a bad message, because `accepts` takes any other
    // result for success.
    const message: Reader<true> = (found) => (typeof found === 'string' && found.length <= 4_000) || undefined;
    if (failure && !accepts(failure, { code: line(), message, at: timestamp })) {
      conversation.fail('lastStartFailure', INVALID);
    }
  }

  checkConversationDeletion(conversation);
  // Without a history object there is no key to compare. The record then reserves nothing, and its
  // id isn't compared with others either.
  if (!history) return;
  checkUnique(
    conversation,
    { id: conversation.raw('id'), key: history.raw('key'), request: conversation.raw('creationRequestId') },
    taken,
    'Conversation identity, history key and creation request must be unique.',
  );
}

function checkConversationDeletion(conversation: Fields): void {
  if (conversation.raw('deletion') === null) {
    if (isBeingDeleted(conversation)) conversation.fail('deletion', INVALID);
    return;
  }
  const deletion = exactly(conversation.raw('deletion'), conversation.at('deletion'), conversation.findings, [
    'requestId',
    'invocationOwnerKey',
    'error',
    'stage',
  ]);
  if (!deletion) return;
  const isValid = accepts(deletion, {
    requestId: line(),
    invocationOwnerKey: nullable(digest),
    stage: oneOf(['frozen', 'invocations-cleaned', 'history-cleaned']),
  });
  // Reported at the conversation's `deletion` member, for a malformed record as well as for one
  // that doesn't fit the state.
  if (!isValid || !isBeingDeleted(conversation)) conversation.fail('deletion', INVALID);
  checkDeletionError(deletion);
}

/** Every deletion record has an error, which is null until a stage fails. */
function checkDeletionError(deletion: Fields): void {
  // Null is the normal case. A missing member isn't null and is reported by `exactly`.
  if (deletion.raw('error') === null) return;
  const error = exactly(deletion.raw('error'), deletion.at('error'), deletion.findings, ['code', 'message']);
  if (error && !accepts(error, { code: line(), message: line(4_000) })) deletion.fail('error', INVALID);
}

function isBeingDeleted(fields: Fields): boolean {
  return fields.raw('state') === 'deleting' || fields.raw('state') === 'deleted';
}

export function parseCreateConversationStructured(value: unknown): ParseResult<CreateConversationInput> {
  return parse((findings) => {
    const create = exactly(value, 'create', findings, [
      'requestId',
      'workspace',
      'name',
      'model',
      'profile',
      'domainId',
      'appendSystemPrompt',
    ]);
    if (!create) return undefined;
    create.required('requestId', line(), INVALID);
    create.required('name', line(MAXIMUM_NAME_LENGTH), INVALID);
    // Runs before the members' own checks, so a missing model is first reported as a requirement
    // of the target. A model that is present but malformed gets a second finding from the check
    // below.
    checkTarget(create);
    create.optional('model', line(500), INVALID);
    create.optional('domainId', line(), INVALID);
    const profile = create.optional(
      'profile',
      explicitProfile,
      fault('invalid_type', 'Creation requires a complete explicit SessionProfileV1.'),
    );
    create.optional('appendSystemPrompt', anyText, INVALID);
    if (findings.hasError) return undefined;
    // The parsed profile overrides the cloned one. If the request has none, nothing is spread and
    // the member stays absent, so the caller can tell that none was given.
    return { ...(structuredClone(value) as CreateConversationInput), ...(profile && { profile }) };
  });
}

function checkTarget(create: Fields): void {
  const target = asRecord(create.raw('workspace'));
  const path = create.at('workspace');
  if (target?.kind === 'new' || target?.kind === 'folder') {
    // The one member that differs between the two kinds. Passing only this name to `exactly` makes
    // the other kind's member an unknown field.
    const own = target.kind === 'new' ? 'parentDirectory' : 'directory';
    const workspace = exactly(target, path, create.findings, ['kind', 'name', own]);
    // Accepts any text up to the limit, such as `~/roads`, and not only the absolute paths that
    // `directoryPath` allows for stored entries.
    if (target.kind === 'folder') workspace?.required('directory', text(4_096), INVALID);
    workspace?.required('name', line(MAXIMUM_NAME_LENGTH), INVALID);
    workspace?.optional('parentDirectory', text(4_096), INVALID);
    // Model and domain share one finding at `model`, which therefore also appears if only the
    // domain is missing.
    if (!accepts(create, { model: line(500), domainId: line() })) {
      create.fail('model', fault('invalid_type', 'A new workspace requires explicit model and domain.'));
    }
    // Checks only that there is a profile. Whether it is complete and explicit is decided later by
    // `explicitProfile`.
    if (!create.has('profile')) {
      create.fail('profile', fault('invalid_type', 'A new workspace requires an explicit profile.'));
    }
  } else if (target?.kind === 'existing') {
    const workspace = exactly(target, path, create.findings, [
      'kind',
      'workspaceId',
      'expectedRevision',
      'defaultsRevision',
    ]);
    // Checks the form of the two revisions. Comparing them with the workspace's present ones is
    // left to the caller, as no manifest is available here.
    if (workspace && !accepts(workspace, { workspaceId, expectedRevision: count, defaultsRevision: count })) {
      create.fail('workspace', INVALID);
    }
  } else {
    // Added directly with a path built by hand, because the target may not be an object that
    // fields could be read from. An array such as `[]` ends up here.
    create.findings.add({
      code: 'invalid_type',
      path: `${path}.kind`,
      message: 'Select a new workspace, project folder or registered workspace explicitly.',
    });
  }
}

function sessionProfile(value: unknown): SessionProfileV1 | undefined {
  return parseSessionProfileStructured(value).value;
}

function explicitProfile(value: unknown): SessionProfileV1 | undefined {
  const profile = sessionProfile(value);
  // A valid profile with another selection mode is refused too, so a request can't rely on a
  // compatibility default.
  return profile?.modules.selectionMode === 'explicit' ? profile : undefined;
}

/** Reads an object that may have these members and no others. */
function exactly(value: unknown, path: string, findings: Findings, members: readonly string[]): Fields | undefined {
  const fields = record(value, path, findings, NO_OBJECT);
  // Unknown members are reported before any other finding about the object, and the fields are
  // returned nevertheless so that the remaining checks still run.
  fields?.refuseUnknown(members, UNKNOWN_MEMBER);
  return fields;
}

/** Whether all members have their required form. Used for members that share one finding. */
function accepts(fields: Fields, readers: Record<string, Reader<unknown>>): boolean {
  // Compares with undefined instead of testing for truth, because 0 and null can be valid results
  // of a reader. It stops at the first failure and reports nothing itself; that is up to the
  // caller.
  return Object.entries(readers).every(([key, read]) => read(fields.raw(key)) !== undefined);
}

function checkSchemaVersion(fields: Fields): void {
  // Requires the number itself: the text `'1'` is refused like an unknown version. The other
  // members are checked all the same.
  if (fields.raw('schemaVersion') === WORKSPACE_SCHEMA_VERSION) return;
  fields.fail('schemaVersion', {
    code: 'unknown_schema_version',
    message: 'Unsupported workspace schemaVersion.',
    expected: WORKSPACE_SCHEMA_VERSION,
  });
}

function checkCreation(fields: Fields): void {
  // If just one of the two is null, this is false and the null fails its reader below, so half a
  // pair is always reported.
  const isUnrequested = fields.raw('creationRequestId') === null && fields.raw('creationInputSha256') === null;
  if (isUnrequested || accepts(fields, { creationRequestId: line(), creationInputSha256: digest })) return;
  fields.fail(
    'creationRequestId',
    fault('invalid_type', 'Creation request and immutable input digest must both be present or both null.'),
  );
}

/** Reports a record that shares an identity with an earlier one, and remembers its own. */
function checkUnique(fields: Fields, identity: Record<string, unknown>, taken: Set<string>, message: string): void {
  // The prefix keeps the kinds apart: a request id that happens to equal a path is no conflict.
  // Values that aren't text are skipped, so any number of records can have a null creation
  // request.
  const keys = Object.entries(identity)
    .filter(([, value]) => typeof value === 'string')
    .map(([kind, value]) => `${kind} ${value}`);
  if (keys.some((key) => taken.has(key))) fields.findings.add({ code: 'invalid_type', path: fields.path, message });
  // The keys are added even after a conflict, so a third record with the same identity is reported
  // as well.
  for (const key of keys) taken.add(key);
}

/*
 * Pins down which catalogs, manifests and creation requests the parsers accept, and the exact
 * findings for those they refuse. Small builders make valid records whose members a case
 * overrides, and a table of parsers lets both large tests run all three kinds through the same
 * assertions. Accepted records must come back as equal copies. For refused ones the order of the
 * findings counts too, so moving a check within a parser can break these tests. The last test
 * covers history keys alone.
 */
import { expect, test } from 'vitest';
import { diagnosticMessage } from './diagnostic.ts';
import { defaultSessionProfile } from './session-profile.ts';
import {
  conversationHistoryKey,
  conversationPlanPath,
  isWorkspaceHistoryKey,
  parseCreateConversationStructured,
  parseWorkspaceCatalogStructured,
  parseWorkspaceManifestStructured,
} from './workspace.ts';

/**
 * Takes a single digit; two would make the first and last groups too long for the id patterns.
 */
const uuid = (digit: number) => `0000000${digit}-0000-4000-8000-00000000000${digit}`;
const ws = (digit: number) => `ws_${uuid(digit)}`;
const conv = (digit: number) => `conv_${uuid(digit)}`;
const sha = 'a'.repeat(64);
const at = '2026-08-16T08:00:00.000Z';
const profile = defaultSessionProfile();

/**
 * Identity, path and request all vary with the digit, so entries with different digits don't
 * collide unless a case makes them.
 */
const entry = (digit: number, change: object = {}) => ({
  workspaceId: ws(digit),
  path: `/w/${digit}`,
  creationRequestId: `request ${digit}`,
  creationInputSha256: sha,
  state: 'ready',
  deletion: null,
  ...change,
});
/**
 * The owner key occurs twice on purpose: that list may contain repetitions, unlike the
 * conversation ids and history keys.
 */
const frozen = {
  requestId: 'delete',
  manifestRevision: 3,
  rootIdentity: sha,
  conversationIds: [conv(1)],
  historyKeys: ['a/b.jsonl'],
  invocationOwnerKeys: [sha, sha],
  error: { code: 'EBUSY', message: 'busy' },
  stage: 'frozen',
};
const catalog = (...entries: object[]) => ({ schemaVersion: 1, revision: 0, entries });

/**
 * Describes a conversation created by a request, so its history key and plan path must be the ones
 * derived from its own id.
 */
const conversation = (digit: number, change: object = {}) => ({
  id: conv(digit),
  creationRequestId: `request ${digit}`,
  creationInputSha256: sha,
  name: 'Talk',
  createdAt: at,
  updatedAt: at,
  defaultsRevision: 0,
  modelSpec: 'p/m',
  appendSystemPrompt: '',
  state: 'created',
  history: { key: conversationHistoryKey(conv(digit)), headerId: null },
  plan: { path: conversationPlanPath(conv(digit)), source: 'created' },
  privateState: 'isolated',
  lastStartFailure: null,
  deletion: null,
  ...change,
});
/**
 * Without a creation request, a conversation may keep any valid history key and have no plan.
 */
const carriedOver = { creationRequestId: null, creationInputSha256: null, defaultsRevision: null, plan: null };
/**
 * The empty name and the missing plan are allowed here only because the state is `deleted`. The
 * creation request stays, and so does the reserved history key.
 */
const tombstone = {
  name: '',
  plan: null,
  state: 'deleted',
  deletion: { requestId: 'delete', invocationOwnerKey: null, error: null, stage: 'history-cleaned' },
};
/**
 * `updatedAt` has an offset to show that timestamps needn't be in UTC. The additional member
 * `other` in the profile is there to be dropped by the parser.
 */
const workspace = (change: object = {}, ...conversations: object[]) => ({
  schemaVersion: 1,
  id: ws(1),
  revision: 1,
  name: 'Roads',
  createdAt: at,
  updatedAt: '2026-08-16T16:00:00+08:00',
  defaultsRevision: 0,
  defaults: { domainId: null, modelSpec: null, profile: { ...profile, other: 1 } },
  citationRegistryId: ws(1),
  conversations,
  ...change,
});

/**
 * Contains model, domain and profile, which a new workspace or a folder requires. A request for an
 * existing workspace can do without them.
 */
const create = (target: object, change: object = {}) => ({
  requestId: 'r',
  workspace: target,
  name: 'Talk',
  model: 'p/m',
  domainId: 'd',
  profile,
  ...change,
});
const existing = { kind: 'existing', workspaceId: ws(1), expectedRevision: 1, defaultsRevision: 0 };

const parsers = {
  catalog: parseWorkspaceCatalogStructured,
  workspace: parseWorkspaceManifestStructured,
  create: parseCreateConversationStructured,
};

// Some cases mark the limits of the rules: a path inside another entry's path is no conflict, a
// doubled slash is allowed, and the message of a start failure may be a mere line break.
test.each<[keyof typeof parsers, object]>([
  ['catalog', catalog()],
  ['catalog', catalog(entry(1, { path: 'C:/w//x', kind: 'standalone', directoryOwnership: 'external' }))],
  ['catalog', catalog(entry(1, { state: 'deleting', deletion: frozen }), entry(2, { path: '/w/1/inside' }))],
  ['workspace', workspace({}, conversation(1), conversation(2, tombstone))],
  ['workspace', workspace({}, conversation(1, { ...carriedOver, history: { key: 'old/x.jsonl', headerId: 'h' } }))],
  ['workspace', workspace({}, conversation(1, { lastStartFailure: { code: 'x', message: '\n', at } }))],
  ['create', create({ kind: 'new', name: 'Roads' })],
  ['create', create({ kind: 'folder', name: 'Roads', directory: '~/roads' })],
  ['create', { requestId: 'r', name: 'Talk', workspace: existing }],
])('a %s record is accepted unchanged', (kind, value) => {
  const parsed = parsers[kind](value);
  expect(parsed.diagnostics).toEqual([]);
  // The manifest's profile is replaced by what the profile parser returns, so `other` is missing
  // from the expected value. The other kinds come back with the same content.
  const expected = kind === 'workspace' ? { ...value, defaults: { domainId: null, modelSpec: null, profile } } : value;
  expect(parsed.value).toEqual(expected);
  // The result must be a copy, so that later changes to the input can't reach the parsed record.
  expect(parsed.value).not.toBe(value);
});

/**
 * Builds the text of the finding that most checks share, so a case only needs to name the path.
 */
const invalid = (path: string) => `[invalid_type] error at ${path}: Invalid or missing field.`;
const unique = (path: string, what: string) =>
  `[invalid_type] error at ${path}: ${what} and creation request must be unique.`;
const conversationAt = 'workspace.conversations[0]';

// Findings appear in the order of the parser's checks, not of the record's members. With `model:
// null`, for example, the check of the target reports the model and the profile before the model's
// own check reports it again. One finding can also cover two members: a bad `defaultsRevision` is
// reported at `revision`.
test.each<[keyof typeof parsers, unknown, string[]]>([
  ['catalog', [], ['[invalid_type] error at catalog: Expected an object.']],
  [
    'catalog',
    { schemaVersion: '1', revision: 2 ** 53, entries: [{ ...entry(1, { path: 'w', kind: null }), extra: 1 }, 3] },
    [
      '[unknown_schema_version] error at catalog.schemaVersion: Unsupported workspace schemaVersion.',
      invalid('catalog.revision'),
      '[unsupported_value] error at catalog.entries[0].extra: Unknown field.',
      invalid('catalog.entries[0].path'),
      invalid('catalog.entries[0].kind'),
      '[invalid_type] error at catalog.entries[1]: Expected an object.',
    ],
  ],
  ...['/w/../x', 'C:\\w', '/w\n', ' /w'].map((path): [keyof typeof parsers, unknown, string[]] => [
    'catalog',
    catalog(entry(1, { path })),
    [invalid('catalog.entries[0].path')],
  ]),
  [
    'catalog',
    catalog(entry(1, { state: 'deleted', deletion: { ...frozen, error: null } }), entry(2, { path: '/w/1' })),
    [unique('catalog.entries[1]', 'Catalog identity, path')],
  ],
  ['catalog', catalog(entry(1, { state: 'deleting' })), [invalid('catalog.entries[0].deletion')]],
  [
    'catalog',
    catalog(entry(1, { creationInputSha256: null, deletion: { ...frozen, error: { code: 'x', message: 'a\nb' } } })),
    [
      '[invalid_type] error at catalog.entries[0].creationRequestId: ' +
        'Creation request and immutable input digest must both be present or both null.',
      invalid('catalog.entries[0].deletion'),
      invalid('catalog.entries[0].deletion.error'),
    ],
  ],
  [
    'workspace',
    workspace({ defaultsRevision: -1, name: '', updatedAt: '2026-08-16' }, conversation(1, { name: '' })),
    [
      invalid('workspace.revision'),
      invalid('workspace.name'),
      invalid('workspace.createdAt'),
      invalid(`${conversationAt}.name`),
    ],
  ],
  [
    'workspace',
    workspace({}, conversation(1, { history: { key: conversationHistoryKey(conv(2)), headerId: '' }, plan: null })),
    [
      invalid(`${conversationAt}.history.headerId`),
      `[invalid_type] error at ${conversationAt}.history.key: New conversation history must use its reserved identity path.`,
      `[invalid_type] error at ${conversationAt}.plan: New conversations require a frozen plan.`,
    ],
  ],
  [
    'workspace',
    workspace(
      {},
      conversation(1, tombstone),
      conversation(2, { ...carriedOver, history: { key: conversationHistoryKey(conv(1)), headerId: null } }),
    ),
    [unique('workspace.conversations[1]', 'Conversation identity, history key')],
  ],
  [
    'workspace',
    workspace(
      {},
      conversation(1, {
        plan: { path: conversationPlanPath(conv(2)), source: 'created' },
        lastStartFailure: { code: 'x', message: 'x'.repeat(4_001), at },
        deletion: tombstone.deletion,
      }),
    ),
    [
      invalid(`${conversationAt}.plan.path`),
      invalid(`${conversationAt}.lastStartFailure`),
      invalid(`${conversationAt}.deletion`),
    ],
  ],
  [
    'create',
    { requestId: 'r', name: 'Talk', workspace: { kind: 'new', name: 'Roads' }, model: null },
    [
      '[invalid_type] error at create.model: A new workspace requires explicit model and domain.',
      '[invalid_type] error at create.profile: A new workspace requires an explicit profile.',
      invalid('create.model'),
    ],
  ],
  [
    'create',
    create({ ...existing, defaultsRevision: 0.5 }, { profile: defaultSessionProfile([], 'compat-default') }),
    [
      invalid('create.workspace'),
      '[invalid_type] error at create.profile: Creation requires a complete explicit SessionProfileV1.',
    ],
  ],
  [
    'create',
    create({ kind: 'folder', name: 'Roads', parentDirectory: '/w' }),
    [
      '[unsupported_value] error at create.workspace.parentDirectory: Unknown field.',
      invalid('create.workspace.directory'),
    ],
  ],
  [
    'create',
    create([]),
    [
      '[invalid_type] error at create.workspace.kind: ' +
        'Select a new workspace, project folder or registered workspace explicitly.',
    ],
  ],
])('a %s record is refused with every finding in order (%#)', (kind, value, expected) => {
  // No partial value may come back, even if a single member of a nested record was wrong.
  const { ok, value: accepted, diagnostics } = parsers[kind](value);
  expect([ok, accepted]).toEqual([false, undefined]);
  expect(diagnostics.map(diagnosticMessage)).toEqual(expected);
});

test('a history key can only name a file below its directory', () => {
  const refused = [
    'a.JSONL',
    '/a.jsonl',
    'C:a.jsonl',
    'a//b.jsonl',
    './a.jsonl',
    'a/../b.jsonl',
    'a\\b.jsonl',
    'a\n.jsonl',
  ];
  // Covers a wrong case in the extension, absolute and drive paths, empty and dot segments,
  // backslashes and control characters.
  expect(refused.filter(isWorkspaceHistoryKey)).toEqual([]);
  // `..c.jsonl` only begins with dots. A segment is refused if it consists of exactly one or two
  // dots.
  expect(['a.jsonl', 'a b/..c.jsonl'].filter(isWorkspaceHistoryKey)).toHaveLength(2);
});

/*
 * Checks which migration inventories the parser accepts and which it refuses. The builders produce
 * a valid inventory, and each case overrides the few members that matter to it. Accepted values
 * must come back equal and without diagnostics. Refused ones must yield exactly one general
 * diagnostic, whichever rule they break.
 */
import { expect, test } from 'vitest';
import { parseWorkspaceMigrationStructured } from './workspace-migration.ts';

/**
 * Works for a single digit only, since the first and last groups then get their eight and twelve
 * characters.
 */
const uuid = (digit: number) => `0000000${digit}-0000-4000-8000-00000000000${digit}`;
const sha = 'a'.repeat(64);

/**
 * The key and the conversation id both derive from the digit, so a test can make one collide while
 * the other stays distinct.
 */
const history = (digit: number, change: object = {}) => ({
  key: `${digit}.jsonl`,
  conversationId: `conv_${uuid(digit)}`,
  headerId: 'h',
  headerSha256: sha,
  size: 10,
  mtimeMs: 1.5,
  ...change,
});
/**
 * Starts as an unprepared item, for which null digests and a null report are valid. Any later
 * stage needs the members of `prepared` too.
 */
const item = (digit: number, change: object = {}) => ({
  id: `mig_${uuid(digit)}`,
  kind: 'workspace',
  path: `/w/${digit}`,
  sessionsDirectory: '/s',
  workspaceId: `ws_${uuid(digit)}`,
  histories: [history(digit)],
  protectedPaths: [`/w/${digit}`],
  state: 'pending',
  stage: 'inventory',
  revision: 0,
  sourceDigest: null,
  preparedDigest: null,
  report: null,
  error: null,
  decisions: [],
  ...change,
});
/**
 * Lacks the action, which each case has to add.
 */
const decision = { requestId: 'r', inputSha256: sha, reportDigest: sha, sourceId: null, conversationId: null };
const prepared = { sourceDigest: sha, preparedDigest: sha, report: '/u/r.json' };
/**
 * The base is ready and converting. A case with the phase `inventory` must therefore also change
 * the readiness, and `complete` is valid only if each item is ready or isolated.
 */
const inventory = (change: object = {}, ...items: object[]) => ({
  schemaVersion: 1,
  targetWorkspaceSchema: 1,
  revision: 3,
  scopes: [{ userData: '/u', agentDir: '/a', sessionsDirectory: '/s', workspaceRoots: ['/w', 'C://x'] }],
  systemReadiness: 'ready',
  phase: 'converting',
  items,
  report: '/u/report.json',
  updatedAt: '2026-08-16T08:00:00.000Z',
  ...change,
});

// The history key case passes because uniqueness is judged by sessions directory and key together:
// `1.jsonl` under `/s` and under `/t` are two files.
test.each<[string, object]>([
  ['nothing to convert', inventory({ phase: 'complete' })],
  ['an interrupted run', inventory({ systemReadiness: 'initializing', phase: 'inventory' }, item(1))],
  [
    'a history key used under two sessions directories',
    inventory({}, item(1), item(2, { sessionsDirectory: '/t', histories: [history(2, { key: '1.jsonl' })] })),
  ],
  [
    'a published item that needs review',
    inventory({}, item(1, { ...prepared, state: 'needs-review', stage: 'published' })),
  ],
  [
    'an isolated history',
    inventory(
      { phase: 'complete' },
      item(1, {
        kind: 'history',
        workspaceId: null,
        state: 'isolated',
        decisions: [{ ...decision, action: 'isolate' }],
      }),
    ),
  ],
])('%s is accepted', (_, value) => {
  expect(parseWorkspaceMigrationStructured(value)).toEqual({ ok: true, value, diagnostics: [] });
});

// The duplicates are separated: one case repeats the conversation id under another key, the next
// repeats the key under another conversation id.
test.each<[string, object]>([
  ['no scope', inventory({ scopes: [] })],
  ['an unknown member', inventory({ other: 1 })],
  ['a missing member', inventory({}, item(1, { error: undefined }))],
  ['a path that climbs', inventory({}, item(1, { path: '/w/../x' }))],
  ['ready before the inventory ended', inventory({ phase: 'inventory' })],
  ['complete with work left', inventory({ phase: 'complete' }, item(1))],
  ['one workspace id twice', inventory({}, item(1), item(2, { workspaceId: `ws_${uuid(1)}` }))],
  ['one conversation twice', inventory({}, item(1), item(2, { histories: [history(1, { key: 'x.jsonl' })] }))],
  ['one history twice', inventory({}, item(1), item(2, { histories: [history(2, { key: '1.jsonl' })] }))],
  ['a workspace without its id', inventory({}, item(1, { workspaceId: null }))],
  ['ready before it is published', inventory({}, item(1, { ...prepared, state: 'ready', stage: 'prepared' }))],
  ['prepared without a report', inventory({}, item(1, { ...prepared, stage: 'prepared', report: null }))],
  ['isolated without a decision', inventory({}, item(1, { state: 'isolated' }))],
  [
    'a decision for a foreign conversation',
    inventory(
      {},
      item(1, { decisions: [{ ...decision, action: 'bind', sourceId: 's', conversationId: `conv_${uuid(2)}` }] }),
    ),
  ],
])('%s makes the whole inventory corrupt', (_, value) => {
  // The round trip through JSON removes members that are undefined, which turns `error: undefined`
  // into a member that is really missing.
  const { ok, diagnostics } = parseWorkspaceMigrationStructured(JSON.parse(JSON.stringify(value)));
  expect(ok).toBe(false);
  // The consistency check yields only a boolean, so the finding points at the inventory as a whole
  // and not at the member that broke the rule.
  expect(diagnostics).toEqual([expect.objectContaining({ code: 'invalid_type', path: 'workspaceMigration' })]);
});

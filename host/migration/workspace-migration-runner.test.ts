/*
 * Runs the conversion of legacy folders into workspaces against real files in a user data
 * directory made for the test. A test usually writes a folder with its histories, lets
 * `migration.initialize` list it as an item, converts it through `runner`, and then reads the
 * result back from `data.store` and from the disk. A host that ends is played by making an update
 * of the inventory fail and calling `startHost`, which puts a new migration and runner over the
 * same data. After such a restart the inventory has to be initialized again before anything is
 * converted.
 */
import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readJsonObject } from '../../node/json-storage.ts';
import { acquireWriteLease, type WriteLease } from '../../node/write-lease.ts';
import { asked, upload, writeFile, writeLegacyFolder } from '../../tests/support/legacy-folder.ts';
import { createUserData, type UserData } from '../../tests/support/workspaces.ts';
import { planCitationMigration } from '../citations/citation-migration.ts';
import { CitationRegistryStore } from '../citations/citation-registry-store.ts';
import { readMessageRefs } from '../geo/geo-records.ts';
import { readIndex } from '../sessions/attachment-index.ts';
import { readAttachmentMessageRefs } from '../sessions/attachment-message-refs.ts';
import { WorkspaceRuntimeGate } from '../workspaces/running/workspace-runtime.ts';
import { forgetConverted } from './converted-leftovers.ts';
import { renewRecords } from './renewed-records.ts';
import { WorkspaceMigration } from './workspace-migration.ts';
import { WorkspaceMigrationRunner } from './workspace-migration-runner.ts';

/**
 * `data` and `hostLease` last for a whole test, while `startHost` may replace `migration` and
 * `runner` in the middle of it. The helpers below read these variables when they are called, so
 * they work with the latest host. A reference taken before a restart still points to the earlier
 * one.
 */
let data: UserData;
let hostLease: WriteLease;
let migration: WorkspaceMigration;
let runner: WorkspaceMigrationRunner;
beforeEach(async () => {
  data = await createUserData();
  mkdirSync(join(data.root, 'tasks'));
  // Taken once for a test and not in `startHost`, so a restarted host goes on under the same
  // lease. It is given up before the directory that contains it is removed.
  hostLease = acquireWriteLease(join(data.root, 'agent', 'host'));
  startHost();
});
afterEach(() => {
  // Some tests spy on `WorkspaceMigration.prototype`, which outlives a test. If one of them fails
  // before its own `mockRestore`, the spy would otherwise reach the tests after it.
  vi.restoreAllMocks();
  hostLease();
  data.remove();
});

/**
 * Starts a host over whatever the previous one left on disk. The previous objects aren't stopped,
 * so a test that restarts has to let their work end first. The new migration reports the state
 * `initializing` until its `initialize` has run.
 */
function startHost() {
  migration = new WorkspaceMigration(data.store, {
    agentDir: join(data.root, 'agent'),
    workspaceRoots: [join(data.root, 'tasks')],
    recoverTransfers: async () => {},
  });
  const gate = new WorkspaceRuntimeGate('python3', join(data.root, 'logs'), join(data.root, 'guards'));
  runner = new WorkspaceMigrationRunner({
    migration,
    gate,
    pythonCommand: 'python3',
    convertCitations: planCitationMigration,
  });
}

/**
 * A message together with the geo context that it names. `row` is the history entry made from
 * both, so a test can look for the text in files and still write the row unchanged.
 */
interface Asked {
  text: string;
  contextId: string;
  row: object;
}

/**
 * Compares an error by its code alone, so the wording of a message may change without breaking a
 * test.
 */
const refusal = (code: string) => expect.objectContaining({ code });
/**
 * Without names this is the `tasks` folder itself, which is the workspace root given to the
 * migration. Two tests rely on that to treat the root as a folder with conversations.
 */
const place = (...names: string[]) => join(data.root, 'tasks', ...names);
/**
 * Writes one history for each inner array. Tests find them in the sessions directory by the
 * folder's name and the index, so the second history of `year/Junction` is
 * `year/Junction-1.jsonl`.
 */
const legacyFolder = (name: string, histories: object[][]) =>
  writeLegacyFolder({ tasks: place(), sessions: data.store.sessionsDirectory }, name, histories);

/**
 * Searches again on each call, so it also brings the inventory up to date with what a test has
 * just changed on disk. The path may be that of a history file too, because an unreadable history
 * is an item of its own. It throws for an unknown path, so callers can take the result apart
 * without a check.
 */
async function inventoried(directory: string) {
  const { items } = await migration.initialize();
  const item = items.find(({ path }) => path === directory);
  if (!item) throw new Error('The folder was not found');
  return item;
}
/** The files that an update writes are there, but the inventory isn't saved. */
const endBeforeSaving: WorkspaceMigration['updateItem'] = async (id, update) => {
  // The callback runs before the rejection, so its own effects happen although nothing is saved.
  // The test that ends an attempt at any point rejects without running it, which covers the other
  // side of the same step.
  const inventory = migration.read();
  const item = inventory.items.find((candidate) => candidate.id === id);
  if (item) update(item, inventory);
  throw new Error('ended');
};
/**
 * Looks at the inventory without a new search, so it shows what the runner itself has recorded. It
 * gives `undefined` once the item is gone.
 */
const current = (id: string) => migration.read().items.find((item) => item.id === id);

test('a folder becomes a workspace with its conversations, and its own files stay', async () => {
  const directory = legacyFolder('Junction', [[asked('Count them', 5, { attachmentIds: [upload.id] })]]);
  writeFile(join(directory, 'notes.txt'), 'mine');
  // The link leads to the same folder from inside the root. The conversion below has exactly one
  // outcome, so a folder that can be reached by two paths must not be taken over twice.
  symlinkSync(directory, place('link'));
  const lists = { works: [], resources: [], locators: [], occurrences: [], provenance: [] };
  const citations = { protocol: 're-zuriziza', version: '2.0', schemaVersion: 1, sessionId: 'old', ...lists };
  writeFile(join(directory, '.brelk/citations.json'), citations);
  // Read before the conversion rewrites the index, to compare it byte for byte with the backup
  // afterwards.
  const original = readFileSync(join(directory, '.brelk/attachments.json'), 'utf8');
  const { id, workspaceId } = await inventoried(directory);

  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
  migration.assertWorkspaceReady(String(workspaceId));
  const { manifest } = data.store.readWorkspace(String(workspaceId));
  const [conversation] = manifest.conversations;
  expect(manifest).toMatchObject({ name: 'Junction', createdAt: '2026-01-02T03:04:05.000Z' });
  expect(conversation).toMatchObject({ name: 'Count them', state: 'ready', history: { headerId: 'h0' } });
  const own = join(directory, '.brelk/conversations', String(conversation?.id));
  expect(readJsonObject(join(own, 'plan.json'))).toMatchObject({ workspace: directory });
  // The link between a message and its uploads is now in the conversation's own directory. The
  // index of the folder, compared in full below, holds the uploads alone and has no `messageRefs`.
  expect(readJsonObject(join(own, 'attachment-message-refs.json')).refs).toEqual([
    { text: 'Count them', timestamp: 5, attachmentIds: [upload.id] },
  ]);
  expect(readJsonObject(join(directory, '.brelk/attachments.json'))).toEqual({
    version: 1,
    attachments: [{ ...upload, sourceConversationId: null }],
  });
  expect(await new CitationRegistryStore(directory, manifest.citationRegistryId).load()).toMatchObject({
    sessionId: 'old',
    version: '3.0',
  });
  const backup = join(directory, '.brelk/migrations/workspace-v1/backups/.brelk/attachments.json');
  expect(readFileSync(backup, 'utf8')).toBe(original);
  expect(readFileSync(join(directory, 'notes.txt'), 'utf8')).toBe('mine');
  // A folder that is ready isn't pending any more, so a second run has nothing to do and returns
  // an empty list.
  expect(await runner.convertPending()).toEqual([]);

  // Restoring the list of workspaces from its backup means going back one step.
  await data.store.editWorkspace(String(workspaceId), manifest.revision, (edited) => {
    edited.name = 'Crossing';
  });
  // The backup holds the list as it was before the last write, so the list is now older than the
  // workspace it refers to. The next start has to accept that and keep the newer name, `Crossing`,
  // instead of going back to `Junction`.
  copyFileSync(`${data.store.catalogFile}.bak`, data.store.catalogFile);
  startHost();
  expect(migration.status().dataState).toBe('initializing');
  await migration.initialize();
  migration.assertWorkspaceReady(String(workspaceId));
  expect(data.store.readWorkspace(String(workspaceId)).manifest.name).toBe('Crossing');
});

test("a pasted table, a name of several lines and a row that was cut off don't prevent a folder from being converted", async () => {
  // White space inside an explicit name becomes single spaces, so this one gives `North side at
  // noon`. A name taken from a message ends at its first line instead: `A12\t400\nB7\t30` gives
  // `A12 400`.
  const named = { type: 'session_info', id: 'n', parentId: null, name: 'North\tside\nat noon' };
  // Nothing readable is left of a name that is a single control character, so the conversation is
  // called after its file, `Old-2`.
  const unnamed = { ...named, name: '\u0001', explicit: true };
  // The name has 121 characters: 119 times `x`, a space and `y`. Shortening it must not leave a
  // space at the end, so the 119 letters before the space are expected.
  const long = { ...named, name: `${'x'.repeat(119)} y` };
  const directory = legacyFolder('Old', [[asked('A12\t400\nB7\t30', 5)], [named], [unnamed], [long]]);
  // The row has neither an end nor a line break, as after a write that was interrupted. The rows
  // before it still count, so this history gets its name from its first message.
  appendFileSync(join(data.store.sessionsDirectory, 'Old-0.jsonl'), '{"type":"message","mess');
  rmSync(join(directory, '.brelk/attachments.json'));
  const { id, workspaceId } = await inventoried(directory);
  expect((await runner.convert(id)).state).toBe('ready');
  const { conversations } = data.store.readWorkspace(String(workspaceId)).manifest;
  const names = conversations.map(({ name }) => name);
  // Sorted because the order of the conversations isn't what this test is about.
  expect(names.sort()).toEqual(['A12 400', 'North side at noon', 'Old-2', 'x'.repeat(119)]);
});

test('deleting a conversation removes what its conversion kept, and nothing else', async () => {
  // Both messages name the same upload but have geo contexts of their own: index 0 gives
  // `geoctx_000000000000` at time 5, and index 1 gives `geoctx_111111111111` at time 6. So
  // deleting one conversation must leave the shared upload's records to the other. The cast is
  // needed because `map` doesn't keep the length of a pair.
  const [gone, kept] = ['Count them', 'Draw them'].map((text, index) => {
    const contextId = `geoctx_${String(index).repeat(12)}`;
    return { text, contextId, row: asked(text, 5 + index, { attachmentIds: [upload.id], geoContextIds: [contextId] }) };
  }) as [Asked, Asked];
  const directory = legacyFolder('Junction', [[gone.row], [kept.row]]);
  const messageRefs = [gone, kept].map(({ text }, index) => ({
    text,
    timestamp: 5 + index,
    attachmentIds: [upload.id],
  }));
  writeFile(join(directory, '.brelk/attachments.json'), { version: 1, attachments: [upload], messageRefs });
  const refs = [gone, kept].map(({ text, contextId }) => ({ text, contextIds: [contextId] }));
  writeFile(join(directory, '.brelk/geo-interactions/message-refs.json'), { version: 1, refs });
  const { id, histories } = await inventoried(directory);
  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);

  const conversationId = String(histories.find(({ key }) => key.endsWith('-0.jsonl'))?.conversationId);
  // The conversation's own directory is removed here by hand. What `forgetConverted` has to clear
  // are the traces outside it, such as backups and the former shared records.
  rmSync(join(directory, '.brelk/conversations', conversationId), { recursive: true });
  // Gives the names of the files below the folder that contain a text, at any depth and without
  // their paths. Backups are found as well, which is how a forgotten copy would show.
  const filesWith = (text: string) =>
    readdirSync(directory, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name), 'utf8').includes(text))
      .map(({ name }) => name);
  const index = join(directory, '.brelk/attachments.json');
  // An additional earlier copy of the index lies beside it. It is there before `before` is taken,
  // so both comparisons below cover it too.
  copyFileSync(`${index}.bak`, `${index}.0.earlier`);
  const before = filesWith(kept.text);
  // Called twice because a deletion may be repeated after an interruption. The second call finds
  // nothing left and must neither fail nor remove more.
  await forgetConverted(directory, conversationId);
  await forgetConverted(directory, conversationId);
  // The conversation's name remains in the list of conversations.
  expect(filesWith(gone.text)).toEqual(['workspace.json']);
  expect(filesWith(kept.text)).toEqual(before);
  // A conversation that is missing on purpose must not make the next start doubt the folder, so it
  // stays `ready`.
  startHost();
  expect(await inventoried(directory)).toMatchObject({ state: 'ready' });
});

test('an attempt that ends at any point is continued and leads to the same workspace', async () => {
  const update = WorkspaceMigration.prototype.updateItem;
  let steps = 0;
  // `last` is the number of updates that still succeed. It grows until a conversion gets through:
  // if one needs four updates, the attempts with 0, 1, 2 and 3 end early, and the one with 4
  // leaves the loop with `steps` at 4. A new folder for each attempt keeps the earlier ones out of
  // the results.
  for (let last = 0; ; last += 1) {
    const directory = legacyFolder(`task${last}`, [[asked('Count them', 5)]]);
    const { id, workspaceId } = await inventoried(directory);
    // From here on, no update reaches the inventory, as if the host had ended.
    steps = 0;
    const spy = vi.spyOn(WorkspaceMigration.prototype, 'updateItem').mockImplementation(function (this, ...input) {
      steps += 1;
      if (steps > last) return Promise.reject(new Error('ended'));
      return update.apply(this, input);
    });
    const isEnded = await runner.convert(id).then(
      () => false,
      () => true,
    );
    // The spy is on the prototype, so the restarted host would be hit by it as well. It has to go
    // before the conversion is continued.
    spy.mockRestore();
    if (!isEnded) break;
    startHost();
    await migration.initialize();
    expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
    expect(data.store.readWorkspace(String(workspaceId)).manifest.conversations).toHaveLength(1);
  }
  // Keeps the loop from passing without testing anything. If a conversion stopped using
  // `updateItem`, the first attempt would succeed at once and `steps` would be 0.
  expect(steps).toBeGreaterThanOrEqual(4);
});

test('records that are damaged or belong to nobody keep no conversation closed, and stay in their files', async () => {
  const run = { kind: 'tool', startedAt: 2, endedAt: 6, durationMs: 4 };
  // Each of these records is wrong in one way: its source is no conversation of the folder, it
  // ends at 1 although it starts at 2, or it has no end. None can be assigned to a conversation,
  // so none may hold up the conversion.
  const records = {
    'tool:of a deleted conversation': { ...run, sourceId: 'of a deleted conversation' },
    'tool:over before it began': { ...run, sourceId: 'over before it began', endedAt: 1 },
    'tool:without an end': { kind: 'tool', sourceId: 'without an end', startedAt: 1 },
  };
  // The first entry of each pair can be read but says nothing useful, and the second is cut off or
  // empty, except for the notes, which are the same in both. `attempt` chooses the entry, so a
  // folder has either one kind of damage or the other.
  const files = {
    'timing-metrics.v1.json': [{ schemaVersion: 1, updatedAt: '', records }, '{"schemaVersion":1,"rec'],
    'canvas-contexts.json': [[{ contextId: 'damaged' }], ''],
    'geo-interactions/message-refs.json': [{ version: 1, refs: [{ text: 'never sent', contextIds: [] }, null] }, '{'],
    'geo-interactions/contexts/geoctx_000000000000/context.json': [{ version: 1 }, '{'],
    'geo-interactions/notes.txt': ['mine', 'mine'],
  };
  for (const attempt of [0, 1]) {
    const directory = legacyFolder(`task${attempt}`, [[asked('Count them', 5)], [asked('Draw them', 9)]]);
    for (const [name, contents] of Object.entries(files)) writeFile(join(directory, '.brelk', name), contents[attempt]);
    const read = () => Object.keys(files).map((name) => readFileSync(join(directory, '.brelk', name), 'utf8'));
    const before = read();
    const { id, histories } = await inventoried(directory);
    expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
    expect(read()).toEqual(before);
    // Forgetting a conversation goes through the same damaged files, so it must not throw because
    // of them either.
    await forgetConverted(directory, String(histories[0]?.conversationId));
  }
});

test('if a history exists twice, both conversations keep the files that their messages name, and nobody is asked', async () => {
  const row = asked('Count them', 5, { attachmentIds: [upload.id], geoContextIds: ['geoctx_000000000000'] });
  // Both histories have the identical row, so neither text nor time tells which conversation a
  // reference belongs to. Both get it, because leaving it out of one would lose a file that its
  // message names.
  const directory = legacyFolder('shared', [[row], [row]]);
  const refs = [{ text: 'Count them', contextIds: ['geoctx_000000000000'] }];
  writeFile(join(directory, '.brelk/geo-interactions/message-refs.json'), { version: 1, refs });
  const { id, workspaceId, histories } = await inventoried(directory);
  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
  data.store.readWorkspace(String(workspaceId));
  for (const { conversationId } of histories) {
    expect(readAttachmentMessageRefs(directory, conversationId)).toMatchObject([{ attachmentIds: [upload.id] }]);
    expect(readMessageRefs(directory, conversationId)).toEqual(refs);
  }
});

test.each([{ isRestarted: false }, { isRestarted: true }])(
  "a conversion that can't continue is undone to the last byte and prepared again: %o",
  async ({ isRestarted }) => {
    const directory = legacyFolder('stuck', [[asked('Count them', 5)]]);
    const index = join(directory, '.brelk/attachments.json');
    const original = readFileSync(index, 'utf8');
    const { id } = await inventoried(directory);
    // Fails at a late point, when the backups exist and the folder already has its new files. The
    // changed index below proves that there is something to undo.
    const publish = vi.spyOn(data.store, 'reserveMigratedWorkspace').mockRejectedValue(new Error('no room'));
    await expect(runner.convert(id)).rejects.toThrow('no room');
    expect(current(id)).toMatchObject({ state: 'failed', stage: 'backed-up', error: { message: 'no room' } });
    expect(readFileSync(index, 'utf8')).not.toBe(original);

    // Reads the report anew for each decision, because a decision has to carry the revision and
    // the digest of what it is about. Values from before the previous decision might be out of
    // date.
    const decide = async (action: string) => {
      const { item, reportDigest } = await runner.report(id);
      return runner.resolveSource(id, {
        requestId: randomUUID(),
        expectedRevision: item.revision,
        reportDigest,
        action,
      });
    };
    // A file of somebody else among the outputs stops the repair before it changes anything.
    const [conversation = ''] = readdirSync(join(directory, '.brelk/conversations'));
    const stranger = join(directory, '.brelk/conversations', conversation, 'mine.txt');
    writeFile(stranger, 'mine');
    // The refusal comes before any undoing: the index still has its converted contents, and the
    // other file is untouched. A repair that began first would leave the folder half restored.
    await expect(decide('reprepare')).rejects.toEqual(refusal('migration_target_exists'));
    expect(readFileSync(index, 'utf8')).not.toBe(original);
    expect(readFileSync(stranger, 'utf8')).toBe('mine');

    rmSync(stranger);
    publish.mockRestore();
    if (isRestarted) {
      // The host ended after the decision and before the repair.
      await migration.updateItem(id, (item) => Object.assign(item, { state: 'pending', error: null }));
      // The new host knows just the inventory, where the item is pending without an error. It has
      // to see by itself that outputs of the earlier attempt are still there.
      startHost();
      await migration.initialize();
      expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
      return;
    }
    // Records the folder at the moment of the new search: the text of the index and whether the
    // conversations directory exists. The expected two entries mean one search, made after
    // everything was undone. If it came earlier, the search would take the outputs of the failed
    // attempt for the user's files.
    const seen: string[] = [];
    const initialize = migration.initialize.bind(migration);
    vi.spyOn(migration, 'initialize').mockImplementation(() => {
      seen.push(readFileSync(index, 'utf8'), String(existsSync(join(directory, '.brelk/conversations'))));
      return initialize();
    });
    expect((await decide('retry')).state).toBe('ready');
    expect(seen).toEqual([original, 'false']);
  },
);

test('what somebody does with the earlier version in a folder already taken over appears there, and nowhere else', async () => {
  const directory = legacyFolder('Junction', [[asked('Count them', 5)]]);
  const { id, workspaceId } = await inventoried(directory);
  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);

  const sessions = data.store.sessionsDirectory;
  // Adds a history as the earlier version would: a header with the folder it was begun in, then
  // one message that names the upload.
  const begin = (name: string, cwd: string) => {
    const rows = [{ type: 'session', id: name, cwd }, asked(name, 9, { attachmentIds: [upload.id] })];
    writeFile(join(sessions, `${name}.jsonl`), rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
  };
  begin('Later', directory);
  appendFileSync(
    join(sessions, 'Junction-0.jsonl'),
    `${JSON.stringify(asked('Go on', 8, { attachmentIds: [upload.id] }))}\n`,
  );
  const index = readJsonObject(join(directory, '.brelk/attachments.json'));
  const messageRefs = ['Later', 'Go on'].map((text) => ({ text, attachmentIds: [upload.id] }));
  writeFile(join(directory, '.brelk/attachments.json'), { ...index, messageRefs });
  // The earlier version also finds this one, but never made it.
  const other = await data.addWorkspace('tasks/Other');
  begin('Secret', other.directory);

  // Goes through a whole start and gives a row for each conversation: its name, then the texts of
  // the messages that have uploads. So `Count them` appears twice in the first row, once as the
  // name and once as a message.
  const named = async () => {
    startHost();
    await migration.initialize();
    await runner.convertPending();
    const { conversations } = data.store.readWorkspace(String(workspaceId)).manifest;
    const file = (key: string) => join(sessions, key);
    await renewRecords(directory, planCitationMigration, () =>
      conversations.map((record) => ({ conversationId: record.id, file: file(record.history.key) })),
    );
    return conversations.map((record) => [
      record.name,
      ...readAttachmentMessageRefs(directory, record.id).map(({ text }) => text),
    ]);
  };
  const expected = [
    ['Count them', 'Count them', 'Go on'],
    ['Later', 'Later'],
  ];
  expect(await named()).toEqual(expected);
  // The second start finds the same additions again and must not add them a second time.
  expect(await named()).toEqual(expected);
  // Several messages name the upload, but it stays a single entry in the index.
  expect(readIndex(directory).attachments).toHaveLength(1);
  expect(data.store.readWorkspace(other.workspaceId).manifest.conversations).toEqual(other.manifest.conversations);
  expect(migration.read().items.map(({ kind, state }) => [kind, state])).toEqual([['workspace', 'ready']]);
});

/**
 * Decides to leave an item out, which can be a folder or a history file. The revision and the
 * digest come from a report that was read just before.
 */
async function isolate(path: string): Promise<void> {
  const { id } = await inventoried(path);
  const { item, reportDigest } = await runner.report(id);
  const decision = { requestId: 'r', expectedRevision: item.revision, reportDigest, action: 'isolate' };
  await runner.resolveSource(id, decision);
}

// Each function puts something in the way of the folder and returns the step that clears it. The
// test runs that step after it has seen that the folder was held back.
test.each<[string, (directory: string) => () => unknown]>([
  [
    'was away',
    (directory) => {
      // The folder is still listed under its path although nothing is there, so it waits for a
      // review instead of disappearing from the inventory.
      renameSync(directory, join(data.root, 'away'));
      return () => renameSync(join(data.root, 'away'), directory);
    },
  ],
  [
    'has a conversation that was begun through a link',
    (directory) => {
      symlinkSync(directory, place('link'));
      const header = { type: 'session', id: 'linked', cwd: place('link') };
      writeFile(join(data.store.sessionsDirectory, 'linked.jsonl'), `${JSON.stringify(header)}\n`);
      return () => rmSync(place('link'));
    },
  ],
  [
    'has a conversation that nobody can read',
    (directory) => {
      const history = join(data.store.sessionsDirectory, 'damaged.jsonl');
      // The header has no `id`, unlike that of a sound history. The file becomes an item of its
      // own, and isolating it frees the folder that it names.
      writeFile(history, `${JSON.stringify({ type: 'session', cwd: directory })}\n`);
      return () => isolate(history);
    },
  ],
  [
    'was around another one',
    () => {
      const inner = legacyFolder('Junction/inner', [[asked('Draw them', 5)]]);
      return () => isolate(inner);
    },
  ],
  [
    'is in a folder with conversations of its own',
    () => {
      const header = { type: 'session', id: 'all', cwd: place() };
      writeFile(join(data.store.sessionsDirectory, 'all.jsonl'), `${JSON.stringify(header)}\n`);
      return () => isolate(place());
    },
  ],
])('a folder that %s is converted as soon as nothing is in the way', async (_, hinder) => {
  const directory = legacyFolder('Junction', [[asked('Count them', 5)]]);
  const free = hinder(directory);
  const { id, state } = await inventoried(directory);
  expect([state, await runner.convertPending()]).toEqual(['needs-review', []]);
  await free();
  // The runner works from the inventory, so a new search has to notice first that the way is
  // clear.
  await migration.initialize();
  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
});

test('a folder that isn’t taken over yet may move with the one around it, which leaves a link', async () => {
  const directory = legacyFolder('year/Junction', [[asked('Count them', 5)], [asked('Draw them', 9)]]);
  const index = join(directory, '.brelk/attachments.json');
  const sound = readFileSync(index, 'utf8');
  // The damaged index gives a reason to isolate the folder while it still has its former path.
  // After the move, that decision must not keep it from being converted.
  writeFile(index, '{');
  await isolate(directory);
  renameSync(place('year'), place('2025'));
  symlinkSync(place('2025'), place('year'));
  const { id, histories } = await inventoried(place('2025/Junction'));
  // Since then, one of its histories has been damaged, for which the user had decided something.
  const { conversationId = '' } = histories.find(({ key }) => key === 'year/Junction-1.jsonl') ?? {};
  const digests = { inputSha256: 'a'.repeat(64), reportDigest: 'b'.repeat(64), sourceId: `source_${'c'.repeat(64)}` };
  await migration.updateItem(id, ({ decisions }) => {
    decisions.push({ ...digests, requestId: 'bound', action: 'bind', conversationId });
  });
  const history = join(data.store.sessionsDirectory, 'year/Junction-1.jsonl');
  // Overwrites the history with a header that has no `id`, so the earlier decision to bind its
  // conversation has lost its object. Isolating the history must be enough for the folder to
  // become ready with the other one.
  writeFile(history, `${JSON.stringify({ type: 'session', cwd: place('2025/Junction') })}\n`);
  await isolate(history);
  writeFile(index, sound);
  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
  migration.assertAllocationAllowed(place('2025/Junction'));
});

test('if a home has another path, one start with a link at the former one brings the conversations', async () => {
  const directory = legacyFolder('Junction', [[asked('Count them', 5)]]);
  const former = join(data.root, 'former');
  const records = ['workspace-owner.json', 'resolved-session-plan.json'].map((name) => join(directory, '.brelk', name));
  for (const file of [...records, join(data.store.sessionsDirectory, 'Junction-0.jsonl')]) {
    // Moves the recorded paths to `former` while the files stay where they are, as if the home had
    // been renamed. The records then name a folder that doesn't exist, which is why ownership
    // can't be proven.
    writeFile(file, readFileSync(file, 'utf8').replaceAll(place(), join(former, 'tasks')));
  }
  const { id, workspaceId } = await inventoried(directory);
  expect(await runner.convertPending()).toEqual([{ id, state: 'failed', error: 'workspace_ownership_unproven' }]);
  // The message has to give the user both ends of the link. The comma after the second path makes
  // sure that it isn't the beginning of a longer one.
  expect(current(id)?.error?.message).toContain(`a link at ${former} that leads to ${data.root},`);
  symlinkSync(data.root, former);
  startHost();
  await migration.initialize();
  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
  // The link is needed for the one start that takes the folder over. Afterwards the history must
  // be found without it.
  rmSync(former);
  const [conversation] = data.store.readWorkspace(String(workspaceId)).manifest.conversations;
  expect(conversation && data.store.inspectHistory(directory, conversation).sessionFile).toContain('Junction-0');
});

test('a folder with another name says its former one, under which it is taken over', async () => {
  const directory = legacyFolder('Junction', [[asked('Count them', 5)]]);
  renameSync(directory, place('Crossing'));
  const { id } = await inventoried(place('Crossing'));
  await runner.convertPending();
  expect(current(id)?.error?.message).toContain('Rename it to Junction,');
  renameSync(place('Crossing'), directory);
  await migration.initialize();
  await runner.convertPending();
  // The pattern has one element, so the item for `Crossing` must be gone and not just settled.
  expect(migration.read().items).toMatchObject([{ path: directory, state: 'ready' }]);
});

test('a folder that has opened without the conversations from its former path gets them with their uploads', async () => {
  const row = asked('Count them', 5, { attachmentIds: [upload.id] });
  const directory = legacyFolder('Junction', [[row], [asked('Draw them', 9)]]);
  const former = join(data.root, 'former');
  const history = join(data.store.sessionsDirectory, 'Junction-0.jsonl');
  // Changes the first occurrence of the path in one of the two histories. The other still names
  // the real folder, so the workspace opens with `Draw them` alone.
  writeFile(history, readFileSync(history, 'utf8').replace(place(), join(former, 'tasks')));
  const { workspaceId } = await inventoried(directory);
  const names = async () => {
    await runner.convertPending();
    return data.store.readWorkspace(String(workspaceId)).manifest.conversations;
  };
  expect(await names()).toMatchObject([{ name: 'Draw them' }]);
  symlinkSync(data.root, former);
  startHost();
  await migration.initialize();
  // The conversation that was found later comes after the existing one, and the workspace remains
  // the same.
  const [, found] = await names();
  expect(found?.name).toBe('Count them');
  expect(readAttachmentMessageRefs(directory, String(found?.id))).toMatchObject([{ attachmentIds: [upload.id] }]);
});

test('the user may retry something that has been settled meanwhile', async () => {
  mkdirSync(place(), { recursive: true });
  mkdirSync(join(data.root, '.brelk'));
  symlinkSync(data.root, place('link'));
  const { id } = await inventoried(place('link'));
  // The link is removed after the search, so the inventory still has an item for something that no
  // longer exists. A retry then returns the item without an error, and the next look at the
  // inventory doesn't find it.
  rmSync(place('link'));
  const { item, reportDigest } = await runner.report(id);
  const retry = { requestId: 'r', expectedRevision: item.revision, reportDigest, action: 'retry' };
  expect(await runner.resolveSource(id, retry)).toMatchObject({ id, error: null });
  expect(current(id)).toBeUndefined();
});

test('only a folder that the application created and nobody else needs is deleted, with its histories', async () => {
  const directory = legacyFolder('old', [[asked('Hello', 5)]]);
  const { id } = await inventoried(directory);
  const { item, reportDigest } = await runner.report(id);
  const isolated = await runner.resolveSource(id, {
    requestId: 'r',
    expectedRevision: item.revision,
    reportDigest,
    action: 'isolate',
  });
  expect(isolated.state).toBe('isolated');
  // The same input is used for all three calls. A refusal must therefore leave the item's revision
  // as it was, or the last call would no longer match it.
  const input = { confirm: true, requestId: 'd', expectedRevision: isolated.revision };

  const history = join(data.store.sessionsDirectory, 'other.jsonl');
  writeFile(history, `${JSON.stringify({ type: 'session', id: 'o', cwd: join(directory, 'inner') })}\n`);
  await expect(runner.deleteIsolated(id, input)).rejects.toEqual(refusal('workspace_busy'));
  // Clears the first obstacle by pointing the history elsewhere, so that the next refusal can come
  // from the nested owner file alone.
  writeFile(history, `${JSON.stringify({ type: 'session', id: 'o', cwd: place('elsewhere') })}\n`);
  writeFile(join(directory, 'sub/.brelk/workspace-owner.json'), {});
  await expect(runner.deleteIsolated(id, input)).rejects.toEqual(refusal('workspace_busy'));
  rmSync(join(directory, 'sub'), { recursive: true });

  expect(await runner.deleteIsolated(id, input)).toEqual({ deleted: true, id });
  expect(existsSync(directory)).toBe(false);
  // The folder's own history goes with it, while that of another folder stays.
  expect(readdirSync(data.store.sessionsDirectory)).toEqual(['other.jsonl']);
  expect(current(id)).toBeUndefined();
});

test('when a host ends, its conversion stops where the next host can continue it by itself', async () => {
  const directory = legacyFolder('long', [[asked('Count them', 5)]]);
  const { id } = await inventoried(directory);
  // Not awaited, so that the host can be ended while the conversion runs. It counts as active as
  // soon as the call returns.
  const outcomes = runner.convertPending();
  expect(runner.activeCount).toBe(1);
  await runner.terminateAll();
  expect(await outcomes).toEqual([{ id, state: 'failed', error: expect.anything() }]);
  // The caller is told that the conversion failed, but the inventory says `pending` without an
  // error. With `failed` in there, the next host would wait for a decision by the user.
  expect(current(id)).toMatchObject({ state: 'pending', error: null });
  startHost();
  await migration.initialize();
  expect(await runner.convertPending()).toEqual([{ id, state: 'ready' }]);
});

test('a conversion waits for a lock that is just being made', async () => {
  const { id } = await inventoried(legacyFolder('locked', [[asked('Count them', 5)]]));
  const lock = `${data.store.catalogFile}.orbanquel-lock`;
  // An empty owner file is what can be seen between the creation of a lock and the writing of its
  // owner. Nobody can tell yet whether the lock is still in use.
  writeFile(join(lock, 'owner.json'), '');
  // Without an implementation the spy calls the real method and merely records how it settles.
  const { mock } = vi.spyOn(data.store, 'reserveMigratedWorkspace');
  const conversion = runner.convert(id);
  // Waits until the first reservation has really failed because of the lock. If the lock were
  // removed earlier, the test could pass without any waiting by the runner.
  await vi.waitFor(() => expect(mock.settledResults[0]?.type).toBe('rejected'), 20_000);
  expect(current(id)).toMatchObject({ state: 'converting', error: null });
  rmSync(lock, { recursive: true });
  expect((await conversion).state).toBe('ready');
});

const added = { ...upload, id: 'att_222222222222' };
const more = asked('Draw them', 9, { attachmentIds: [added.id] });
/**
 * Goes on with the folder's first history, as a message sent after the conversion was killed.
 */
const continueHistory = (directory: string, row: object) =>
  appendFileSync(join(data.store.sessionsDirectory, `${basename(directory)}-0.jsonl`), `${JSON.stringify(row)}\n`);

// The last column has one list for each conversation, with the texts of its messages that have
// uploads. `[[]]` is one conversation without any, and `[]` is a workspace without conversations.
// In the first case `Draw them` is missing because its upload isn't in the index; where a file has
// been attached, the index has it and the text appears.
test.each<[string, (directory: string) => void, conversations: string[][]]>([
  ['a conversation has gone on', (directory) => continueHistory(directory, more), [['Count them']]],
  [
    'another one has begun',
    (directory) => {
      const header = { type: 'session', id: 'later', cwd: directory };
      const rows = [header, asked('Later', 9)].map((row) => `${JSON.stringify(row)}\n`);
      writeFile(join(data.store.sessionsDirectory, `${basename(directory)}-1.jsonl`), rows.join(''));
    },
    [['Count them'], []],
  ],
  [
    'a file has been attached',
    (directory) => {
      continueHistory(directory, more);
      const file = join(directory, '.brelk/attachments.json');
      const { attachments, messageRefs = [], ...index } = readJsonObject(file) as Record<string, object[]>;
      const ref = { text: 'Draw them', timestamp: 9, attachmentIds: [added.id] };
      writeFile(file, { ...index, attachments: [...(attachments ?? []), added], messageRefs: [...messageRefs, ref] });
    },
    [['Count them', 'Draw them']],
  ],
  ['its records are gone', (directory) => rmSync(join(directory, '.brelk'), { recursive: true }), [[]]],
  [
    'its conversation is deleted',
    (directory) => rmSync(join(data.store.sessionsDirectory, `${basename(directory)}-0.jsonl`)),
    [],
  ],
])('a killed conversion begins anew if its folder has changed since: %s', async (_, change, conversations) => {
  // `last` is again the number of updates that are saved. The update after them runs its callback
  // but isn't saved, so the folder may be further on than the inventory says.
  for (const last of [0, 1, 2, 3]) {
    const directory = legacyFolder(`task${last}`, [[asked('Count them', 5, { attachmentIds: [upload.id] })]]);
    const { id, workspaceId } = await inventoried(directory);
    const update = migration.updateItem.bind(migration);
    let steps = 0;
    const spy = vi.spyOn(migration, 'updateItem').mockImplementation((...input) => {
      steps += 1;
      return steps > last ? endBeforeSaving(...input) : update(...input);
    });
    await expect(runner.convert(id)).rejects.toThrow('ended');
    spy.mockRestore();
    // After three saved updates the conversations directory exists. In the earlier rounds it is
    // not read, because it may not be there yet.
    const [conversation] = last === 3 ? readdirSync(join(directory, '.brelk/conversations')) : [];
    if (conversation) {
      // A temporary file with half an object is what a killed write leaves beside its target. The
      // new beginning must treat it as its own remains and not as a file of somebody else.
      writeFile(join(directory, '.brelk/conversations', conversation, `plan.json.${randomUUID()}.tmp`), '{');
    }
    change(directory);
    startHost();
    await migration.initialize();
    expect(await runner.convertPending(), `after step ${last}`).toEqual([{ id, state: 'ready' }]);
    const { manifest } = data.store.readWorkspace(String(workspaceId));
    const refs = manifest.conversations.map((record) => readAttachmentMessageRefs(directory, record.id));
    expect(refs.map((own) => own.map(({ text }) => text))).toEqual(conversations);
    // An index has to be readable in every case, even if all records were removed.
    expect(readIndex(directory)).toBeDefined();
  }
});

test('a conversion continues, whatever part of its report a full disk has kept', async () => {
  const directory = legacyFolder('full', [[asked('Count them', 5)]]);
  const { id } = await inventoried(directory);
  const update = migration.updateItem.bind(migration);
  const spy = vi.spyOn(migration, 'updateItem');
  // The first update is saved and every later one ends. So the first conversion records one step,
  // and the second, which starts from it, records none, although its report may already be on
  // disk.
  spy.mockImplementationOnce(update).mockImplementation(endBeforeSaving);
  for (const name of ['notes', 'more notes']) {
    await expect(runner.convert(id)).rejects.toThrow('ended');
    // The next report differs from this one.
    writeFile(join(directory, '.brelk/canvas-contexts.json'), [name]);
  }
  spy.mockRestore();
  expect((await runner.report(id)).reportError).toBeNull();

  const reports = join(data.store.userDataDirectory, 'migrations/workspace-v1/reports');
  const backup = join(reports, `${id}.json.bak`);
  renameSync(backup, join(data.root, 'backup'));
  // Without the backup the conversion refuses to go on, so the backup is what made the report
  // usable above. A retry by the user gets past this, because the folder is prepared again.
  await expect(runner.convert(id)).rejects.toEqual(refusal('metadata_corrupt'));
  const { item: failed, reportDigest } = await runner.report(id);
  const retry = { requestId: 'r', expectedRevision: failed.revision, reportDigest, action: 'retry' };
  expect((await runner.resolveSource(id, retry)).state).toBe('ready');
});

test('a new search never breaks conversions in progress, and what it finds is converted with them', async () => {
  for (const name of ['a', 'b']) legacyFolder(name, [[asked('Count them', 5)]]);
  await migration.initialize();
  let isOver = false;
  // Not awaited, because the searches below have to run while conversions are in progress.
  // `finally` passes the outcomes on and just ends the loop.
  const outcomes = runner.convertPending().finally(() => {
    isOver = true;
  });
  // Created after the run has begun, yet the third outcome is expected from that same run: it must
  // look for pending items again and not keep to its first list.
  legacyFolder('c', [[asked('Count them', 5)]]);
  while (!isOver) {
    await migration.initialize();
    // Gives file operations and timers a turn. A loop that merely awaited promises that are
    // already settled could keep the conversions from advancing.
    await nextTurn();
  }
  expect((await outcomes).map(({ state }) => state)).toEqual(['ready', 'ready', 'ready']);
});

/*
 * Exercises the workspace inventory against real temporary directories: what a run finds, when the
 * data or a single workspace is refused, and what survives damage, a restart or a failed write.
 * Before each test, fresh user data, a held host lease and a migration object are put into shared
 * variables, which the helpers read when they are called. Tests arrange folders, session files and
 * the catalog, run `initialize`, then compare the inventory, the status and the refusal codes. A
 * restart is simulated by building a second object over the same data, so whatever it knows comes
 * from disk.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { acquireWriteLease, type WriteLease } from '../../node/write-lease.ts';
import { startSourceProgram } from '../../tests/support/source-program.ts';
import { createUserData, type UserData } from '../../tests/support/workspaces.ts';
import { WorkspaceMigration } from './workspace-migration.ts';

let data: UserData;
let hostLease: WriteLease;
let migration: WorkspaceMigration;
beforeEach(async () => {
  data = await createUserData();
  mkdirSync(join(data.root, 'tasks'));
  hostLease = acquireWriteLease(join(data.root, 'agent', 'host'));
  migration = newHost();
});
// The lease is released before its directory is removed. A test that gives the lease away has to
// assign a new one to `hostLease` first, as the full disk test does.
afterEach(() => {
  hostLease();
  data.remove();
});

/** The same host after a restart. */
const newHost = () =>
  new WorkspaceMigration(data.store, {
    agentDir: join(data.root, 'agent'),
    workspaceRoots: [join(data.root, 'tasks')],
    // There are no interrupted transfers to recover here. No `reopen` is passed either, so no
    // timer starts a run between two expectations.
    recoverTransfers: async () => {},
  });
/**
 * Compares the code alone, so messages and details can change without breaking the tests.
 */
const refusal = (code: string) => expect.objectContaining({ code });
/**
 * A function, because `data` is replaced before each test.
 */
const stateFile = () => join(data.store.userDataDirectory, 'migrations/workspace-v1/state.json');
const writeSession = (name: string, text: string) => {
  mkdirSync(data.store.sessionsDirectory, { recursive: true });
  writeFileSync(join(data.store.sessionsDirectory, name), text);
};
/**
 * The first line of a session file. `cwd` is given relative to the temporary root, so
 * 'tasks/talked' names a folder inside the searched root and 'elsewhere' one outside of it.
 */
const header = (cwd: string, id = 'h') => `${JSON.stringify({ type: 'session', id, cwd: join(data.root, cwd) })}\n`;

test('a first start becomes ready by itself, but never again once the catalog is lost', async () => {
  rmSync(data.store.catalogFile);
  expect(migration.status()).toMatchObject({ dataState: 'initializing', code: 'system_not_ready' });
  expect(() => migration.assertSystemReady()).toThrow(refusal('system_not_ready'));
  await migration.initialize();
  expect(migration.status()).toMatchObject({ dataState: 'ready', phase: 'complete', pending: 0, blocked: 0 });

  // Now an inventory has been committed, so a missing catalog means loss and no longer a first
  // start.
  rmSync(data.store.catalogFile);
  expect(migration.status()).toMatchObject({ dataState: 'blocked', code: 'catalog_missing' });
  const restarted = newHost();
  await expect(restarted.initialize()).rejects.toEqual(refusal('metadata_corrupt'));
  expect(restarted.status()).toMatchObject({ dataState: 'blocked', code: 'metadata_corrupt' });
  // The refused run must not put an empty catalog in place of the lost one, since that would hide
  // the loss.
  expect(existsSync(data.store.catalogFile)).toBe(false);
});

test('every source of an earlier layout is found once, and users can still open their own folders', async () => {
  for (const folder of ['talked', 'marked/.brelk', 'claimed/.brelk', 'plain']) {
    mkdirSync(join(data.root, 'tasks', folder), { recursive: true });
  }
  // With a manifest, 'claimed' already counts as a present workspace, while 'marked' has only the
  // metadata folder and is found as a source.
  writeFileSync(join(data.root, 'tasks/claimed/.brelk/workspace.json'), '{}');
  // Links to people's own folders and to present workspaces close nothing.
  mkdirSync(join(data.root, 'earlier/.brelk'), { recursive: true });
  symlinkSync(join(data.root, 'earlier'), join(data.root, 'tasks/link'));
  symlinkSync(data.root, join(data.root, 'tasks/link-to-all'));
  symlinkSync(join(data.root, 'tasks/claimed'), join(data.root, 'tasks/link-to-claimed'));
  writeSession('talked.jsonl', header('tasks/talked'));
  writeSession('moved.jsonl', header('tasks/moved'));
  writeSession('elsewhere.jsonl', header('elsewhere'));
  writeSession('damaged.jsonl', '{');
  // On POSIX systems the backslash is part of the file name. The inventory reports the path with a
  // slash, and refuses the file although its header is the same as that of talked.jsonl.
  writeSession('bad\\name.jsonl', header('tasks/talked'));
  mkdirSync(join(data.store.sessionsDirectory, 'orbanquel'));
  // This history reaches 'claimed' through a link, and adds no item.
  writeSession(`orbanquel/conv_${randomUUID()}.jsonl`, header('tasks/link-to-claimed'));

  const first = await migration.initialize();
  // Reduces each item to its kind, its path below the root and its error code, or its state if it
  // has no error.
  const found = first.items.map(({ kind, path, state, error }) => [
    kind,
    path.slice(data.root.length + 1),
    error?.code ?? state,
  ]);
  // 'plain', 'claimed', 'elsewhere' and the links to the root and to 'claimed' are missing here on
  // purpose. Sorting makes the order of the search irrelevant.
  expect(found.sort()).toEqual([
    ['history', 'data/sessions/bad/name.jsonl', 'history_header_invalid'],
    ['history', 'data/sessions/damaged.jsonl', 'history_header_invalid'],
    ['path', 'tasks/link', 'workspace_symlink'],
    ['workspace', 'tasks/marked', 'pending'],
    ['workspace', 'tasks/moved', 'workspace_missing'],
    ['workspace', 'tasks/talked', 'workspace_path_conflict'],
  ]);
  expect(() => migration.assertAllocationAllowed(join(data.root, 'tasks/marked/new'))).toThrow(
    refusal('workspace_migration_required'),
  );
  // Passes by not throwing: a sibling of the sources neither contains one nor lies in one.
  migration.assertAllocationAllowed(join(data.root, 'tasks/new'));

  const second = await newHost().initialize();
  // A repeated run raises the revision by two but keeps the items, including their ids. Sets are
  // compared because the order doesn't matter.
  expect(second.revision).toBe(first.revision + 2);
  expect(new Set(second.items)).toEqual(new Set(first.items));
});

test("a workspace that couldn't be reached at a start is available again when it is back", async () => {
  const { workspaceId, directory, manifest } = await data.addWorkspace('tasks/w');
  for (const conversation of manifest.conversations) data.writeHistory(conversation, directory);
  renameSync(directory, join(data.root, 'away'));
  // A present workspace that is away isn't a source to convert, so it adds no item and the system
  // as a whole stays ready.
  expect((await migration.initialize()).items).toEqual([]);
  expect(() => migration.assertWorkspaceReady(workspaceId)).toThrow(refusal('workspace_missing'));
  renameSync(join(data.root, 'away'), directory);
  // No second run is needed, because the store is asked for the workspace at each check.
  migration.assertWorkspaceReady(workspaceId);
});

// Each case closes the workspace and returns the function that undoes this.
test.each<[string, (directory: string) => () => void]>([
  [
    'a list of workspaces from before it was made',
    () => {
      const current = readJsonObject(data.store.catalogFile);
      writeJsonAtomic(data.store.catalogFile, { ...current, entries: [] });
      return () => writeJsonAtomic(data.store.catalogFile, current);
    },
  ],
  [
    'a history of a folder in it',
    () => {
      // The folder named in the header lies inside the workspace, so an unsettled source overlaps
      // it.
      writeSession('inner.jsonl', header('tasks/w/inner'));
      return () => rmSync(join(data.store.sessionsDirectory, 'inner.jsonl'));
    },
  ],
])('a workspace that %s closed is available again once that is over', async (_, begin) => {
  const { workspaceId, directory, manifest } = await data.addWorkspace('tasks/w');
  for (const conversation of manifest.conversations) data.writeHistory(conversation, directory);
  const end = begin(directory);
  await migration.initialize();
  expect(() => migration.assertWorkspaceReady(workspaceId)).toThrow();
  end();
  expect((await newHost().initialize()).items).toEqual([]);
  // The first object is asked, not the new one, so it has to notice the inventory that the other
  // has just committed.
  migration.assertWorkspaceReady(workspaceId);
});

test('an interrupted creation can still be completed in its place', async () => {
  const directory = join(data.root, 'tasks/w');
  await data.store.reserveWorkspace('request', 'a'.repeat(64), () => directory);
  // A metadata folder without a manifest would otherwise be taken for a source, like 'marked'
  // above. Here the reservation in the catalog tells them apart.
  mkdirSync(join(directory, '.brelk'), { recursive: true });
  await migration.initialize();
  migration.assertAllocationAllowed(directory);
});

test("a conversation that began under another sessions directory doesn't start again from nothing", async () => {
  const { workspaceId, directory, manifest } = await data.addWorkspace('tasks/w');
  await migration.initialize();
  migration.assertWorkspaceReady(workspaceId);

  // Everything but the sessions directory is inherited from the same store, so both objects share
  // one catalog and one inventory, but differ in scope.
  const moved = new WorkspaceMigration(
    Object.assign(Object.create(data.store), { sessionsDirectory: join(data.root, 'other-sessions') }),
    {
      agentDir: join(data.root, 'agent'),
      workspaceRoots: [],
      recoverTransfers: async () => {},
    },
  );
  expect(moved.status()).toMatchObject({ dataState: 'initializing', code: 'system_not_ready' });
  await moved.initialize();
  moved.assertWorkspaceReady(workspaceId);
  for (const conversation of manifest.conversations) {
    // The history is written to the first sessions directory. For `moved` that is only a directory
    // from another recorded scope, so it refuses, while `migration` finds the file in its own
    // place.
    data.writeHistory(conversation, directory);
    expect(() => moved.assertHistoryInPlace(conversation)).toThrow(refusal('history_missing'));
    migration.assertHistoryInPlace(conversation);
  }
});

test("progress is saved item by item, without changing the item's identity", async () => {
  mkdirSync(join(data.root, 'tasks/legacy/.brelk'), { recursive: true });
  const [item] = (await migration.initialize()).items;
  const id = item?.id ?? '';
  await migration.updateItem(id, (changed) => {
    changed.state = 'converting';
  });
  // Read without a run, so this is what was saved. The phase of the whole inventory follows the
  // item.
  expect(newHost().read()).toMatchObject({ phase: 'converting', items: [{ id, state: 'converting' }] });
  await expect(
    migration.updateItem(id, (changed) => {
      changed.workspaceId = `ws_${randomUUID()}`;
    }),
  ).rejects.toEqual(refusal('workspace_identity_conflict'));
  // An item being converted counts as pending, and the refused update leaves the system ready.
  expect(migration.status()).toMatchObject({ dataState: 'ready', pending: 1 });
});

test('a full disk blocks with its reason, keeps other hosts out, and loses nothing once there is room', async () => {
  for (const name of ['a', 'b', 'c']) mkdirSync(join(data.root, 'tasks', name, '.brelk'), { recursive: true });
  const before = await migration.initialize();
  // The child process takes the same lease, so this one has to let go first.
  hostLease();
  // `ulimit -f 1` limits the size of files the child may write, so saving fails with EFBIG much as
  // it would on a full disk. The interval keeps the child alive, with its locks, until it is
  // killed.
  const host = startSourceProgram(
    `const { WorkspaceStore } = await load('host/workspaces/workspace-store.ts');
    const { WorkspaceMigration } = await load('host/migration/workspace-migration.ts');
    const { acquireWriteLease } = await load('node/write-lease.ts');
    const [, root, userData, sessions] = process.argv;
    acquireWriteLease(root + '/agent/host');
    const migration = new WorkspaceMigration(new WorkspaceStore(userData, sessions), {
      agentDir: root + '/agent', workspaceRoots: [root + '/tasks'], recoverTransfers: async () => {}, pendingTransfers: () => [],
    });
    say(await migration.initialize().then(() => 'done', (error) => error.code));
    say(migration.status());
    setInterval(() => {}, 1000);`,
    { args: [data.root, data.store.userDataDirectory, data.store.sessionsDirectory], shell: 'ulimit -f 1' },
  );
  expect(await host.heard()).toBe('EFBIG');
  expect(await host.heard()).toMatchObject({ dataState: 'blocked', code: 'EFBIG' });
  // The failed write left the previously committed inventory untouched.
  expect(readJsonObject(stateFile())).toEqual(before);
  await host.kill();

  hostLease = acquireWriteLease(join(data.root, 'agent', 'host'));
  const restarted = newHost();
  // The killed host never released the inventory lock. That is reported as passing, not as
  // blocked, and the next run takes over.
  expect(restarted.status()).toMatchObject({ dataState: 'initializing', code: 'writer_busy' });
  expect((await restarted.initialize()).items).toEqual(before.items);
  expect(restarted.status().dataState).toBe('ready');
});

// Each case has a title, the damage, and the state reported before another run. A lost inventory
// at first looks like one not made yet, hence 'initializing'.
test.each<[string, () => void, string]>([
  ['a damaged inventory', () => writeFileSync(stateFile(), '{'), 'blocked'],
  [
    'an inventory with an unknown member',
    () => writeJsonAtomic(stateFile(), { ...readJsonObject(stateFile()), x: 1 }),
    'blocked',
  ],
  ['a lost inventory', () => rmSync(stateFile()), 'initializing'],
])('%s is noticed at once and not repaired by guessing', async (_, damage, dataState) => {
  await migration.initialize();
  expect(migration.status().dataState).toBe('ready');
  damage();
  // No run comes between the damage and this check, so the status has to notice the change on disk
  // by itself.
  expect(migration.status().dataState).toBe(dataState);
  await expect(migration.initialize()).rejects.toEqual(refusal('metadata_corrupt'));
  // After the refused run, the lost inventory is blocked too, and isn't replaced by a new one.
  expect(migration.status().dataState).toBe('blocked');
});

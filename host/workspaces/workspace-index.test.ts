/*
 * Runs the workspace index against real folders and history files in temporary user data, to check
 * what it lists, what it finds and how it explains a folder that can't be used. Each test gets new
 * user data and a new reader, joined to a real store, migration and histories, with no
 * conversation bound to a runtime. Expected values therefore come from the files and manifests
 * that a test writes before it asks the reader.
 */
import { cpSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { acquireWriteLease, type WriteLease } from '../../node/write-lease.ts';
import { createUserData, type UserData } from '../../tests/support/workspaces.ts';
import { GeoInteractionService } from '../geo/geo-interaction-service.ts';
import { WorkspaceMigration } from '../migration/workspace-migration.ts';
import { SessionHistories } from '../sessions/session-histories.ts';
import { WorkspaceIndexReader } from './workspace-index.ts';

let data: UserData;
let release: WriteLease;
let reader: WorkspaceIndexReader;
/**
 * The reader keeps this very object, so a test can change the flag after the reader was built. The
 * value outlasts a test; one that depends on it sets it first.
 */
const runner = { isConverting: false };
beforeEach(async () => {
  data = await createUserData();
  const agentDir = join(data.root, 'agent');
  release = acquireWriteLease(join(agentDir, 'host'));
  const migration = new WorkspaceMigration(data.store, {
    agentDir,
    workspaceRoots: [],
    recoverTransfers: async () => {},
  });
  await migration.initialize();
  const histories = new SessionHistories(new GeoInteractionService());
  reader = new WorkspaceIndexReader({ store: data.store, migration, runner, histories, boundRuntime: () => undefined });
});
afterEach(() => {
  release();
  data.remove();
});

const said = (text: string) => `${JSON.stringify({ type: 'message', message: { role: 'user', content: text } })}\n`;

test('the list forgets a history that was replaced or no longer belongs to the conversation', async () => {
  const { workspaceId, directory, manifest } = await data.addWorkspace('a', 2);
  const [first, second] = manifest.conversations;
  if (!first || !second) throw new Error('Two conversations are needed.');
  const file = data.writeHistory(first, directory, { rows: said('One') });
  data.writeHistory(second, directory, { rows: said('Two') });
  const spokenIn = async () =>
    (await reader.read()).flatMap(({ conversations }) => conversations.map(({ hasMessages }) => hasMessages));
  expect(await spokenIn()).toEqual([true, true]);

  const { atime, mtime } = statSync(file);
  // "user" and "tool" have the same length, so the file keeps its size, and the next line puts its
  // times back. Neither can reveal that the only message is no longer spoken by a person or the
  // assistant.
  data.writeHistory(first, directory, { rows: said('One').replace('user', 'tool') });
  utimesSync(file, atime, mtime);
  expect(await spokenIn()).toEqual([false, true]);

  await data.store.editWorkspace(workspaceId, 1, ({ conversations }) => {
    for (const { history } of conversations) history.headerId = 'another';
  });
  // Null means unknown: when a history can't be matched to its record, `projectConversation` turns
  // its initial false into null instead of claiming that there are no messages.
  expect(await spokenIn()).toEqual([null, null]);
});

test('a search returns the conversations in their order, and leaves out only the history that belongs elsewhere', async () => {
  for (const [name, foreign] of [
    ['a', 1],
    ['b', undefined],
  ] as const) {
    const changes = [0, 1, 2].map((index) => ({ name: `${name}${index}` }));
    const { directory, manifest } = await data.addWorkspace(name, changes);
    const copy = join(data.root, `${name}-copy`);
    cpSync(directory, copy, { recursive: true });
    manifest.conversations.forEach((record, index) => {
      // The first one takes longest to read.
      const rows = said('x').repeat(index === 0 ? 20_000 : 1) + said('Ring road');
      // For a1, the history goes to the copied folder, while its record stays in the registered
      // one.
      data.writeHistory(record, index === foreign ? copy : directory, { rows });
    });
  }
  const search = async (query: string) => {
    const results = await reader.search(query, new AbortController().signal);
    return results.map(({ name }) => name);
  };
  expect(await search('a1')).toEqual(['a1']);
  // The long a0 finishes late but keeps the place it took when its search began. a1 is missing
  // because its name, its only remaining clue, lacks "ring".
  expect(await search('ring')).toEqual(['a0', 'a2', 'b0', 'b1', 'b2']);
});

test.each([
  ['pending', true, 'workspace_being_taken_over'],
  ['pending', false, 'workspace_migration_required'],
  ['failed', true, 'workspace_migration_required'],
])(
  'a folder of an earlier version that is %s while others are converted (%s): %s',
  async (state, isConverting, code) => {
    const item = { id: 'mig_1', workspaceId: 'ws_1', path: '/old', state };
    runner.isConverting = isConverting;
    // The refusal is thrown inside the `try` of `projectWorkspace`, so it arrives as a blocked
    // entry, not as a rejection.
    const found = await reader.projectWorkspace('ws_1', { items: [item] } as never, data.store.catalog());
    expect(found).toMatchObject({ availability: 'blocked', error: { code } });
  },
);

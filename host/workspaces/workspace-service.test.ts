/*
 * Checks how WorkspaceService.create behaves when a creation breaks off midway. The interrupted
 * cases replace methods of the store with ones that throw, so the steps before that point leave
 * their real traces on the disk. The tests then repeat the request or send another one, and
 * compare the catalog and the directories with what should remain. The store belongs to the user
 * data that createService puts into a shared variable, so a test has to call it before it touches
 * the store.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { createUserData, frozenPlan, type UserData } from '../../tests/support/workspaces.ts';
import { settleCreations } from './unfinished-creations.ts';
import { type AssemblePlan, WorkspaceService } from './workspace-service.ts';
import type { WorkspaceStore } from './workspace-store.ts';

let data: UserData;
afterEach(() => data.remove());

const request = {
  requestId: 'r1',
  name: 'Junction',
  workspace: { kind: 'new', name: 'Roads' },
  model: 'test/scripted',
  domainId: 'domain',
  profile: defaultSessionProfile(),
};

async function createService(assemble: AssemblePlan = (_, directory) => frozenPlan(directory)) {
  data = await createUserData();
  const parent = join(data.root, 'tasks');
  const service = new WorkspaceService({
    store: data.store,
    defaultParentDirectory: parent,
    expandHome: (path) => path,
    // The prefix is the name unchanged, which is why the tests can expect a workspace named Roads
    // in a directory called Roads.
    directoryPrefix: (name) => name,
    assemble,
    async validateModel() {},
    assertReady() {},
    async renewRecords() {},
    assertAllocationAllowed() {},
    async stopIn() {},
    inTurn: (_, work) => work(),
  });
  return { service, parent };
}

/** Each of these makes the creation fail as if the host had ended there. */
const STOPS: [string, (store: WorkspaceStore) => void][] = [
  [
    'the directory was marked',
    (store) => {
      // The real reservation still runs, so the catalog has an entry when the creation stops.
      // Detached from the store, the method needs apply to keep its receiver.
      const { reserveWorkspace } = store;
      store.reserveWorkspace = async (...reservation) => {
        const { path } = await reserveWorkspace.apply(store, reservation);
        mkdirSync(join(path, '.brelk'), { recursive: true });
        return stop();
      };
    },
  ],
  [
    'the plan was frozen',
    (store) => {
      store.savePlan = async () => stop();
    },
  ],
  [
    'the manifest was written',
    (store) => {
      // By now the plan is saved, but the manifest exists only in memory and is lost.
      store.publishWorkspace = async () => stop();
    },
  ],
  [
    'the workspace was opened',
    (store) => {
      // The manifest reaches the directory while the entry isn't published yet. A repetition must
      // take up this manifest instead of making a second conversation.
      store.publishWorkspace = async (id, manifest) => {
        writeJsonAtomic(join(store.entry(id, true).path, '.brelk/workspace.json'), manifest);
        return stop();
      };
    },
  ],
];

function stop(): never {
  throw new Error('stopped');
}

test.each(STOPS)('a creation that stopped before %s is finished by the same request', async (_, interrupt) => {
  const { service, parent } = await createService();
  // Kept before the interruption, so that the later calls run against the real methods again.
  const { reserveWorkspace, savePlan, publishWorkspace } = data.store;
  interrupt(data.store);
  await expect(service.create(request)).rejects.toThrow('stopped');
  Object.assign(data.store, { reserveWorkspace, savePlan, publishWorkspace });

  const created = await service.create(request);
  expect(created.manifest.conversations).toEqual([created.conversation]);
  // The entry is ready by now, so this call only reads the first answer back.
  expect(await service.create(request)).toEqual(created);
  expect(data.store.catalog().entries).toMatchObject([{ state: 'ready', path: created.directory }]);
  expect(readdirSync(parent)).toEqual(['Roads']);
});

test.each(STOPS)("a creation that stopped before %s doesn't block its folder", async (stopped, interrupt) => {
  const { service, parent } = await createService();
  const folder = join(data.root, 'project');
  mkdirSync(folder);
  writeFileSync(join(folder, 'mine.txt'), '');
  const inFolder = { ...request, requestId: 'r2', workspace: { kind: 'folder', name: 'Project', directory: folder } };
  const { reserveWorkspace, savePlan, publishWorkspace } = data.store;
  interrupt(data.store);
  for (const input of [request, inFolder]) await expect(service.create(input)).rejects.toThrow('stopped');
  Object.assign(data.store, { reserveWorkspace, savePlan, publishWorkspace });

  const isWritten = stopped === 'the workspace was opened';
  const anew = await service.create({ ...inFolder, requestId: 'r3' });
  // With a manifest on the disk, the conversation of r2 survives and r3 is added to it, which
  // makes two. Otherwise r3 starts the workspace anew with one.
  expect(anew.manifest.conversations).toHaveLength(isWritten ? 2 : 1);
  await settleCreations(data.store);
  const { entries } = data.store.catalog();
  expect(entries.map(({ path, state, creationRequestId }) => [path, state, creationRequestId])).toEqual([
    ...(isWritten ? [[join(parent, 'Roads'), 'ready', 'r1']] : []),
    [folder, 'ready', isWritten ? 'r2' : 'r3'],
  ]);
  expect([readdirSync(parent), readdirSync(folder)]).toEqual([isWritten ? ['Roads'] : [], ['.brelk', 'mine.txt']]);
});

test("a directory that somebody else is using by now isn't taken for the reserved one", async () => {
  const { service, parent } = await createService();
  const folder = join(parent, 'Roads');
  // This stays replaced for the repetition too. The expected code therefore also shows that the
  // refusal comes before any plan is saved, as the error from stop has no code.
  data.store.savePlan = async () => stop();
  await expect(service.create(request)).rejects.toThrow('stopped');
  rmSync(folder, { recursive: true });
  mkdirSync(folder);
  writeFileSync(join(folder, 'mine.txt'), '');
  await expect(service.create(request)).rejects.toMatchObject({ code: 'workspace_creation_incomplete' });
  expect(data.store.catalog().entries).toMatchObject([{ state: 'creating' }]);
});

test("modules that can't run together leave neither an entry nor a directory", async () => {
  const { service, parent } = await createService(stop);
  const folder = join(data.root, 'project');
  mkdirSync(folder);
  // Both inputs use the id r1. The second one gets as far as the assembly only because the first
  // left no entry to be compared with.
  for (const workspace of [request.workspace, { kind: 'folder', name: 'Project', directory: folder }]) {
    await expect(service.create({ ...request, workspace })).rejects.toThrow('stopped');
  }
  expect([data.store.catalog().entries, readdirSync(parent), readdirSync(folder)]).toEqual([[], [], []]);
});

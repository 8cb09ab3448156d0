/*
 * Runs a host a dozen times over one home directory, each time with something missing, added or
 * rewritten, and records which conversations still open. The home is the shared state: a first
 * host converts two old folders and adds a conversation, and every later start builds on what the
 * previous ones left on disk. A trouble begins before its host starts and ends after that host has
 * stopped, so the next case also shows whether everything recovered. At the end, a folder that
 * stays away is taken off the list and a new one is converted.
 */
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { WorkspaceIndex } from '../../contracts/workspace-index.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { call, createConversation, creation, succeed, useModel } from '../support/conversations.ts';
import { createHome, eventually, startHost, type TestHost } from '../support/host.ts';
import { asked, writeFile, writeLegacyFolder } from '../support/legacy-folder.ts';

/**
 * Names only the part of the inventory that the last case rewrites; the other fields are carried
 * over unread.
 */
type Inventory = { items: object[] };

/**
 * Readiness comes first, because the data opens before the conversions are over. Only the phase
 * "complete" ends the wait, so a source that needs attention makes this time out.
 */
async function allConverted(host: TestHost): Promise<void> {
  await host.isReady();
  await eventually('the end of the conversions', async () => {
    const { phase } = await succeed(host, 'GET', '/api/migration');
    return phase === 'complete';
  });
}

// Each of its dozen starts may take long on a busy machine.
test('whatever is missing or in the way at a start, everything opens again once that is over', {
  timeout: 600_000,
}, async () => {
  const home = createHome();
  const inHome = (path: string) => join(home, path);
  // As people do who keep their data on another drive.
  const places = { tasks: inHome('drive/tasks'), sessions: inHome('drive/sessions') };
  for (const folder of Object.values(places)) mkdirSync(folder, { recursive: true });
  // The host sees both folders through links, so moving the drive away leaves links that lead
  // nowhere.
  symlinkSync(places.tasks, inHome('data/scenario'));
  symlinkSync(places.sessions, inHome('agent/sessions'));
  const north = writeLegacyFolder(places, 'North', [[asked('Count them', 5)]]);
  writeLegacyFolder(places, 'South', [[asked('Count them', 5)]]);

  const converting = await startHost({ home });
  await allConverted(converting);
  useModel(converting, 'http://127.0.0.1:9');
  await createConversation(converting);
  const { workspaces } = await succeed(converting, 'GET', '/api/workspaces');
  // Maps each workspace name to the id of its first conversation. It is filled before Project is
  // added below, so Project never appears among the opened names, even in the case that withholds
  // its folder.
  const conversations = new Map<string, string>(
    workspaces.map(
      ({ name, conversations: [first] }: { name: string; conversations: [{ record: { id: string } }] }) => [
        name,
        first.record.id,
      ],
    ),
  );
  // This is outside every folder that conversions search.
  mkdirSync(inHome('project'));
  const workspace = { kind: 'folder', name: 'Project', directory: inHome('project') };
  await succeed(converting, 'POST', '/api/conversations', creation({ workspace }));
  await converting.stop();

  // Works in three stages: the outer call names the path, the second moves it away, and the
  // function that this returns puts it back. All cases share the one name "away", so only one
  // thing can be withheld at a time.
  const withheld = (path: string) => () => {
    renameSync(inHome(path), inHome('away'));
    return () => {
      // The host may have created something in its place meanwhile, which a mounted drive would cover.
      rmSync(inHome(path), { recursive: true, force: true });
      renameSync(inHome('away'), inHome(path));
    };
  };
  // Removal isn't recursive, so for a link only the link goes and the folder it leads to stays.
  const added = (path: string, add: (file: string) => void) => () => {
    add(inHome(path));
    return () => rmSync(inHome(path));
  };
  // The stray history claims the folder of North, which already has a converted conversation of
  // its own.
  const header = { type: 'session', id: 'stray', cwd: north };
  const inventory = inHome('data/migrations/workspace-v1/state.json');
  // Each entry holds a description, the function that begins the trouble and returns the one that
  // ends it, and the names that must still open. An empty list means that no conversation may open
  // during that start.
  const starts: [string, () => () => void, string[]][] = [
    ['a folder is away', withheld('drive/tasks/North'), ['Roads', 'South']],
    ['all folders are away', withheld('drive/tasks'), []],
    ['the histories are away', withheld('drive/sessions'), ['Roads']],
    ['the drive is away', withheld('drive'), []],
    ['a folder elsewhere is away', withheld('project'), ['North', 'Roads', 'South']],
    ['a history is away', withheld('drive/sessions/North-0.jsonl'), ['Roads', 'South']],
    ['the records of a folder are away', withheld('drive/tasks/North/.brelk'), ['Roads', 'South']],
    ['the inventory is away', withheld('data/migrations/workspace-v1/state.json'), []],
    ['the list of workspaces is away', withheld('data/workspaces.json'), []],
    ['a link', added('drive/tasks/link', (file) => symlinkSync(north, file)), ['North', 'Roads', 'South']],
    [
      'a strange history',
      added('drive/sessions/stray.jsonl', (file) => writeFile(file, `${JSON.stringify(header)}\n`)),
      ['North', 'Roads', 'South'],
    ],
    [
      'an inventory of a version that closed what it had converted',
      () => {
        // Everything but the phase and the items is written back as it was read. Nothing is undone
        // afterwards: the host itself has to get over this inventory, and all three conversations
        // must open at that very start.
        const { items, ...others } = readJsonObject(inventory) as unknown as Inventory;
        const error = { code: 'workspace_missing', message: 'Inventory workspace is no longer available.' };
        writeJsonAtomic(inventory, {
          ...others,
          phase: 'needs-attention',
          items: items.map((item) => ({ ...item, state: 'needs-review', error })),
        });
        return () => {};
      },
      ['Roads', 'North', 'South'],
    ],
  ];
  // Has the same shape as the table, so that one comparison at the end shows every deviating case
  // by its description instead of stopping at the first.
  const seen: typeof starts = [];
  for (const [trouble, begin] of starts) {
    const end = begin();
    const host = await startHost({ home });
    // Any state other than "initializing" ends the wait, also one in which the data stays closed,
    // since several cases expect exactly that.
    await eventually('the data is looked through', async () => {
      const { dataState } = await (await host.request('/api/health')).json();
      return dataState !== 'initializing';
    });
    const open: string[] = [];
    for (const [name, id] of conversations) {
      // A refusal is a valid result here, so the status is looked at instead of demanding success.
      const { status } = await call(host, 'GET', `/api/conversations/${id}/snapshot`);
      if (status === 200) open.push(name);
    }
    seen.push([trouble, begin, open.sort()]);
    await host.stop();
    // The trouble ends only after the host has stopped, so no running host sees the data come
    // back.
    end();
  }
  // Both sides are sorted, so the order in the table doesn't matter: Roads, North, South is
  // compared as North, Roads, South. The functions are the same objects on both sides and
  // therefore equal.
  expect(seen).toEqual(starts.map(([trouble, begin, open]) => [trouble, begin, open.sort()]));

  // A workspace that is missing for a while must not be excluded for good.
  expect(existsSync(inHome('data/migrations/workspace-v1/excluded-sources.json'))).toBe(false);
  // What nobody misses can be taken off the list.
  const last = await startHost({ home });
  await allConverted(last);
  renameSync(north, inHome('north'));
  // Asks the host anew at each call, so the same function shows North before it is unlisted and
  // its absence afterwards.
  const inNorth = async () => {
    const index: WorkspaceIndex = await succeed(last, 'GET', '/api/workspaces');
    return index.workspaces.find(({ path }) => path === north);
  };
  // The id comes from the list, so North must still be listed although its folder has been moved
  // away.
  await succeed(last, 'POST', `/api/workspaces/${(await inNorth())?.id}/unlist`, {});
  expect(await inNorth()).toBeUndefined();
  await last.stop();

  // None of this prevents a folder from being added later.
  writeLegacyFolder(places, 'West', [[asked('Count them', 5)]]);
  await allConverted(await startHost({ home }));
});

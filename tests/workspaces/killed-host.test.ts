/*
 * Kills a host at a chosen change to the disk, starts it again on the same data and checks that
 * the interrupted work is completed once, with neither a lost nor a doubled conversation. The
 * first group of tests interrupts requests, which are then sent again; the other three interrupt
 * work that a start does by itself, so another start is enough. Each round arms the failure, lets
 * the host run into it, mends the disk and only then starts the next host. The outcome is read
 * from the list of workspaces.
 */
import { randomUUID } from 'node:crypto';
import { cpSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { call, createConversation, creation, succeed, useModel } from '../support/conversations.ts';
import { createFailingDisk, type DiskFailure, type FailingDisk } from '../support/failing-disk.ts';
import { createHome, eventually, launchHost, startHost, type TestHost } from '../support/host.ts';
import { asked, writeFile, writeLegacyFolder } from '../support/legacy-folder.ts';

/**
 * The host is killed just before a change to the disk and started again at once. A few changes, identified by their
 * paths, are tried every time. `ORBANQUEL_EVERY_CHANGE=1 npm test -- killed-host` tries every change, which takes
 * minutes.
 */
const TRIES_ALL = process.env.ORBANQUEL_EVERY_CHANGE === '1';
/**
 * The limit for opening the data after a start, and then for carrying out a request. It takes longer while all other
 * tests are running.
 */
const PATIENCE_MS = TRIES_ALL ? 15_000 : 40_000;

interface Task {
  method: string;
  path: string;
  body: JsonRecord;
  /**
   * A request for the same thing, from somebody who doesn't know of the first one. If that was carried out, there are
   * two conversations afterwards.
   */
  other?: JsonRecord;
  /** The workspaces that have the conversation afterwards, and the number of conversations in each. */
  result: [directory: string, conversations: number | undefined][];
}

/**
 * The places become the `of` of a failure, one round for each. `prepare` runs anew in every round,
 * so a round doesn't depend on the conversation or folder that an earlier one left behind.
 */
const TASKS: [name: string, places: string[], prepare: (host: TestHost) => Promise<Task>][] = [
  [
    'creates a conversation in the user’s own folder',
    ['workspace-owner', 'workspaces.json'],
    async ({ home }) => newFolder(home),
  ],
  [
    'creates a conversation in a folder that is then asked for anew',
    ['conversations', 'workspace-owner', 'workspace.json'],
    async ({ home }) => {
      const task = newFolder(home);
      // The second request names the same folder but has a request ID of its own, so the host
      // can't recognise it as a repetition of the first.
      return { ...task, other: { ...task.body, requestId: randomUUID() } };
    },
  ],
  [
    'recognises a folder that was renamed',
    ['workspaces.json', 'workspace-owner', 'orbanquel/conv_', '/conversations/'],
    async (host) => {
      const { directory } = await spokenConversation(host, newFolder(host.home).body);
      renameSync(directory, `${directory}-renamed`);
      // `folder` expects one conversation, but here there are two: the one from before the
      // renaming and the one that this request creates.
      return { ...folder(`${directory}-renamed`), result: [[`${directory}-renamed`, 2]] };
    },
  ],
  [
    'brings the conversations of a cleaned folder back',
    ['workspaces.json', '.brelk/workspace.json', 'workspace-lists'],
    async (host) => {
      const { directory } = await spokenConversation(host, newFolder(host.home).body);
      // Only the host's records inside the folder go. The expected 2 shows that the earlier
      // conversation has to come back from elsewhere, next to the new one.
      rmSync(join(directory, '.brelk'), { recursive: true });
      return { ...folder(directory), result: [[directory, 2]] };
    },
  ],
  [
    'makes a copied folder a workspace of its own',
    ['workspaces.json', 'workspace-owner', '/conversations/', 'copied-workspaces', '.brelk/workspace.json'],
    async (host) => {
      const { directory } = await spokenConversation(host, newFolder(host.home).body);
      cpSync(directory, `${directory}-copy`, { recursive: true });
      // The copy brings the records of the original's conversation along but must not count it as
      // its own. So the original keeps 1, and the copy has just the 1 that the request creates.
      const result: Task['result'] = [
        [directory, 1],
        [`${directory}-copy`, 1],
      ];
      return { ...folder(`${directory}-copy`), result };
    },
  ],
  [
    'moves a conversation',
    ['transfers', 'orbanquel/conv_', 'conversations'],
    async (host) => {
      const { id, directory } = await spokenConversation(host);
      const target = await createConversation(host);
      // The source stays in the list with 0 conversations. The target had one from its creation
      // and gets the moved one, which makes 2.
      return {
        method: 'POST',
        path: `/api/conversations/${id}/move`,
        body: { target: target.workspaceId },
        result: [
          [directory, 0],
          [target.directory, 2],
        ],
      };
    },
  ],
  [
    'deletes a conversation',
    ['orbanquel/conv_', 'conversations'],
    async (host) => {
      const { id, directory, manifest } = await spokenConversation(host);
      return {
        method: 'DELETE',
        path: `/api/conversations/${id}`,
        body: { confirm: true, requestId: randomUUID(), expectedRevision: manifest.revision },
        result: [[directory, 0]],
      };
    },
  ],
  [
    'deletes a workspace',
    ['orbanquel/conv_', '-Roads$'],
    async (host) => {
      const { workspaceId, directory, manifest } = await spokenConversation(host);
      // Here `undefined` means that the workspace is gone from the list, unlike the 0 of a
      // workspace that has merely lost its last conversation.
      return {
        method: 'POST',
        path: `/api/workspaces/${workspaceId}/delete`,
        body: { confirm: true, requestId: randomUUID(), expectedRevision: manifest.revision },
        result: [[directory, undefined]],
      };
    },
  ],
];

test.concurrent.each(TASKS)(
  'a host that is killed while it %s continues with it',
  { timeout: 3_600_000 },
  async (_, places, prepare) => {
    const disk = createFailingDisk();
    useModel(disk, 'http://127.0.0.1:9');
    let host = await startAgain(disk);
    // The rounds run one after the other, because they share the disk and its one armed failure.
    // The host that was started again in one round prepares the next.
    for (const end of endsAt(places)) {
      const task = await prepare(host);
      disk.fail(end);
      // A killed host breaks the connection, so the call rejects and `answer` stays undefined.
      // That is the expected course.
      const answer = await call(host, task.method, task.path, task.body).catch(() => undefined);
      disk.mend();
      // An answer means that the failure was not reached. When every change is tried, the request
      // has fewer changes than `end.at`, and the rounds are over. With named places it fails the
      // test, since a place that the host no longer writes to would otherwise go untested
      // unnoticed.
      if (answer) {
        expect([answer.status, TRIES_ALL]).toEqual([200, true]);
        break;
      }
      host = await startAgain(disk);
      await carryOut(host, task);
      // Without `other` this passes undefined, so the default of no upper limit applies. With it,
      // 1 or 2 conversations both count as 1, because the first request may or may not have been
      // carried out before the kill.
      await expectWorkspaces(host, task.result, end, task.other && 1);
    }
  },
);

test.concurrent('a host that is killed while it converts a folder of an earlier version continues with it', {
  timeout: 3_600_000,
}, async () => {
  const disk = createFailingDisk();
  const places = { tasks: join(disk.home, 'data/scenario'), sessions: join(disk.home, 'agent/sessions') };
  for (const end of endsAt(['reports', 'workspace.json', 'workspaces.json'])) {
    // Each round needs a new folder, as the one before has been converted by then.
    const directory = writeLegacyFolder(places, `task-${randomUUID()}`, [[asked('Count them', 5)]]);
    disk.fail(end);
    const killed = launchHost(disk.options);
    const hasEnded = () => killed.process.exitCode !== null || killed.process.signalCode !== null;
    // Waits for whichever comes first: the host dies at the failure, or it completes the
    // conversion without having reached it. Waiting for the death alone would hang in the last
    // round of trying every change.
    await eventually('the end of the conversion', () => hasEnded() || isConverted(disk, directory));
    const status = await killed.stop();
    disk.mend();
    // A status other than SIGKILL comes from the ordinary stop above, so the failure was not
    // reached. This is acceptable only when every change is tried.
    if (status !== 'SIGKILL') {
      expect([status, TRIES_ALL]).toEqual([0, true]);
      break;
    }
    const host = await startAgain(disk);
    await eventually(`the conversion after ${JSON.stringify(end)}`, () => isConverted(disk, directory), PATIENCE_MS);
    await expectWorkspaces(host, [[directory, 1]], end);
    await host.stop();
  }
});

test.concurrent('a host that is killed while it follows its data to another place continues with it', {
  timeout: 3_600_000,
}, async () => {
  const disk = createFailingDisk();
  useModel(disk, 'http://127.0.0.1:9');
  const first = await startAgain(disk);
  const { directory, workspaceId, manifest } = await spokenConversation(first);
  await first.stop();
  let data = join(disk.home, 'data');
  // Describes the same disk with its data in another place. The copy shares `fail` and `mend` with
  // `disk`, so a failure armed there also applies to hosts started with these options.
  const at = (place: string): FailingDisk => {
    const env = { ...disk.options.env, BRELK_USER_DATA_DIR: place };
    return { ...disk, options: { ...disk.options, env } };
  };
  for (const [count, end] of endsAt(['workspace-owner', 'workspaces.json', 'state.json']).entries()) {
    const next = join(disk.home, `data-${count}`);
    // The data moves on from where the previous round left it: `data` becomes `data-0`, then
    // `data-1`. No host may be running here, which is why each round ends with a stop.
    renameSync(data, next);
    data = next;
    disk.fail(end);
    const killed = launchHost(at(data).options);
    const hasEnded = () => killed.process.exitCode !== null || killed.process.signalCode !== null;
    await eventually('the end of the start', () => hasEnded() || isOpen(data));
    const status = await killed.stop();
    disk.mend();
    const host = await startAgain(at(data));
    // The path from the first run is rewritten each time: everything up to its last `data` is
    // replaced, so `<home>/data/x` becomes `<home>/data-1/x` in the second round. This is checked
    // before the status, so it also covers a start that wasn't killed.
    await expectWorkspaces(host, [[directory.replace(/.*data/, data), 1]], end);
    await host.stop();
    if (status !== 'SIGKILL') {
      expect([status, TRIES_ALL]).toEqual([0, true]);
      break;
    }
  }
  // The application still knows that the folder is its own.
  const host = await startAgain(at(data));
  // The revision is still the one from the first run, before the data was moved at all.
  const deletion = { confirm: true, requestId: randomUUID(), expectedRevision: manifest.revision };
  await succeed(host, 'POST', `/api/workspaces/${workspaceId}/delete`, deletion);
});

test.concurrent('a host that is killed while it separates a copied home from its original continues with it', {
  timeout: 3_600_000,
}, async () => {
  const disk = createFailingDisk();
  useModel(disk, 'http://127.0.0.1:9');
  const first = await startAgain(disk);
  const { id, directory } = await spokenConversation(first);
  await first.stop();
  for (const [count, end] of endsAt([
    'orbanquel/conv_',
    'closed-workspaces',
    'workspaces.json',
    'state.json',
  ]).entries()) {
    const home = createHome(`${disk.home}-copy-${count}`);
    // Each round copies the same stopped original, so a copy starts out untouched by the failures
    // of earlier rounds.
    cpSync(disk.home, home, { recursive: true });
    // Only `options.home` changes. `copy.home` still names the original, so paths in the copy have
    // to be built from `home`.
    const copy = { ...disk, options: { ...disk.options, home } };
    disk.fail(end);
    const killed = launchHost(copy.options);
    const hasEnded = () => killed.process.exitCode !== null || killed.process.signalCode !== null;
    await eventually('the end of the start', () => hasEnded() || isOpen(join(home, 'data')));
    const status = await killed.stop();
    disk.mend();
    const host = await startAgain(copy);
    await expectWorkspaces(host, [[directory.replace(disk.home, home), 1]], end);
    // The copy keeps the conversation under the same ID, and it can be opened there.
    await succeed(host, 'GET', `/api/conversations/${id}/snapshot`);
    await host.stop();
    if (status !== 'SIGKILL') {
      expect([status, TRIES_ALL]).toEqual([0, true]);
      break;
    }
  }
});

/** Whether a host has finished opening the data in this place. */
function isOpen(data: string): boolean {
  const { scopes, systemReadiness } = readJsonObject(join(data, 'migrations/workspace-v1/state.json')) as {
    scopes?: { userData: string }[];
    systemReadiness?: string;
  };
  // The readiness alone is not enough. Data that was moved or copied brings this file along,
  // possibly still saying `ready` from its former place, so the recorded path has to be the
  // present one too.
  return systemReadiness === 'ready' && scopes?.[0]?.userData === data;
}

function isConverted({ home }: FailingDisk, directory: string): boolean {
  // With the empty list given as the fallback, `some` yields false and the caller goes on waiting.
  const { items } = readJsonObject(join(home, 'data/migrations/workspace-v1/state.json'), { items: [] }) as {
    items: MigrationItem[];
  };
  return items.some(({ path, state }) => path === directory && state === 'ready');
}

function endsAt(places: string[]): DiskFailure[] {
  // `endsAt(['reports'])` gives `[{ at: 1, of: 'reports' }]`, the first change at that place.
  // Trying every change gives `{ at: 1 }` to `{ at: 1000 }` without a place. The callers break off
  // at the first round that isn't killed, so 1000 is just an upper bound; changes beyond it would
  // not be tried.
  return TRIES_ALL ? Array.from({ length: 1_000 }, (_, n) => ({ at: n + 1 })) : places.map((of) => ({ at: 1, of }));
}

async function expectWorkspaces(
  host: TestHost,
  expected: Task['result'],
  end: DiskFailure,
  most = Infinity,
): Promise<void> {
  const { workspaces }: { workspaces: WorkspaceIndexEntry[] } = await succeed(host, 'GET', '/api/workspaces');
  const found = expected.map(([directory]) => {
    const workspace = workspaces.find(({ path }) => path === directory);
    // A workspace that isn't listed stays undefined rather than becoming 0. With `most` at 1, 2
    // conversations are reported as 1, but 0 stays 0, so a lost conversation still shows.
    return [directory, workspace && Math.min(most, workspace.conversations.length)];
  });
  expect(found, `after ${JSON.stringify(end)}`).toEqual(expected);
  // This looks at the whole list, including the workspaces left by earlier rounds.
  expect(workspaces.filter(({ availability }) => availability !== 'ready')).toEqual([]);
}

async function startAgain({ options }: FailingDisk): Promise<TestHost> {
  const host = await startHost(options);
  await eventually(
    'the data is ready',
    async () => (await (await host.request('/api/health')).json()).dataState === 'ready',
    PATIENCE_MS,
  );
  return host;
}

/**
 * Sends the request as the workbench does. If nobody confirmed the end of the last run, the host has to check again.
 */
async function carryOut(host: TestHost, { method, path, body, other }: Task): Promise<void> {
  // Kept outside `isDone` so that the error after the time limit can show the last answer.
  let answer: Awaited<ReturnType<typeof call>> | undefined;
  const isDone = async () => {
    answer = await call(host, method, path, other ?? body);
    // Confirming doesn't count as success. This attempt still returns false, and the next one
    // sends the request again.
    if (answer.body.code === 'process_stop_unconfirmed') await confirmStops(host);
    return answer.status === 200;
  };
  await eventually('the request is carried out', isDone, PATIENCE_MS).catch((error) => {
    throw new Error(`${error.message}: ${JSON.stringify(answer)}`);
  });
}

async function confirmStops(host: TestHost): Promise<void> {
  const { workspaces }: { workspaces: WorkspaceIndexEntry[] } = await succeed(host, 'GET', '/api/workspaces');
  for (const { id } of workspaces) {
    const { phase, generation } = await succeed(host, 'GET', `/api/workspaces/${id}/runtime-diagnostics`);
    if (!generation || phase === 'stopped') continue;
    // The result is not checked here. If the recheck didn't help, the repeated request in
    // `carryOut` gets the same code and comes back.
    await call(host, 'POST', `/api/workspaces/${id}/runtime-recovery`, { generation, action: 'recheck' });
  }
}

function newFolder(home: string): Task {
  // The random name keeps the rounds, which share a home, from meeting in one folder.
  const directory = join(home, `project-${randomUUID()}`);
  writeFile(join(directory, 'counts.csv'), 'a');
  return folder(directory);
}

function folder(directory: string): Task {
  const body = creation({ workspace: { kind: 'folder', name: 'Counts', directory } });
  return { method: 'POST', path: '/api/conversations', body, result: [[directory, 1]] };
}

/** Creates a conversation with a history, as if its agent had answered once. */
async function spokenConversation(host: TestHost, changes?: JsonRecord) {
  const conversation = await createConversation(host, changes);
  const { id, directory } = conversation;
  // The header's `cwd` is the conversation's present folder. Tests that rename or copy the folder
  // afterwards therefore leave a history that names the old path.
  const rows = [{ type: 'session', version: 3, id: randomUUID(), cwd: directory }, asked('Count them', 5)];
  const file = join(host.home, `agent/sessions/orbanquel/${id}.jsonl`);
  writeFile(file, rows.map((row) => `${JSON.stringify(row)}\n`).join(''));
  return conversation;
}

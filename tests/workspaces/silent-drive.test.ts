/*
 * Simulates a drive that stops answering and checks that a host goes on with everything that isn't
 * on it. The existence of one file switches the hanging on and off, so a test can change it while
 * a host runs or between two starts. The simulation is loaded into the host's process and not into
 * the test's, which can therefore still write to the drive. The first test follows projects on and
 * off the drive through several starts; the second runs a copied home whose original is out of
 * reach.
 */
import { cpSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { spokenScript } from '../model-server/spoken-script.ts';
import {
  call,
  createConversation,
  creation,
  openConversation,
  spoken,
  succeed,
  useModel,
} from '../support/conversations.ts';
import { createHome, eventually, startHost } from '../support/host.ts';
import { asked, writeLegacyFolder } from '../support/legacy-folder.ts';

let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer(spokenScript);
});
afterAll(() => server.close());

/** While the file `silence` exists, the drive hangs. */
function driveIn(home: string) {
  const [drive, silence] = [join(home, 'drive'), join(home, 'silence')];
  // Node loads the module given to `--import` before the host's own code, and the two variables
  // tell it which folder hangs and when. Callers take `drive` and `silence` out and pass the rest
  // on to `startHost`.
  return {
    drive,
    silence,
    nodeParameters: ['--import', new URL('../support/silent-drive-preload.mjs', import.meta.url).href],
    env: { ORBANQUEL_DRIVE: drive, ORBANQUEL_SILENCE: silence },
  };
}

// Which folders are on drives of their own is known from the system's list, which is only simulated for Linux.
test.runIf(process.platform === 'linux')(
  'a drive that hangs holds up only its own project',
  async () => {
    const home = createHome();
    const { drive, silence, ...simulation } = driveIn(home);
    const directory = join(drive, 'bridge');
    mkdirSync(directory, { recursive: true });
    const options = { home, ...simulation };
    // Reads `host` at the time of the call, so it follows the variable from one start to the next.
    // It can't be called before `host` is declared below. A workspace without an error gives
    // `[path, undefined]`.
    const listed = async () => {
      const { workspaces } = await succeed(host, 'GET', '/api/workspaces');
      return workspaces.map(({ path, error }: { path: string; error: { code: string } | null }) => [path, error?.code]);
    };

    const tasks = join(drive, 'tasks');
    const places = { tasks, sessions: join(home, 'agent/sessions') };
    // A folder that can't be taken over, and for which each start looks again, is all that the drive has at first.
    rmSync(writeLegacyFolder(places, 'Lock', [[asked('Count the boats', 5)]]), { recursive: true });
    const converting = { ...options, env: { ...options.env, BRELK_PROJECTS_DIR: tasks } };
    let host = await startHost(converting);
    await host.isReady();
    await host.stop();
    // The drive hangs before the host starts, and `isReady` must still be reached, although the
    // first start has already come across the folder that is missing there.
    writeFileSync(silence, '');
    host = await startHost(options);
    await host.isReady();
    await host.stop();

    const canal = writeLegacyFolder(places, 'Canal', [[asked('Count the ships', 5)]]);
    host = await startHost(converting);
    useModel(host, server.baseUrl);
    await host.isReady();
    rmSync(silence);
    const choice = creation({ workspace: { kind: 'folder', name: 'Canal', directory: canal } });
    // The drive is back, but the host may need time to notice. The same `choice` is sent until it
    // is accepted, and the accepted body becomes the result of `eventually`.
    const { manifest: taken } = await eventually('the folder of an earlier version is taken over', async () => {
      const { status, body } = await call(host, 'POST', '/api/conversations', choice);
      return status === 200 && body;
    });
    // One is the conversation of the earlier version, the other the one that `choice` creates.
    // Sending it repeatedly must not add more.
    expect(taken.conversations).toHaveLength(2);
    await host.stop();

    host = await startHost(options);
    await host.isReady();
    const far = await openConversation(
      host,
      await createConversation(host, { workspace: { kind: 'folder', name: 'Bridge', directory } }),
    );
    // How long the tool ran is written later, when the drive hangs.
    await far.say('!tool bash {"command": "ls"}');
    await far.settled();
    await eventually('the answer is recorded', async () => {
      const { conversations } = await succeed(host, 'GET', `/api/workspaces/${far.workspaceId}`);
      return conversations[0].record.history.headerId;
    });
    const near = await createConversation(host);
    // Remembered while the drive still answers, to compare with what is read after the silence.
    const said = spoken(await far.snapshot());

    writeFileSync(silence, '');
    // The first round has a host that was already running when the drive fell silent, the second
    // one that was started during the silence. Both must talk, create, delete and stop as usual.
    for (let start = 0; start < 2; start += 1) {
      const talk = await openConversation(host, near);
      await talk.say(`Count the trams ${start}`);
      await talk.settled();
      const { workspaceId, manifest } = await createConversation(host);
      const deletion = { confirm: true, requestId: workspaceId, expectedRevision: manifest.revision };
      await succeed(host, 'POST', `/api/workspaces/${workspaceId}/delete`, deletion);
      // Messages may show pictures that are anywhere.
      const picture = `/api/conversations/${near.id}/files/preview?path=${join(drive, 'lorries.png')}`;
      expect(await call(host, 'GET', picture)).toMatchObject({ status: 409, body: { code: 'workspace_drive_silent' } });
      expect(await listed()).toContainEqual([directory, 'workspace_drive_silent']);
      // An exit status of 0 shows that the stop ended in the ordinary way and didn't get stuck on
      // the drive.
      expect(await host.stop()).toBe(0);
      host = await startHost(options);
      await host.isReady();
    }

    // This waits until the drive is back.
    const snapshot = succeed(host, 'GET', `${far.path}/snapshot`);
    await eventually('the drive is missed', async () =>
      (await listed()).some(([, code]: string[]) => code !== undefined),
    );
    rmSync(silence);
    expect(spoken(await snapshot)).toEqual(said);
    expect(await listed()).toContainEqual([directory, undefined]);

    // It hangs again, and nobody has looked there since.
    const again = await openConversation(host, far);
    await again.say('!tool bash {"command": "ls"}');
    await again.settled();
    const talk = await openConversation(host, near);
    await talk.say('Count the bicycles');
    await talk.settled();
    // For a second, the host remembers where the earlier folder that can't be taken over is. Then it looks again.
    await pause(1_100);
    writeFileSync(silence, '');
    // The process of the conversation on the drive ends while the drive hangs. What the host does
    // about that must not hold up the conversation elsewhere or the stop that follows.
    process.kill(again.pid, 'SIGKILL');
    await talk.say('Count the lorries');
    await talk.settled(2);
    expect(await host.stop()).toBe(0);
  },
  120_000,
);

test.runIf(process.platform === 'linux')(
  'a copied home works while the drive with its original hangs',
  async () => {
    const place = createHome();
    const { drive, silence, ...simulation } = driveIn(place);
    // Only the original home is on the drive. The copy, the project folder and the backup are
    // beside it, so they stay reachable during the silence.
    const original = createHome(join(drive, 'home'));
    const bridge = join(place, 'bridge');
    const backup = join(place, 'backup');
    const home = join(place, 'copy');
    let host = await startHost({ home: original, ...simulation });
    useModel(host, server.baseUrl);
    await host.isReady();
    const task = await createConversation(host);
    mkdirSync(bridge);
    await createConversation(host, { workspace: { kind: 'folder', name: 'Bridge', directory: bridge } });
    await host.stop();
    // Two copies are made while no host runs: one of a single workspace, placed outside both
    // homes, and one of the whole home. The copied home thus knows the workspace that the backup
    // was taken from.
    cpSync(task.directory, backup, { recursive: true });
    cpSync(original, home, { recursive: true });

    host = await startHost({ home, ...simulation });
    await host.isReady();
    writeFileSync(silence, '');
    // The host has to accept a folder that carries the records of another workspace, at a time
    // when it can't look at the original home.
    await createConversation(host, { workspace: { kind: 'folder', name: 'Backup', directory: backup } });
    await host.stop();
    host = await startHost({ home, ...simulation });
    await host.isReady();
    const { workspaces } = await succeed(host, 'GET', '/api/workspaces');
    // The project folder itself wasn't copied, so both homes list the same one. In the copy it has
    // to be marked as the original's, even after a start during which the original can't be
    // reached.
    expect(workspaces).toContainEqual(
      expect.objectContaining({ path: bridge, error: expect.objectContaining({ code: 'workspace_of_original' }) }),
    );
  },
  120_000,
);

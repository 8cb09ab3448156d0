/*
 * Follows one conversation, in which tools of many kinds were used, through everything people do
 * to folders: renaming, copying, cleaning, cloning, restoring, and moving them and the whole home.
 * Its state is recorded once at the beginning, and after changes to its folder it is reopened and
 * compared with that record. The current home and host are variables that the helpers read at each
 * call, so assigning them redirects all later steps. The steps build on each other and can't be
 * reordered. One model server serves all hosts.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { sha256 } from '../../node/sha256.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { call, createConversation, creation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { createHome, startHost, type TestHost } from '../support/host.ts';
import { writeFile } from '../support/legacy-folder.ts';
import { RESULT_MODULES, reopen, useEverything } from '../support/lived-conversation.ts';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { enable, type ToolUse, useTools } from '../support/tool-use.ts';

const modules = RESULT_MODULES.map((name) => ({ id: `com.orbanquel.${name}`, version: '1.0.0' }));
const profile = defaultSessionProfile(modules);
/**
 * Without the Python libraries the host gets no interpreter from here, and the drawing steps
 * further down are skipped under the same condition.
 */
const env = hasPythonLibraries ? { BRELK_PYTHON_COMMAND: pythonFile } : {};

let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer([]);
});
afterAll(() => server.close());

async function startIn(home: string): Promise<TestHost> {
  const host = await startHost({ home, env });
  // Repeated for each host, since the story starts several.
  useModel(host, server.baseUrl);
  return host;
}

/** Chooses a folder as the workbench does, for a new conversation in it. */
function choose(host: TestHost, directory: string) {
  // The name stays "Roads" whatever the folder is called, so the checks below go by paths. The
  // answer is returned even if it is a refusal, which the caller has to judge.
  const workspace = { kind: 'folder', name: 'Roads', directory };
  return call(host, 'POST', '/api/conversations', creation({ profile, workspace }));
}

/** Returns the names of the workspaces' folders, with the number of conversations in each. */
async function listed(host: TestHost): Promise<Record<string, number>> {
  const { workspaces } = await succeed(host, 'GET', '/api/workspaces');
  // A path /x/roads-2025 with two conversations becomes { 'roads-2025': 2 }. Of two folders with
  // the same last name, only the later one would remain.
  return Object.fromEntries(
    workspaces.map(({ path, conversations }: { path: string; conversations: object[] }) => [
      path.slice(path.lastIndexOf('/') + 1),
      conversations.length,
    ]),
  );
}

/**
 * Takes regular files only; directories and links are left out. The paths are part of the result,
 * so an added, removed or renamed file shows as well as a changed one.
 */
function digestsIn(folder: string): [path: string, digest: string][] {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.map(({ parentPath, name }) => [join(parentPath, name), sha256(readFileSync(join(parentPath, name)))]);
}

/**
 * The identity is passed along because a commit fails on machines where none is configured. A git
 * command that fails throws, and so ends the test.
 */
const git = (directory: string, ...parameters: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...parameters], { cwd: directory, stdio: 'pipe' });

test('people rename, copy, clean, restore and move their folders, and every conversation goes on', async () => {
  let home = createHome();
  const inHome = (...names: string[]) => join(home, ...names);
  let host = await startIn(home);
  await host.isReady();
  const chosen = async (directory: string) => {
    const answer = await choose(host, directory);
    // The folder is compared with itself so that a failure tells at which step it happened; the
    // error is included to show its text.
    expect([directory, answer.status, answer.body.error]).toEqual([directory, 200, undefined]);
    return answer.body;
  };
  writeFile(inHome('projects/roads/counts.csv'), 'a');
  git(inHome('projects/roads'), 'init', '--quiet');
  const workspace = { kind: 'folder', name: 'Roads', directory: inHome('projects/roads') };
  const lived = await useEverything({ host, server }, await createConversation(host, { profile, workspace }));
  const before = await reopen({ host, server }, lived);
  // Everything must answer at the outset. Otherwise the later comparisons could succeed because
  // the same things fail each time.
  expect(before.contents.map(([status]) => status)).toEqual(lived.addresses.map(() => 200));
  // Keeps the first path of the folder for good, while the folder itself moves on.
  const named = `files/raw?path=${lived.conversation.directory}/stops.geojson`;
  const goesOn = async (directory: string) => {
    expect(await reopen({ host, server }, lived, directory), directory).toEqual(before);
    // What was said earlier names the former folder.
    const { status } = await host.request(`/api/conversations/${lived.conversation.id}/${named}`);
    expect([directory, status]).toEqual([directory, 200]);
  };

  // Lies in the host's own folder for tasks and is left alone until the end, where deleting it
  // tests the copied home.
  const task = await createConversation(host);

  // Its agent is still there, in the folder that had another name when it began.
  renameSync(inHome('projects/roads'), inHome('projects/roads-2025'));
  await chosen(inHome('projects/roads-2025'));
  await goesOn(inHome('projects/roads-2025'));

  // As the template for the next year.
  cpSync(inHome('projects/roads-2025'), inHome('projects/roads-2026'), { recursive: true });
  const copy = await chosen(inHome('projects/roads-2026'));
  // The original holds the lived conversation and the one begun by choosing the renamed folder.
  // The copy has only the one just begun, although the records of the original were copied with
  // it.
  expect(await listed(host)).toMatchObject({ 'roads-2025': 2, 'roads-2026': 1 });
  await goesOn(inHome('projects/roads-2025'));
  const talk = await openConversation(host, {
    id: copy.conversation.id,
    directory: copy.directory,
    workspaceId: copy.manifest.id,
  });
  // Addresses are relative to a conversation, so one noted in the original can be requested under
  // the path of the copy, once the same file is published there.
  const [map] = lived.addresses.filter((address) => address.startsWith('geo-resources/'));
  await useTools(server, talk, [enable('com.orbanquel.geo'), ['publish_geodata', { path: 'stops.geojson' }]]);
  expect((await host.request(`${talk.path}/${map}`)).status).toBe(200);
  if (hasPythonLibraries) {
    const [path = ''] = lived.addresses.flatMap((address) => /cad\/.*/.exec(address) ?? []);
    // An address cad/f1/x splits into "cad", "f1" and "x", of which the second is the id of the
    // file.
    const [, fileId = ''] = path.split('/');
    const inspect: ToolUse = ['cad_inspect', { fileId }];
    // There is one result for each tool use, so the first, from enabling the module, is skipped.
    const [, inspected] = await useTools(server, talk, [enable('com.orbanquel.cad'), inspect]);
    const { sha256 } = (inspected?.details.result as { drawing?: JsonRecord })?.drawing ?? {};
    const text = { op: 'drawText', layer: 'NOTES', position: [0, 0], text: 'Next year', height: 2 };
    // The edit names the revision and digest it is based on. From revision 1 it must lead to 2 in
    // the copy, whose drawing has a history separate from the original.
    const edit = { kind: 'edit', fileId, baseRevision: 1, expectedSha256: sha256, operations: [text] };
    const [edited] = await useTools(server, talk, [['cad_draw', edit]]);
    expect(edited?.details).toMatchObject({ canvas: { revision: 2 } });
  }

  git(inHome('projects/roads-2026'), 'add', '-A');
  git(inHome('projects/roads-2026'), 'commit', '--quiet', '-m', 'Counts');
  // Everything that isn't ignored has just been added, so this shows that git ignores the records.
  expect(git(inHome('projects/roads-2026'), 'ls-files').toString()).not.toContain('.brelk');
  // With -x, git removes ignored files too, so the folder loses its records and has to be accepted
  // as a new one.
  git(inHome('projects/roads-2026'), 'clean', '-fdxq');
  await chosen(inHome('projects/roads-2026'));
  renameSync(inHome('projects/roads-2026'), inHome('upstream'));
  // A clone contains only what was committed: the same path again, but without any records.
  git(inHome('projects'), 'clone', '--quiet', inHome('upstream'), 'roads-2026');
  await chosen(inHome('projects/roads-2026'));
  expect(await listed(host)).toMatchObject({ 'roads-2025': 2, 'roads-2026': 1 });

  cpSync(inHome('projects/roads-2025'), inHome('backup/roads-2025'), { recursive: true });
  rmSync(inHome('projects/roads-2025'), { recursive: true });
  cpSync(inHome('backup/roads-2025'), inHome('projects/roads-2025'), { recursive: true });
  await chosen(inHome('projects/roads-2025'));
  await goesOn(inHome('projects/roads-2025'));

  // Copied and then deleted, as a move between drives works, so the files at the new place are new
  // ones.
  cpSync(inHome('projects/roads-2025'), inHome('drive/roads'), { recursive: true });
  rmSync(inHome('projects/roads-2025'), { recursive: true });
  await chosen(inHome('drive/roads'));
  await goesOn(inHome('drive/roads'));
  await host.stop();

  const renamed = `${home}-renamed`;
  renameSync(home, renamed);
  home = createHome(renamed);
  host = await startIn(home);
  await host.isReady();
  // Comes before the folder is chosen again: a folder inside the home must open by itself after
  // the home was renamed.
  await goesOn(inHome('drive/roads'));
  await chosen(inHome('drive/roads'));
  await host.stop();

  // For a colleague. What lies outside of the home stays closed there until somebody chooses it.
  const another = createHome(`${home}-of-colleague`);
  cpSync(home, another, { recursive: true });
  // Taken before the host starts in the copy, as the state that the original must keep.
  const original = digestsIn(renamed);
  home = another;
  host = await startIn(home);
  await host.isReady();
  await goesOn(inHome('drive/roads'));
  await chosen(inHome('drive/roads'));
  // The deletion has to state the revision it refers to, so it is read just before.
  const { revision: expectedRevision } = await succeed(host, 'GET', `/api/workspaces/${task.workspaceId}`);
  const deletion = { confirm: true, requestId: 'deletion', expectedRevision };
  await succeed(host, 'POST', `/api/workspaces/${task.workspaceId}/delete`, deletion);
  expect(readdirSync(inHome('data/scenario'))).toEqual([]);
  // Paths recorded before the copy was made could still lead to the original home. Neither the
  // conversation nor the deletion in the copy may have touched a file there.
  expect(digestsIn(renamed)).toEqual(original);
});

import { lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import {
  type CreatedConversation,
  createConversation,
  openConversation,
  succeed,
  useModel,
} from '../support/conversations.ts';
import { answerTrustQuestions, createHome, eventually, startHost, type TestHost } from '../support/host.ts';
import { RESULT_MODULES, reopen, useEverything } from '../support/lived-conversation.ts';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { using } from '../support/tool-use.ts';
import { writeVideoModule } from '../support/video-module.ts';

const SECRET = 'The mayor must not hear of it.';
const MODULES = ['video', ...RESULT_MODULES];

const home = createHome();
let server: ModelServer;
let host: TestHost;
let modules: string;
beforeAll(async () => {
  server = await startModelServer([]);
  modules = writeVideoModule(join(home, 'cameras'));
  await startAgain();
});
afterAll(() => server.close());

async function startAgain(): Promise<void> {
  const python = hasPythonLibraries ? { BRELK_PYTHON_COMMAND: pythonFile } : {};
  host = await startHost({ home, isDesktop: true, env: { BRELK_MODULE_MANIFESTS: modules, ...python } });
  answerTrustQuestions(host);
  useModel(host, server.baseUrl);
  await host.isReady();
}

/** Returns the files below a folder that contain the text. */
function filesWith(text: string, folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((path) => lstatSync(path).isFile() && readFileSync(path).includes(text));
}

test('a conversation keeps its results through a crash, a move and its sibling’s end, and then leaves nothing', async () => {
  const profile = defaultSessionProfile(MODULES.map((name) => ({ id: `com.orbanquel.${name}`, version: '1.0.0' })));
  const used = { hasVideo: true, message: SECRET };
  const first = await createConversation(host, { profile });
  const { id: workspaceId, defaultsRevision, revision } = first.manifest;
  const beside = { kind: 'existing', workspaceId, expectedRevision: revision, defaultsRevision };
  const sibling = await useEverything(
    { host, server },
    await createConversation(host, { profile, workspace: beside }),
    used,
  );
  const lived = await useEverything({ host, server }, first, used);
  const before = await reopen({ host, server }, lived);
  expect(before.contents.map(([status]) => status)).toEqual(lived.addresses.map(() => 200));
  expect(before.states).toEqual(lived.queries.map(() => 'succeeded'));

  server.play([using(['bash', { command: 'echo begun > begun; sleep 600' }])]);
  await (await openConversation(host, first)).say('Wait');
  await eventually('a command', () => readdirSync(first.directory).includes('begun'));
  host.process.kill('SIGKILL');
  await host.ended();
  await startAgain();
  const workspace = `/api/workspaces/${workspaceId}`;
  const { generation } = await succeed(host, 'GET', `${workspace}/runtime-diagnostics`);
  await succeed(host, 'POST', `${workspace}/runtime-recovery`, { generation, action: 'stop-owned' });
  expect(await reopen({ host, server }, lived)).toEqual(before);

  const { workspaceId: target } = await createConversation(host, { profile });
  const moved = await succeed(host, 'POST', `/api/conversations/${first.id}/move`, { target });
  const remove = async ({ id }: CreatedConversation, from: string) => {
    const { revision: expectedRevision } = await succeed(host, 'GET', `/api/workspaces/${from}`);
    const request = { confirm: true, requestId: id, expectedRevision, stopCurrent: true };
    await succeed(host, 'DELETE', `/api/conversations/${id}`, request);
  };
  await remove(sibling.conversation, workspaceId);
  expect(await reopen({ host, server }, lived, moved.workspace.path)).toEqual(before);

  await remove(first, target);
  expect(filesWith(SECRET, home)).toEqual([]);
});

import { spawn } from 'node:child_process';
import { chmodSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { call, createConversation, openConversation, useModel } from '../support/conversations.ts';
import { createHome, eventually, homeEnvironment, launchHost, processesLeft, startHost } from '../support/host.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const folder = temporaryFolder();

function piOfVersion(version: string): string {
  const file = join(folder, `pi-${version}`);
  writeFileSync(file, `#!/bin/sh\necho ${version}\n`);
  chmodSync(file, 0o755);
  return file;
}

test.each<[string, Parameters<typeof launchHost>[0], string]>([
  [
    'an agent runtime of another version',
    { env: { BRELK_PI_COMMAND: piOfVersion('0.85.0') } },
    'Unsupported Pi version 0.85.0',
  ],
  ['no agent runtime', { env: { BRELK_PI_COMMAND: '/nowhere/pi' } }, "Cannot execute Pi CLI '/nowhere/pi --version'"],
  [
    'an open address without a login',
    { parameters: ['--host', '0.0.0.0'] },
    'Non-loopback listening requires --remote',
  ],
  ['a port that is none', { parameters: ['--port', '99999'] }, '[Brelk] Failed to start: The port must be a number'],
])('does not serve with %s', async (_, options, reason) => {
  const host = launchHost(options);
  expect(await host.ended()).toBe(1);
  expect(host.output()).toContain(reason);
  expect(host.output()).not.toContain('agent-host-ready');
});

test('takes the next port if its own is taken, and reports only the one on which it serves', async () => {
  const taken = await new Promise<Server>((resolve) => {
    const server = createServer();
    server.listen(0, '127.0.0.1', () => resolve(server));
  });
  const { port } = taken.address() as { port: number };
  const host = await startHost({ parameters: ['--port', String(port)] });
  taken.close();
  expect(host.port).toBeGreaterThan(port);
  expect(host.output().match(/agent-host-ready/g)).toHaveLength(1);
  expect(await (await host.request('/api/health')).json()).toMatchObject({
    status: 'ok',
    role: 'agent-host',
    protocolVersion: 2,
    lanUrl: host.url,
  });
  expect(await host.stop()).toBe(0);
});

test('prints its options instead of starting when it is asked for them', async () => {
  const host = launchHost({ parameters: ['--help'] });
  expect(await host.ended()).toBe(0);
  expect(host.output()).toMatch(/^Usage: .*--port <number>.*--help [^\n]*\n$/s);
});

test('stops by itself, and in order, when its parent is gone', async () => {
  const parent = spawn('sleep', ['99']);
  const host = await startHost({ parameters: ['--parent-pid', String(parent.pid)] });
  parent.kill();
  expect(await host.ended()).toBe(0);
  expect(host.log()).toContainEqual(expect.objectContaining({ event: 'host_shutdown', signal: 'parent_exit' }));
});

test('continues to serve when nobody reads its output any more, and still ends in order', async () => {
  const host = launchHost();
  await host.printed(/Pi runtime/);
  host.process.stdout?.destroy();
  host.process.stderr?.destroy();
  await eventually('it serves', () => host.log().some(({ event }) => event === 'host_ready'));
  expect(await host.stop()).toBe(0);
});

test.runIf(process.platform === 'linux')(
  "doesn't outlive a client that is killed while its host is starting",
  async () => {
    const client = spawn(process.execPath, ['bin/orbanquel', 'modules'], { env: homeEnvironment(createHome()) });
    await eventually('the host starts', () => processesLeft('brelk').length > 0);
    client.kill('SIGKILL');
    await eventually('the host has ended', () => processesLeft('brelk').length === 0);
  },
);

test('says what is missing if no conversation can open for lack of Python', async () => {
  const host = await startHost({ env: { BRELK_PYTHON_COMMAND: '/nowhere/python' } });
  useModel(host, 'http://127.0.0.1:1');
  await host.isReady();
  const { id } = await createConversation(host);
  const { status, body } = await call(host, 'POST', `/api/conversations/${id}/activate`, {});
  expect([status, body.error]).toEqual([503, expect.stringContaining("Python 3 does not run as '/nowhere/python'")]);
});

test('lets only one host write an agent directory, and the waiting one as soon as the first is gone', async () => {
  const first = await startHost();
  const second = await startHost({ home: first.home });
  const health = await (await second.request('/api/health')).json();
  expect(health).toMatchObject({ dataState: 'blocked', migration: { code: 'writer_busy' } });
  expect((await second.request('/api/workspaces')).status).toBe(503);

  first.process.kill('SIGKILL');
  await second.isReady();
});

test('stops in order when the window of its terminal is closed', async () => {
  const host = await startHost();
  host.process.kill('SIGHUP');
  expect(await host.ended()).toBe('SIGHUP');
  expect(host.log().at(-1)).toMatchObject({ event: 'host_shutdown', signal: 'SIGHUP' });
});

test('tells its workbenches that the agents have ended before it leaves them', async () => {
  const host = await startHost();
  useModel(host, 'http://127.0.0.1:1');
  await host.isReady();
  const { frames } = await openConversation(host);
  await host.stop();
  await eventually('the news', () => frames.some(({ type }) => type === 'live_session_closed'));
});

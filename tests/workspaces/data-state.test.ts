/*
 * Checks when a host reports its data as ready or blocked, and that it recovers without help where
 * that is possible. The tests damage the home before a start or let chosen disk operations fail,
 * then read the state from the health answer. Where a disk is mended, the same host goes on
 * running, so recovery can't be owed to a restart.
 */
import { existsSync, mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { call, createConversation, succeed, useModel } from '../support/conversations.ts';
import { createFailingDisk } from '../support/failing-disk.ts';
import { createHome, eventually, startHost, type TestHost } from '../support/host.ts';
import { asked, writeLegacyFolder } from '../support/legacy-folder.ts';

/**
 * Returns undefined during initialization, which keeps "eventually" waiting. Ready data has no
 * code, and toEqual ignores undefined fields, so { dataState: 'ready' } is enough to compare with.
 */
async function dataStateOf(host: TestHost) {
  const health = await (await host.request('/api/health')).json();
  return health.dataState === 'initializing' ? undefined : { dataState: health.dataState, code: health.migration.code };
}

test('a host opens its data by itself, but keeps it closed if the list of workspaces was lost', async () => {
  const host = await startHost();
  expect(await eventually('a first inventory', () => dataStateOf(host))).toEqual({ dataState: 'ready' });
  await host.stop();

  const catalog = join(host.home, 'data/workspaces.json');
  rmSync(catalog);
  const restarted = await startHost({ home: host.home });
  expect(await eventually('an inventory without a catalog', () => dataStateOf(restarted))).toEqual({
    dataState: 'blocked',
    code: 'metadata_corrupt',
  });
  const refused = await restarted.request('/api/workspaces');
  expect([refused.status, (await refused.json()).code]).toEqual([503, 'system_not_ready']);
  // A new, empty list in its place would hide the loss from the next start.
  expect(existsSync(catalog)).toBe(false);
});

test('a lock whose host was killed while signing it keeps the data closed only for a moment', async () => {
  const home = createHome();
  const lock = join(home, 'data/migrations/workspace-v1/coordinator.orbanquel-lock');
  // The lock is a directory, and the file in it tells who owns it. Left empty, that file names no
  // owner whom the host could look for.
  mkdirSync(lock, { recursive: true });
  writeFileSync(join(lock, 'owner.json'), '');
  // File times are given in seconds, while Date.now() counts milliseconds: 1,000,000 ms becomes
  // 1000 s, and 991 after the subtraction.
  const nineSecondsAgo = Date.now() / 1000 - 9;
  utimesSync(join(lock, 'owner.json'), nineSecondsAgo, nineSecondsAgo);
  const host = await startHost({ home });
  // Clients may give up at the first "blocked", so they must never see one here.
  expect(await eventually('an answer', () => dataStateOf(host))).toEqual({ dataState: 'ready' });
});

test('data that is closed because of a full disk opens by itself as soon as there is room', async () => {
  const disk = createFailingDisk();
  useModel(disk, 'http://127.0.0.1:9');
  disk.fail({ at: 1, of: 'agent/\\w+.json', code: 'ENOSPC', times: Infinity });
  const host = await startHost(disk.options);
  // Asked once, without waiting: the failure must already be known when startHost returns.
  expect(await dataStateOf(host)).toEqual({ dataState: 'blocked', code: 'ENOSPC' });
  disk.mend();
  await host.isReady();

  const { id, workspaceId } = await createConversation(host);
  const target = await createConversation(host);
  // The data is open by now, so this failure hits only the records that a move writes, not the
  // opening.
  disk.fail({ at: 1, of: '.brelk/workspace.json|transfers/[^/]*.json$', code: 'ENOSPC', times: Infinity });
  const move = { target: target.workspaceId };
  expect((await call(host, 'POST', `/api/conversations/${id}/move`, move)).body.code).toBe('ENOSPC');
  // A move that fails for lack of room must not close the data for everything else.
  expect(await dataStateOf(host)).toEqual({ dataState: 'ready' });
  disk.mend();
  // The conversation has to be whole in its former workspace, not stranded between the two.
  expect((await succeed(host, 'GET', `/api/conversations/${id}/snapshot`)).workspace.id).toBe(workspaceId);
});

test('a conversion that a full disk has stopped continues by itself as soon as there is room', async () => {
  const disk = createFailingDisk();
  const places = { tasks: join(disk.home, 'data/scenario'), sessions: join(disk.home, 'agent/sessions') };
  writeLegacyFolder(places, 'North', [[asked('Count them', 5)]]);
  disk.fail({ at: 1, of: 'coordination/', code: 'ENOSPC', times: Infinity });
  const host = await startHost(disk.options);
  // The data opens although the conversion can't proceed; only the folder in question has to wait.
  await host.isReady();
  const phaseIs = (wanted: string) => async () => (await succeed(host, 'GET', '/api/migration')).phase === wanted;
  // The failure must have been seen before the disk is mended. Otherwise the conversion could
  // succeed without ever having been stopped.
  await eventually('the reason', phaseIs('needs-attention'));
  disk.mend();
  await eventually('the end of the conversion', phaseIs('complete'));
});

test("data whose own lock couldn't be removed opens nevertheless", async () => {
  const disk = createFailingDisk();
  disk.fail({ at: 1, of: 'workspace-v1/coordinator.orbanquel-lock/owner', code: 'EBUSY' });
  // Readiness is the whole assertion: the test fails if the host doesn't get there.
  await (await startHost(disk.options)).isReady();
});

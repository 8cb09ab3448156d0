import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startModelServer } from '../model-server/model-server.ts';
import { spokenScript } from '../model-server/spoken-script.ts';
import { call, openConversation, succeed, useModel } from '../support/conversations.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';

const CONTAINER = ['unshare', '--pid', '--uts', '--fork', '--mount-proc', '--kill-child'];
const hasContainers = spawnSync(CONTAINER[0] ?? '', [...CONTAINER.slice(1), 'true']).status === 0;
const PATIENCE_MS = 90_000;

/** Starts a host in a container with this name, in which process ids begin at 1. */
function startIn(name: string, home?: string): Promise<TestHost> {
  const wrapper = [...CONTAINER, 'sh', '-c', `hostname ${name}; exec "$@"`, 'sh'];
  // The parent isn't visible in there.
  return startHost({ wrapper, parameters: ['--parent-pid', '0'], ...(home && { home }) });
}

function signal({ process: { pid } }: TestHost, name: NodeJS.Signals): void {
  process.kill(Number(readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8')), name);
}

test.runIf(hasContainers)(
  'of two containers with one home, only one works: the other says for whom it waits, and takes over from one that sleeps',
  async () => {
    const server = await startModelServer(spokenScript);
    const first = await startIn('lab-1');
    useModel(first, server.baseUrl);
    await first.isReady();
    const talk = await openConversation(first);
    await talk.say('!tool bash {"command": "while sleep 0.05; do echo . >> work.txt; done"}');
    const file = join(talk.directory, 'work.txt');
    const work = () => readFileSync(file, 'utf8');
    await eventually('the work', () => existsSync(file));

    const second = await startIn('lab-2', first.home);
    const { migration } = await succeed(second, 'GET', '/api/health');
    expect(migration).toMatchObject({ code: 'writer_busy', holder: { machine: 'lab-1', isElsewhere: true } });
    expect(second.output()).toContain('Waiting for the Orbanquel Agent on lab-1');

    signal(first, 'SIGSTOP');
    await eventually(
      'the change',
      async () => (await succeed(second, 'GET', '/api/health')).dataState === 'ready',
      PATIENCE_MS,
    );
    const workspace = `/api/workspaces/${talk.workspaceId}`;
    expect((await call(second, 'POST', `${talk.path}/activate`, {})).body.code).toBe('process_stop_unconfirmed');
    const { generation } = await succeed(second, 'GET', `${workspace}/runtime-diagnostics`);
    await succeed(second, 'POST', `${workspace}/runtime-recovery`, { generation, action: 'recheck' });
    const done = work();
    await succeed(second, 'POST', `${talk.path}/activate`, {});

    signal(first, 'SIGCONT');
    const isWaiting = ({ dataState, liveSessionCount }: Record<string, unknown>) =>
      dataState === 'blocked' && liveSessionCount === 0;
    await eventually('the first one waits', async () => isWaiting(await succeed(first, 'GET', '/api/health')));
    expect(work()).toBe(done);
    expect(await succeed(second, 'GET', '/api/health')).toMatchObject({ dataState: 'ready', liveSessionCount: 1 });

    signal(second, 'SIGTERM');
    await first.isReady();
    await succeed(first, 'POST', `${talk.path}/activate`, {});
  },
  2 * PATIENCE_MS,
);

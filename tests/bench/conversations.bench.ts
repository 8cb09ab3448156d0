/*
 * Times the list of workspaces and the opening of a conversation against the bare work behind
 * them, and then watches the host's memory during two large uploads. One host and one model server
 * serve all the steps, which run one after another so that they don't disturb each other's
 * figures.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { endAgents, startAgent } from '../agent-runtime/agent-process.ts';
import { startModelServer } from '../model-server/model-server.ts';
import { createConversation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { startHost } from '../support/host.ts';
import { median } from '../support/median.ts';

/** How long users wait for a conversation to open, and for the list of all conversations, over the real routes. */

const WORKSPACES = 200;
const RUNS = 10;
/**
 * That is 52,427,776 bytes, 1 KiB less than 50 MiB. Two such files make up the upload.
 */
const FILE_BYTES = 50 * 1024 * 1024 - 1024;

export default async function bench() {
  const server = await startModelServer([]);
  const host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();

  const conversations = [];
  for (let made = 0; made < WORKSPACES; made += 1) conversations.push(await createConversation(host));
  const manifests = conversations.map(({ directory }) => join(directory, '.brelk/workspace.json'));
  const list = await duration(() => succeed(host, 'GET', '/api/workspaces'));
  const files = await duration(() => manifests.map((file) => JSON.parse(readFileSync(file, 'utf8'))));

  const path = `/api/conversations/${conversations[0]?.id}`;
  // Closing after each run, outside the measured time, makes the next activation start from a
  // closed conversation again.
  const activation = await duration(
    () => succeed(host, 'POST', `${path}/activate`, {}),
    () => succeed(host, 'POST', `${path}/close`, {}),
  );
  // Each run starts another agent. They are ended together afterwards, so that ending them costs
  // no measured time.
  const agent = await duration(async () => {
    await startAgent({ baseUrl: server.baseUrl }).request({ type: 'get_state' });
  });
  endAgents();

  const talk = await openConversation(host);
  const before = memoryOf(host.process.pid);
  // Starting from the value before the upload keeps the difference from becoming negative.
  let most = before;
  const watch = setInterval(() => {
    most = Math.max(most, memoryOf(host.process.pid));
  }, 10);
  await Promise.all(['a', 'b'].map((name) => talk.attach(name, 'x'.repeat(FILE_BYTES))));
  // The watch must end before the host stops, because it reads the status of the host's process.
  clearInterval(watch);
  await host.stop();
  await server.close();
  return [
    { name: `list of ${WORKSPACES} workspaces / their manifests read`, value: list, baseline: files, unit: 'ms' },
    { name: 'conversation opened / agent started and asked', value: activation, baseline: agent, unit: 'ms' },
    { name: 'memory that an upload of 100 MB takes', value: most - before, unit: 'MB' },
  ];
}

/** Returns the median of several runs. */
async function duration(measured: () => unknown, after: () => unknown = () => {}): Promise<number> {
  const durations = [];
  for (let run = 0; run < RUNS; run += 1) {
    const startedAt = performance.now();
    await measured();
    durations.push(performance.now() - startedAt);
    await after();
  }
  return median(durations);
}

/** This works on Linux only. Elsewhere nothing is measured. */
function memoryOf(pid: number | undefined): number {
  if (process.platform !== 'linux') return 0;
  // Linux gives this value in kB, so 204,800 becomes 200.
  return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))?.[1]) / 1024;
}

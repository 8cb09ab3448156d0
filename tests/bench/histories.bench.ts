/*
 * Fills a host with 3,000 conversations by writing their files directly, then times the list and
 * the search. Each is compared with plain file access to the same histories. Every measurement
 * yields a duration and the longest wait of a health request sent meanwhile, which shows whether
 * the host still answers others while it works.
 */
import { randomUUID } from 'node:crypto';
import { lstatSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { conversationHistoryKey, conversationPlanPath, type WorkspaceManifest } from '../../contracts/workspace.ts';
import { startModelServer } from '../model-server/model-server.ts';
import { createConversation, succeed, useModel } from '../support/conversations.ts';
import { startHost, type TestHost } from '../support/host.ts';
import { median } from '../support/median.ts';

/**
 * The cost of thousands of conversations: the list that every page requests repeatedly, and a search in all of them.
 */

const WORKSPACES = 10;
const CONVERSATIONS = 300;
/**
 * Together with the two numbers above this makes 60,000 messages.
 */
const MESSAGES = 20;
const RUNS = 10;

export default async function bench() {
  const server = await startModelServer([]);
  const host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();
  const files: string[] = [];
  for (let made = 0; made < WORKSPACES; made += 1) files.push(...(await fillWorkspace(host)));

  // This request is not timed, so the first look at the newly written files stays out of the
  // medians.
  await succeed(host, 'GET', '/api/workspaces');
  const list = await measure(host, () => succeed(host, 'GET', '/api/workspaces'));
  const looks = await measure(host, () => files.map((file) => lstatSync(file)));
  // The number 299 is the last index in each workspace, so the text occurs in ten of the 3,000
  // histories.
  const found = await measure(host, () => succeed(host, 'GET', '/api/conversations/search?q=ring%20road%20299'));
  const reads = await measure(host, () => files.map((file) => readFileSync(file, 'utf8').includes('ring road 299')));
  await host.stop();
  await server.close();
  const count = WORKSPACES * CONVERSATIONS;
  return [
    {
      name: `list of ${count} conversations / a look at their files`,
      value: list.time,
      baseline: looks.time,
      unit: 'ms',
    },
    { name: 'longest wait of another request beside it', value: list.wait, baseline: looks.wait, unit: 'ms' },
    { name: `search in ${count} histories / all of them read`, value: found.time, baseline: reads.time, unit: 'ms' },
    { name: 'longest wait of another request beside it', value: found.wait, baseline: reads.wait, unit: 'ms' },
  ];
}

/**
 * Returns two medians: the duration itself, and the longest time that anybody else had to wait for the host meanwhile.
 */
async function measure(host: TestHost, act: () => unknown) {
  // Each run acts twice: first alone for the duration, then with health requests beside it, so
  // that these don't lengthen the measured time.
  const times = [];
  const waits = [];
  for (let run = 0; run < RUNS; run += 1) {
    const startedAt = performance.now();
    await act();
    times.push(performance.now() - startedAt);

    let isOver = false;
    const again = Promise.resolve(act()).then(() => {
      isOver = true;
    });
    let longest = 0;
    // The loop asks at least once. The baselines work synchronously in this process and are done
    // before the first request, but the flag changes only in a later microtask. Their wait is
    // therefore that of one request to an idle host.
    while (!isOver) {
      const askedAt = performance.now();
      await (await host.request('/api/health')).text();
      longest = Math.max(longest, performance.now() - askedAt);
    }
    await again;
    waits.push(longest);
  }
  return { time: median(times), wait: median(waits) };
}

/** Creates a workspace in which every conversation has messages. Returns their histories. */
async function fillWorkspace(host: TestHost): Promise<string[]> {
  const { directory } = await createConversation(host);
  const file = join(directory, '.brelk', 'workspace.json');
  const manifest: WorkspaceManifest = JSON.parse(readFileSync(file, 'utf8'));
  // The conversation that the host itself created serves as the template, so the copies have all
  // its other fields. The copies then replace it in the manifest.
  const [first] = manifest.conversations;
  const conversations = Array.from({ length: CONVERSATIONS }, (_, index) => {
    const id = `conv_${randomUUID()}`;
    const history = { key: conversationHistoryKey(id), headerId: id };
    const plan = { ...first?.plan, path: conversationPlanPath(id) };
    return { ...first, id, creationRequestId: id, name: `Junction ${index}`, state: 'ready', history, plan };
  });
  writeFileSync(file, JSON.stringify({ ...manifest, conversations }));
  return conversations.map(({ id, history }, index) => {
    const path = join(host.home, 'agent', 'sessions', history.key);
    mkdirSync(dirname(path), { recursive: true });
    // Each message names the one before it as its parent: entry_0 has none, entry_1 has entry_0,
    // and so on in one chain. Users and the assistant take turns, beginning with the user.
    const rows = Array.from({ length: MESSAGES }, (_, message) => ({
      type: 'message',
      id: `entry_${message}`,
      parentId: message === 0 ? null : `entry_${message - 1}`,
      message: {
        role: message % 2 === 0 ? 'user' : 'assistant',
        content: [{ type: 'text', text: `${'Two thousand vehicles an hour. '.repeat(10)}ring road ${index}` }],
        timestamp: 1_780_000_000_000 + message,
      },
    }));
    // The header is the first line of the file, and its id equals the headerId in the manifest.
    const header = { type: 'session', version: 3, id, timestamp: new Date(), cwd: directory };
    writeFileSync(path, [header, ...rows].map((row) => `${JSON.stringify(row)}\n`).join(''));
    return path;
  });
}

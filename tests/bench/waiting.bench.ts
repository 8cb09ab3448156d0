/*
 * Keeps asking a running host for its health while something large is in progress, and reports the
 * slowest answer. `longestWait` does this for the baseline and then for four kinds of work, one
 * after another. The deletion has to stay last, because the listing needs a conversation of the
 * workspace that it deletes.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { startModelServer } from '../model-server/model-server.ts';
import { createConversation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { startHost } from '../support/host.ts';

const FILES = 20_000;
const BETWEEN_REQUESTS_MS = 2;

/**
 * The longest time that others have to wait while the host does something large. The baseline is a second without any
 * work.
 */
export default async function bench() {
  const server = await startModelServer([]);
  const host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();
  const { id, directory, workspaceId, manifest } = await createConversation(host);
  mkdirSync(join(directory, 'frames'));
  for (let index = 0; index < FILES; index += 1) writeFileSync(join(directory, 'frames', `${index}.png`), '');

  /** Returns the longest answer time of a small request while `work` is in progress. */
  async function longestWait(work: () => Promise<unknown>): Promise<number> {
    let isOver = false;
    // The flag is set however the work ends, since the loop below has no other way out.
    const end = work().finally(() => {
      isOver = true;
    });
    let longest = 0;
    while (!isOver) {
      const startedAt = performance.now();
      // Reads the body too, so that the time covers the whole answer. The requests follow each
      // other, and one that starts during the work counts in full even if it ends later.
      await (await host.request('/api/health')).text();
      longest = Math.max(longest, performance.now() - startedAt);
      await delay(BETWEEN_REQUESTS_MS);
    }
    await end;
    return longest;
  }

  // This first run is for warming up, and its result is dropped.
  await longestWait(() => delay(1_000));
  const baseline = await longestWait(() => delay(1_000));
  const report = { title: 'Flows', html: '<p>The junction carries two thousand vehicles.</p>'.repeat(1_000) };
  // The revision is the one from the creation of the conversation, so nothing before the deletion
  // may change the workspace's.
  const deletion = { requestId: 'bench', expectedRevision: manifest.revision, confirm: true, stopCurrent: true };
  const works: [name: string, work: () => Promise<unknown>][] = [
    ['a conversation opens', () => openConversation(host)],
    ['a report is printed', () => host.request('/api/reports/pdf', { method: 'POST', body: report })],
    [`${FILES} files are listed`, () => succeed(host, 'GET', `/api/conversations/${id}/files?path=frames`)],
    ['their workspace is deleted', () => succeed(host, 'POST', `/api/workspaces/${workspaceId}/delete`, deletion)],
  ];
  const rows = [];
  for (const [name, work] of works) {
    rows.push({ name: `others wait, while ${name}`, value: await longestWait(work), baseline, unit: 'ms' });
  }
  await host.stop();
  await server.close();
  return rows;
}

/*
 * Shows a browser page made-up indexes and measures how long its main thread works for a refresh
 * and for a key stroke. The same measurement runs with one workspace of 50 conversations and with
 * 100 such workspaces. `measure` answers the requests for the index with the result of `index`,
 * and `busyTime` reads the browser's own counter before and after each action.
 */
import { chromium, type Page } from 'playwright-core';
import type { JsonRecord } from '../../contracts/common.ts';
import { programFile } from '../../scripts/programs.mjs';
import { startHost } from '../support/host.ts';
import { median } from '../support/median.ts';

/**
 * How long the page is busy when the index of 5,000 conversations is refreshed, and when a letter is typed into the
 * search. The baseline has 50 conversations.
 */

const RUNS = 15;

export default async function bench() {
  const host = await startHost();
  await host.isReady();
  const browser = await chromium.launch({ executablePath: programFile('browser') });
  try {
    const few = await measure(await browser.newPage(), host.url, 1);
    // The smaller page is closed by then, as `measure` closes the page it was given, so the two
    // don't compete.
    const many = await measure(await browser.newPage(), host.url, 100);
    return [
      { name: 'a polled index of 5,000 conversations / of 50', value: many.poll, baseline: few.poll, unit: 'ms' },
      { name: 'a key stroke in the search beside them', value: many.key, baseline: few.key, unit: 'ms' },
      { name: 'the slowest of them', value: many.slowestKey, baseline: few.slowestKey, unit: 'ms' },
    ];
  } finally {
    await browser.close();
    await host.stop();
  }
}

async function measure(page: Page, url: string, workspaces: number) {
  // Counts the indexes handed out, and goes into the name of the first conversation. This is how a
  // run recognizes the answer to its click: if one index was served before, it waits for `Poll 2`.
  let polls = 0;
  // The routes are set before the page is opened, so that already its first index is a made-up
  // one.
  await page.route('**/api/workspaces', (route) => {
    polls += 1;
    return route.fulfill({ json: index(workspaces, polls) });
  });
  // This only searches names, because the host's search in the histories doesn't keep the page busy.
  await page.route('**/api/conversations/search**', (route) => route.fulfill({ json: { results: [] } }));
  await page.goto(url);
  const row = page.locator('.sidebar-conversation').first();
  await row.waitFor();

  const refresh = page.locator('.sidebar-tools button').nth(2);
  const search = page.locator('.sidebar-search input');
  const polled = [];
  for (let run = 0; run < RUNS; run += 1) {
    polled.push(
      await busyTime(page, async () => {
        // Read before the click, because the request that follows raises the counter.
        const before = polls;
        await refresh.click();
        // Each index names its first conversation differently.
        await page.getByText(`Poll ${before + 1}`, { exact: true }).waitFor();
      }),
    );
  }
  const typed = [];
  await search.focus();
  // These are 22 key strokes. The field isn't cleared in between, so the second half is added to
  // the first.
  for (const key of 'junction 12'.repeat(2)) typed.push(await busyTime(page, () => page.keyboard.press(key)));
  await page.close();
  return { poll: median(polled), key: median(typed), slowestKey: Math.max(...typed) };
}

/** Returns how long the page's main thread was busy, including drawing, until nothing was left to do. */
async function busyTime(page: Page, act: () => Promise<unknown>): Promise<number> {
  const session = await page.context().newCDPSession(page);
  await session.send('Performance.enable');
  // `TaskDuration` is a running total in seconds, so only the difference of two readings means
  // something: 1.250 and 1.262 give 12 ms.
  const worked = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1_000;
  };
  const idle = () => page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
  // Lets earlier work finish first, which would otherwise be charged to this action.
  await idle();
  const before = await worked();
  await act();
  await idle();
  const after = await worked();
  await session.detach();
  return after - before;
}

/**
 * The ids and times are the same in each index, and just the name of the very first conversation
 * changes with `poll`. The others are numbered across workspaces: place 5 in group 2 is `Junction
 * 105`.
 */
function index(workspaces: number, poll: number): JsonRecord {
  // Counts hours back from a fixed date, so that each conversation is an hour older than the one
  // before it.
  const time = (hours: number) => new Date(Date.UTC(2026, 0, 1) - hours * 3_600_000).toISOString();
  return {
    schemaVersion: 1,
    migration: {},
    sources: [],
    workspaces: Array.from({ length: workspaces }, (_, group) => ({
      id: `ws_${group}`,
      name: `Project ${group}`,
      path: `/projects/${group}`,
      kind: 'workspace',
      availability: 'ready',
      createdAt: time(group),
      revision: 1,
      defaultsRevision: 1,
      defaults: { domainId: null, modelSpec: null, profile: null },
      error: null,
      deletion: null,
      conversations: Array.from({ length: 50 }, (_, place) => ({
        record: {
          id: `conv_${group}_${place}`,
          name: group + place === 0 ? `Poll ${poll}` : `Junction ${group * 50 + place} delay study`,
          state: 'ready',
          createdAt: time(group),
          plan: { path: 'plan.json', source: 'created' },
        },
        runtime: null,
        lastConversationAt: time(group * 50 + place),
        hasMessages: true,
      })),
    })),
  };
}

/*
 * Compares sending a first message through the page with doing the same over the routes. Both ways
 * share one model server, whose answer function calls whatever the current measurement has put
 * into a shared variable. For that reason the measurements must run one at a time, and each takes
 * a new conversation.
 */
import { randomUUID } from 'node:crypto';
import { chromium } from 'playwright-core';
import { programFile } from '../../scripts/programs.mjs';
import { startModelServer } from '../model-server/model-server.ts';
import { createConversation, succeed, useModel } from '../support/conversations.ts';
import { startHost } from '../support/host.ts';
import { median } from '../support/median.ts';

/**
 * How long it takes until the first message of a new conversation reaches the model. The baseline starts the
 * conversation and sends the message over the routes, without a page.
 */

const RUNS = 15;

export default async function bench() {
  let arrived = () => {};
  const server = await startModelServer(() => {
    arrived();
    return { text: 'Hello.' };
  });
  const host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();
  const browser = await chromium.launch({ executablePath: programFile('browser') });
  const page = await browser.newPage({ locale: 'en-US' });
  await page.goto(host.url);

  function timeToModel(send: () => Promise<unknown>): Promise<number> {
    return new Promise((resolve, reject) => {
      const startedAt = performance.now();
      // This must be set before sending, or a quick request would still reach the previous
      // measurement. Further requests change nothing, because a promise settles once.
      arrived = () => resolve(performance.now() - startedAt);
      // A failed send ends the measurement with its error instead of leaving it waiting.
      send().catch(reject);
    });
  }

  const fromPage: number[] = [];
  const overRoutes: number[] = [];
  for (let run = 0; run < RUNS; run += 1) {
    // The full stop matters because the locator looks for part of a text: "Talk 1" would also
    // match "Talk 10.".
    const name = `Talk ${run}.`;
    await createConversation(host, { name });
    await page.reload();
    await page.locator('.sidebar-conversation', { hasText: name }).click();
    await page.getByText('Start analyzing').waitFor();
    const field = page.getByRole('textbox', { name: 'Message', exact: true });
    await field.fill('Hello');
    // The field is already filled, so the time starts with the key press.
    fromPage.push(await timeToModel(() => field.press('Enter')));

    const path = `/api/conversations/${(await createConversation(host)).id}`;
    overRoutes.push(
      await timeToModel(async () => {
        // Here the activation counts towards the time, since the prompt needs the id of the
        // runtime that it returns.
        const { runtime } = await succeed(host, 'POST', `${path}/activate`, {});
        const command = { type: 'prompt', sessionId: runtime.id, clientCommandId: randomUUID(), message: 'Hello' };
        await succeed(host, 'POST', '/api/rpc', command);
      }),
    );
  }
  await browser.close();
  await host.stop();
  await server.close();
  return [
    {
      name: 'first message to the model / over the routes',
      value: median(fromPage),
      baseline: median(overRoutes),
      unit: 'ms',
    },
  ];
}

import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import axe from 'axe-core';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { spokenScript } from '../model-server/spoken-script.ts';
import { newPage } from '../support/browser.ts';
import { openConversation, useModel } from '../support/conversations.ts';
import { startHost, type TestHost } from '../support/host.ts';

/** The workbench for people who can't use a mouse or can't see it. */

const REPORT = `# Delays

- [x] counted
- [ ] checked

| Road | Delay |
|---|---:|
| Ring road | 71 |

\`\`\`mermaid
flowchart LR
  A[Counts] --> B[Delays]
\`\`\`

${'A long paragraph.\n\n'.repeat(60)}`;

let model: ModelServer;
let host: TestHost;

beforeAll(async () => {
  model = await startModelServer(spokenScript);
  host = await startHost();
  useModel(host, model.baseUrl);
  await host.isReady();
  const talk = await openConversation(host);
  writeFileSync(join(talk.directory, 'report.md'), REPORT);
  await talk.say('!think Let me see.\n!tool bash {"command": "seq 200"}');
  await talk.settled();
});
afterAll(() => model?.close());

async function openPage(width: number, locale = 'en-US'): Promise<Page> {
  const page = await newPage({ locale, viewport: { width, height: 800 } });
  await page.goto(host.url);
  await page.locator('.composer textarea').waitFor();
  return page;
}

/** How to reach each view from the page as it opens, without texts that depend on the language. */
const VIEWS: Readonly<Record<string, (page: Page) => Promise<void>>> = {
  conversation: (page) => page.locator('.assistant-message').last().waitFor(),
  files: async (page) => {
    await page.locator('.workspace-header [aria-pressed]').nth(1).click();
    await page.locator('.file-row').waitFor();
  },
  report: async (page) => {
    await VIEWS.files?.(page);
    await page.locator('.file-row').click();
    await page.locator('.report-diagram svg').waitFor();
  },
  'menu of a conversation': async (page) => {
    const sidebar = page.locator('.session-sidebar');
    if (!(await sidebar.isVisible())) await page.locator('.workspace-header [aria-pressed]').first().click();
    await sidebar.locator('.sidebar-conversation').click({ button: 'right' });
    await page.getByRole('menuitem').first().waitFor();
  },
  commands: (page) => page.keyboard.press('Control+k'),
  'new conversation': async (page) => {
    await page.keyboard.press('Control+n');
    await page.locator('.location-recent button').first().waitFor();
  },
  ...Object.fromEntries(
    ['general', 'agent', 'modules'].map((section, index) => [
      `settings: ${section}`,
      async (page: Page) => {
        await page.keyboard.press('Control+,');
        await page.locator('.settings-nav li button').nth(index).click();
        // Two parts of a section may be loading at the same time.
        await page.waitForFunction(() => !document.querySelector('.settings-loading'));
      },
    ]),
  ),
};

async function findings(page: Page): Promise<string[]> {
  // While something is fading in, its colours belong to no theme.
  await page.evaluate(() =>
    Promise.all(document.getAnimations().map(({ finished }) => finished.catch(() => undefined))),
  );
  await page.evaluate(axe.source);
  const { violations } = await page.evaluate(() =>
    (window as unknown as { axe: typeof axe }).axe.run({
      resultTypes: ['violations'],
      rules: { 'target-size': { enabled: true } },
    }),
  );
  return violations.flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target.join(' ')}`));
}

test.each([
  ['en-US', 390],
  ['en-US', 1_440],
  ['zh-CN', 390],
  ['zh-CN', 1_440],
])('the checker finds nothing in any view in %s, %i pixels wide', async (locale, width) => {
  const page = await openPage(width, locale);
  const found: string[] = [];
  for (const [name, open] of Object.entries(VIEWS)) {
    await open(page);
    found.push(...(await findings(page)).map((finding) => `${name}: ${finding}`));
    await page.reload();
    await page.locator('.composer textarea').waitFor();
  }
  expect(found).toEqual([]);
});

test('a file can be found, opened, read and closed with the keyboard alone', async () => {
  const page = await openPage(1_280);
  const field = page.locator('.composer textarea');
  await field.and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('open files');
  await page.keyboard.press('Enter');
  await page.locator('.file-row').waitFor();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.getByRole('region', { name: 'Document: report.md' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.press('Shift+Tab');
  await page.getByRole('button', { name: 'Hide canvas' }).and(page.locator(':focus')).press('Enter');
  await field.and(page.locator(':focus')).waitFor();
});

test("in a narrow window covered elements can't be reached, and whatever opens is visible", async () => {
  const page = await openPage(800);
  const isCovered = () => page.locator('.composer textarea').evaluate((field) => field.closest('[inert]') !== null);
  await VIEWS.files?.(page);
  expect(await isCovered()).toBe(true);
  await page.locator('.file-row').click();
  await page.locator('.file-dock').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: 'Hide canvas' }).click();
  await expect.poll(isCovered).toBe(false);
});

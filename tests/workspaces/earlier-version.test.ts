/*
 * Brings folders in the old format into a host in two ways: found and converted at a start, or
 * chosen by people as a workspace. The first test kills a host during a conversion, adds a damaged
 * folder, and finishes the repair in the browser. The second works through the API and then looks
 * on the disk for the records that were replaced.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newPage } from '../support/browser.ts';
import { creation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { createHome, eventually, startHost } from '../support/host.ts';
import { asked, writeFile, writeLegacyFolder } from '../support/legacy-folder.ts';

test('folders of an earlier version open, even one whose conversion was killed, and a damaged one once it is repaired', async () => {
  const home = createHome();
  const places = { tasks: join(home, 'data/scenario'), sessions: join(home, 'agent/sessions') };
  writeLegacyFolder(places, '20260102-030405', [[asked('Count them', 5)]]);
  const killed = await startHost({ home });
  // A JSON file in this folder is the sign that a conversion has begun, so the kill comes neither
  // before it nor long after.
  await eventually('a conversion', () =>
    readdirSync(join(home, 'coordination')).some((name) => /^\w+\.json$/.test(name)),
  );
  // SIGKILL can't be handled, so the host has no chance to tidy up. Its end is awaited because the
  // next host uses the same home.
  killed.process.kill('SIGKILL');
  await killed.ended();

  // Written only after the kill, so the first host never saw this folder. A lone brace isn't valid
  // JSON.
  const damaged = join(writeLegacyFolder(places, 'Damaged', [[asked('Draw them', 5)]]), '.brelk/attachments.json');
  writeFile(damaged, '{');
  const host = await startHost({ home });
  await host.isReady();
  // One source stays blocked, so the phase "complete" can't be awaited here. Nothing pending and
  // one blocked means that the killed conversion was finished and only the damaged folder is left.
  await eventually('the end of the conversions', async () => {
    const { pending, blocked } = await succeed(host, 'GET', '/api/migration');
    return pending === 0 && blocked === 1;
  });
  writeFile(damaged, { version: 1, attachments: [] });
  const page = await newPage();
  // Playwright dismisses dialogs by default, which would answer a confirmation with no.
  page.on('dialog', (dialog) => dialog.accept());
  await page.goto(host.url);
  await page.getByTitle('Count them', { exact: true }).waitFor();
  await page.getByRole('button', { name: 'Migration needs attention' }).click();
  // A locator is evaluated at each use, so it still finds the entry after the retry has changed
  // it.
  const source = page.getByRole('listitem').filter({ hasText: 'Damaged' });
  await source.getByRole('button', { name: 'View report and actions' }).click();
  await page.getByRole('button', { name: 'Retry source' }).click();
  await source.getByText('ready · published · revision 1').waitFor();
  await page.keyboard.press('Escape');
  await page.getByTitle('Draw them', { exact: true }).click();
  // The index counts from 0, so this waits for a second element with the text; the entry in the
  // list alone isn't enough.
  await page.getByText('Draw them').nth(1).waitFor();
  await expect.poll(() => page.getByText('Migration needs attention').count()).toBe(0);
});

test('a folder of an earlier version that people choose themselves takes uploads, and keeps its former records', async () => {
  const host = await startHost();
  useModel(host, 'http://127.0.0.1:9');
  await host.isReady();
  // The folder lies outside data/scenario and is written when the host is already ready, so it
  // comes in by being chosen and not by the conversions at a start.
  const places = { tasks: join(host.home, 'projects'), sessions: join(host.home, 'agent/sessions') };
  const directory = writeLegacyFolder(places, 'Junction', [[asked('Count them', 5)]]);
  const lists = { works: [], resources: [], locators: [], occurrences: [], provenance: [] };
  // The version "2.0" serves as a mark by which the former content is recognized at the end.
  const citations = { protocol: 're-zuriziza', version: '2.0', schemaVersion: 1, sessionId: 'old', ...lists };
  writeFile(join(directory, '.brelk/citations.json'), citations);
  const workspace = { kind: 'folder', name: 'Junction', directory };
  const { conversation, manifest } = await succeed(host, 'POST', '/api/conversations', creation({ workspace }));
  const talk = await openConversation(host, { id: conversation.id, directory, workspaceId: manifest.id });
  expect(await talk.attach('counts.csv')).toMatch(/^att_/);
  await succeed(host, 'POST', `${talk.path}/close`, {});
  await succeed(host, 'POST', `${talk.path}/move`, { target: 'standalone' });
  // Sorting fixes the order in which the contents are joined, and the pattern below depends on it:
  // a name beginning with "attachments" comes before one beginning with "citations".
  const kept = readdirSync(join(directory, '.brelk'))
    .filter((name) => name.endsWith('.earlier'))
    .sort();
  const contents = kept.map((name) => readFileSync(join(directory, '.brelk', name), 'utf8')).join();
  expect(contents).toMatch(/messageRefs.*"version":"2.0"/);
});

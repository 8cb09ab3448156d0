import { mkdirSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { parseCitationEnvelope } from '../../contracts/citation.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { call, openConversation, succeed, type Talk } from '../support/conversations.ts';
import type { TestHost } from '../support/host.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, type ToolUse, useTools } from '../support/tool-use.ts';

let server: ModelServer;
let host: TestHost;
beforeAll(async () => {
  ({ host, server } = await startScriptedHost());
});

/** The agent registers evidence, one call after the other. */
async function register(talk: Talk, ...inputs: JsonRecord[]): Promise<JsonRecord[]> {
  const uses = inputs.map((input): ToolUse => ['brelk_resolve_citation', input]);
  const [, ...results] = await useTools(server, talk, [enable('com.orbanquel.citation'), ...uses]);
  return results.map(({ details }) => details);
}

const FLOWS = ['hour,flow', ...Array.from({ length: 300 }, (_, hour) => `${hour},${hour * 10}`)].join('\n');

test('what the agent cites is numbered, listed, exported and opens at its place, until the file changes', async () => {
  const talk = await openConversation(host);
  const file = join(talk.directory, 'flows.csv');
  writeFileSync(file, FLOWS);
  // Web pages often consist of a single line, which a browser can't break all at once.
  const line = '<p>路口流量</p> '.repeat(50_000);
  writeFileSync(join(talk.directory, 'notes.md'), `# Notes\n\nThe peak is at 250.\n${line}`);
  const pages = '.brelk/citation-snapshots';
  mkdirSync(join(talk.directory, pages), { recursive: true });
  writeFileSync(
    join(talk.directory, pages, 'news.html'),
    `${'<li>Menu'.repeat(90)}<p>The bridge closes.${'<p>More'.repeat(90)}`,
  );
  const news = { path: `${pages}/news.html`, title: 'News', contentKind: 'excerpt', locator: { kind: 'source' } };
  const place = { kind: 'table', rowStart: 250, rowEnd: 252 };
  const peak = { path: 'flows.csv', title: 'Hourly flows', contentKind: 'result', locator: place };
  const note = { path: 'notes.md', contentKind: 'excerpt', locator: { kind: 'document', lineStart: 3 } };
  const [found, invented, local, both] = await register(
    talk,
    {
      sources: [
        { ...peak, deliverable: true },
        { ...note, text: 'peak is at 250' },
        { ...news, text: 'The bridge closes.' },
      ],
    },
    { sources: [{ ...note, text: 'peak is at 300' }] },
    { webUrls: ['https://localhost/admin'] },
    { sources: [], webUrls: [] },
  );
  const { sources, evidence } = parseCitationEnvelope(found?.citations) ?? { sources: [], evidence: [] };
  const [first, second, third] = evidence.map(({ evidenceId }) => evidenceId);
  expect(found).toMatchObject({ deliverableEvidenceIds: [first] });
  // The model can only cite what it has read.
  for (const id of [first, second]) expect(JSON.stringify(server.requests.at(-1))).toContain(id);
  expect(invented).toMatchObject({ error: { code: 'citation_input_invalid', commit: 'not_committed' } });
  expect(local).toMatchObject({ error: { message: 'Only public HTTPS URLs may be cited.', phase: 'fetch' } });
  expect(both).toMatchObject({ error: { code: 'citation_input_invalid', commit: 'not_started' } });

  server.play([
    { text: `The peak comes late[[cite:${first}]], as noted[[cite:${second}]] and reported[[cite:${third}]].` },
  ]);
  await talk.say('When is the peak?');
  await talk.settled(2);

  const page = await newPage();
  await page.goto(host.url);
  await page.locator('.sidebar-conversation', { hasText: 'Junction 12' }).click();
  const marker = page.locator(`[data-citation-id="${first}"]`);
  await marker.click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('heading', { name: 'Hourly flows' }).waitFor();
  expect(await dialog.locator('[data-cited] td:nth-child(2)').allTextContents()).toEqual(['249', '250', '251']);
  const download = page.waitForEvent('download');
  await dialog.getByRole('link', { name: 'Download original' }).click();
  expect(await readFile(await (await download).path(), 'utf8')).toBe(FLOWS);
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'Open citation manager' }).click();
  await dialog.getByText('Data rows 250–252').waitFor();
  const exported = page.waitForEvent('download');
  await dialog.getByRole('button', { name: 'RIS' }).click();
  expect(await readFile(await (await exported).path(), 'utf8')).toContain('TI  - notes.md');
  await page.keyboard.press('Escape');

  await page.locator(`[data-citation-id="${second}"]`).click();
  await dialog.getByRole('heading', { name: 'notes.md' }).waitFor();
  await page.keyboard.press('Escape');

  // The place in the page is in view, far below its menu.
  await page.locator(`[data-citation-id="${third}"]`).click();
  const preview = dialog.locator('pre');
  await expect.poll(() => preview.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(1_000);
  await page.keyboard.press('Escape');

  // The host serves cited versions only while their conversation is running.
  await succeed(host, 'POST', `${talk.path}/close`, {});
  await page.getByRole('button', { name: /^Hourly flows CSV/ }).click();
  await page.getByText('Start the conversation to see the cited sources').waitFor();
  server.play([{ text: 'Go ahead.' }]);
  await page.getByRole('textbox', { name: 'Message' }).fill('Let me see it');
  await page.keyboard.press('Enter');
  const reader = page.getByRole('region', { name: 'Document: Hourly flows' });
  await reader.getByRole('cell', { name: '10' }).first().waitFor();

  // The new content has the same length.
  writeFileSync(file, FLOWS.replace('2500', '9999'));
  await marker.click();
  await dialog.getByRole('alert').getByText('The original file was modified').waitFor();
  const resource = `${talk.path}/citation-resources/${sources[0]?.sourceVersionId}/content`;
  expect(await call(host, 'GET', resource)).toMatchObject({ status: 409, body: { code: 'content-changed' } });
  const malformed = resource.replace(/citation-resources.*/, 'citations/evidence/%ff');
  expect((await call(host, 'GET', malformed)).status).toBe(400);
});

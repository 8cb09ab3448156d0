import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import { FAILURE_TEXTS, type TextLanguage, type TextPair, textTranslator } from '../../contracts/failure-texts.ts';
import { programFile } from '../../scripts/programs.mjs';
import { MESSAGES_EN_US, MESSAGES_ZH_CN, type MessageKey } from '../../web/i18n/messages.ts';
import { newPage } from '../support/browser.ts';
import { createConversation, openConversation } from '../support/conversations.ts';
import { eventually } from '../support/host.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, toolDetails, using } from '../support/tool-use.ts';

const TABLES = { 'zh-CN': MESSAGES_ZH_CN, 'en-US': MESSAGES_EN_US };
const keys = Object.keys(MESSAGES_ZH_CN) as MessageKey[];
const pairs = [...keys.map((key): TextPair => [MESSAGES_ZH_CN[key], MESSAGES_EN_US[key]]), ...FAILURE_TEXTS];
/**
 * Translates any known text into the other language. A text that consists almost only of inserted values would match
 * everything, so it is left out.
 */
const translate = textTranslator(pairs.filter(([, english]) => /[a-z]{3}/i.test(english.replace(/\{\{\w+\}\}/g, ''))));

/** Names chosen by users and agents. Numbers read the same in both languages. */
const NAMES = {
  'en-US': { conversation: 'Junction', file: 'flows', source: 'Hourly flows', other: 'Ring road' },
  'zh-CN': { conversation: '路口', file: '流量', source: '小时流量', other: '环路' },
};

test.each(['en-US', 'zh-CN'] as const)('a day with the workbench in %s shows only that language', async (language) => {
  const names = NAMES[language];
  const t = (key: MessageKey, values: Record<string, string> = {}) =>
    TABLES[language][key].replace(/\{\{(\w+)\}\}/g, (_, name) => values[name] ?? '');
  const { host, server } = await startScriptedHost();
  const talk = await openConversation(host, await createConversation(host, { name: names.conversation }));
  await createConversation(host, { name: names.other });
  writeFileSync(join(talk.directory, `${names.file}.csv`), 'hour,flow\n7,310\n8,420\n');
  const source = { path: `${names.file}.csv`, title: names.source, contentKind: 'result', deliverable: true };
  server.play([
    using(enable('com.orbanquel.citation')),
    using(['brelk_resolve_citation', { sources: [{ ...source, locator: { kind: 'table', rowStart: 2 } }] }]),
    using(['bash', { command: 'exit 3' }], ['read', { path: `${names.file}.csv` }]),
    { text: '420' },
  ]);
  await talk.say('7, 8');
  await talk.settled();
  const { citations } = toolDetails(talk).find((details) => details.citations) as { citations: CitationEnvelope };
  const id = citations.evidence[0]?.evidenceId;
  writeFileSync(join(talk.directory, `${names.file}.md`), `# ${names.source}\n\n420[[cite:${id}]] 7[[cite:e_none]]\n`);

  const page = await newPage({ locale: language, acceptDownloads: true });
  await page.addInitScript(() => localStorage.setItem('brelk-show-execution-details', 'true'));
  await page.goto(host.url);
  const found: string[] = [];
  const check = (place: string, texts: readonly string[]) =>
    found.push(...texts.filter((text) => isForeign(text.trim(), language)).map((text) => `${place}: ${text}`));
  const look = async (place: string) => check(place, await textsOf(page));
  const press = (key: MessageKey, values?: Record<string, string>) =>
    page
      .getByRole('button', { name: t(key, values), exact: true })
      .first()
      .click();
  const dialog = page.getByRole('dialog');
  async function closeDialog(): Promise<void> {
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
  }
  const message = page.getByRole('textbox', { name: t('conversation.messageInput'), exact: true });
  async function say(text: string): Promise<void> {
    await message.fill(text);
    await message.press('Enter');
  }

  await page.locator('.sidebar-conversation', { hasText: names.conversation }).click();
  await page.getByText('420').first().waitFor();
  for (const card of await page.locator('.tool-card > button').all()) await card.click();
  await look('history');

  server.play([{ text: `8[[cite:${id}]] 7[[cite:e_none]]` }]);
  await say('8?');
  await page.locator('.citation-marker').click();
  await dialog.getByRole('table').waitFor();
  for (const details of await dialog.locator('summary').all()) await details.click();
  await look('evidence');
  await closeDialog();
  await page.locator('.citation-footer summary').click();
  await press('conversation.openCitationManager');
  await dialog.getByText(names.source).waitFor();
  await look('manager');
  const bibliography = page.waitForEvent('download');
  await dialog.getByRole('button', { name: 'RIS' }).click();
  check('bibliography', (await readFile(await (await bibliography).path(), 'utf8')).split('\n'));
  await closeDialog();

  await press('header.toggleFiles');
  await page
    .locator('.file-dock')
    .getByRole('button', { name: `${names.file}.md` })
    .click();
  const reader = page.getByRole('region', { name: `${names.file}.md` });
  await reader.locator('.citation-marker').waitFor();
  await look('report');
  const markdown = page.waitForEvent('download');
  await press('document.exportMarkdown');
  check('Markdown', (await readFile(await (await markdown).path(), 'utf8')).split('\n'));
  const pdf = page.waitForEvent('download', { timeout: 60_000 });
  await press('workspace.downloadPdf');
  const printed = execFileSync(programFile('pdftotext') ?? 'pdftotext', [await (await pdf).path(), '-'], {
    encoding: 'utf8',
  });
  check('PDF', printed.split('\n'));
  await press('header.toggleFiles');

  const features = [{ type: 'Feature', properties: {}, geometry: { type: 'Point', coordinates: [0, 0] } }];
  const data = { type: 'FeatureCollection', features };
  const encoding = { radius: { mode: 'constant', value: 9 } };
  const scene = {
    view: { mode: 'camera', center: [0, 0], zoom: 10 },
    basemap: { id: 'none' },
    sources: [{ id: 's', type: 'geojson-inline', data }],
    layers: [{ id: 'l', sourceId: 's', type: 'circle', title: names.other, encoding }],
    metadata: { title: names.other },
  };
  server.play([
    using(enable('com.orbanquel.geo')),
    using(['present_visualization', { visualizationId: 'v', operation: 'replace', scene }]),
    { text: '9' },
  ]);
  await say('9?');
  const tray = page.locator('.map-tray');
  await page.getByRole('radio', { name: t('geo.mode.point') }).check({ force: true });
  await eventually('a point', async () => {
    await page.locator('.map-canvas canvas').click();
    return (await tray.count()) > 0;
  });
  await look('map');
  await tray.getByRole('button', { name: t('geo.attach') }).click();
  await tray.waitFor({ state: 'detached' });
  await look('attached');
  server.play([{ status: 401, error: '401' }]);
  await say('10?');
  await page.getByText(t('conversation.failure.authentication')).waitFor();
  await look('refused');

  await page.keyboard.press('Control+k');
  await dialog.waitFor();
  await look('commands');
  await closeDialog();
  await press('workspaceFlow.conversationActions', { name: names.other });
  await look('menu');
  await page.getByRole('menuitem', { name: t('workspaceFlow.moveConversation') }).click();
  await look('move');
  await closeDialog();
  await press('sessions.newTask');
  await press('workspaceFlow.openFolder');
  await dialog.getByLabel(t('workspaceFlow.directory')).fill('/none');
  await press('workspaceFlow.useDirectory');
  await press('workspaceFlow.enterWorkspace');
  await dialog.getByRole('alert').first().waitFor();
  await look('new');
  await closeDialog();

  await press('header.openSettings');
  for (const section of ['general', 'agent', 'modules'] as const) {
    await press(`settings.section.${section}`);
    await page.getByRole('status').waitFor({ state: 'detached' });
    await look(section);
  }
  await press('settings.section.agent');
  await press('sessions.addModel');
  await page.getByRole('tab', { name: t('model.setup.local') }).click();
  await dialog.getByLabel(t('model.local.address')).fill('http://127.0.0.1:9/v1');
  await press('model.local.detect');
  await dialog.getByRole('alert').first().waitFor();
  await look('service');

  expect([...new Set(found)]).toEqual([]);
});

function isForeign(text: string, language: TextLanguage): boolean {
  if (language === 'zh-CN') return translate(text, language) !== text;
  // The name of a language is always written in that language.
  return /\p{Script=Han}|[，。：；！？（）]/u.test(text) && text !== '简体中文';
}

/** Returns every text on the page, including those for screen readers and tooltips. */
function textsOf(page: Page): Promise<string[]> {
  return page.evaluate(() =>
    [document.title]
      .concat(
        [...document.querySelectorAll('body *:not(script, style)')].flatMap((element) => [
          ...['aria-label', 'title', 'placeholder', 'alt'].map((name) => element.getAttribute(name) ?? ''),
          ...[...element.childNodes]
            .filter(({ nodeType }) => nodeType === Node.TEXT_NODE)
            .map(({ textContent }) => textContent ?? ''),
        ]),
      )
      .map((text) => text.trim())
      .filter(Boolean),
  );
}

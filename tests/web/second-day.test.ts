/*
 * Two browser tests drive the workbench against a test host whose model answers come from a
 * script. The first fills a conversation with a map, a cited report and a drawing in two
 * revisions, then stops the host and starts another on the same home folder, to see that the work
 * opens again and the report prints. The second checks when a stopped conversation is started, and
 * that a running one gives way only after a question. Answers are queued with `server.play` before
 * the message that calls for them, and files are written before the agent or the page needs them.
 */
import { execFileSync } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import { programFile } from '../../scripts/programs.mjs';
import type { ModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { createConversation, openConversation, succeed, type Talk } from '../support/conversations.ts';
import { openSite, SITE_DRAWING } from '../support/drawn-site.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';
import { hasPythonLibraries } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, publishFeatures, type ToolUse, useTools } from '../support/tool-use.ts';

/**
 * The line passes through [0, 0], which is also the camera centre in `sceneOf`, so the middle of
 * the canvas lies on the road.
 */
const ROAD = {
  type: 'Feature',
  id: 7,
  properties: { name: 'Ring road' },
  geometry: {
    type: 'LineString',
    coordinates: [
      [-0.1, 0],
      [0.1, 0],
    ],
  },
};
/**
 * The second data row, `8,420`, is the one `cite` registers; the tests later look for its 420.
 */
const COUNTS = 'hour,flow\n7,310\n8,420\n';

/**
 * `resourceId` must be the id that `publishFeatures` returned, since the scene holds only this
 * reference and not the road itself. The constant width of 14 makes the line broad enough to be
 * hit even when `findRoad` aims one pixel beside it.
 */
function sceneOf(resourceId: string) {
  const width = { mode: 'constant', value: 14 };
  return {
    view: { mode: 'camera', center: [0, 0], zoom: 10 },
    basemap: { id: 'none' },
    sources: [{ id: 's', type: 'geojson-resource', resourceId }],
    layers: [{ id: 'roads', sourceId: 's', type: 'line', title: 'Roads', encoding: { width } }],
    metadata: { title: 'Roads' },
  };
}

/** The road runs through the middle of the map, and the shape of the pointer shows that it is there. */
async function findRoad(page: Page): Promise<boolean> {
  const canvas = page.locator('.map-canvas canvas');
  // Alternates the target between two heights: attempts 0, 1, 2 add 0, 1, 0 pixels. A pointer sent
  // to the same place again would not be moving, and the map might not look for the road anew.
  let tries = 0;
  // The map may still be opening, and must keep the mode.
  await page.getByRole('radio', { name: 'Features' }).check({ force: true });
  // On success the pointer is left on the road, and callers rely on that to click it without
  // aiming again.
  return eventually('the road on the map', async () => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await canvas.boundingBox()) ?? {};
    await page.mouse.move(x + width / 2, y + height / 2 + (tries++ % 2));
    return canvas.evaluate((element) => element.style.cursor === 'pointer');
  }).catch(async ({ message }: Error) => {
    // A timeout alone wouldn't tell why the road is missing, so the text the map frame shows at
    // that moment is added to the message.
    throw new Error(`${message}. The map says: ${await page.locator('.map-frame').innerText()}`);
  });
}

/** The agent registers the second row of the counts. Returns the id by which texts cite it. */
async function cite(server: ModelServer, talk: Talk): Promise<string> {
  const locator = { kind: 'table', rowStart: 2 };
  const source = { path: 'counts.csv', title: 'Hourly counts', contentKind: 'result', locator };
  const uses: ToolUse[] = [enable('com.orbanquel.citation'), ['brelk_resolve_citation', { sources: [source] }]];
  // Results come back in the order of the uses, so the first one, for enabling the module, is
  // skipped.
  const [, cited] = await useTools(server, talk, uses);
  const { citations } = (cited?.details ?? {}) as { citations?: CitationEnvelope };
  // Without any evidence this returns an empty id instead of throwing; the failure then shows
  // later, where the citation is looked up.
  return citations?.evidence[0]?.evidenceId ?? '';
}

/**
 * Reads the snapshot of the host and not the page, so asking doesn't depend on what the browser
 * has opened.
 */
async function isRunning(host: TestHost, id: string): Promise<boolean> {
  const { runtime } = await succeed(host, 'GET', `/api/conversations/${id}/snapshot`);
  return Boolean(runtime);
}

// Where the Python libraries are absent, this group is skipped and not reported as failed.
describe.skipIf(!hasPythonLibraries)('the second day', () => {
  test('everything from yesterday opens, and the printed report names its sources', async () => {
    const { host, server } = await startScriptedHost();
    const talk = await openSite(host);
    writeFileSync(join(talk.directory, 'counts.csv'), COUNTS);
    const page = await newPage({ acceptDownloads: true });
    await page.goto(host.url);
    await page.locator('.sidebar-conversation', { hasText: 'Junction 12' }).click();
    const message = page.getByRole('textbox', { name: 'Message', exact: true });
    const tab = (name: string | RegExp) => page.getByRole('tab', { name });

    const resourceId = await publishFeatures(server, talk, [ROAD]);
    await useTools(server, talk, [
      ['present_visualization', { visualizationId: 'v', operation: 'replace', scene: sceneOf(resourceId) }],
    ]);
    await findRoad(page);
    // `findRoad` has left the pointer on the road, so pressing and releasing here selects it.
    await page.mouse.down();
    await page.mouse.up();
    await page.locator('.map-tray').getByRole('button', { name: 'Attach to chat' }).click();

    // In pieces of four characters, the first two are "All " and "day ", which is the text awaited
    // below. The answer is held there, so the task is still running when the guidance is typed.
    server.play([{ text: 'All day it carries', pieceLength: 4, heldAfter: 2 }, { text: 'Only the morning, then.' }]);
    await message.fill('How busy is this road?');
    await message.press('Enter');
    await page.getByText('All day').waitFor();
    await page.getByPlaceholder('Guide the current task…').fill('Only the morning');
    await message.press('Enter');
    // The guidance must have arrived before `hurry` lets the held answer go on. Otherwise the task
    // could end first, and the text would no longer guide it.
    await page.getByText('Guidance', { exact: true }).waitFor();
    server.hurry();
    await page.getByText('Only the morning, then.').waitFor();
    await talk.settled(3);
    const id = await cite(server, talk);
    // One citation has a real id and the other, `e_none`, has none behind it. They lead to the
    // numbered reference and to "Citation unavailable" in the print.
    writeFileSync(
      join(talk.directory, 'report.md'),
      `# Morning\n\nThe peak is 420[[cite:${id}]], not 500[[cite:e_none]].\n`,
    );

    const [, drawn] = await useTools(server, talk, [enable('com.orbanquel.cad'), ['cad_draw', SITE_DRAWING]]);
    const { drawing } = (drawn?.details.result ?? {}) as { drawing?: JsonRecord };
    // An edit names the drawing by id, revision and digest, so all three are taken from the result
    // of the first `cad_draw`. The edit produces the revision whose tab ends in "r2".
    const { fileId, revision: baseRevision, sha256: expectedSha256 } = drawing ?? {};
    const label = { op: 'drawText', layer: 'NOTES', position: [0, 0], text: 'North arm', height: 2 };
    await useTools(server, talk, [
      ['cad_draw', { kind: 'edit', fileId, baseRevision, expectedSha256, operations: [label] }],
    ]);
    await tab(/r2$/).waitFor();

    await host.stop();
    // The same home folder brings back the stored work, and the same port lets the open page
    // reload at its old address.
    const next = await startHost({ home: host.home, parameters: ['--port', String(host.port)] });
    await next.isReady();
    await page.reload();
    await tab(/r2$/).waitFor();
    // Reloading the page and showing the drawing must not start the conversation by themselves.
    expect(await isRunning(next, talk.id)).toBe(false);
    await tab('Roads').click();
    await page.getByText('Start the conversation to see the data').waitFor();

    await page.getByRole('button', { name: 'Toggle files' }).click();
    await page.locator('.file-dock').getByRole('button', { name: 'report.md' }).click();
    // The wait begins before the click and is awaited after it, so a quick download can't slip by.
    const pdf = page.waitForEvent('download');
    await page.getByRole('button', { name: 'Generate and download PDF' }).click();
    const file = await (await pdf).path();
    // The `-` makes `pdftotext` write to standard output, which `execFileSync` returns as a
    // string.
    const printed = execFileSync(programFile('pdftotext') ?? 'pdftotext', [file, '-'], { encoding: 'utf8' });
    // Line breaks depend on the page layout, so all white space is reduced to single spaces before
    // the comparison.
    expect(printed.replace(/\s+/g, ' ')).toMatch(
      /420.*, not 500\s?\[Citation unavailable\]\. References 1\. .*Hourly counts/,
    );
    await page.getByText('1 citation has no known source').waitFor();

    // No start button is pressed here: the export has started the conversation, so the map now has
    // its data.
    await tab('Roads').click();
    await findRoad(page);
    await tab(/r2$/).click();
    await page.getByRole('img', { name: 'CAD drawing' }).waitFor();
    await page.getByRole('tabpanel').getByText('r2', { exact: false }).first().waitFor();
  });
});

test('an action that needs a conversation starts it, and stops no other one without asking', async () => {
  const { host, server } = await startScriptedHost();
  const counting = await createConversation(host, { name: 'Counting' });
  const { revision: expectedRevision, defaultsRevision } = counting.manifest;
  // Puts the second conversation into the workspace of the first, with the revisions read from its
  // manifest.
  const workspace = { kind: 'existing', workspaceId: counting.workspaceId, expectedRevision, defaultsRevision };
  const other = await createConversation(host, { name: 'Parking', workspace });
  const talk = await openConversation(host, counting);
  writeFileSync(join(talk.directory, 'counts.csv'), COUNTS);
  const id = await cite(server, talk);
  writeFileSync(join(talk.directory, 'report.md'), `420[[cite:${id}]]`);
  server.play([{ text: `The peak is 420[[cite:${id}]].` }]);
  await talk.say('When is the peak?');
  await talk.settled(2);

  // Activating "Parking" stops "Counting", as the next line confirms. The page then opens a
  // conversation that isn't running while another one is.
  await succeed(host, 'POST', `/api/conversations/${other.id}/activate`, {});
  expect(await isRunning(host, talk.id)).toBe(false);

  const page = await newPage();
  await page.goto(host.url);
  await page.locator('.sidebar-conversation', { hasText: 'Counting' }).click();
  const marker = page.locator('.citation-marker');
  const dialog = page.getByRole('dialog');
  await marker.click();
  await dialog.getByText('Start the conversation').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Toggle files' }).click();
  await page.locator('.file-dock').getByRole('button', { name: 'report.md' }).click();
  await page.getByRole('button', { name: 'Export Markdown' }).click();
  // After a refusal the export reports that nothing was started, and the other conversation must
  // still be running.
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await page.getByText('The conversation wasn’t started.').waitFor();
  expect(await isRunning(host, other.id)).toBe(true);

  // With the report open, its marker stands beside the one in the chat. A click on a locator with
  // two matches would throw, hence `first()`.
  await marker.first().click();
  await dialog.getByRole('button', { name: 'Start conversation' }).click();
  await dialog.getByRole('cell', { name: '420' }).waitFor();
  await page.keyboard.press('Escape');

  await succeed(host, 'POST', `/api/conversations/${talk.id}/close`, {});
  await page.getByText('Saved').waitFor();
  // After the conversation is closed, the cell appears without a button pressed in the dialog, so
  // no question stands in between.
  await marker.first().click();
  await dialog.getByRole('cell', { name: '420' }).waitFor();
});

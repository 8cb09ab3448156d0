import { readdirSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { openConversation, succeed } from '../support/conversations.ts';
import { eventually, type TestHost } from '../support/host.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { publishFeatures, toolDetails, using } from '../support/tool-use.ts';

/** Maps created by an agent, in a browser with a real host. */

let model: ModelServer;
let host: TestHost;

beforeAll(async () => {
  ({ host, server: model } = await startScriptedHost());
});
afterAll(() => model?.close());

const ZOOM = 10;
/** At the zoom of this map, on the equator. */
const DEGREES_PER_PIXEL = 360 / (512 * 2 ** ZOOM);

/** Features with similar ids, in a row through the middle of the map, 100 pixels apart. */
const stops = [7, '7', 'A-7'].map((id, index) => ({
  type: 'Feature',
  id,
  properties: { name: `Stop <b>${index}</b>` },
  geometry: { type: 'Point', coordinates: [(index - 1) * 100 * DEGREES_PER_PIXEL, 0] },
}));

function sceneOf(resourceId: string) {
  const radius = { mode: 'constant', value: 20 };
  const popup = { fields: [{ field: 'name', label: 'Name' }] };
  return {
    view: { mode: 'camera', center: [0, 0], zoom: ZOOM },
    basemap: { id: 'light' },
    sources: [{ id: 's', type: 'geojson-resource', resourceId }],
    layers: [
      { id: 'stops', sourceId: 's', type: 'circle', title: 'Stops', encoding: { radius }, popup },
      { id: 'names', sourceId: 's', type: 'label', encoding: { textField: { mode: 'constant', value: 'name' } } },
    ],
    metadata: { title: 'Stops' },
  };
}

/** Returns the position of a stop on the screen, slightly below its centre, where its name covers it. */
async function placeOf(page: Page, index: number): Promise<[number, number]> {
  const box = await page.locator('.map-canvas canvas').boundingBox();
  if (!box) throw new Error('The map is gone');
  return [box.x + box.width / 2 + (index - 1) * 100, box.y + box.height / 2 + 15];
}

/** The shape of the pointer shows that there is something to click. */
async function clickStop(page: Page, index: number): Promise<void> {
  let tries = 0;
  await eventually(`stop ${index}`, async () => {
    const [x, y] = await placeOf(page, index);
    await page.mouse.move(x, y + (tries++ % 2));
    return page.locator('.map-canvas canvas').evaluate((canvas) => canvas.style.cursor === 'pointer');
  });
  await page.mouse.click(...(await placeOf(page, index)));
}

/** Headless browsers can't hide a page. */
function setHidden(isHidden: boolean): void {
  Object.defineProperty(document, 'hidden', { value: isHidden, configurable: true });
  document.dispatchEvent(new Event('visibilitychange'));
}

/** As in other browsers, a hidden page draws nothing. */
function drawOnlyWhileShown(): void {
  const request = window.requestAnimationFrame.bind(window);
  window.requestAnimationFrame = (run) => request((time) => (document.hidden ? undefined : run(time)));
}

test('the user answers the agent on the map with exactly what they picked, and the agent gets a picture of it', async () => {
  const talk = await openConversation(host);
  const resourceId = await publishFeatures(model, talk, stops);

  const page = await newPage();
  // If the basemap isn't available, the data is still shown.
  await page.context().route(/openfreemap/, (route) => route.abort());
  await page.goto(host.url);
  await page.locator('.sidebar-conversation', { hasText: 'Junction 12' }).click();
  const map = { visualizationId: 'v', sceneRevision: 1 };
  const scene = sceneOf(resourceId);
  const present = using(['present_visualization', { visualizationId: 'v', operation: 'replace', scene }]);
  model.play([
    present,
    using(['request_geo_input', { ...map, mode: 'feature', prompt: 'Which stops?', maxFeatures: 2 }]),
    using(['capture_geo_screenshot', map]),
    { text: 'Thanks.' },
  ]);
  await talk.say('Ask me');
  await page.getByText('Which stops?').waitFor();
  await page.getByText('Basemap unavailable').waitFor();
  await clickStop(page, 1);
  await clickStop(page, 2);
  await page.getByText('2 features').waitFor();
  await clickStop(page, 0);
  await page.getByText('at most 2 features').waitFor();
  await page.getByRole('button', { name: 'Submit' }).first().click();
  await talk.settled(2);
  const [answer, picture] = toolDetails(talk).slice(-2) as { result: JsonRecord }[];
  expect(answer?.result.context).toMatchObject({ selection: { layerId: 'stops', featureIds: ['7', 'A-7'] } });
  expect(readdirSync(talk.directory)).toContain(picture?.result.filename);

  // On another day, the host serves the data only after the conversation has started again.
  await succeed(host, 'POST', `${talk.path}/close`, {});
  await page.addInitScript(drawOnlyWhileShown);
  await page.reload();
  await page.getByText('Start the conversation to see the data').waitFor();
  // The map is drawn again with the same data, and only then is a picture of it taken, while the user looks elsewhere.
  const capture = using(['capture_geo_screenshot', { ...map, sceneRevision: 2 }]);
  model.play([present, capture, { text: 'Good morning.' }]);
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Hello again');
  await page.keyboard.press('Enter');
  await page.evaluate(setHidden, true);
  await page.getByText('Good morning.').waitFor();
  expect(toolDetails(talk).at(-1)).toMatchObject({ result: { status: 'captured' } });
  await page.evaluate(setHidden, false);
  await clickStop(page, 1);
  await page.getByText('Stop <b>1</b>').waitFor();

  model.play([{ text: 'I see it.' }]);
  await page.getByRole('radio', { name: 'Point' }).check({ force: true });
  // The popup would cover the places that are to be picked.
  await page.locator('.map-popup').waitFor({ state: 'detached' });
  await page.mouse.click(...(await placeOf(page, 0)));
  await page.locator('.map-tray').getByRole('button', { name: 'Attach to chat' }).click();
  await page.locator('.map-tray').waitFor({ state: 'detached' });
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Here');
  await page.keyboard.press('Enter');
  await page.getByText('I see it.').waitFor();
  expect(JSON.stringify(model.requests.at(-1))).toContain('This user turn has Geo Context IDs');
});

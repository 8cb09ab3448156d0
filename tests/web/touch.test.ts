import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { GeoRectangle } from '../../contracts/geo-interaction.ts';
import { newPage } from '../support/browser.ts';
import { openConversation } from '../support/conversations.ts';
import { hasPythonLibraries } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, toolDetails, using } from '../support/tool-use.ts';

/** The workbench on a touch screen, where nothing but fingers moves, magnifies and selects. */

type Point = readonly [x: number, y: number];

/** Moves fingers from step to step. Positions count from the middle of the element. */
async function touch(page: Page, element: Locator, steps: readonly (readonly Point[])[]): Promise<void> {
  const { x = 0, y = 0, width = 0, height = 0 } = (await element.boundingBox()) ?? {};
  const devtools = await page.context().newCDPSession(page);
  for (const [index, step] of steps.entries()) {
    const touchPoints = step.map(([right, down], id) => ({ id, x: x + width / 2 + right, y: y + height / 2 + down }));
    await devtools.send('Input.dispatchTouchEvent', { type: index === 0 ? 'touchStart' : 'touchMove', touchPoints });
  }
  await devtools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
}

/** Twice as large, after the first finger has moved a little. */
const SPREAD: readonly (readonly Point[])[] = [
  [[-40, 0]],
  [[-38, 5]],
  [
    [-40, 0],
    [40, 0],
  ],
  [
    [-60, 0],
    [60, 0],
  ],
  [
    [-80, 0],
    [80, 0],
  ],
];
const ACROSS: readonly (readonly Point[])[] = [[[-60, -60]], [[0, 0]], [[60, 60]]];

/** A cross of two lines. Without handles, it is as old programs wrote it. */
function drawing(handles: readonly string[]): string {
  const lines = [-50, 50].flatMap((end, index) => {
    const handle = handles[index] ? ['5', handles[index]] : [];
    return ['0', 'LINE', ...handle, '8', 'ROADS', '10', -50, '20', -end, '30', 0, '11', 50, '21', end, '31', 0];
  });
  return ['0', 'SECTION', '2', 'ENTITIES', ...lines, '0', 'ENDSEC', '0', 'EOF', ''].join('\n');
}

test.skipIf(!hasPythonLibraries)('two fingers magnify drawings and maps, and one selects for the agent', async () => {
  const { host, server } = await startScriptedHost();
  const talk = await openConversation(host);
  writeFileSync(join(talk.directory, 'new.dxf'), drawing(['A1', 'A2']));
  writeFileSync(join(talk.directory, 'old.dxf'), drawing([]));
  const page = await newPage({ hasTouch: true, viewport: { width: 1024, height: 768 } });
  await page.goto(host.url);
  const panel = page.getByRole('tabpanel');
  const sheet = panel.getByRole('img', { name: 'CAD drawing' });
  const files = page.getByRole('button', { name: 'Toggle files' });
  await files.tap();
  for (const name of ['new.dxf', 'old.dxf']) {
    await page.locator('.file-dock').getByRole('button', { name }).tap();
    await page.getByRole('tab', { name }).waitFor();
  }
  await files.tap();

  await panel.getByRole('button', { name: 'Box select' }).tap();
  await touch(page, sheet, ACROSS);
  await panel.getByText('no ids').waitFor();
  expect(await panel.getByRole('button', { name: 'Attach current Canvas' }).isDisabled()).toBe(true);
  await page.getByRole('tab', { name: 'new.dxf' }).tap();
  await panel.getByText('0 selected').waitFor();
  await panel.getByRole('button', { name: 'Box select' }).tap();
  await touch(page, sheet, SPREAD);
  await touch(page, sheet, ACROSS);
  await panel.getByText('2 selected').waitFor();
  await panel.getByRole('button', { name: 'Attach current Canvas' }).tap();
  const selected = page.locator('.content-chip', { hasText: '2 entities' });
  await selected.waitFor();

  const scene = {
    view: { mode: 'camera', center: [0, 0], zoom: 10 },
    basemap: { id: 'none' },
    sources: [{ id: 's', type: 'geojson-inline', data: { type: 'FeatureCollection', features: [] } }],
    layers: [{ id: 'l', sourceId: 's', type: 'circle', encoding: { radius: { mode: 'constant', value: 4 } } }],
    metadata: { title: 'Town' },
  };
  server.play([
    using(enable('com.orbanquel.geo')),
    using(['present_visualization', { visualizationId: 'v', operation: 'replace', scene }]),
    using(['request_geo_input', { visualizationId: 'v', sceneRevision: 1, mode: 'rectangle', prompt: 'Which area?' }]),
    { text: 'Thanks.' },
  ]);
  await talk.say('Ask me');
  await page.getByText('Which area?').waitFor();
  await page.reload();
  await page.getByTitle('Waiting for your response').waitFor();
  await selected.waitFor();
  const map = page.locator('.map-canvas canvas');
  const scale = page.locator('.maplibregl-ctrl-scale');
  await scale.getByText('5 km').waitFor();
  await touch(page, map, ACROSS);
  await page.locator('.map-tray').waitFor();
  await touch(page, map, SPREAD);
  await scale.getByText('3 km').waitFor();
  // A look at the settings changes neither the place nor the selection.
  await page.getByRole('button', { name: 'Open settings' }).tap();
  await page.getByRole('button', { name: 'Back to workbench' }).tap();
  await scale.getByText('3 km').waitFor();
  await page.locator('.map-tray').getByRole('button', { name: 'Submit' }).tap();
  await talk.settled();
  server.play([{ text: 'Gone.' }]);
  await page.getByRole('textbox', { name: 'Message', exact: true }).fill('Delete these lines');
  await page.getByRole('button', { name: 'Send message' }).tap();
  await page.getByText('Gone.').waitFor();
  expect(JSON.stringify(server.requests.at(-1))).toContain('canvas_context_');
  const [answer] = toolDetails(talk).slice(-1) as { result: { context: { geometry: GeoRectangle } } }[];
  // 120 pixels, as they were before the map was magnified.
  const width = (120 * 360) / (512 * 2 ** 10);
  expect(answer?.result.context.geometry.coordinates[0]?.[1]?.[0]).toBeCloseTo(width / 2, 3);
});

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { GeoScene } from '../../contracts/geo.ts';
import type { GeoClientContext } from '../../contracts/geo-interaction.ts';
import type { VisualValue } from '../../contracts/geo-layers.ts';
import { newPage } from '../support/browser.ts';
import { eventually } from '../support/host.ts';
import { trialAddress } from '../support/trial.ts';

async function openMap(scene: GeoScene | undefined, query: string): Promise<Page> {
  // With this setting, the map moves to a place at once.
  const page = await newPage({ reducedMotion: 'reduce' });
  await page.addInitScript((given) => Object.assign(window, { scene: given }), scene);
  await page.goto(trialAddress(`piece=map&language=en-US&${query}`));
  await page.getByRole('button', { name: 'Save screenshot' }).and(page.locator(':enabled')).waitFor();
  return page;
}

const VALUES = [5, 10, '20', null, '', 7, '7', true];
const stops = [
  { value: 10, output: '#445566' },
  { value: 20, output: '#778899' },
];
const NO_DATA = '#9ca3af';
const ENCODINGS: [VisualValue, string[]][] = [
  [
    { mode: 'step', field: 'v', default: '#112233', stops },
    ['#112233', '#445566', '#778899', NO_DATA, NO_DATA, '#112233', '#112233', '#112233'],
  ],
  [
    { mode: 'continuous', field: 'v', stops },
    ['#445566', '#445566', '#778899', NO_DATA, NO_DATA, '#445566', '#445566', '#445566'],
  ],
  [
    {
      mode: 'categorical',
      field: 'v',
      categories: [
        { value: 7, output: '#aa0000' },
        { value: '7', output: '#00aa00' },
        { value: true, output: '#0000aa' },
        { value: 7, output: '#ffffff' },
      ],
      fallback: '#abc',
    },
    ['#aabbcc', '#aabbcc', '#aabbcc', '#aabbcc', '#aabbcc', '#aa0000', '#00aa00', '#0000aa'],
  ],
  // No browser knows this colour.
  [{ mode: 'constant', value: '#1234567' }, VALUES.map(() => '#123456')],
];

test('every feature has the colour that the scene gives its value, and never the colour of a value that it lacks', async () => {
  const spacing = 40 * (360 / (512 * 2 ** 10));
  const row = (index: number) => ({
    type: 'FeatureCollection' as const,
    features: VALUES.map((v, column) => ({
      type: 'Feature' as const,
      properties: { v },
      geometry: { type: 'Point', coordinates: [(column - 3.5) * spacing, (1.5 - index) * spacing] },
    })),
  });
  const scene: GeoScene = {
    view: { mode: 'camera', center: [0, 0], zoom: 10 },
    basemap: { id: 'none' },
    sources: ENCODINGS.map((_, index) => ({ id: `s${index}`, type: 'geojson-inline', data: row(index) })),
    layers: ENCODINGS.map(([color], index) => ({
      id: `l${index}`,
      sourceId: `s${index}`,
      type: 'circle',
      encoding: { color, opacity: { mode: 'constant', value: 1 }, radius: { mode: 'constant', value: 12 } },
    })),
    metadata: { title: 'Colours' },
  };
  const page = await openMap(scene, '');
  await page.getByRole('button', { name: 'Save screenshot' }).click();
  await page.getByText('Map screenshot saved').waitFor();
  const drawn = await page.evaluate(
    async ({ columns, rows }) => {
      const { sent } = window as unknown as { sent: { screenshot: [{ dataUrl: string }] } };
      const picture = new Image();
      picture.src = sent.screenshot[0].dataUrl;
      await picture.decode();
      const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d');
      const { clientWidth: width = 0, clientHeight: height = 0 } = document.querySelector('.map-canvas') ?? {};
      context?.drawImage(picture, 0, 0);
      const colorAt = (column: number, row: number) => {
        const [x, y] = [width / 2 + (column - 3.5) * 40, height / 2 + (row - 1.5) * 40];
        const pixel = context?.getImageData(Math.round(x), Math.round(y), 1, 1).data.subarray(0, 3) ?? [];
        return `#${Array.from(pixel, (channel) => channel.toString(16).padStart(2, '0')).join('')}`;
      };
      const indices = (length: number) => Array.from({ length }, (_, index) => index);
      return indices(rows).map((row) => indices(columns).map((column) => colorAt(column, row)));
    },
    { columns: VALUES.length, rows: ENCODINGS.length },
  );
  expect(drawn).toEqual(ENCODINGS.map(([, colors]) => colors));
});

test.each([
  ['patch', 'leaves the user where they are'],
  ['replace', 'goes to the place of the scene'],
])(
  'a revision that arrives as a %s %s, keeps what they have hidden and says that their picks are gone',
  async (operation) => {
    const page = await openMap(undefined, `layers=line,circle&operation=${operation}`);
    const canvas = page.locator('.map-canvas canvas');
    const draft = async (): Promise<GeoClientContext | null> =>
      JSON.parse((await page.locator('[data-context]').getAttribute('data-context')) || 'null');
    /** Returns the position on the map for the same point on the screen, once the map shows the revision. */
    function pick(revision: number): Promise<GeoClientContext> {
      return eventually(`a pick on revision ${revision}`, async () => {
        await canvas.click({ position: { x: 400, y: 60 } });
        const context = await draft();
        return context?.sceneRevision === revision ? context : undefined;
      });
    }

    await page.getByRole('button', { name: 'Zoom in' }).click();
    await page.getByRole('checkbox', { name: '路口延误' }).uncheck();
    await page.getByRole('radio', { name: 'Point' }).check({ force: true });
    const before = await pick(1);
    await page.locator('[data-next]').dispatchEvent('click');
    await page.getByRole('alert').getByText('no longer valid').waitFor();
    await page.getByText('rev 2').waitFor();
    expect(await draft()).toBeNull();

    const after = await pick(2);
    expect(after).toMatchObject({ visibleLayerIds: ['flow'] });
    expect(after.summary === before.summary).toBe(operation === 'patch');
  },
);

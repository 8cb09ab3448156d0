import type { Page, Route } from 'playwright-core';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import type { GeoFeature, GeoScene } from '../../contracts/geo.ts';
import type { GeoClientContext } from '../../contracts/geo-interaction.ts';
import type { GeoLayer, VisualValue } from '../../contracts/geo-layers.ts';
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

const sceneOf = (features: GeoFeature[], ...layers: GeoLayer[]): GeoScene => ({
  view: { mode: 'camera', center: [0, 0], zoom: 10 },
  basemap: { id: 'none' },
  sources: [{ id: 's', type: 'geojson-inline', data: { type: 'FeatureCollection', features } }],
  layers,
  metadata: { title: 'Town' },
});

/** GIS programs write the lowest number of their format where nobody counted. */
const VALUES = [5, 10, '20', null, ' ', 7, '7', true, -3.4028234663852886e38, 1e20];
const stops = [
  { value: 10, output: '#445566' },
  { value: 20, output: '#778899' },
];
const NO_DATA = '#9ca3af';
const ENCODINGS: [VisualValue, string[]][] = [
  [
    { mode: 'step', field: 'v', default: '#112233', stops },
    ['#112233', '#445566', '#778899', NO_DATA, NO_DATA, '#112233', '#112233', '#112233', NO_DATA, '#778899'],
  ],
  [
    { mode: 'continuous', field: 'v', stops },
    ['#445566', '#445566', '#778899', NO_DATA, NO_DATA, '#445566', '#445566', '#445566', NO_DATA, '#778899'],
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
    [...Array(5).fill('#aabbcc'), '#aa0000', '#00aa00', '#0000aa', '#aabbcc', '#aabbcc'],
  ],
  [
    { mode: 'categorical', field: 'v', categories: [{ value: '7', output: '#00aa00' }], fallback: '#abc' },
    [...Array(5).fill('#aabbcc'), '#00aa00', '#00aa00', ...Array(3).fill('#aabbcc')],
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
      geometry: { type: 'Point', coordinates: [(column - 4.5) * spacing, (2 - index) * spacing] },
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
  const drawn = await coloursOf(
    scene,
    ENCODINGS.flatMap((_, row) => VALUES.map((_, column) => [(column - 4.5) * 40, (row - 2) * 40] as const)),
  );
  expect(drawn).toEqual(ENCODINGS.flatMap(([, colours]) => colours));
});

test('places, roads and areas in the same data are each drawn as what they are', async () => {
  const spacing = 360 / (512 * 2 ** 10);
  const at = (...positions: number[][]) => positions.map(([x = 0, y = 0]) => [x * spacing, -y * spacing]);
  const feature = (type: string, coordinates: unknown, properties: JsonRecord = {}) => ({
    type: 'Feature' as const,
    properties,
    geometry: { type, coordinates },
  });
  const radius: VisualValue = {
    mode: 'step',
    field: 'riders',
    default: 4,
    stops: [
      { value: 10, output: 8 },
      { value: 20, output: 22 },
    ],
  };
  const layer = (type: GeoLayer['type'], colour: string, encoding = {}): GeoLayer => {
    const constants = { color: { mode: 'constant', value: colour }, opacity: { mode: 'constant', value: 1 } } as const;
    return { id: type, sourceId: 's', type, encoding: { ...constants, ...encoding } };
  };
  const scene = sceneOf(
    [
      feature('LineString', at([-200, 0], [-100, -80], [0, 0])),
      feature('Polygon', [at([50, 0], [150, 0], [150, 80], [50, 80], [50, 0])]),
      feature('Point', at([0, 100])[0], { riders: 30 }),
      feature('MultiPoint', at([-100, 100], [-200, 100])),
      feature('Polygon', []),
    ],
    layer('fill', '#00aa00'),
    layer('line', '#aa0000'),
    layer('circle', '#0000aa', { radius }),
  );
  const places = {
    bend: [-100, -80],
    'below the bend': [-100, -30],
    area: [100, 40],
    'edge of the area': [100, 0],
    'edge of the place': [16, 100],
    'place without a number': [-100, 100],
    'between two places': [-150, 100],
    // The list of layers is below the map.
    'layer in the list': [38, -20, 'corner'],
    ground: [200, -100],
  } as const;
  const colours = await coloursOf(scene, Object.values(places));
  const ground = colours.at(-1);
  expect(Object.fromEntries(Object.keys(places).map((name, index) => [name, colours[index]]))).toEqual({
    bend: '#aa0000',
    'below the bend': ground,
    area: '#00aa00',
    'edge of the area': '#aa0000',
    'edge of the place': '#0000aa',
    'place without a number': NO_DATA,
    'between two places': ground,
    'layer in the list': '#0000aa',
    ground,
  });
});

/**
 * Returns the colours that a picture has at places given in pixels from the middle of the map, or from the picture's
 * lower left corner.
 */
async function coloursOf(
  scene: GeoScene,
  places: readonly (readonly [x: number, y: number, from?: 'corner'])[],
): Promise<string[]> {
  const page = await openMap(scene, '');
  await page.getByRole('button', { name: 'Save screenshot' }).click();
  await page.getByText('Map screenshot saved').waitFor();
  return page.evaluate(async (wanted) => {
    const { sent } = window as unknown as { sent: { screenshot: [{ dataUrl: string }] } };
    const picture = new Image();
    picture.src = sent.screenshot[0].dataUrl;
    await picture.decode();
    const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d');
    const { clientWidth: width = 0, clientHeight: height = 0 } = document.querySelector('.map-canvas') ?? {};
    context?.drawImage(picture, 0, 0);
    return wanted.map(([x, y, from]) => {
      const [left, top] = from ? [x, picture.height + y] : [Math.round(width / 2 + x), Math.round(height / 2 + y)];
      const pixel = context?.getImageData(left, top, 1, 1).data.subarray(0, 3) ?? [];
      return `#${Array.from(pixel, (channel) => channel.toString(16).padStart(2, '0')).join('')}`;
    });
  }, places);
}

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

test('a map with marked features is revised while its data is still being drawn', async () => {
  const geometry = { type: 'Point', coordinates: [0, 0] };
  const scene: GeoScene = {
    ...sceneOf([{ type: 'Feature', id: 1, properties: {}, geometry }], {
      id: 'l',
      sourceId: 's',
      type: 'circle',
      encoding: {},
    }),
    selection: [{ sourceId: 's', featureIds: [1] }],
  };
  const page = await openMap(scene, 'operation=patch');
  await page.evaluate(() => {
    let revisions = 3;
    const revise = () => revisions-- > 0 && document.querySelector<HTMLElement>('[data-next]')?.click();
    // Each revision arrives right after a frame, and the next frame takes longer than the data.
    const draw = (run: FrameRequestCallback) => {
      run(performance.now());
      revise();
    };
    window.requestAnimationFrame = (run) => window.setTimeout(draw, 500, run);
    window.cancelAnimationFrame = clearTimeout;
    revise();
  });
  await page.getByText('rev 4').waitFor();
  await page.getByRole('button', { name: 'Save screenshot' }).click();
  await page.getByText('Map screenshot saved').waitFor();
  expect(await page.locator('.map-notes').allTextContents()).toEqual([]);
});

test('a popup closes when a revision corrects what it shows, and stays while a bus passes', async () => {
  const popupOfName = { fields: [{ field: 'name', label: 'Name' }] };
  const sceneWith = (name: string, longitude: number) =>
    sceneOf(
      [
        { type: 'Feature', id: 1, properties: { name }, geometry: { type: 'Point', coordinates: [0, 0] } },
        { type: 'Feature', id: 2, properties: {}, geometry: { type: 'Point', coordinates: [longitude, 0.1] } },
      ],
      { id: 'l', sourceId: 's', type: 'circle', encoding: {}, popup: popupOfName },
    );
  const page = await openMap(sceneWith('Sation', 0.1), 'operation=patch');
  const revise = async (scene: GeoScene) => {
    await page.evaluate((given) => Object.assign(window, { scene: given }), scene);
    await page.locator('[data-next]').dispatchEvent('click');
  };
  const popup = page.locator('.map-popup');
  const openPopup = () =>
    eventually('the popup', async () => {
      await page.locator('.map-canvas canvas').click();
      return popup.isVisible();
    });
  await openPopup();
  await revise(sceneWith('Sation', 0.2));
  await page.getByText('rev 2').waitFor();
  // A picture is taken only once the revision is drawn.
  await page.getByRole('button', { name: 'Save screenshot' }).click();
  await page.getByText('Map screenshot saved').waitFor();
  expect(await popup.isVisible()).toBe(true);
  await revise(sceneWith('Station', 0.2));
  await popup.waitFor({ state: 'detached' });

  // It may have opened while the correction was still loading.
  const publish = async (name: string) => {
    const scene = sceneWith(name, 0.2);
    const data = scene.sources.flatMap((source) => ('data' in source ? source.data : []))[0];
    const request = new Promise<Route>((resolve) => page.route(`**/geo-resources/${name}/**`, resolve));
    await revise({ ...scene, sources: [{ id: 's', type: 'geojson-resource', resourceId: name }] });
    const route = await request;
    return () => route.fulfill({ json: data });
  };
  await (await publish('Sation'))();
  await openPopup();
  const load = await publish('Station');
  await openPopup();
  await load();
  await popup.waitFor({ state: 'detached' });
});

test('a low rate is not 0, and a label for whole numbers has neither decimals nor a lone minus', async () => {
  const properties = { count: -0.346, rate: 0.0004 };
  const scene = sceneOf([{ type: 'Feature', properties, geometry: { type: 'Point', coordinates: [0, 0] } }], {
    id: 'l',
    sourceId: 's',
    type: 'chart',
    encoding: {},
    chart: {
      type: 'donut',
      valueFields: ['count'],
      colors: ['#2563eb'],
      size: 96,
      labelField: 'count',
      labelFormat: 'integer',
    },
    popup: {
      fields: [
        { field: 'rate', label: 'Rate', format: 'decimal' },
        { field: 'rate', label: 'Share', format: 'percent' },
        { field: 'count', label: 'Count', format: 'decimal' },
      ],
    },
  });
  const page = await openMap(scene, '');
  await expect
    .poll(async () => {
      await page.locator('.map-canvas canvas').click();
      return page.locator('.map-popup dd').allTextContents();
    })
    .toEqual(['0.0004', '0.04%', '-0.35']);
  // Where a minus or decimals would be.
  const beside = Array.from({ length: 100 }, (_, index) => [(index % 10) - 14, Math.floor(index / 10) - 5] as const);
  expect(new Set(await coloursOf(scene, beside))).toEqual(new Set(['#ffffff']));
});

test('a map that opens while its user looks elsewhere is there when they return', async () => {
  const page = await newPage();
  await page.clock.install();
  // Browsers draw nothing in a page that is hidden.
  await page.addInitScript(() => {
    const draw = window.requestAnimationFrame.bind(window);
    const due: FrameRequestCallback[] = [];
    let isHidden = true;
    Object.defineProperty(document, 'hidden', { get: () => isHidden });
    window.requestAnimationFrame = (callback) => (isHidden ? due.push(callback) : draw(callback));
    const come = () => {
      isHidden = false;
      due.forEach(draw);
      document.dispatchEvent(new Event('visibilitychange'));
    };
    Object.assign(window, { come });
  });
  await page.goto(trialAddress('piece=map&language=en-US&layers=line'));
  await page.locator('.map-canvas canvas').waitFor({ state: 'attached' });
  await page.clock.fastForward(60_000);
  await page.evaluate('come()');
  await page.getByRole('button', { name: 'Save screenshot' }).and(page.locator(':enabled')).waitFor();
});

test('a map shows all that it is about in every width, until its user looks at a part of it', async () => {
  const scene: GeoScene = {
    view: { mode: 'bounds', bounds: [0, 0, 1, 0.1] },
    basemap: { id: 'none' },
    sources: [{ id: 's', type: 'geojson-inline', data: { type: 'FeatureCollection', features: [] } }],
    layers: [{ id: 'l', sourceId: 's', type: 'circle', encoding: { radius: { mode: 'constant', value: 4 } } }],
    metadata: { title: 'Town' },
  };
  const page = await openMap(scene, '');
  const scale = page.locator('.maplibregl-ctrl-scale');
  const whole = await scale.textContent();
  await page.setViewportSize({ width: 400, height: 720 });
  await expect.poll(() => scale.textContent()).not.toBe(whole);

  const narrow = await scale.textContent();
  await page.getByRole('button', { name: 'Zoom out' }).click();
  await expect.poll(() => scale.textContent()).not.toBe(narrow);
  const chosen = await scale.textContent();
  expect(chosen).not.toBe(whole);
  await page.setViewportSize({ width: 1280, height: 720 });
  await page.locator('.map-canvas').hover();
  expect(await scale.textContent()).toBe(chosen);
});

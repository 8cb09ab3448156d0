/*
 * Builds a map scene from generated features and the page's query, and hands it to the map
 * renderer as a `GeoView`. `MapPiece` picks layers by name, `sceneOf` joins them with three
 * sources, and the envelope adds the revision. A hidden `data-next` button raises the revision,
 * which rebuilds the scene, so a test can send an update. After mounting, `askAgain` may put a
 * waiting request into the session store. The selection that the renderer reports ends up as JSON
 * in `data-context`.
 */
import { useEffect, useMemo, useState } from 'react';
import { type GeoFeature, type GeoScene, visualizationEnvelope } from '../../../contracts/geo.ts';
import type { GeoLayer } from '../../../contracts/geo-layers.ts';
import type { CanvasRendererProps, GeoView } from '../../../web/canvas/canvas-view.ts';
import GeoCanvasRenderer from '../../../web/map/geo-canvas-renderer.tsx';
import { sessionStore } from './frame-answers.ts';

/**
 * A map of a town's streets, junctions and districts. `?links=50000` sets the number of streets, `?resource` loads them
 * from the host (the test must answer), and `?ground=light` requests a basemap. If the window has a `scene`, that
 * replaces everything.
 */
const query = new URLSearchParams(location.search);
const LINKS = Number(query.get('links') ?? 400);

/**
 * Spreads the indexes from 0 up to, but not including, `scale`. Nothing is random, so each load
 * gives the same map. For index 1 and scale 90, 7,919 % 997 is 940, and 940 / 997 * 90 is about
 * 84.9. The values repeat after 997 indexes.
 */
const property = (index: number, scale: number) => (((index * 7_919) % 997) / 997) * scale;

/** Returns a grid of streets around a centre. The nearer a street is, the busier. */
function streets(count: number): GeoFeature[] {
  // Two streets start at each junction, so `count / 2` junctions must fit into a square. For 400
  // streets, the root of 200 is 14.1, which gives a side of 15. Streets 30 and 31 then share
  // junction 15, at row 1 and column 0.
  const side = Math.ceil(Math.sqrt(count / 2));
  return Array.from({ length: count }, (_, index) => {
    const [row, column] = [Math.floor(index / 2 / side), Math.floor(index / 2) % side];
    const step = 0.08 / side;
    const [x, y] = [121.55 + column * step, 29.82 + row * step];
    // This is 0 in the middle of the grid and at most about 0.71 at a corner, so `1 - away` stays
    // positive.
    const away = Math.hypot(row / side - 0.5, column / side - 0.5);
    // Even indexes run north and have text ids, odd ones run east and have numbers, so both kinds
    // of id occur. Every 37th street, from 0 on, has no flow. Street 1 of 400 lies in the corner
    // and gets 556.5 + 471.4, rounded to 1,028.
    return {
      type: 'Feature',
      id: index % 2 ? index : `L-${index}`,
      properties: {
        name: `解放路 ${index} <b onclick="alert(1)">`,
        flow: index % 37 ? Math.round(1_900 * (1 - away) + property(index, 500)) : null,
        level: 'ABCDEF'[Math.floor(property(index, 6))] ?? 'F',
      },
      geometry: { type: 'LineString', coordinates: [[x, y], index % 2 ? [x + step, y] : [x, y + step]] },
    };
  });
}

/** Used by tests that answer in place of the host. */
Object.assign(window, { streets });

/**
 * Four columns and three rows, all within the bounds in `sceneOf`. `car` ends at 95, below the bar
 * chart's `maxValue` of 100. `share` is a fraction from 0.12 to 0.67, which the donut labels as a
 * percentage.
 */
const points: GeoFeature[] = Array.from({ length: 12 }, (_, index) => ({
  type: 'Feature',
  id: index,
  properties: {
    name: `路口 ${index}`,
    delay: property(index, 90),
    car: 40 + index * 5,
    bus: 20,
    bike: 60 - index * 4,
    share: 0.12 + index / 20,
  },
  geometry: { type: 'Point', coordinates: [121.56 + (index % 4) * 0.019, 29.83 + Math.floor(index / 4) * 0.024] },
}));
/**
 * Four squares of 0.04 degrees fill the 0.08 degrees of the bounds. The last kind, `学校`, has no
 * category in the `fill` layer, so it is left to the `fallback` colour.
 */
const quarters: GeoFeature[] = [0, 1, 2, 3].map((index) => {
  const [x, y] = [121.55 + (index % 2) * 0.04, 29.82 + Math.floor(index / 2) * 0.04];
  // GeoJSON wants a closed ring, so the first corner is repeated at the end.
  const ring = [
    [x, y],
    [x + 0.04, y],
    [x + 0.04, y + 0.04],
    [x, y + 0.04],
    [x, y],
  ];
  return {
    type: 'Feature',
    id: `Q${index}`,
    properties: { name: `片区 ${index}`, kind: ['商业', '居住', '工业', '学校'][index] },
    geometry: { type: 'Polygon', coordinates: [ring] },
  };
});
const collection = (features: GeoFeature[]) => ({ type: 'FeatureCollection' as const, features });

/**
 * The keys are the words of `?layers`, while `id` names the layer within the scene: `line` is the
 * layer `flow`, which `askAgain` targets. Each `sourceId` must match a source in `sceneOf`. The
 * popup field `gone` exists on none of the generated streets.
 */
const LAYERS: Record<string, GeoLayer> = {
  fill: {
    id: 'quarters',
    sourceId: 'quarters',
    type: 'fill',
    title: '用地片区',
    encoding: {
      color: {
        mode: 'categorical',
        field: 'kind',
        categories: [
          { value: '商业', output: '#f59e0b' },
          { value: '居住', output: '#22c55e' },
          { value: '工业', output: '#8b5cf6' },
        ],
        fallback: '#94a3b8',
      },
      opacity: { mode: 'constant', value: 0.25 },
    },
    popup: {
      fields: [
        { field: 'name', label: '片区' },
        { field: 'kind', label: '用地' },
      ],
    },
  },
  line: {
    id: 'flow',
    sourceId: 'streets',
    type: 'line',
    title: '早高峰流量（辆/时）',
    encoding: {
      color: {
        mode: 'step',
        field: 'flow',
        default: '#2F9E6E',
        stops: [
          { value: 900, output: '#E0A030' },
          { value: 1_500, output: '#D9682B' },
          { value: 1_900, output: '#B3261E' },
        ],
      },
      width: {
        mode: 'continuous',
        field: 'flow',
        stops: [
          { value: 300, output: 1.5 },
          { value: 2_200, output: 7 },
        ],
      },
    },
    popup: {
      fields: [
        { field: 'name', label: '道路' },
        { field: 'flow', label: '流量', format: 'integer' },
        { field: 'gone', label: '车速' },
      ],
    },
  },
  circle: {
    id: 'delay',
    sourceId: 'points',
    type: 'circle',
    title: '路口延误',
    encoding: {
      color: {
        mode: 'continuous',
        field: 'delay',
        stops: [
          { value: 0, output: '#fde68a' },
          { value: 90, output: '#b91c1c' },
        ],
      },
      radius: { mode: 'constant', value: 8 },
    },
    popup: {
      fields: [
        { field: 'name', label: '路口' },
        { field: 'delay', label: '平均延误（秒）', format: 'decimal' },
      ],
    },
  },
  flows: {
    id: 'flows',
    sourceId: 'streets',
    type: 'label',
    title: '流量数值',
    encoding: { textField: { mode: 'constant', value: 'flow' }, size: { mode: 'constant', value: 11 } },
  },
  label: {
    id: 'names',
    sourceId: 'points',
    type: 'label',
    title: '路口名称',
    encoding: { textField: { mode: 'constant', value: 'name' } },
  },
  pie: {
    id: 'modes',
    sourceId: 'points',
    type: 'chart',
    title: '出行方式',
    encoding: {},
    chart: { type: 'pie', valueFields: ['car', 'bus', 'bike'], colors: ['#2563eb', '#f59e0b', '#10b981'], size: 40 },
  },
  donut: {
    id: 'share',
    sourceId: 'points',
    type: 'chart',
    title: '公交分担率',
    encoding: {},
    chart: {
      type: 'donut',
      valueFields: ['share'],
      colors: ['#0c665c'],
      size: 52,
      labelField: 'share',
      labelFormat: 'percent',
    },
  },
  bar: {
    id: 'cars',
    sourceId: 'points',
    type: 'chart',
    title: '小汽车',
    encoding: {},
    chart: { type: 'bar', valueFields: ['car'], colors: ['#2563eb'], size: 48, maxValue: 100, labelField: 'car' },
  },
};

function sceneOf(kinds: readonly string[]): GeoScene {
  // Read on each call, so a test may set another `scene` before it clicks for the next revision.
  const { scene } = window as { scene?: GeoScene };
  if (scene) return scene;
  const published = query.has('resource');
  // A word without an entry in `LAYERS` is dropped, and the layers keep the order of `kinds`. The
  // selected streets 101 and `L-100` start at the same junction and have one id of each kind. They
  // exist only from 102 streets upwards.
  return {
    view: { mode: 'bounds', bounds: [121.55, 29.82, 121.63, 29.9] },
    basemap: { id: (query.get('ground') ?? 'none') as GeoScene['basemap']['id'] },
    sources: [
      published
        ? { id: 'streets', type: 'geojson-resource', resourceId: `geo_${'a'.repeat(16)}` }
        : { id: 'streets', type: 'geojson-inline', data: collection(streets(LINKS)) },
      { id: 'points', type: 'geojson-inline', data: collection(points) },
      { id: 'quarters', type: 'geojson-inline', data: collection(quarters) },
    ],
    layers: kinds.flatMap((kind) => LAYERS[kind] ?? []),
    controls: { fullscreen: true },
    selection: query.has('selected') ? [{ sourceId: 'streets', featureIds: [101, 'L-100'] }] : undefined,
    metadata: {
      title: '早高峰',
      description: '数据：2026 年 8 月 15 日 7:30–8:30 的检测器流量。\n灰色路段没有检测器。',
    },
  };
}

/** `?request=feature` makes the agent ask for features, and `?request=screenshot` for a picture. */
function askAgain() {
  const kind = query.get('request');
  if (!kind) return;
  // The request must fit what is on the page: `live` is the renderer's `liveSessionId`, and `v` is
  // its visualization at revision 1. The 605 seconds until expiry match `timeoutSeconds`.
  const origin = {
    version: 1 as const,
    sessionId: 'live',
    visualizationId: 'v',
    sceneRevision: 1,
    status: 'waiting' as const,
    createdAt: new Date().toISOString(),
    expiresAt: new Date(Date.now() + 605_000).toISOString(),
  };
  // The cast only satisfies the type. A word other than `feature` is passed on as it is, without
  // the feature limits.
  const mode = kind as 'feature';
  const request = {
    waitingRequest: {
      ...origin,
      requestId: 'georeq_000000000000',
      mode,
      prompt: '请选取需要优先改善的路段，最多 2 条。',
      required: true,
      timeoutSeconds: 605,
      ...(mode === 'feature' && { maxFeatures: 2, targetLayerIds: ['flow'] }),
    },
  };
  const picture = { waitingScreenshotRequest: { ...origin, requestId: 'geoshot_000000000000' } };
  const state = { contextCount: 0, ...(kind === 'screenshot' ? picture : request) };
  // `c` is the `id` of the session given to the renderer, not its live id. The answers in
  // map-answers.ts clear the request under the same key.
  sessionStore.set((former) => ({ ...former, geoInteractionBySession: { c: state } }));
}

export function MapPiece() {
  useEffect(askAgain, []);
  const [context, setContext] = useState('');
  const [revision, setRevision] = useState(1);
  const kinds = (query.get('layers') ?? 'fill,line,circle,label').split(',');
  // Keeps one view object until the revision or the layers change. `onContextChange` sets state,
  // and without the memo each such render would generate the streets again and give the renderer a
  // new envelope. `kinds` is a new array on each render, so its joined text serves as the
  // dependency.
  const view = useMemo((): GeoView => {
    // The first revision has nothing to patch, so it replaces. Later ones use `?operation`, or
    // `patch` if that is absent.
    const operation = revision === 1 ? 'replace' : ((query.get('operation') ?? 'patch') as 'patch');
    const summary = { title: '早高峰' };
    const envelope = visualizationEnvelope({
      visualizationId: 'v',
      revision,
      operation,
      scene: sceneOf(kinds),
      summary,
    });
    return { id: 'geo:v', kind: 'geo', title: '早高峰', envelope };
  }, [revision, kinds.join()]);
  const props: Omit<CanvasRendererProps, 'session' | 'view'> = {
    active: true,
    documentPositions: new Map(),
    onContextChange: (_, selection) => setContext(JSON.stringify(selection ?? null)),
    onAttachContext: () => undefined,
    contextStatus: 'idle',
  };
  return (
    <div style={{ position: 'absolute', inset: 0, background: 'var(--surface-canvas)' }} data-context={context}>
      <GeoCanvasRenderer
        {...props}
        session={{ id: 'c', liveSessionId: 'live' } as CanvasRendererProps['session']}
        view={view}
      />
      <button type="button" hidden data-next onClick={() => setRevision(revision + 1)} />
    </div>
  );
}

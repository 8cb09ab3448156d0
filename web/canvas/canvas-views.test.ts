import { expect, test } from 'vitest';
import { visualizationEnvelope } from '../../contracts/geo.ts';
import { ToolExecutions } from '../runtime/tool-execution-store.ts';
import { closeCanvasTab, EMPTY_CANVAS_TABS, foldCanvasTabState, mergeCanvasViews } from './canvas-tabs.ts';
import { deriveCanvasViews } from './canvas-views.ts';

const context = { sessionId: 'conv_1', cwd: '/projects/roads' };

function result(toolCallId: string, details: object) {
  return { type: 'message', message: { role: 'toolResult', toolCallId, details } };
}

function map(revision: number, isCleared = false) {
  const scene = {
    view: { mode: 'camera' as const, center: [121, 31] as [number, number], zoom: 10 },
    basemap: { id: 'none' as const },
    sources: [],
    layers: [],
    metadata: { title: 'Flow' },
  };
  const operation = isCleared ? 'clear' : 'replace';
  const shown = isCleared ? null : scene;
  const summary = { title: `Flow ${revision}` };
  return {
    visualization: visualizationEnvelope({ visualizationId: 'flow', revision, operation, scene: shown, summary }),
  };
}

function videos(revision: number, activeVideoId: string, compareVideoId?: string) {
  const items = ['a', 'b', 'c'].map((id) => ({
    id,
    videoId: id,
    resourceId: id,
    title: `Camera ${id}`,
    recordingStartTime: '2026-08-15T08:00:00+08:00',
    recordingEndTime: '2026-08-15T08:10:00+08:00',
    durationSeconds: 600,
    kind: 'source',
  }));
  const scene = { schemaVersion: 1, revision, videos: items, activeVideoId, compareVideoId };
  return { video: { schemaVersion: 1, revision, scene: JSON.parse(JSON.stringify(scene)) } };
}

function document(revision: number, page?: number) {
  return {
    canvas: {
      protocol: 'vi-vaduda',
      version: '1.0',
      presentationId: `p${revision}`,
      adapterId: 'com.orbanquel.canvas.document',
      kind: 'document',
      viewId: 'report',
      revision,
      operation: 'present',
      title: 'Report',
      resources: [{ scope: 'session-file', path: 'out/report.pdf' }],
      payload: { format: 'pdf' },
      ...(page && { target: { kind: 'page', number: page } }),
      generatedAt: '2026-08-15T08:00:00Z',
    },
  };
}

test('every result that a conversation has shown opens in a tab, with the last one in front', () => {
  const history = [
    result('1', document(1)),
    result('2', map(2)),
    result('3', map(1)),
    result('4', videos(1, 'b', 'c')),
    result('5', videos(0, 'a')),
    { type: 'message', message: { ...result('6', map(9)).message, isError: true } },
  ];
  const derived = deriveCanvasViews(history, undefined, context);
  expect(derived.views.map(({ id, title }) => [id, title])).toEqual([
    ['report', 'Report'],
    ['geo:flow', 'Flow 2'],
    ['video:a', 'Camera a'],
    ['video:b', 'Camera b'],
    ['video:c', 'Camera c'],
  ]);
  expect(derived.views[0]).toMatchObject({ path: '/projects/roads/out/report.pdf' });
  const compared = derived.views.map((view) => (view.kind === 'video' ? view.compareItem?.id : undefined));
  expect(compared).toEqual([undefined, undefined, undefined, 'c', undefined]);

  const tabs = foldCanvasTabState(EMPTY_CANVAS_TABS, derived);
  expect(tabs).toMatchObject({
    tabIds: ['geo:flow', 'video:a', 'video:b', 'video:c'],
    activeId: 'video:b',
    open: true,
  });
  expect(foldCanvasTabState(tabs, derived)).toBe(tabs);
  const closed = closeCanvasTab(tabs, 'video:b');
  expect(closed.activeId).toBe('video:c');
  // Each new recording comes with a list of all earlier ones.
  const next = deriveCanvasViews([...history, result('7', videos(2, 'a'))], undefined, context);
  expect(foldCanvasTabState(closed, next)).toMatchObject({ tabIds: closed.tabIds, activeId: 'video:a' });
});

test('documents that an agent opens in one go all get a tab, whichever is ready first', () => {
  const results = ['a', 'b', 'c'].map((viewId) => {
    const { canvas } = document(1);
    return result(viewId, { canvas: { ...canvas, viewId, presentationId: viewId } });
  });
  let tabs = EMPTY_CANVAS_TABS;
  for (const ready of ['', 'c', 'ac', 'abc']) {
    const present = results.filter(({ message }) => ready.includes(message.toolCallId));
    tabs = foldCanvasTabState(tabs, deriveCanvasViews(present, undefined, context));
  }
  expect(tabs).toMatchObject({ tabIds: ['c', 'a', 'b'], activeId: 'c' });
});

test('new results change only the views that they concern', () => {
  const history = [result('1', document(1)), result('2', map(1))];
  const { message } = result('3', document(2, 4));
  const running = new ToolExecutions().with({
    toolCallId: '3',
    status: 'completed',
    result: { details: message.details },
  });
  const before = deriveCanvasViews(history, undefined, context);
  const live = deriveCanvasViews(history, running, context);
  expect(live.views[1]).toBe(before.views[1]);
  expect(live.views[0]).toMatchObject({ revision: 2, navigationId: 1, locator: { kind: 'document', page: 4 } });

  const recorded = deriveCanvasViews([...history, { type: 'message', message }], running, context);
  expect(recorded).toEqual(live);
  const cleared = deriveCanvasViews([...history, result('4', map(2, true))], undefined, context);
  expect(cleared.views.map(({ id }) => id)).toEqual(['report']);
  const tabs = foldCanvasTabState(
    foldCanvasTabState(EMPTY_CANVAS_TABS, live),
    mergeCanvasViews(cleared, EMPTY_CANVAS_TABS),
  );
  expect(tabs).toMatchObject({ tabIds: ['report'], activeId: 'report' });
});

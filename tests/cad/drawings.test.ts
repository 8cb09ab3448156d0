import { appendFileSync, copyFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ChatRequest, ModelServer } from '../model-server/model-server.ts';
import { call, openConversation, succeed } from '../support/conversations.ts';
import { openSite, SITE_DRAWING } from '../support/drawn-site.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';
import { hasPythonLibraries } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, type ToolUse, toolDetails, useTools, using } from '../support/tool-use.ts';

describe.skipIf(!hasPythonLibraries)('drawings', () => {
  let server: ModelServer;
  let host: TestHost;
  beforeAll(async () => {
    ({ host, server } = await startScriptedHost());
  });

  test('an agent draws, edits and verifies, and the drawing opens on the canvas', async () => {
    const talk = await openSite(host);
    const text = { op: 'drawText', layer: 'NOTES', position: [0, 0], text: 'North arm', height: 2 };
    const steps = [
      () => enable('com.orbanquel.cad'),
      (): ToolUse => ['cad_draw', { ...SITE_DRAWING, exportPreview: true }],
      ({ fileId, revision, sha256 }: JsonRecord): ToolUse => [
        'cad_draw',
        { kind: 'edit', fileId, baseRevision: revision, expectedSha256: sha256, operations: [text] },
      ],
      ({ fileId }: JsonRecord): ToolUse => ['cad_verify', { fileId, exportPreview: true }],
    ];
    let drawing: JsonRecord = {};
    server.play((request) => {
      drawing = lastResult(request)?.drawing ?? drawing;
      const next = steps.shift();
      return next ? using(next(drawing)) : { text: 'Done.' };
    });
    await talk.say('Draw the site');
    await talk.settled();

    const [, drawn, edited, verified] = toolDetails(talk);
    expect(drawn).toMatchObject({ canvas: { operation: 'present', revision: 1, title: 'Junction 12' }, reused: false });
    expect(edited).toMatchObject({
      canvas: { operation: 'update', revision: 2, title: 'Junction 12 · r2' },
      result: { ok: true },
    });
    expect(verified).toMatchObject({ result: { ok: true, preview: {} } });

    // In the agent's next calls, what the user selected in the drawing takes the place of its id and version.
    const viewId = `cad:${drawing.fileId}`;
    const selection = { kind: 'cad-selection', handles: [], layers: ['NOTES'], count: 0, truncated: false };
    const attachment = { viewId, revision: 2, selection };
    const { context } = await succeed(host, 'POST', `${talk.path}/canvas-contexts`, attachment);
    const { contextId } = context as { contextId: string };
    const uses: ToolUse[] = [
      ['cad_inspect', { contextId }],
      ['cad_draw', { kind: 'edit', contextId, operations: [text] }],
    ];
    const [inspected, repeated] = await useTools(server, talk, uses, { canvasContextIds: [contextId] });
    expect(inspected?.details).toMatchObject({ result: { drawing: { revision: 2 }, summary: { units: 'm' } } });
    expect(repeated?.details).toMatchObject({ canvas: { viewId, revision: 3 } });

    const open = (path: string) =>
      call(host, 'POST', `${talk.path}/canvas-presentations`, {
        adapterId: 'com.orbanquel.canvas.cad',
        resource: { scope: 'session-file', path },
      });
    const first = `cad/${drawing.fileId}/r1.dxf`;
    const earlier = await open(first);
    expect(earlier.body.canvas).toMatchObject({ viewId: `${viewId}@r1`, revision: 1, title: 'Junction 12 · r1' });

    // A file that somebody opens becomes a separate drawing, but only once.
    const file = join(talk.directory, 'site.dxf');
    copyFileSync(join(talk.directory, first), file);
    const opened = await open('site.dxf');
    expect(opened.body.canvas).toMatchObject({ revision: 1, title: 'site.dxf', payload: { units: 'm' } });
    expect((await open('site.dxf')).body.canvas.viewId).toBe(opened.body.canvas.viewId);
    appendFileSync(file, '999\nchanged\n');
    expect((await open('site.dxf')).body.canvas).toMatchObject({ viewId: opened.body.canvas.viewId, revision: 2 });
  });

  test('an agent learns what became of a drawing whose host was killed before it could answer', async () => {
    const talk = await openSite(host);
    const [, drawn] = await useTools(server, talk, [enable('com.orbanquel.cad'), ['cad_draw', SITE_DRAWING]]);
    const { drawing = {} } = (drawn?.details.result ?? {}) as { drawing?: JsonRecord };
    const { fileId, revision, sha256 } = drawing;
    const label = { op: 'drawText', layer: 'NOTES', position: [0, 0], text: 'North arm', height: 2 };
    const edit = { kind: 'edit', fileId, baseRevision: revision, expectedSha256: sha256, operations: [label] };
    server.play([using(['cad_draw', edit])]);
    await talk.say('Label it');
    const jobs = join(talk.directory, '.brelk/cad-jobs');
    await eventually('the engine', () => readdirSync(jobs).length > 0);
    host.process.kill('SIGKILL');
    await host.ended();

    host = await startHost({ home: host.home });
    await host.isReady();
    const workspace = `/api/workspaces/${talk.workspaceId}`;
    const { generation } = await succeed(host, 'GET', `${workspace}/runtime-diagnostics`);
    const recovery = { action: 'stop-owned', generation };
    await eventually(
      'a free workspace',
      async () => (await call(host, 'POST', `${workspace}/runtime-recovery`, recovery)).status === 200,
    );
    const again = await openConversation(host, talk);
    const steps = [
      ({ messages }: ChatRequest): ToolUse => {
        const interrupted = messages.findLast(({ role }) => role === 'tool');
        const [, lookupToolCallId] = /toolCallId: (\S+)/.exec(String(interrupted?.content)) ?? [];
        return ['cad_execution', { action: 'query', lookupToolCallId }];
      },
      (): ToolUse => ['cad_draw', edit],
    ];
    server.play((request) => {
      const next = steps.shift();
      return next ? using(next(request)) : { text: 'Done.' };
    });
    await again.say('What became of it?');
    await again.settled();
    expect(toolDetails(again)).toMatchObject([
      { state: 'failed', error: { commit: 'not_committed' } },
      { result: { ok: true, drawing: { revision: 2 } } },
    ]);
    expect(readdirSync(jobs)).toEqual([]);
  });
});

function lastResult({ messages }: ChatRequest): { drawing?: JsonRecord } | undefined {
  const last = messages.at(-1);
  return last?.role === 'tool' ? JSON.parse(String(last.content)).result : undefined;
}

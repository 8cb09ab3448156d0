/*
 * Runs canvas views end to end against a real host whose model is scripted. Views are opened
 * either by the agent, through the canvas_present tool, or by a direct POST to
 * canvas-presentations. Both give a viewId and a revision, which a POST to canvas-contexts must
 * quote to attach a selection. The resulting context id is sent along with a user turn, and
 * canvas_inspect_context can then read it in that turn. The tests share one host and one model
 * server, but each opens its own conversation.
 */
import { execFile } from 'node:child_process';
import { appendFileSync, mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { beforeAll, expect, test } from 'vitest';
import type { CanvasPresentation } from '../../contracts/canvas.ts';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { call, openConversation, succeed, type Talk } from '../support/conversations.ts';
import { startHost, type TestHost } from '../support/host.ts';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, type ToolUse, useTools } from '../support/tool-use.ts';

let server: ModelServer;
/**
 * Not constant after setup: the first test stops this host and puts a new one in its place, so
 * later tests must read the variable when they run rather than keep an earlier copy.
 */
let host: TestHost;
beforeAll(async () => {
  ({ host, server } = await startScriptedHost());
});

const DOCUMENT = 'com.orbanquel.canvas.document';
const file = (path: string) => ({ adapterId: DOCUMENT, resource: { scope: 'session-file', path } });
/**
 * Makes one canvas_present call per input within a single useTools run and returns the views in
 * input order. It reads only details.canvas, so calls that are expected to be refused go through
 * useTools directly, where the message text can be checked.
 */
async function useCanvas(talk: Talk, ...inputs: JsonRecord[]): Promise<CanvasPresentation[]> {
  const results = await useTools(
    server,
    talk,
    inputs.map((input) => ['canvas_present', input]),
  );
  return results.map(({ details }) => details.canvas as CanvasPresentation);
}

test('an agent shows a report and reads what the user attached from it, but only in that turn', async () => {
  let talk = await openConversation(host);
  const report = join(talk.directory, 'report.md');
  writeFileSync(report, '# Flow');
  // utimesSync takes seconds while the revision is in milliseconds, so 1,000 here becomes the
  // revision 1,000,000 expected below. A fixed time also makes the next step predictable: showing
  // the unchanged file again gives 1,000,001.
  utimesSync(report, 1_000, 1_000);
  await useTools(server, talk, [enable('com.orbanquel.canvas')]);
  const target = { kind: 'search', query: 'Flow' };
  // The relative and the absolute path name the same file, so the second call updates the existing
  // view. The third asks for 'present' explicitly and so isn't turned into an update.
  const shown = await useCanvas(talk, file('report.md'), file(report), { ...file('report.md'), operation: 'present' });
  expect(shown).toMatchObject([
    { operation: 'present', revision: 1_000_000, title: 'report.md', payload: { format: 'markdown' } },
    { operation: 'update', revision: 1_000_001 },
    { operation: 'present', revision: 1_000_001 },
  ]);
  const viewId = String(shown[0]?.viewId);
  // Writing moves the modification time from the fixed value to now, and the next revision has to
  // follow it. Focusing afterwards changes only the target: revision and payload stay those of the
  // update.
  writeFileSync(report, '# Speed');
  const [changed, focused] = await useCanvas(talk, file('report.md'), { viewId, target });
  expect(changed?.revision).toBeGreaterThan(Date.now() - 60_000);
  expect(focused).toMatchObject({ operation: 'focus', revision: changed?.revision, payload: changed?.payload, target });
  const [unmoved] = await useTools(server, talk, [['canvas_present', { viewId, target }]]);
  expect(unmoved?.content[0].text).toContain("markdown files can't open at such a place");

  // Sends no target, yet the context read back below has one, because the host takes it from the
  // focused view. The closure reads talk on each call, so it also works with the conversation
  // reopened after the restart.
  const attach = (revision = focused?.revision) =>
    call(host, 'POST', `${talk.path}/canvas-contexts`, { viewId, revision, selection: { text: 'Speed' } });
  // Revision 1 is out of date, so the selection is refused instead of being tied to content the
  // user wasn't looking at.
  expect(await attach(1)).toMatchObject({ status: 409, body: { error: 'Canvas view revision has changed.' } });
  const { context } = (await attach()).body;
  const contextIds = [context.contextId];
  const [read] = await useTools(server, talk, [['canvas_inspect_context', { contextIds }]], {
    canvasContextIds: contextIds,
  });
  expect(read?.details).toMatchObject({ contexts: [{ ...context, target, selection: { text: 'Speed' } }] });
  // Takes the last user message of the latest model request. Turning it into a string lets the
  // check work whatever the shape of the message content.
  const prompts = JSON.stringify(
    server.requests
      .at(-1)
      ?.messages.filter(({ role }) => role === 'user')
      .at(-1),
  );
  expect(prompts).toContain(`The user explicitly attached Canvas context IDs: ${context.contextId}.`);
  // The same id without canvasContextIds on the turn: having been attached once doesn't carry over
  // to the next turn.
  const [late] = await useTools(server, talk, [['canvas_inspect_context', { contextIds }]]);
  expect(late?.content[0].text).toContain('not attached to the current user turn');

  const { home } = host;
  await host.stop();
  // Starting on the same home keeps the stored data, so what follows shows that the attached ids
  // and the open view, with its revision, outlive the process.
  host = await startHost({ home });
  await host.isReady();
  talk = await openConversation(host, talk);
  const messages = (await talk.snapshot()).snapshot.entries.map(({ message }: JsonRecord) => message);
  const attached = messages.filter((message: JsonRecord | undefined) => message?.canvasContextIds);
  // The array must match in length too, so exactly one message in the history carries context ids.
  expect(attached).toMatchObject([{ canvasContextIds: contextIds, content: 'Go on' }]);
  expect((await attach()).status).toBe(200);
  await useCanvas(talk, { viewId, operation: 'clear' });
  expect((await attach()).status).toBe(404);
  const foreign = await talk.say('Look', { canvasContextIds: ['canvas_context_other'] });
  expect(foreign).toMatchObject({ success: false, error: 'Canvas context not found: canvas_context_other' });
});

test("nothing opens that the user may not see or the canvas can't show", async () => {
  const talk = await openConversation(host);
  // The name has a supported extension, so only the check for a regular file can refuse it.
  mkdirSync(join(talk.directory, 'folder.md'));
  writeFileSync(join(talk.directory, 'data.bin'), '');
  writeFileSync(join(talk.directory, 'a.pdf'), '');
  // The test creates neither of the first two files, yet they must give 403 and not 404: the scope
  // is judged before existence. The entries using a.pdf each change one thing, so the error
  // belongs to that field.
  const refusals: [input: JsonRecord, status: number, error: string][] = [
    [file('../outside.md'), 403, 'File is outside the ordinary workspace file scope.'],
    [file('.brelk/workspace.json'), 403, 'File is outside the ordinary workspace file scope.'],
    [file('missing.md'), 404, 'Workspace file is unavailable.'],
    [file('folder.md'), 400, 'Canvas Session File resource must be a file.'],
    [file('data.bin'), 400, 'Document Canvas supports Markdown, PDF, CSV, DOCX, XLSX and PPTX resources.'],
    [{ ...file('a.pdf'), target: { kind: 'page', number: 0 } }, 400, 'Document Canvas target is invalid.'],
    [{ ...file('a.pdf'), operation: 'open' }, 400, 'Unsupported Canvas operation.'],
    [{ ...file('a.pdf'), adapterId: 'com.example.other' }, 403, 'Canvas adapter is not enabled for this session.'],
    [
      {
        adapterId: DOCUMENT,
        resource: { scope: 'capability', moduleId: 'com.orbanquel.citation', resourceId: 'sv_x' },
      },
      404,
      'Citation SourceVersion has no supported original file.',
    ],
    [{ viewId: 'none' }, 404, 'Canvas view was not found in this session.'],
  ];
  for (const [input, status, error] of refusals) {
    // toEqual compares the whole answer, so a refusal may not carry extra fields in its body.
    expect(await call(host, 'POST', `${talk.path}/canvas-presentations`, input)).toEqual({ status, body: { error } });
  }
});

test('a cited file opens as it was registered, or not at all', async () => {
  const talk = await openConversation(host);
  writeFileSync(join(talk.directory, 'counts.csv'), 'hour,cars\n8,120\n');
  const sources = [{ path: 'counts.csv', contentKind: 'source-only', locator: { kind: 'source' } }];
  // The first two results belong to the enable calls and are skipped.
  const [, , resolved] = await useTools(server, talk, [
    enable('com.orbanquel.canvas'),
    enable('com.orbanquel.citation'),
    ['brelk_resolve_citation', { sources }],
  ]);
  const citations = resolved?.details.citations as CitationEnvelope | undefined;
  const sourceVersionId = citations?.sources[0]?.sourceVersionId;
  const resource = { scope: 'capability', moduleId: 'com.orbanquel.citation', resourceId: sourceVersionId };
  const [shown] = await useCanvas(talk, { adapterId: DOCUMENT, resource });
  expect(shown).toMatchObject({
    revision: 0,
    resources: [resource],
    payload: { format: 'csv', source: { sourceVersionId } },
  });
  // The new text has the same length as the old one (120 becomes 999), so comparing file sizes
  // wouldn't reveal the edit.
  writeFileSync(join(talk.directory, 'counts.csv'), 'hour,cars\n8,999\n');
  const refocus = (operation: string) =>
    call(host, 'POST', `${talk.path}/canvas-presentations`, { viewId: shown?.viewId, operation });
  expect(await refocus('focus')).toMatchObject({
    status: 400,
    body: { error: expect.stringContaining('has changed') },
  });
  // Clearing still works although the source has changed; otherwise the view could no longer be
  // closed.
  expect((await refocus('clear')).status).toBe(200);
});

test.skipIf(!hasPythonLibraries)('what the user points at in a drawing is valid only for that revision', async () => {
  const talk = await openConversation(host);
  const drawing = join(talk.directory, 'plan.dxf');
  // units=6 sets the drawing to metres, which is why a target in 'm' opens below and one in 'mm'
  // is refused. The single line gives the entityCount of 1. The output path comes in as an
  // argument, so it needs no quoting inside the script.
  const script =
    'import ezdxf, sys; d = ezdxf.new(units=6); d.modelspace().add_line((0, 0), (9, 9)); d.saveas(sys.argv[1])';
  // While this process is blocked, it wouldn't notice that the host closes idle connections.
  await promisify(execFile)(pythonFile, ['-c', script, drawing]);
  const input = { adapterId: 'com.orbanquel.canvas.cad', resource: { scope: 'session-file', path: 'plan.dxf' } };
  const target = { kind: 'viewport', center: [1, 1], zoom: 2, units: 'm' };
  const open = (more: JsonRecord) => call(host, 'POST', `${talk.path}/canvas-presentations`, { ...input, ...more });
  expect((await open({ target: { ...target, units: 'mm' } })).body.error).toContain('units differ');
  const { canvas } = (await open({ target })).body;
  expect(canvas).toMatchObject({ kind: 'cad', revision: 1, target, payload: { units: 'm', entityCount: 1 } });

  const { viewId, revision, payload } = canvas;
  const selection = { kind: 'cad-selection', handles: ['2F'], layers: ['0'], count: 1, truncated: false };
  // Keeps the viewId and revision of the first opening. Using it again after the drawing is
  // cleared and reopened therefore also checks that both are still valid.
  const attach = () => succeed(host, 'POST', `${talk.path}/canvas-contexts`, { viewId, revision, target, selection });
  const { context } = await attach();
  // The request contains no drawingSha256; the host adds it to the selection, tying the handles to
  // the exact drawing they were picked from.
  expect(context).toMatchObject({ selection: { ...selection, drawingSha256: payload.sha256 } });
  const contextIds = [context.contextId];
  const inspect: ToolUse[] = [['canvas_inspect_context', { contextIds }]];
  await useTools(server, talk, [enable('com.orbanquel.canvas')]);
  const [read] = await useTools(server, talk, inspect, { canvasContextIds: contextIds });
  expect(read?.details).toMatchObject({ contexts: [context] });
  // This also works if the agent has closed the drawing and the user has opened it again.
  await useCanvas(talk, { viewId, operation: 'clear' });
  await open({ target });
  // The answer isn't used: contextIds below still holds the id from the first attachment.
  await attach();
  // Changes the file's bytes, so its hash no longer matches the one in the context. Reading it is
  // then refused even though the id is attached to this turn.
  appendFileSync(join(talk.directory, payload.path), '999\nedited\n');
  const [changed] = await useTools(server, talk, inspect, { canvasContextIds: contextIds });
  expect(changed?.content[0].text).toContain('attach the drawing again');
});

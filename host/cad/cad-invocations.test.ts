/*
 * Drives `CadInvocations` and `CadService` with a small Python engine and real files, to show what
 * a draw leaves behind when it succeeds, is repeated, is cancelled or is cut off. Files in the
 * workspace steer the engine: it logs each start in `started`, waits as long as `hold` exists and
 * takes false claims from `lie.json`. A dead host is simulated by building new service objects
 * over the same folders, so whatever they know afterwards was read from disk. Each test compares
 * the recorded state of a call with the manifest, the drawing files and the job folders.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { dispatchExecution } from '../util/execution-records.ts';
import { CadInvocations, type DispatchDraw } from './cad-invocations.ts';
import { CadService } from './cad-service.ts';

/**
 * This engine draws anything that it is asked for as files with one line of text. `lie.json` changes what it reports.
 */
const ENGINE = `
import hashlib, json, os, sys, time
job = json.load(open(sys.argv[2]))
request, out, root = job['request'], os.path.join(job['jobDir'], 'out'), job['workspaceRoot']
os.mkdir(out)
open(os.path.join(root, 'started'), 'a').write(request['kind'] + '\\n')
while os.path.exists(os.path.join(root, 'hold')): time.sleep(0.01)
revision = request.get('baseRevision', 0) + 1
folder = 'cad/%s/r%d.' % (request['fileId'], revision)
content = json.dumps(request).encode()
for name in ('dxf', 'png', 'pdf'): open(os.path.join(out, 'r%d.%s' % (revision, name)), 'wb').write(content)
drawing = dict(fileId=request['fileId'], revision=revision, path=folder + 'dxf', sha256=hashlib.sha256(content).hexdigest(),
  bytes=len(content), units='m', extents=None, layerCount=1, entityCount=2)
preview = dict(png=folder + 'png', pdf=folder + 'pdf', width=10, height=10, dpi=72)
lie = os.path.join(root, 'lie.json')
if os.path.exists(lie):
  for name, value in json.load(open(lie)).items(): (preview if name in preview else drawing)[name] = value
result = dict(protocol='brelk-cad', version='1.0', ok=True, dryRun=request['dryRun'], drawing=drawing, preview=preview,
  plan=dict(operationCount=1, matchedCount=0, wouldCreate=1, wouldModify=0, wouldDelete=0), warnings=[], diagnostics=[])
if request['kind'] == 'import':
  source = open(os.path.join(root, request['sourcePath']), 'rb').read()
  result['sourceRefs'] = [dict(kind='dxf', path=request['sourcePath'], sha256=hashlib.sha256(source).hexdigest())]
json.dump(result, sys.stdout)
`;
const FILE_ID = 'plan';

let home: string;
let workspace: string;
let session: { id: string; cwd: string; sessionFile: string; resolvedSessionPlan: { workspace: string } };
let cad: CadService;
let invocations: CadInvocations;
/**
 * The counter isn't reset between tests, so a draw without an explicit id is always a new call.
 */
let calls = 0;

beforeEach(() => {
  home = temporaryFolder();
  workspace = join(home, 'workspace');
  mkdirSync(workspace);
  const sessionFile = join(home, 'history.jsonl');
  writeFileSync(sessionFile, `${JSON.stringify({ type: 'session', id: 'talk', cwd: workspace })}\n`);
  writeFileSync(join(home, 'engine.py'), ENGINE);
  writeFileSync(join(workspace, 'site.dxf'), 'a site');
  session = { id: 'live', cwd: workspace, sessionFile, resolvedSessionPlan: { workspace } };
  startHost();
});

/** A new host knows only what is on the disk. */
function startHost() {
  cad = new CadService({ command: 'python3', args: [] }, join(home, 'engine.py'));
  invocations = new CadInvocations(join(home, 'executions'), home, cad);
}

/**
 * The operation id and the input digest come from the record that `CadInvocations` made, which
 * ties the job to that call.
 */
const dispatch: DispatchDraw = (signal, { request, operationId, inputSha256 }) =>
  cad.draw(session, request, signal, operationId, inputSha256);

function draw(input: JsonRecord, toolCallId = `call-${++calls}`, caller = new AbortController().signal) {
  return invocations.execute(session, { input, toolCallId }, caller, dispatch);
}
const importSite = { kind: 'import', sourcePath: 'site.dxf', fileId: FILE_ID };
const drawingFiles = () => readdirSync(join(workspace, 'cad', FILE_ID)).sort();
/**
 * This throws if the jobs folder doesn't exist, so an empty list means that the folder is there
 * and each job in it was cleared away.
 */
const jobs = () => readdirSync(join(workspace, '.brelk/cad-jobs'));
const manifestFile = () => join(workspace, '.brelk/cad-drawings', FILE_ID, 'manifest.json');
const manifest = () => JSON.parse(readFileSync(manifestFile(), 'utf8'));
const query = (lookupToolCallId: string) => invocations.query(session, { lookupToolCallId });

/**
 * The base revision and its digest are read when this is called. An edit that is built before
 * another one commits is therefore out of date afterwards, which several tests rely on.
 */
function edit(text = 'A') {
  const { currentRevision: baseRevision, revisions } = manifest();
  const operations = [{ op: 'drawText', layer: '0', position: [0, 0], text, height: 1 }];
  return { kind: 'edit', fileId: FILE_ID, baseRevision, expectedSha256: revisions.at(-1).sha256, operations };
}

test('each draw adds a revision, and a repeated call draws nothing', async () => {
  const first = await draw(importSite, 'one');
  expect(first).toMatchObject({
    reused: false,
    result: { canvas: { viewId: 'cad:plan', revision: 1, title: 'plan' } },
  });
  const change = edit();
  const second = await draw(change, 'two');
  expect(second.result).toMatchObject({ canvas: { operation: 'update', revision: 2 }, drawing: { revision: 2 } });
  expect(manifest().revisions[1].parentSha256).toBe(manifest().revisions[0].sha256);
  expect(jobs()).toEqual([]);

  // The new host has nothing in memory, so the reused answer below must come from the stored
  // record.
  startHost();
  expect(await draw(change, 'two')).toEqual({ ...second, reused: true });
  // The same call id with a different input is a conflict, and neither a repetition nor a new
  // draw.
  await expect(draw(edit('B'), 'two')).rejects.toMatchObject({ code: 'cad_operation_conflict', commit: 'unknown' });
  // Four draws were asked for, but the engine started only for the first two.
  expect(readFileSync(join(workspace, 'started'), 'utf8')).toBe('import\nedit\n');

  // A revision that has changed since its commit confirms nothing.
  writeFileSync(join(workspace, 'cad/plan/r2.dxf'), 'other');
  await expect(draw(change, 'two')).rejects.toThrow('CAD execution is unknown');
});

test('who imports a file again learns where its present content and its edits are', async () => {
  await draw(importSite);
  await draw(edit());
  // The file still has the content of revision 1, yet the message names revision 2, so that the
  // caller finds the edits as well.
  await expect(draw(importSite)).rejects.toThrow(/exists: plan, revision 2$/);
  renameSync(join(workspace, 'site.dxf'), join(workspace, 'october.dxf'));
  // Under a new name and without a `fileId` the import goes through, and the existing drawing is
  // mentioned only in a warning.
  const { result } = await draw({ kind: 'import', sourcePath: 'october.dxf' });
  expect(result).toMatchObject({ warnings: [{ message: expect.stringContaining('plan, revision 2') }] });
  writeFileSync(join(workspace, 'site.dxf'), 'the site in November');
  await expect(draw(importSite)).rejects.toThrow('holds something else now');
});

test('equal calls at the same time draw once', async () => {
  const outcomes = await Promise.allSettled([draw(importSite, 'one'), draw(importSite, 'one')]);
  // The second call is rejected instead of sharing the first one's result. The statuses are in the
  // order of the calls, so the first one has to win.
  expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  expect(readFileSync(join(workspace, 'started'), 'utf8')).toBe('import\n');
});

// Even with all 3 files in place the draw counts as not committed, because the manifest still
// names revision 1 as the current one.
test.each([0, 1, 2, 3])('a host that dies with %i of 3 files moved leaves the old revision', async (moved) => {
  await draw(importSite);
  const before = manifest();
  const change = edit();
  await interrupt(change, moved);

  startHost();
  expect(await query('killed')).toMatchObject({ state: 'failed', error: { code: 'cad_not_committed' } });
  expect(drawingFiles()).toEqual(['r1.dxf', 'r1.pdf', 'r1.png']);
  expect(manifest()).toEqual(before);
  expect(jobs()).toEqual([]);
  // The same change is still valid, since its base is revision 1 and that is current again. It
  // runs under a new call id, so the failed record doesn't matter.
  await draw(change);
  expect(manifest().currentRevision).toBe(2);
});

test('a host that dies while the engine runs has changed nothing, and says so', async () => {
  await draw(importSite);
  const change = edit();
  writeFileSync(join(workspace, 'hold'), '');
  // The old host lives on in this process, so its rejection is caught at once. Otherwise it could
  // surface as an unhandled one while the test is busy elsewhere.
  const lost = draw(change, 'killed').catch(() => 'lost');
  // The engine writes to `started` before it looks for `hold`, so this entry proves that it is
  // running and has not yet written any drawing file.
  await expect.poll(() => readFileSync(join(workspace, 'started'), 'utf8')).toContain('edit');
  startHost();
  expect(await query('killed')).toMatchObject({
    state: 'failed',
    error: { code: 'cad_not_committed', commit: 'not_committed', message: expect.stringContaining('interrupted') },
  });
  expect([jobs(), manifest().currentRevision]).toEqual([[], 1]);
  // The job folder is already gone at this point, so an engine that leaves its loop now finds no
  // `out` folder for its files.
  rmSync(join(workspace, 'hold'));
  expect(await lost).toBe('lost');
  await draw(change);
});

test('if the job folder of a draw is gone, nothing is certain once its revision exists', async () => {
  await draw(importSite);
  await interrupt(edit());
  // This also deletes the journal `commit.json`. Revision 2 is in the manifest, but nothing in a
  // job folder links it to the killed call any more.
  rmSync(join(workspace, '.brelk/cad-jobs'), { recursive: true });
  startHost();
  expect(await query('killed')).toMatchObject({ state: 'unknown' });
});

test("a committed drawing counts even if its record can't be written", async () => {
  const records = join(home, 'executions');
  const full: DispatchDraw = async (...call) => {
    const result = await dispatch(...call);
    // The draw has committed by now. With a plain file where the records folder was, nothing can
    // be written below that path until the folder is put back.
    renameSync(records, `${records}-kept`);
    writeFileSync(records, '');
    return result;
  };
  const call = { input: importSite, toolCallId: 'one' };
  const answer = await invocations.execute(session, call, new AbortController().signal, full);
  expect(answer).toMatchObject({ reused: false, result: { ok: true } });
  rmSync(records);
  renameSync(`${records}-kept`, records);
  // The record missed the outcome, so the success has to be worked out from what the draw left in
  // the workspace.
  expect(await query('one')).toMatchObject({ state: 'succeeded', result: { drawing: { revision: 1 } } });
  expect(jobs()).toEqual([]);
});

test('a host that dies once the manifest is written leaves the new revision', async () => {
  await draw(importSite);
  await interrupt(edit());
  startHost();
  expect(await query('killed')).toMatchObject({ state: 'succeeded', result: { drawing: { revision: 2 } } });
  expect(jobs()).toEqual([]);
});

test("an interrupted commit doesn't block any other", async () => {
  await draw(importSite);
  const change = edit();
  await interrupt(change, 2);
  startHost();
  // This edit also starts from revision 1 and so needs the very paths where the interrupted commit
  // left two files.
  await draw(edit('other'));
  expect(manifest().currentRevision).toBe(2);
  // Revision 2 exists now, but it belongs to the other call and must not be credited to the killed
  // one.
  expect(await query('killed')).toMatchObject({ state: 'failed', error: { commit: 'not_committed' } });
  // Six files are three for each of two revisions, so no remains of the interrupted commit are
  // left among them.
  expect(drawingFiles()).toHaveLength(6);
});

test('a file that somebody else put in the place of a new revision is never removed', async () => {
  await draw(importSite);
  const change = edit();
  await interrupt(change, 3);
  // The commit had put its own `r2.dxf` here. With other content in its place, the file can no
  // longer be recognised as the engine's work.
  writeFileSync(join(workspace, 'cad/plan/r2.dxf'), 'mine');
  startHost();
  expect(await query('killed')).toMatchObject({ state: 'unknown' });
  await draw(edit('other'));
  // The next draw needs the name `r2.dxf`, so the foreign file is expected to be kept in a
  // neighbouring folder instead of being overwritten.
  expect(readFileSync(join(workspace, 'cad/plan-earlier/r2.dxf'), 'utf8')).toBe('mine');
  expect(await query('killed')).toMatchObject({ state: 'unknown' });
});

test('of two edits to the same revision one wins, and the other one is told', async () => {
  await draw(importSite);
  // Both edits are built before either runs, so both name revision 1 as their base.
  const [one, other] = [edit('A'), edit('B')];
  const outcomes = await Promise.allSettled([draw(one, 'a'), draw(other, 'b')]);
  const [lost] = outcomes.filter(({ status }) => status === 'rejected') as PromiseRejectedResult[];
  expect(outcomes.filter(({ status }) => status === 'fulfilled')).toHaveLength(1);
  expect(lost?.reason).toMatchObject({ code: 'cad.revision_mismatch', status: 409, commit: 'not_started' });
  expect(lost?.reason.message).toBe('CAD revision mismatch: current r2, request r1');
  const states = await Promise.all(['a', 'b'].map(async (call) => (await query(call)).state));
  // Either edit may win, so the states are sorted before they are compared.
  expect(states.sort()).toEqual(['failed', 'succeeded']);
});

test('a cancelled draw stops, even while it waits for another', async () => {
  await draw(importSite);
  writeFileSync(join(workspace, 'hold'), '');
  const running = draw(edit('A'), 'running');
  await expect.poll(() => readFileSync(join(workspace, 'started'), 'utf8')).toContain('edit');
  const waiting = draw(edit('B'), 'waiting');
  // A call can be cancelled by its id only once it has a record, so this waits until the query
  // finds one.
  await expect.poll(() => invocations.query(session, { lookupToolCallId: 'waiting' })).toBeTruthy();

  // The waiting draw is cancelled first, while the other one still holds it up. In the opposite
  // order it could start running before its own cancellation.
  for (const call of ['waiting', 'running']) {
    const { cancellationRequested } = await invocations.cancel(session, { lookupToolCallId: call });
    expect(cancellationRequested).toBe(true);
    await expect(call === 'waiting' ? waiting : running).rejects.toThrow(/cancelled/);
    expect(await query(call)).toMatchObject({ state: 'cancelled' });
  }
  expect([cad.activeCount, jobs(), manifest().currentRevision]).toEqual([0, [], 1]);
});

test('a draw that the user stops together with the run is cancelled too', async () => {
  writeFileSync(join(workspace, 'hold'), '');
  const run = new AbortController();
  // The signal that `CadInvocations` passes is ignored here, so the abort reaches the draw only
  // through the run and without a call to `cancel`.
  const inRun: DispatchDraw = (_, record) => dispatch(run.signal, record);
  const call = { input: importSite, toolCallId: 'one' };
  const drawing = invocations.execute(session, call, new AbortController().signal, inRun);
  await expect.poll(() => existsSync(join(workspace, 'started'))).toBe(true);
  run.abort();
  await expect(drawing).rejects.toMatchObject({ code: 'cad_cancelled', commit: 'not_committed' });
  expect(await query('one')).toMatchObject({ state: 'cancelled' });
});

test('if no job can start, the record says that nothing ran', async () => {
  const refused: DispatchDraw = () =>
    dispatchExecution(async () => {
      throw new Error('Analysis job capacity reached');
    });
  const call = { input: importSite, toolCallId: 'one' };
  await expect(invocations.execute(session, call, new AbortController().signal, refused)).rejects.toThrow('capacity');
  // `not_started` is a stronger statement than `not_committed`: no job ever ran, so there is
  // nothing to look for in the workspace.
  expect(await query('one')).toMatchObject({ state: 'failed', error: { commit: 'not_started' } });
});

// The engine writes correct files and only its report is false. For an edit of revision 1 the
// honest report is revision 2 with paths below `cad/plan/`. The case without a code checks only
// that nothing was committed.
test.each([
  [{ revision: 3 }, 'cad.engine_result'],
  [{ path: 'cad/plan/r1.dxf' }, 'cad.engine_result'],
  [{ sha256: '0'.repeat(64) }, 'cad.checksum'],
  [{ png: '../r2.png' }, undefined],
  [{ pdf: 'cad/other/r2.pdf' }, 'cad.engine_result'],
])('an engine that claims %j changes nothing', async (lie, code) => {
  await draw(importSite);
  // The lie is planted after the import, which would otherwise be affected by it too.
  writeFileSync(join(workspace, 'lie.json'), JSON.stringify(lie));
  await expect(draw(edit())).rejects.toMatchObject({ commit: 'not_committed', ...(code && { code }) });
  expect([drawingFiles(), manifest().currentRevision, jobs()]).toEqual([['r1.dxf', 'r1.pdf', 'r1.png'], 1, []]);
});

/**
 * Leaves everything as if the host had been killed during a commit, after `moved` files were moved and before the
 * manifest was written. Without a number, it was killed right after writing the manifest.
 */
async function interrupt(change: JsonRecord, moved?: number): Promise<void> {
  // The real draw runs to its end, but its result never reaches `CadInvocations`, so the record
  // stays as it was before the outcome.
  const killed: DispatchDraw = async (...call) => {
    await dispatch(...call);
    // The host is dead, so nobody learns the outcome.
    return new Promise(() => {});
  };
  const before = readFileSync(manifestFile());
  void invocations.execute(session, { input: change, toolCallId: 'killed' }, new AbortController().signal, killed);
  // The first job folder is taken, so no other job may be left over. Before one exists, the empty
  // name gives a path without a journal and the polling goes on.
  const journal = () => join(workspace, '.brelk/cad-jobs', jobs()[0] ?? '', 'commit.json');
  // The expected 2 means that the drawing must be at revision 1 when this helper is called.
  await expect.poll(() => existsSync(journal()) && manifest().currentRevision).toBe(2);
  if (moved === undefined) return;
  // Putting the old bytes back undoes the commit, since the manifest alone decides which revisions
  // exist.
  writeFileSync(manifestFile(), before);
  const { artifacts } = JSON.parse(readFileSync(journal(), 'utf8')) as { artifacts: { path: string }[] };
  expect(artifacts).toHaveLength(3);
  // With `moved` = 1, the first of the three files stays in `cad/plan` and the other two go back
  // to the job's `out` folder, where `cad/plan/r2.png` becomes `r2.png` again.
  for (const { path } of artifacts.slice(moved)) {
    renameSync(join(workspace, path), join(journal(), '../out', path.replace(/^.*\//, '')));
  }
}

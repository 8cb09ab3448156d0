/*
 * Runs the demo service against real folders and a real Python process, with a short script in
 * place of the analysis. Each test gets a fresh workspace and its own copy of the demo data, while
 * the script and its outcome are chosen through `service`. The usual path is `prepare`, `execute`
 * and `getRun`. Several tests create a second service over the same workspace, which stands for a
 * restarted host, since what survives is what the first one stored. The tests need `python3` on
 * the path.
 */
import { cpSync, existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { beforeEach, expect, test } from 'vitest';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { type DemoSession, UrbanRailVitalityDemoService } from './urban-rail-vitality-demo-service.ts';

const DEMO = fileURLToPath(new URL('../../modules/official/urban-rail-vitality/demo', import.meta.url));
const moduleId = 'com.orbanquel.urban-rail-vitality';

/** This script takes the place of the analysis and writes the files that the test names. */
const SCRIPT = `
import hashlib, json, sys, time
request = json.load(open(sys.argv[2]))
folder = request["stagingDirectory"]
OUTCOME
outputs = []
for kind, name, value in (
    ("station_results", "station_results.json", {"schemaVersion": 1, "stations": [{}] * stations, "summary": "all"}),
    ("map_layers", "map_layers.geojson", {"type": "FeatureCollection", "features": []}),
):
    text = json.dumps(value)
    open(f"{folder}/{name}", "w").write(text)
    outputs.append({"type": kind, "file": name, "sha256": hashlib.sha256(text.encode()).hexdigest()})
json.dump({**request, "outputs": outputs}, open(f"{folder}/result-manifest.json", "w"))
`;

let session: DemoSession;
let asset: string;
beforeEach(() => {
  asset = temporaryFolder();
  // A copy, because a test below overwrites one of the files and must not change the data of the
  // module.
  cpSync(join(DEMO, 'data'), asset, { recursive: true });
  const plan = {
    modules: [{ id: moduleId }],
    assets: [{ id: 'data:urban-rail-vitality-demo', moduleId, path: asset }],
  };
  session = {
    cwd: temporaryFolder(),
    workspaceId: 'w',
    conversationId: 'c',
    resolvedSessionPlan: plan as unknown as ResolvedSessionPlan,
  };
});

/**
 * The outcome is Python code inserted before the outputs are written. It must set `stations` if
 * the script is to get that far. The default of 14 matches the number of stations in the demo
 * data, which the check of the results requires.
 */
function service(outcome = 'stations = 14') {
  const script = join(temporaryFolder(), 'script.py');
  writeFileSync(script, SCRIPT.replace('OUTCOME', outcome));
  const python = { command: 'python3', args: [] };
  return new UrbanRailVitalityDemoService(python, join(DEMO, 'configs', 'demo-config.json'), script);
}

/**
 * The request id alone distinguishes requests, so using the same one again means repeating the
 * request.
 */
const request = (requestId: string) => ({ schemaVersion: 1 as const, requestId, profile: 'demo' as const });
const never = new AbortController().signal;

test('a run that lost its host or got no job ends, and the next one can begin', async () => {
  const first = service();
  const { run } = await first.prepare(session, request('the-first'));
  // Preparing is enough to occupy the workspace; the first run hasn't been executed at this point.
  await expect(first.prepare(session, request('the-second'))).rejects.toMatchObject({ code: 'urban_demo_run_active' });

  // The new service has no job for the stored run, so it can't say how the run ended and reports
  // `unknown`.
  const restarted = service();
  expect(await restarted.getRun(session, run.runId)).toMatchObject({
    executionStatus: 'unknown',
    error: { code: 'urban_demo_job_state_lost' },
  });
  const next = await restarted.prepare(session, request('the-second'));
  // Stands for a job that was refused before `execute` could start, the case that the prepare
  // route handles in its `catch`.
  restarted.abandon(session, next.run.runId, new Error('Analysis job capacity reached'));
  expect(await restarted.getRun(session, next.run.runId)).toMatchObject({
    executionStatus: 'failed',
    error: { message: 'Analysis job capacity reached' },
  });
  // Shows that a failed run, like the unknown one before it, no longer blocks the next.
  await expect(restarted.prepare(session, request('the-third'))).resolves.toMatchObject({ idempotent: false });
});

test("a run that couldn't be recorded completely blocks nobody", async () => {
  const demo = service();
  const obstacle = join(session.cwd, '.brelk', 'urban-rail-vitality', 'request-index');
  mkdirSync(dirname(obstacle), { recursive: true });
  // A plain file where the service needs a folder makes storing the request fail partway through
  // `prepare`.
  writeFileSync(obstacle, '');
  await expect(demo.prepare(session, request('the-first'))).rejects.toThrow();
  rmSync(obstacle);
  // The same request id is used on purpose: `idempotent: false` shows that the failed attempt
  // isn't taken for an existing run.
  await expect(demo.prepare(session, request('the-first'))).resolves.toMatchObject({ idempotent: false });
});

test('a run whose results were complete when its host ended counts as succeeded', async () => {
  const first = service();
  const { run } = await first.prepare(session, request('the-first'));
  await first.execute(session, run.runId, never);
  const record = join(session.cwd, '.brelk', 'urban-rail-vitality', 'runs', run.runId, 'run.json');
  // Puts the record back to `running` while the results stay in their folder, as if the host had
  // ended just before it recorded the success.
  writeFileSync(record, JSON.stringify({ ...run, executionStatus: 'running' }));
  // The summary `all` comes from the script's station results, so the record was completed from
  // the files.
  expect(await service().getRun(session, run.runId)).toMatchObject({
    executionStatus: 'succeeded',
    qualityGate: 'warning',
    qualitySummary: 'all',
  });
});

// The first script exits with status 0, so the missing manifest is what fails; `sys.exit` with a
// text exits with status 1. The third changes the run id that the manifest copies from the
// request, and the fourth writes 13 stations where 14 are expected.
test.each([
  ['leaves no manifest', 'sys.exit()', 'ENOENT'],
  ['ends with an error', 'sys.exit("No stations")', 'urban_demo_execution_failed'],
  ['answers another run', 'stations = 14; request["runId"] = "other"', 'urban_demo_manifest_mismatch'],
  ['forgets a station', 'stations = 13', 'urban_demo_output_invalid'],
])('a script that %s produces no results', async (_, outcome, code) => {
  const demo = service(outcome);
  const { run } = await demo.prepare(session, request('the-first'));
  await expect(demo.execute(session, run.runId, never)).rejects.toThrow();
  expect(await demo.getRun(session, run.runId)).toMatchObject({ executionStatus: 'failed', error: { code } });
  // Rejected output must not reach the results folder, where a manifest would make the run look
  // complete.
  expect(existsSync(join(session.cwd, 'results', 'demo-vitality', run.runId))).toBe(false);
});

test('a run that was stopped says that its end is unconfirmed', async () => {
  // The script marks its start with a file and then sleeps far longer than the test needs, so it
  // can't finish before it is stopped.
  const demo = service('open(f"{folder}/begun", "w"); time.sleep(60)');
  const { run } = await demo.prepare(session, request('the-first'));
  const stop = new AbortController();
  const running = demo.execute(session, run.runId, stop.signal);
  const begun = join(session.cwd, '.brelk', 'urban-rail-vitality', 'runs', run.runId, 'staging', 'begun');
  // Waits until the process is really running. Stopping earlier could test a run whose script
  // never began.
  await expect.poll(() => existsSync(begun)).toBe(true);
  stop.abort();
  await expect(running).rejects.toThrow('Analysis cancelled');
  expect(await demo.getRun(session, run.runId)).toMatchObject({
    executionStatus: 'unknown',
    stage: 'cancelled_unconfirmed',
  });
});

test("changed data isn't analysed", async () => {
  // The new text has a wrong header as well, so the expected message also shows that integrity is
  // checked before the columns.
  writeFileSync(join(asset, 'demo_poi.csv'), 'poi_id\n');
  await expect(service().listDatasets(session)).rejects.toThrow('Asset integrity mismatch: demo_poi.csv');
});

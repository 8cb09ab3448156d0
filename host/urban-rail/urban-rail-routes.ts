/*
 * Registers the tool routes that list the demo data, start a run and query it. Starting answers at
 * once with 202 while the analysis continues as a session job, so its outcome is learned through
 * later queries. Both routes meet in the stored run: `prepare` creates it, the job updates it, and
 * `query` reads it. For a succeeded run, the query also registers the result files as evidence.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { UrbanDemoCreateRunRequest, UrbanDemoRunEnvelope } from '../../contracts/urban-rail-vitality-demo.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { messageOf } from '../../node/failure.ts';
import type { ServerRouter } from '../http/router.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { registerToolRoute, type ToolCall, type ToolRouteServices } from '../sessions/tool-route.ts';
import { resultsPath } from './demo-results.ts';
import type { UrbanRailVitalityDemoService } from './urban-rail-vitality-demo-service.ts';

export interface UrbanRailRouteServices extends ToolRouteServices {
  urbanRailVitality: UrbanRailVitalityDemoService;
  citation: {
    resolve(session: PiRpcSession, sources: readonly unknown[]): Promise<unknown>;
  };
}

/** The tools with which an agent shows the demo of station vitality. */
export function registerUrbanRailRoutes(router: ServerRouter<UrbanRailRouteServices>): void {
  registerToolRoute(router, 'urban-rail-vitality/datasets', {
    service: 'urbanRailVitality',
    toolId: 'urban.list-datasets',
    failure: { code: 'urban_dataset_list_failed', phase: 'host', commit: 'not_started' },
    run: ({ deps, session }) => deps.urbanRailVitality.listDatasets(session),
  });
  registerToolRoute(router, 'urban-rail-vitality/prepare', {
    service: 'urbanRailVitality',
    toolId: 'urban.run-analysis',
    status: 202,
    failure: { code: 'urban_run_prepare_failed', phase: 'prepare', commit: 'not_started' },
    async run({ deps, session, input }) {
      const service = deps.urbanRailVitality;
      // The tool's contract has already been checked.
      const request = input as unknown as UrbanDemoCreateRunRequest;
      const { run, idempotent, response } = await service.prepare(session, request);
      // A repeated request gets its response without a second job, so the same run isn't executed
      // twice.
      if (!idempotent) {
        // The promise isn't awaited, so the response doesn't wait for the analysis. The `catch`
        // also keeps a rejected job from becoming an unhandled rejection.
        deps.sessions
          .runJob(session.id, (signal) => service.execute(session, run.runId, signal))
          // Failures during the run are in its record. But if the run got no job, that has to be recorded here.
          .catch((error) => service.abandon(session, run.runId, error));
      }
      return response;
    },
  });
  registerToolRoute(router, 'urban-rail-vitality/query', {
    service: 'urbanRailVitality',
    toolId: 'urban.query-run',
    failure: { code: 'urban_run_query_failed', phase: 'query', commit: 'unknown' },
    async run(call) {
      const { runId, stationId } = call.input;
      const run = await call.deps.urbanRailVitality.getRun(call.session, String(runId ?? ''));
      // Narrowing affects just the answer; the status and evidence below still come from the whole
      // run.
      const narrowed = typeof stationId === 'string' && stationId !== '' ? withOneStation(run, stationId) : run;
      // For a run in another state the condition gives `false`, whose spread adds no fields.
      return { run: narrowed, ...(run.executionStatus === 'succeeded' && (await cited(call, run.runId))) };
    },
  });
}

/**
 * Returns the run unchanged while it has no list of stations. An unknown station gives an empty
 * list and no error.
 */
function withOneStation(run: UrbanDemoRunEnvelope, stationId: string): UrbanDemoRunEnvelope {
  const results = asRecord(run.results);
  if (!Array.isArray(results?.stations)) return run;
  const stations = results.stations.filter((station) => asRecord(station)?.stationId === stationId);
  // Copies the run and its results, so the object that the service returned keeps all its
  // stations.
  return { ...run, results: { ...results, stations } };
}

/** If evidence can't be registered, the results are still valid. */
async function cited({ deps, session }: ToolCall<UrbanRailRouteServices>, runId: string): Promise<JsonRecord> {
  // The run id is part of each path and title, so evidence from different runs stays distinct.
  const evidence = [
    ['report.md', '城市轨道交通空间活力 Demo 报告'],
    ['station_results.json', '城市轨道交通空间活力站点结果'],
    ['map_layers.geojson', '城市轨道交通空间活力地图'],
  ].map(([file, title]) => ({
    path: `${resultsPath(runId)}/${file}`,
    title: `${title} · ${runId}`,
    locator: { kind: 'source' },
    contentKind: 'result',
  }));
  try {
    return { citations: await deps.citation.resolve(session, evidence) };
  } catch (error) {
    // The error ends here as a log entry and a warning, because throwing would turn a successful
    // query into a failed one.
    logHostError('urban_demo_evidence_failed', error, { runId });
    return { citationWarning: `分析完成，但依据登记失败：${messageOf(error)}` };
  }
}

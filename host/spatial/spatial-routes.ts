/*
 * Registers three tool routes: one prepares a spatial analysis, one runs it, and one queries or
 * cancels an execution. The functions keep no state of their own and leave the records to
 * `spatialInvocations`. An analysis passes from the request through `execute` and `runJob` to the
 * spatial service, and its result gains citations before it is returned. Each route declares its
 * own failure, so that one which never started differs from one whose outcome is unknown.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { SpatialAnalysisResult } from '../../contracts/spatial.ts';
import { Failure, messageOf } from '../../node/failure.ts';
import type { ServerRouter } from '../http/router.ts';
import { withRequestSignal } from '../processes/request-signal.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { registerToolRoute, type ToolCall, type ToolRouteServices } from '../sessions/tool-route.ts';
import { dispatchExecution } from '../util/execution-records.ts';
import type { SpatialAnalysisService } from './spatial-analysis-service.ts';
import type { SpatialInvocations } from './spatial-invocations.ts';

export interface SpatialRouteServices extends ToolRouteServices {
  spatial: SpatialAnalysisService;
  spatialInvocations: SpatialInvocations;
  citation: {
    registerSpatialResult(session: PiRpcSession, result: SpatialAnalysisResult): Promise<unknown>;
  };
}

type SpatialCall = ToolCall<SpatialRouteServices>;

/** The tools with which an agent analyses places. */
export function registerSpatialRoutes(router: ServerRouter<SpatialRouteServices>): void {
  registerToolRoute(router, 'spatial/prepare', {
    service: 'spatial',
    failure: { code: 'spatial_prepare_failed', phase: 'prepare', commit: 'not_started' },
    failureDetails: () => ({ phase: 'prepare' }),
    async run({ deps, session, input, toolCallId, operationId }) {
      const record = await deps.spatialInvocations.prepare(session, { input, toolCallId, operationId });
      return { operationId: record.operationId, state: record.state };
    },
  });
  registerToolRoute(router, 'spatial/analyze', {
    service: 'spatial',
    failure: { code: 'spatial_result_unknown', phase: 'host', commit: 'unknown' },
    failureDetails(error, toolCallId) {
      // An error that is no record leaves both fields undefined, and `toolCallId` still identifies
      // the call.
      const { operationId, field } = asRecord(error) ?? {};
      return { toolCallId, operationId, field };
    },
    async run(call) {
      const outcome = await analyze(call);
      // Citation starts after the analysis has resolved, so a failed analysis registers no
      // evidence. The spread adds either `citations` or `citationWarning`.
      return { ...outcome, ...(await cited(call, outcome.result)) };
    },
  });
  registerToolRoute(router, 'spatial/execution', {
    service: 'spatial',
    toolId: 'spatial.execution',
    failure: { code: 'spatial_query_failed', phase: 'confirmation', commit: 'unknown' },
    failureDetails: () => ({ phase: 'confirmation', commit: 'unknown' }),
    async run({ deps, session, input }) {
      const { action } = input;
      // `action` picks the method by name below, so without this check the input could reach other
      // members such as `prepare`.
      if (action !== 'query' && action !== 'cancel') throw new Failure('Expected query or cancel');
      const execution: JsonRecord = { ...(await deps.spatialInvocations[action](session, input)) };
      const { operationId, state, jobId, result, error, cancellationRequested } = execution;
      return { operationId, state, jobId, result, error, cancellationRequested };
    },
  });
}

/**
 * Three signals are nested here: `gone` comes from the request, `execute` turns it into `signal`
 * for the job, and `runJob` hands `jobSignal` to the analysis.
 */
function analyze({ req, res, deps, session, input, toolCallId, operationId }: SpatialCall) {
  const call = { input, toolCallId, operationId };
  return withRequestSignal(req, res, (gone) =>
    deps.spatialInvocations.execute(session, call, gone, (signal, analysisId, onJob, request) =>
      dispatchExecution((begun) =>
        deps.sessions.runJob(
          session.id,
          (jobSignal) => {
            // Called inside the job's function, so a `runJob` that rejects before it invokes this
            // function reports no beginning.
            begun();
            return deps.spatial.analyze(session, input, jobSignal, analysisId, request);
          },
          signal,
          onJob,
        ),
      ),
    ),
  );
}

/** If evidence can't be registered, the result is still valid. */
async function cited({ deps, session }: SpatialCall, result: SpatialAnalysisResult): Promise<JsonRecord> {
  try {
    return { citations: await deps.citation.registerSpatialResult(session, result) };
  } catch (error) {
    return { citationWarning: `分析完成，依据登记失败：${messageOf(error)}` };
  }
}

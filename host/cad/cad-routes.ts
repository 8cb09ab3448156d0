/*
 * Connects the four drawing tools of an agent to the services that carry them out. Inspecting and
 * verifying run directly as jobs of the session, while a draw first passes through the
 * invocations, which supply the record that the job then works from. The execution tool looks up
 * or cancels such a recorded draw later.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ServerRouter } from '../http/router.ts';
import { withRequestSignal } from '../processes/request-signal.ts';
import { commitByStatus, registerToolRoute, type ToolCall, type ToolRouteServices } from '../sessions/tool-route.ts';
import { dispatchExecution } from '../util/execution-records.ts';
import type { CadInvocations } from './cad-invocations.ts';
import type { CadService } from './cad-service.ts';

export interface CadRouteServices extends ToolRouteServices {
  cad: CadService;
  cadInvocations: CadInvocations;
}

type CadCall = ToolCall<CadRouteServices>;

/** The tools with which an agent works on drawings. */
export function registerCadRoutes(router: ServerRouter<CadRouteServices>): void {
  registerTool(router, 'inspect', async (call) => ({
    result: await asJob(call, (signal) => call.deps.cad.inspect(call.session, call.input, signal)),
  }));
  registerTool(router, 'verify', async (call) => ({
    result: await asJob(call, (signal) => call.deps.cad.verify(call.session, call.input, signal)),
  }));
  // The outcome is spread instead of wrapped in result, because execute already returns the result
  // next to fields such as operationId.
  registerTool(router, 'draw', ({ req, res, deps, session, input, toolCallId, contractVersion }) =>
    withRequestSignal(req, res, async (gone) => ({
      ...(await deps.cadInvocations.execute(session, { input, toolCallId, contractVersion }, gone, (signal, record) =>
        dispatchExecution((begun) =>
          deps.sessions.runJob(
            session.id,
            (jobSignal) => {
              // Called only once the job runs, so that a failure to start the job can be told from
              // a failure of the draw.
              begun();
              // Draws the recorded request, not the raw input: its fileId is already decided, and
              // the digest makes draw refuse a source that has changed since.
              const { request, operationId, inputSha256 } = record;
              return deps.cad.draw(session, request, jobSignal, operationId, inputSha256);
            },
            signal,
          ),
        ),
      )),
    })),
  );
  registerTool(router, 'execution', async ({ deps, session, input }) => {
    // Any action other than cancel counts as a query.
    const work = input.action === 'cancel' ? 'cancel' : 'query';
    const execution: JsonRecord = { ...(await deps.cadInvocations[work](session, input)) };
    // Picks out what the agent may see; other members of the record, such as the request, stay in
    // the host.
    const { operationId, state, result, error, cancellationRequested } = execution;
    return { operationId, state, result, error, cancellationRequested };
  });
}

function registerTool(
  router: ServerRouter<CadRouteServices>,
  name: string,
  run: (call: CadCall) => Promise<JsonRecord>,
): void {
  registerToolRoute(router, `cad/${name}`, {
    service: 'cad',
    toolId: `cad.${name}`,
    failure: { code: 'cad_request_failed', phase: 'host', commit: commitByStatus },
    // An error that carries an operationId passes it on, so the agent can ask the execution tool
    // about that draw.
    failureDetails: (error) => ({ operationId: asRecord(error)?.operationId }),
    run,
  });
}

function asJob<Result>(
  { req, res, deps, session }: CadCall,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  return withRequestSignal(req, res, (gone) => deps.sessions.runJob(session.id, work, gone));
}

import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { SERVICE_DEFINITIONS, type SessionService } from '../sessions/session-services.ts';
import { failureCode } from '../util/failure.ts';
import { resolveServiceSession } from './conversation-access.ts';
import type { ApiRouteServices, ServerRouter } from './router.ts';

/**
 * The road of a call that an agent's extension makes: body, session and token, input against the approved contract, the
 * service's work, and an answer that always says whether something was changed.
 */

/** Whether the work behind a failed call left anything: nothing ran, nothing was kept, or nobody can tell. */
export type CommitState = 'not_started' | 'not_committed' | 'unknown';

export interface ToolCall {
  req: IncomingMessage;
  res: ServerResponse;
  deps: ApiRouteServices;
  session: PiRpcSession;
  /** As the extension sent it, its session, token and call id included. */
  body: JsonRecord;
  /** What the tool was given, once it fits the approved contract; the whole body for tools without one. */
  input: JsonRecord;
}

export interface ToolRoute {
  service: SessionService;
  /** The tool whose contract the input must fit: the module's primary one, a named one, or none. */
  contract: 'primary' | 'none' | { toolId: string };
  /** Stands in for what a failure doesn't say of itself. */
  failure: { code: string; phase: string; commit: CommitState | ((status: number) => CommitState) };
  /** Further members of a failure's answer. */
  failureDetails?: (error: unknown, body: JsonRecord) => JsonRecord;
  /** Gives the answer's members; the call's id is added. */
  run: (call: ToolCall) => Promise<JsonRecord> | JsonRecord;
  status?: number;
}

/** For the tools that change nothing when they refuse, and may have changed something when they break. */
export function commitByStatus(status: number): CommitState {
  return status >= 400 && status < 500 ? 'not_started' : 'unknown';
}

export function registerToolRoute(router: ServerRouter, path: string, route: ToolRoute): void {
  router.post(`/api/internal/${path}`, async ({ req, res, deps }) => {
    let body: JsonRecord = {};
    try {
      body = asRecord(await deps.readBody(req)) ?? {};
      const session = resolveServiceSession(res, body, deps, route.service);
      if (!session) return;
      const input = await toolInput(route, body, deps);
      const answer = await route.run({ req, res, deps, session, body, input });
      const { toolCallId } = body;
      deps.json(res, route.status ?? 200, toolCallId === undefined ? answer : { ...answer, toolCallId });
    } catch (error) {
      const status = deps.errorStatus(error);
      deps.json(res, status, {
        ...serviceFailure(route.failure, error, status, deps.errorMessage(error)),
        ...route.failureDetails?.(error, body),
      });
    }
  });
}

function toolInput({ contract, service }: ToolRoute, body: JsonRecord, deps: ApiRouteServices): Promise<JsonRecord> {
  if (contract === 'none') return Promise.resolve(body);
  const toolId = contract === 'primary' ? undefined : contract.toolId;
  return deps.validateToolRequest(SERVICE_DEFINITIONS[service].moduleId, body, toolId);
}

function serviceFailure(defaults: ToolRoute['failure'], error: unknown, status: number, message: string): JsonRecord {
  const { phase, commit } = asRecord(error) ?? {};
  const unsaid = typeof defaults.commit === 'function' ? defaults.commit(status) : defaults.commit;
  return {
    error: message,
    code: failureCode(error) ?? defaults.code,
    phase: phase ?? defaults.phase,
    commit: commit ?? unsaid,
  };
}

import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../node/failure.ts';
import type { HttpServices, ServerRouter } from '../http/router.ts';
import { type ConversationAccess, resolveServiceSession } from './conversation-access.ts';
import type { LiveSessionManager } from './live-session-manager.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';
import { SERVICE_DEFINITIONS, type SessionService } from './session-services.ts';

/**
 * How calls from an agent's extensions are handled: reading the body, checking session and token, checking the input
 * against the approved contract, doing the work, and answering in a way that always says whether anything was changed.
 */

/** Whether a failed call has changed anything: nothing ran, nothing was kept, or it is uncertain. */
export type CommitState = 'not_started' | 'not_committed' | 'unknown';

/** What every call needs. A service's own routes add what they work with. */
export interface ToolRouteServices extends ConversationAccess {
  sessions: Pick<LiveSessionManager, 'get' | 'runJob'>;
  /** Returns the tool's own input if it fits the contract approved by this build, and throws otherwise. */
  validateToolRequest(moduleId: string, body: unknown, toolId?: string): Promise<JsonRecord>;
}

export interface ToolCall<Services extends ToolRouteServices> {
  req: IncomingMessage;
  res: ServerResponse;
  deps: HttpServices & Services;
  session: PiRpcSession;
  /** The tool's input, after it was checked against the approved contract. */
  input: JsonRecord;
  /** The agent's id for the call. A repeated call has the same one. */
  toolCallId: string | undefined;
  /** The version of the contract in the conversation's module. */
  contractVersion: string | undefined;
  /** The execution that this call continues, if an earlier call prepared one. */
  operationId: string | undefined;
}

/** Used for members that a failure doesn't have itself. */
interface FailureDefaults {
  code: string;
  phase: string;
  commit: CommitState | ((status: number) => CommitState);
}

export interface ToolRoute<Services extends ToolRouteServices> {
  service: SessionService;
  /** The tool whose contract the input must fit. By default, this is the primary one of the service's module. */
  toolId?: string;
  /** Refuses mistakes that agents often make, with a better explanation than the contract gives. */
  precheck?: (input: JsonRecord) => void;
  failure: FailureDefaults;
  /** Returns further members for the answer to a failed call. */
  failureDetails?: (error: unknown, toolCallId: unknown) => JsonRecord;
  /** Returns the members of the answer. The id of the call is added. */
  run: (call: ToolCall<Services>) => Promise<JsonRecord> | JsonRecord;
  status?: number;
}

/**
 * Returns the tool's own input: what an extension sends, without the members that identify the call and its contract.
 */
export function toolInput(body: JsonRecord): JsonRecord {
  const { sessionId: _, token: __, toolCallId: ___, contractVersion: ____, ...input } = body;
  return input;
}

/** For tools that change nothing if they refuse a call, but may have changed something if they break. */
export function commitByStatus(status: number): CommitState {
  return status >= 400 && status < 500 ? 'not_started' : 'unknown';
}

/**
 * Adds the route of one tool. The service gets the checked input, but never the body, which contains the session's
 * token:
 *
 *     registerToolRoute(router, 'canvas/inspect', {
 *       service: 'canvas',
 *       toolId: 'canvas.inspect',
 *       failure: { code: 'canvas_request_failed', phase: 'host', commit: commitByStatus },
 *       run: async ({ deps, session, input }) => ({ contexts: await deps.canvas.inspectContexts(session, input.contextIds) }),
 *     });
 */
export function registerToolRoute<Services extends ToolRouteServices>(
  router: ServerRouter<Services>,
  path: string,
  route: ToolRoute<Services>,
): void {
  const { service, toolId, precheck, run, failure, failureDetails, status = 200 } = route;
  router.postFromAgent(`/api/internal/${path}`, async ({ req, res, deps }) => {
    let body: JsonRecord = {};
    try {
      body = asRecord(await deps.readBody(req)) ?? {};
      const session = await resolveServiceSession(res, body, deps, service);
      if (!session) return;
      precheck?.(toolInput(body));
      const input = await deps.validateToolRequest(SERVICE_DEFINITIONS[service].moduleId, body, toolId);
      const toolCallId = textOf(body.toolCallId);
      const contractVersion = textOf(body.contractVersion);
      const operationId = textOf(body.operationId);
      const answer = await run({ req, res, deps, session, input, toolCallId, contractVersion, operationId });
      deps.json(res, status, toolCallId === undefined ? answer : { ...answer, toolCallId });
    } catch (error) {
      const failed = deps.errorStatus(error);
      deps.json(res, failed, {
        ...serviceFailure(failure, error, failed, deps.errorMessage(error)),
        ...failureDetails?.(error, body.toolCallId),
      });
    }
  });
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function serviceFailure(defaults: FailureDefaults, error: unknown, status: number, message: string): JsonRecord {
  const { phase, commit } = asRecord(error) ?? {};
  const unsaid = typeof defaults.commit === 'function' ? defaults.commit(status) : defaults.commit;
  return {
    error: message,
    code: failureCode(error) ?? defaults.code,
    phase: phase ?? defaults.phase,
    commit: commit ?? unsaid,
  };
}

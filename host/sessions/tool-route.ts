import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../node/failure.ts';
import type { HttpServices, ServerRouter } from '../http/router.ts';
import { type ConversationAccess, resolveServiceSession } from './conversation-access.ts';
import type { LiveSessionManager } from './live-session-manager.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';
import { SERVICE_DEFINITIONS, type SessionService } from './session-services.ts';

/**
 * The road of a call that an agent's extension makes: body, session and token, input against the approved contract, the
 * service's work, and an answer that always says whether something was changed.
 */

/** Whether the work behind a failed call left anything: nothing ran, nothing was kept, or nobody can tell. */
export type CommitState = 'not_started' | 'not_committed' | 'unknown';

/** What the road of every call needs; a service's own routes add what they work with. */
export interface ToolRouteServices extends ConversationAccess {
  sessions: Pick<LiveSessionManager, 'get' | 'runJob'>;
  /** The tool's own input, once it fits the contract that this build approves; fails otherwise. */
  validateToolRequest(moduleId: string, body: unknown, toolId?: string): Promise<JsonRecord>;
}

export interface ToolCall<Services extends ToolRouteServices> {
  req: IncomingMessage;
  res: ServerResponse;
  deps: HttpServices & Services;
  session: PiRpcSession;
  /** What the tool was given, once it fits the approved contract. */
  input: JsonRecord;
  /** The agent's name for the call; a repeated call has the same one. */
  toolCallId: string | undefined;
  /** The version of the contract that the conversation's module has. */
  contractVersion: string | undefined;
  /** The execution that the call goes on with, where an earlier call has prepared it. */
  operationId: string | undefined;
}

/** Stands in for what a failure doesn't say of itself. */
interface FailureDefaults {
  code: string;
  phase: string;
  commit: CommitState | ((status: number) => CommitState);
}

export interface ToolRoute<Services extends ToolRouteServices> {
  service: SessionService;
  /** The tool whose contract the input must fit; the primary one of the service's module where none is named. */
  toolId?: string;
  /** Refuses mistakes that agents often make, in better words than the contract has. */
  precheck?: (input: JsonRecord) => void;
  failure: FailureDefaults;
  /** Further members of a failure's answer. */
  failureDetails?: (error: unknown, toolCallId: unknown) => JsonRecord;
  /** Gives the answer's members; the call's id is added. */
  run: (call: ToolCall<Services>) => Promise<JsonRecord> | JsonRecord;
  status?: number;
}

/** The tool's own input: what an extension sends, without the members that identify the call and its contract. */
export function toolInput(body: JsonRecord): JsonRecord {
  const { sessionId: _, token: __, toolCallId: ___, contractVersion: ____, ...input } = body;
  return input;
}

/** For the tools that change nothing when they refuse, and may have changed something when they break. */
export function commitByStatus(status: number): CommitState {
  return status >= 400 && status < 500 ? 'not_started' : 'unknown';
}

/**
 * Adds the route of one tool. The service is handed the checked input, and never the body, which holds the session's token:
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
      const session = resolveServiceSession(res, body, deps, service);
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

import type { IncomingMessage, ServerResponse } from 'node:http';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { HttpServices, ServerRouter } from '../http/router.ts';
import { failureCode } from '../util/failure.ts';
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
  /** As the extension sent it, its session, token and call id included. */
  body: JsonRecord;
  /** What the tool was given, once it fits the approved contract; the whole body for tools without one. */
  input: JsonRecord;
}

/** The tool whose contract the input must fit: the module's primary one, a named one, or none. */
type ToolContract = 'primary' | 'none' | { toolId: string };

/** Stands in for what a failure doesn't say of itself. */
interface FailureDefaults {
  code: string;
  phase: string;
  commit: CommitState | ((status: number) => CommitState);
}

export interface ToolRoute<Services extends ToolRouteServices> {
  service: SessionService;
  contract: ToolContract;
  failure: FailureDefaults;
  /** Further members of a failure's answer. */
  failureDetails?: (error: unknown, body: JsonRecord) => JsonRecord;
  /** Gives the answer's members; the call's id is added. */
  run: (call: ToolCall<Services>) => Promise<JsonRecord> | JsonRecord;
  status?: number;
}

/** For the tools that change nothing when they refuse, and may have changed something when they break. */
export function commitByStatus(status: number): CommitState {
  return status >= 400 && status < 500 ? 'not_started' : 'unknown';
}

export function registerToolRoute<Services extends ToolRouteServices>(
  router: ServerRouter<Services>,
  path: string,
  route: ToolRoute<Services>,
): void {
  router.post(`/api/internal/${path}`, async ({ req, res, deps }) => {
    let body: JsonRecord = {};
    try {
      body = asRecord(await deps.readBody(req)) ?? {};
      const session = resolveServiceSession(res, body, deps, route.service);
      if (!session) return;
      const input = await toolInput(route.service, route.contract, body, deps);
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

function toolInput(
  service: SessionService,
  contract: ToolContract,
  body: JsonRecord,
  deps: ToolRouteServices,
): Promise<JsonRecord> {
  if (contract === 'none') return Promise.resolve(body);
  const toolId = contract === 'primary' ? undefined : contract.toolId;
  return deps.validateToolRequest(SERVICE_DEFINITIONS[service].moduleId, body, toolId);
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

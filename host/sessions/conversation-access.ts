import type { ServerResponse } from 'node:http';
import { asRecord } from '../../contracts/common.ts';
import type { ConversationTarget } from '../../contracts/workspace.ts';
import { failureCode } from '../../node/failure.ts';
import type { HttpServices } from '../http/router.ts';
import { equalSecrets } from '../util/equal-secrets.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';
import { SERVICE_DEFINITIONS, type SessionService } from './session-services.ts';

/**
 * Who may act on which conversation. Each function gives what the route works on, or has already answered the request
 * and gives nothing.
 */

export interface ConversationAccess {
  sessions: {
    get(sessionId: string): PiRpcSession | undefined;
  };
  workspaces: {
    /** Fails unless the conversation may be used now. */
    target(conversationId: string): ConversationTarget;
    /** The conversation's running session; fails without one. */
    live(conversationId: string): PiRpcSession;
  };
}

/**
 * For the routes that an agent's extensions call. The caller must come from a running session whose plan holds the
 * service's module and show that session's own token for it, and the session must still be its conversation's current one.
 */
export function resolveServiceSession(
  res: ServerResponse,
  body: unknown,
  deps: HttpServices & ConversationAccess,
  service: SessionService,
): PiRpcSession | undefined {
  const { sessionId, token } = asRecord(body) ?? {};
  const { moduleId, label } = SERVICE_DEFINITIONS[service];
  const session = typeof sessionId === 'string' ? deps.sessions.get(sessionId) : undefined;
  const isAuthorised =
    session !== undefined &&
    !session.terminating &&
    session.resolvedSessionPlan.modules.some(({ id }) => id === moduleId) &&
    typeof token === 'string' &&
    token !== '' &&
    equalSecrets(token, session.serviceTokens[service]);
  if (!isAuthorised) {
    deps.json(res, 403, { error: `${label} host access denied` });
    return undefined;
  }
  if (!isBound(session, deps)) {
    deps.json(res, 403, { error: `${label} runtime binding denied` });
    return undefined;
  }
  return session;
}

/** The live session of the conversation that a path segment names. */
export function resolveLiveSessionParam(
  res: ServerResponse,
  segment: string | undefined,
  deps: HttpServices & ConversationAccess,
): PiRpcSession | undefined {
  let id: string;
  try {
    id = decodeURIComponent(segment ?? '');
  } catch {
    deps.json(res, 400, { error: 'Malformed live session id' });
    return undefined;
  }
  return answered(res, deps, () => deps.workspaces.live(id));
}

/** The place and record of the conversation that a path segment names, whether or not it is active. */
export function resolveConversationTargetParam(
  res: ServerResponse,
  segment: string | undefined,
  deps: HttpServices & ConversationAccess,
): ConversationTarget | undefined {
  return answered(res, deps, () => deps.workspaces.target(decodeURIComponent(segment ?? '')));
}

function answered<T>(res: ServerResponse, deps: HttpServices & ConversationAccess, find: () => T): T | undefined {
  try {
    return find();
  } catch (error) {
    deps.json(res, deps.errorStatus(error), { error: deps.errorMessage(error), code: failureCode(error) });
    return undefined;
  }
}

/** A conversation may have been activated anew or moved since the call's session began. */
function isBound(session: PiRpcSession, deps: HttpServices & ConversationAccess): boolean {
  try {
    const { manifest } = deps.workspaces.target(session.conversationId);
    return session.lifecycle.isCurrent(session) && manifest.id === session.workspaceId;
  } catch {
    return false;
  }
}

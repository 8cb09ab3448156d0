import type { ServerResponse } from 'node:http';
import { asRecord } from '../../contracts/common.ts';
import type { ConversationTarget } from '../../contracts/workspace.ts';
import { failureCode } from '../../node/failure.ts';
import type { HttpServices } from '../http/router.ts';
import { equalSecrets } from '../util/equal-secrets.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';
import { SERVICE_DEFINITIONS, type SessionService } from './session-services.ts';

/**
 * Who may act on which conversation. Each function returns what the route works on, or returns nothing after answering
 * the request itself.
 */

export interface ConversationAccess {
  sessions: {
    get(sessionId: string): PiRpcSession | undefined;
  };
  workspaces: {
    /** Waits for the drive with the conversation's folder. */
    reach(conversationId: string): Promise<void>;
    /** Throws unless the conversation may be used now. */
    target(conversationId: string): ConversationTarget;
    /** Returns the conversation's running session, and throws if there is none. */
    live(conversationId: string): PiRpcSession;
  };
}

/**
 * Used by the routes that an agent's extensions call. The caller must belong to a running session whose plan contains
 * the service's module, it must present that session's own token for the service, and the session must still be its
 * conversation's current one.
 */
export async function resolveServiceSession(
  res: ServerResponse,
  body: unknown,
  deps: HttpServices & ConversationAccess,
  service: SessionService,
): Promise<PiRpcSession | undefined> {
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
  await deps.workspaces.reach(session.conversationId);
  if (!isBound(session, deps)) {
    deps.json(res, 403, { error: `${label} runtime binding denied` });
    return undefined;
  }
  return session;
}

/** Returns the live session of the conversation named by a path segment. */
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

/** Returns the workspace and the record of the conversation named by a path segment, whether or not it is running. */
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

/** The conversation may have been restarted or moved since the calling session began. */
function isBound(session: PiRpcSession, deps: HttpServices & ConversationAccess): boolean {
  try {
    const { manifest } = deps.workspaces.target(session.conversationId);
    return session.lifecycle.isCurrent(session) && manifest.id === session.workspaceId;
  } catch {
    return false;
  }
}

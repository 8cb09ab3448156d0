import type { LiveSessionMetadata, SessionMetadata } from '../../contracts/live-session.ts';
import { modelLabel } from '../../contracts/model-spec.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';

/** What clients are told whenever it changes. */
export function liveSessionMetadata(session: PiRpcSession): LiveSessionMetadata {
  return {
    id: session.id,
    workspaceId: session.workspaceId,
    conversationId: session.conversationId,
    modelSpec: session.modelSpec,
    model: session.model ?? null,
    thinkingLevel: session.thinkingLevel,
    sessionFile: session.hasHistoryFile ? session.sessionFile : null,
    sessionName: session.sessionName,
    piQueue: session.piQueue,
    isStreaming: session.isStreaming,
    isCompacting: session.isCompacting,
    autoCompactionEnabled: session.autoCompactionEnabled,
    lastConversationAt: session.lastConversationAt,
    contextUsage: session.contextUsage ?? null,
    capabilities: session.capabilityTracker.snapshot(),
  };
}

/** The full record, for those who come new to the session. */
export function sessionMetadata(session: PiRpcSession): SessionMetadata {
  return {
    ...liveSessionMetadata(session),
    pid: session.pid ?? null,
    cwd: session.cwd,
    modelLabel: modelLabel(session.model, session.modelSpec),
    createdAt: session.createdAt,
    lastActiveAt: session.lastActiveAt,
    pendingExtensionUiRequests: [...session.pendingExtensionUiRequests.values()],
    resolvedSessionPlan: session.resolvedSessionPlan,
  };
}

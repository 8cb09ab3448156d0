/*
 * Turns the state of a live session into the plain records that clients receive. The complete
 * record spreads the smaller one and adds to it, so a field added to the smaller record reaches
 * both. Each call reads the session afresh, and nothing is kept here between calls.
 */
import type { GeoInteractionRequest } from '../../contracts/geo-interaction.ts';
import type { LiveSessionMetadata, SessionMetadata } from '../../contracts/live-session.ts';
import { modelLabel } from '../../contracts/model-spec.ts';
import type { SessionCapabilityTracker } from './session-capability-tracker.ts';
import type { SessionState } from './session-state.ts';

type Identity = Pick<SessionMetadata, 'id' | 'workspaceId' | 'conversationId' | 'sessionName' | 'cwd'>;

/** The parts of a live session that its metadata describes. */
export interface DescribedSession extends SessionState, Readonly<Identity> {
  readonly sessionFile: string;
  /**
   * While this is false, the metadata gives null as the file, even though sessionFile already
   * holds a path.
   */
  readonly hasHistoryFile: boolean;
  readonly capabilityTracker: SessionCapabilityTracker;
  readonly pid: number | undefined;
  readonly resolvedSessionPlan: SessionMetadata['resolvedSessionPlan'];
  waitingGeoRequest(): GeoInteractionRequest | undefined;
}

/** Returns the record that clients are sent whenever it changes. */
export function liveSessionMetadata(session: DescribedSession): LiveSessionMetadata {
  // Absent values become null rather than undefined, because JSON would drop an undefined property
  // and a client couldn't tell that a value had been cleared.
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
    backgroundCommands: session.backgroundCommands,
    capabilities: session.capabilityTracker.snapshot(),
  };
}

/** Returns the complete record for clients that are new to the session. */
export function sessionMetadata(session: DescribedSession): SessionMetadata {
  // The waiting dialogs are kept in a map by id, which JSON would turn into an empty object, so
  // only its values are passed on, as an array in the order of insertion.
  return {
    ...liveSessionMetadata(session),
    pid: session.pid ?? null,
    cwd: session.cwd,
    modelLabel: modelLabel(session.model, session.modelSpec),
    createdAt: session.createdAt,
    lastActiveAt: session.lastActiveAt,
    pendingExtensionUiRequests: [...session.pendingExtensionUiRequests.values()],
    waitingGeoRequest: session.waitingGeoRequest() ?? null,
    resolvedSessionPlan: session.resolvedSessionPlan,
  };
}

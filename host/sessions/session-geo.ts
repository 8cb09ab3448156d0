import type { JsonRecord } from '../../contracts/common.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import type { GeoInteractionRequest } from '../../contracts/geo-interaction.ts';
import type { SessionGeoInteraction } from '../../contracts/session.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import type { MessageRef } from './message-refs.ts';

/** Records which message of a conversation named which places on the map. */
export type GeoMessageRef = MessageRef<'contextIds'>;

/** What the map needs from a live session. */
export interface GeoSession {
  readonly id: string;
  readonly cwd: string;
  readonly conversationId: string;
  readonly resolvedSessionPlan: ResolvedSessionPlan;
  /** The rows that the conversation shows. */
  readonly entries: readonly JsonRecord[];
  /** The places that the user attached to the latest message. */
  readonly activeGeoContextIds: readonly string[];
  readonly manager: {
    broadcast(payload: JsonRecord): void;
    broadcastUpdated(sessionId: string): void;
  };
}

/** What live sessions need from the map. */
export interface SessionGeo {
  readMessageRefs(directory: string, conversationId: string): GeoMessageRef[];
  recordMessageRefs(session: GeoSession, ref: GeoMessageRef): void;
  /** Returns the history entries, adding the ids of places to messages that lack them. */
  applyGeoMessageRefs(entries: readonly JsonRecord[], refs: readonly GeoMessageRef[]): JsonRecord[];
  /** Ends every request on the map that is waiting for the user. It never throws. */
  abortSession(session: GeoSession, reason: 'session_closed' | 'agent_aborted'): void;
  /** Ends requests that are waiting for the user on an earlier state of this map. */
  invalidateForEnvelope(session: GeoSession, envelope: VisualizationEnvelope): void;
  rememberPublishedGeoResource(session: GeoSession, event: JsonRecord): void;
  /** Returns the request for a place that is waiting for the user. */
  waitingRequest(session: GeoSession): GeoInteractionRequest | undefined;
  snapshot(session: GeoSession): SessionGeoInteraction | undefined;
}

import type { JsonRecord } from '../../contracts/common.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import type { SessionGeoInteraction } from '../../contracts/session.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';

/** Which message of a conversation named which places on the map. */
export interface GeoMessageRef {
  text: string;
  timestamp?: number | string;
  contextIds: string[];
}

/** What live sessions need of the map. */
export interface SessionGeo {
  readMessageRefs(directory: string, conversationId: string): GeoMessageRef[];
  recordMessageRefs(session: PiRpcSession, ref: GeoMessageRef): void;
  /** The history entries with the ids of their places on the messages that lack them. */
  applyGeoMessageRefs(entries: readonly JsonRecord[], refs: readonly GeoMessageRef[]): JsonRecord[];
  /** Ends what waits for the user on the map. It never fails. */
  abortSession(session: PiRpcSession, reason: 'session_closed' | 'agent_aborted'): void;
  /** Ends what waits for the user on an earlier state of this map. */
  invalidateForEnvelope(session: PiRpcSession, envelope: VisualizationEnvelope): void;
  rememberPublishedGeoResource(session: PiRpcSession, event: JsonRecord): void;
  snapshot(session: PiRpcSession): SessionGeoInteraction | undefined;
}

import type { JsonRecord } from '../../contracts/common.ts';
import type { GeoInteractionResponse } from '../../contracts/geo-interaction.ts';
import type { RetryState, RunOutcome } from '../../contracts/run-feedback.ts';
import type { SessionGeoInteraction } from '../../contracts/session.ts';
import type { ConversationView } from './conversation-view.ts';
import type { TranscriptEntry, TranscriptMessage } from './transcript.ts';

/** A conversation's history with everything that its run shows at this moment. */
export interface ConversationSnapshotView {
  readonly sessionId?: string;
  readonly session?: ConversationView;
  readonly entries?: readonly TranscriptEntry[];
  /** How many came before these and follow with the next snapshot. */
  readonly earlierEntries?: number;
  readonly hostGeneration?: string;
  readonly revision?: number;
  readonly isStreaming?: boolean;
  readonly isCompacting?: boolean;
  readonly streamingMessage?: TranscriptMessage;
  readonly retry?: RetryState;
  readonly outcome?: RunOutcome;
  readonly geoInteraction?: GeoInteractionState;
  readonly activeToolEvents?: readonly JsonRecord[];
  readonly pendingExtensionUiRequests?: readonly JsonRecord[];
  readonly [member: string]: unknown;
}

/** What a map of the conversation waits for, and what became of the last request. */
export interface GeoInteractionState extends SessionGeoInteraction {
  readonly lastResponse?: GeoInteractionResponse;
}

import type { JsonRecord } from '../../contracts/common.ts';
import type { GeoInteractionResponse } from '../../contracts/geo-interaction.ts';
import type { RetryState, RunOutcome } from '../../contracts/run-feedback.ts';
import type { SessionGeoInteraction } from '../../contracts/session.ts';
import type { ConversationView } from './conversation-view.ts';
import type { TranscriptEntry, TranscriptMessage } from './transcript.ts';

/** A conversation's history, with everything that its current run shows. */
export interface ConversationSnapshotView {
  readonly sessionId?: string;
  readonly session?: ConversationView;
  readonly entries?: readonly TranscriptEntry[];
  /** How many older entries were left out. They follow with the next snapshot. */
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

/** What the agent is asking the user to do on a map, and how the last request ended. */
export interface GeoInteractionState extends SessionGeoInteraction {
  readonly lastResponse?: GeoInteractionResponse;
}

import type { CapabilityMismatch, RuntimeCapabilities } from './capabilities.ts';
import type { JsonRecord } from './common.ts';
import type { ContractDiagnostic } from './diagnostic.ts';
import type { GeoInteractionRequest } from './geo-interaction.ts';
import type { ModelValue } from './model-spec.ts';
import type { PiMessageQueue } from './pi-rpc.ts';
import type { RetryState, RunOutcome } from './run-feedback.ts';
import type { SessionSnapshot } from './session.ts';
import type { ResolvedSessionPlan } from './session-plan.ts';

/** The records of a live conversation in the host's frames and snapshots. */

export interface LiveSessionMetadata {
  /** The live session's id, which is new with every start of the agent. Commands and frames call it `sessionId`. */
  id: string;
  workspaceId: string | null;
  /** Stays the same for as long as the conversation exists. */
  conversationId: string | null;
  /** "provider/id", optionally with a thinking level. Empty if there is none. */
  modelSpec: string;
  model: ModelValue | null;
  thinkingLevel: string;
  /** Null until the agent has written the history file. */
  sessionFile: string | null;
  sessionName: string | null;
  piQueue: PiMessageQueue;
  isStreaming: boolean;
  isCompacting: boolean;
  autoCompactionEnabled: boolean;
  /** The time of the newest user or assistant message. Empty if there is none. */
  lastConversationAt: string;
  contextUsage: JsonRecord | null;
  /** What the agent has started and left running, in the words by which its user knows it. */
  backgroundCommands: readonly string[];
  capabilities: SessionCapabilities;
}

export interface SessionMetadata extends LiveSessionMetadata {
  pid: number | null;
  cwd: string;
  modelLabel: string;
  createdAt: string;
  lastActiveAt: string;
  /** The agent's dialogs that are still waiting for an answer, as it sent them. */
  pendingExtensionUiRequests: JsonRecord[];
  /** The place that the agent is waiting for on a map. */
  waitingGeoRequest: GeoInteractionRequest | null;
  resolvedSessionPlan: ResolvedSessionPlan | null;
}

/** What the agent runtime of a conversation can do, and where that falls short of what the build needs. */
export interface SessionCapabilities extends RuntimeCapabilities {
  ok: boolean;
  mismatches: CapabilityMismatch[];
  diagnostics: ContractDiagnostic[];
  /** Describes the newest list of the agent's tools. It is live if the present process reported it. */
  toolObservation: { revision?: number; live: boolean; observedAt?: string };
}

/** A live conversation's history, together with everything that its run shows at this moment. */
export interface LiveSessionSnapshot extends SessionSnapshot {
  session: SessionMetadata;
  model: ModelValue | null;
  thinkingLevel: string;
  isStreaming: boolean;
  isCompacting: boolean;
  sessionFile: string | null;
  sessionName: string | null;
  contextUsage: JsonRecord | null;
  hostGeneration: string;
  revision: number;
  /** The part of the answer that has arrived. */
  streamingMessage?: JsonRecord;
  retry?: RetryState;
  /** Set if the last run ended without success. */
  outcome?: RunOutcome;
  /** The newest event of each tool that is running. */
  activeToolEvents: JsonRecord[];
  pendingExtensionUiRequests: JsonRecord[];
}

/** Puts frames and snapshots in order. Revisions count within one run of the host, and each run is a new generation. */
export interface BroadcastClock {
  hostGeneration: string;
  revision: number;
}

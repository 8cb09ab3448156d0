import type { CapabilityMismatch, RuntimeCapabilities } from './capabilities.ts';
import type { JsonRecord } from './common.ts';
import type { ContractDiagnostic } from './diagnostic.ts';
import type { ModelValue } from './model-spec.ts';
import type { PiMessageQueue } from './pi-rpc.ts';
import type { RetryState, RunOutcome } from './run-feedback.ts';
import type { SessionSnapshot } from './session.ts';
import type { ResolvedSessionPlan } from './session-plan.ts';

/** The records of a live conversation that the host's frames and snapshots carry. */

export interface LiveSessionMetadata {
  /** New with every start of the agent. Commands and frames carry it as `sessionId`. */
  id: string;
  workspaceId: string | null;
  /** Stays the same for as long as there is the conversation. */
  conversationId: string | null;
  /** "provider/id" with an optional thinking level, or empty. */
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
  /** Time of the newest user or assistant message, or empty. */
  lastConversationAt: string;
  contextUsage: JsonRecord | null;
  capabilities: SessionCapabilities;
}

export interface SessionMetadata extends LiveSessionMetadata {
  pid: number | null;
  cwd: string;
  modelLabel: string;
  createdAt: string;
  lastActiveAt: string;
  /** The agent's dialogs that still wait for an answer, as it sent them. */
  pendingExtensionUiRequests: JsonRecord[];
  resolvedSessionPlan: ResolvedSessionPlan | null;
}

/** What the agent runtime of a conversation can do, and how this falls short of what the build needs. */
export interface SessionCapabilities extends RuntimeCapabilities {
  ok: boolean;
  mismatches: CapabilityMismatch[];
  diagnostics: ContractDiagnostic[];
  /** The newest list of the agent's tools; live when this very process reported it. */
  toolObservation: { revision?: number; live: boolean; observedAt?: string };
}

/** A live conversation's history with everything that its run shows at this moment. */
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
  /** The answer as far as it has come. */
  streamingMessage?: JsonRecord;
  retry?: RetryState;
  /** How the last run ended without success. */
  outcome?: RunOutcome;
  /** The newest event of each running tool. */
  activeToolEvents: JsonRecord[];
  pendingExtensionUiRequests: JsonRecord[];
}

/** Orders frames and snapshots of one run of the host; a new generation starts with every run. */
export interface BroadcastClock {
  hostGeneration: string;
  revision: number;
}

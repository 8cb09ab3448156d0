import type { JsonRecord } from './common.ts';

/** The records of a live conversation that the host's frames and snapshots carry. */

export interface LiveSessionMetadata {
  id: string;
  workspaceId: string | null;
  conversationId: string | null;
  /** "provider/id" with an optional thinking level, or empty. */
  modelSpec: string;
  model: JsonRecord | null;
  thinkingLevel: string;
  /** Null until the agent has written the history file. */
  sessionFile: string | null;
  sessionName: string | null;
  piQueue: { steering: string[]; followUp: string[] };
  isStreaming: boolean;
  isCompacting: boolean;
  autoCompactionEnabled: boolean;
  /** Time of the newest user or assistant message, or empty. */
  lastConversationAt: string;
  contextUsage: JsonRecord | null;
  capabilities: JsonRecord;
}

export interface SessionMetadata extends LiveSessionMetadata {
  pid: number | null;
  cwd: string;
  modelLabel: string;
  createdAt: string;
  lastActiveAt: string;
  /** The agent's dialogs that still wait for an answer, as it sent them. */
  pendingExtensionUiRequests: JsonRecord[];
  resolvedSessionPlan: JsonRecord | null;
}

/** Orders frames and snapshots of one run of the host; a new generation starts with every run. */
export interface BroadcastClock {
  hostGeneration: string;
  revision: number;
}

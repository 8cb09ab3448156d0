import type { BroadcastClock, LiveSessionSnapshot, SessionMetadata } from './live-session.ts';
import type { SessionSnapshot } from './session.ts';
import type {
  ConversationRecord,
  DeletionError,
  WorkspaceDefaults,
  WorkspaceDeletionRecord,
  WorkspaceManifest,
} from './workspace.ts';
import type { MigrationItem, MigrationStatus } from './workspace-migration.ts';

/** The host's answers about workspaces and conversations, as the workbench shows them. */

export interface WorkspaceIndex {
  schemaVersion: 1;
  workspaces: WorkspaceIndexEntry[];
  migration: MigrationStatus;
  /** What was found of earlier layouts and doesn't belong to any workspace. */
  sources: MigrationItem[];
}

export type WorkspaceIndexEntry = ReadyWorkspaceEntry | UnavailableWorkspaceEntry;

interface WorkspaceEntryBase {
  id: string;
  path: string;
  name: string;
  /** A "standalone" workspace is the system's storage for one conversation that was moved out of its workspace. */
  kind: 'workspace' | 'standalone';
  migrationItemId: string | null;
  directoryOwnership?: 'external';
  deletion: WorkspaceDeletionRecord | null;
}

export interface ReadyWorkspaceEntry extends WorkspaceEntryBase {
  availability: 'ready';
  createdAt: string;
  revision: number;
  defaultsRevision: number;
  defaults: WorkspaceDefaults;
  /** Without deleted conversations. */
  conversations: ConversationIndexEntry[];
  error: null;
}

export interface UnavailableWorkspaceEntry extends WorkspaceEntryBase {
  availability: 'blocked' | 'deleting' | 'isolated';
  /** The revision of the migration source that this entry represents. */
  revision: number | null;
  defaultsRevision: null;
  defaults: null;
  conversations: [];
  error: DeletionError;
}

/** The code of the error of a folder from an earlier version that needs nobody, only a little time. */
export const BEING_TAKEN_OVER = 'workspace_being_taken_over';

export function isBeingTakenOver({ error }: Pick<WorkspaceIndexEntry, 'error'>): boolean {
  return error?.code === BEING_TAKEN_OVER;
}

export interface ConversationIndexEntry {
  record: ConversationRecord;
  /** Null if the conversation isn't running. */
  runtime: SessionMetadata | null;
  lastConversationAt: string | null;
  /** Null if the history can't be read. */
  hasMessages: boolean | null;
}

export interface ConversationSearchResult {
  workspaceId: string;
  conversationId: string;
  name: string;
  /** Empty if only the name matches. */
  matches: { role: string; snippet: string }[];
}

export interface ConversationSnapshot extends BroadcastClock {
  workspace: Pick<WorkspaceManifest, 'id' | 'name' | 'revision' | 'defaultsRevision'> & { path: string };
  conversation: ConversationRecord;
  /** For a running conversation, the snapshot includes everything that its run shows at this moment. */
  snapshot: SessionSnapshot | LiveSessionSnapshot;
  runtime: SessionMetadata | null;
}

export interface LinkedConversationSnapshot extends ConversationSnapshot {
  /** The present places of files to which old links in the messages point. */
  resourceLinks: Record<string, string>;
}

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

/** What the host answers about workspaces and conversations, as the workbench shows them. */

export interface WorkspaceIndex {
  schemaVersion: 1;
  workspaces: WorkspaceIndexEntry[];
  migration: MigrationStatus;
  /** What was found of earlier layouts and belongs to no workspace. */
  sources: MigrationItem[];
}

export type WorkspaceIndexEntry = ReadyWorkspaceEntry | UnavailableWorkspaceEntry;

interface WorkspaceEntryBase {
  id: string;
  path: string;
  name: string;
  /** "standalone" is the system's storage for one conversation that was moved out of its workspace. */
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
  /** Without the deleted ones. */
  conversations: ConversationIndexEntry[];
  error: null;
}

export interface UnavailableWorkspaceEntry extends WorkspaceEntryBase {
  availability: 'blocked' | 'deleting' | 'isolated';
  /** Of its migration source. */
  revision: number | null;
  defaultsRevision: null;
  defaults: null;
  conversations: [];
  error: DeletionError;
}

export interface ConversationIndexEntry {
  record: ConversationRecord;
  /** Null unless the conversation runs. */
  runtime: SessionMetadata | null;
  lastConversationAt: string | null;
  /** Null when the history can't be read. */
  hasMessages: boolean | null;
}

export interface ConversationSearchResult {
  workspaceId: string;
  conversationId: string;
  name: string;
  /** Empty when only the name matches. */
  matches: { role: string; snippet: string }[];
}

export interface ConversationSnapshot extends BroadcastClock {
  workspace: Pick<WorkspaceManifest, 'id' | 'name' | 'revision' | 'defaultsRevision'> & { path: string };
  conversation: ConversationRecord;
  /** Of a running conversation with everything that its run shows at this moment. */
  snapshot: SessionSnapshot | LiveSessionSnapshot;
  runtime: SessionMetadata | null;
}

export interface LinkedConversationSnapshot extends ConversationSnapshot {
  /** Where the files are now that old links in the messages point to. */
  resourceLinks: Record<string, string>;
}

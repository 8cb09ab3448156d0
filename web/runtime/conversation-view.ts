import type { SessionMetadata } from '../../contracts/live-session.ts';
import type { ConversationRecord } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';

/**
 * One conversation as the workbench shows it. While the conversation runs, it has every member of its live session as
 * well.
 */
export interface ConversationView extends Partial<Omit<SessionMetadata, 'id' | 'conversationId'>> {
  readonly id: string;
  readonly conversationId?: string;
  /** Null while the conversation doesn't run. */
  readonly liveSessionId?: string | null;
  readonly workspaceRevision?: number;
  /** Absent until the workspace index or a snapshot has told of it. */
  readonly record?: ConversationRecord;
  /** Where the files are now that old links in the messages point to; known after a snapshot. */
  readonly resourceLinks?: Readonly<Record<string, string>>;
}

/** The live session of a conversation, as far as the host has told of it. */
export type LiveRuntime = Partial<SessionMetadata> & { id: string };

interface WorkspacePlace {
  readonly id: string;
  readonly revision: number;
  readonly path: string;
}

/** Name and place are those of the stored record; the model is the one that runs. */
export function projectConversation(
  record: ConversationRecord,
  workspace: WorkspacePlace,
  runtime: Partial<SessionMetadata> | null | undefined,
): ConversationView {
  return {
    ...runtime,
    id: record.id,
    conversationId: record.id,
    liveSessionId: runtime?.id ?? null,
    workspaceId: workspace.id,
    workspaceRevision: workspace.revision,
    cwd: workspace.path,
    sessionName: record.name,
    createdAt: record.createdAt,
    modelSpec: runtime?.modelSpec || record.modelSpec || '',
    record,
  };
}

interface KnownConversations {
  readonly workspaces: readonly WorkspaceIndexEntry[];
  readonly runtimes: Readonly<Record<string, Partial<SessionMetadata>>>;
}

/**
 * A conversation of the workspace index, to be put in view. The index is polled: its live session may have closed since,
 * so only one that still runs is taken.
 */
export function indexedConversation(
  { workspaces, runtimes }: KnownConversations,
  id: string,
): ConversationView | undefined {
  for (const workspace of workspaces) {
    const found = workspace.conversations.find(({ record }) => record.id === id);
    if (!found || workspace.revision === null) continue;
    const runtime = Object.values(runtimes).find(({ conversationId }) => conversationId === id);
    return projectConversation(found.record, { ...workspace, revision: workspace.revision }, runtime);
  }
  return undefined;
}

/** The conversation that was spoken in last; of equals the first. */
export function mostRecentConversationId(conversations: readonly ConversationView[]): string | null {
  const times = conversations.map((view) => Date.parse(view.lastConversationAt || view.createdAt || '') || 0);
  return conversations[times.indexOf(Math.max(...times))]?.id ?? null;
}

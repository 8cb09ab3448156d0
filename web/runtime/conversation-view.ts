import type { SessionMetadata } from '../../contracts/live-session.ts';
import type { ConversationRecord } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';

/** A conversation as the workbench shows it. While its agent runs, it also has every member of its live session. */
export interface ConversationView extends Partial<Omit<SessionMetadata, 'id' | 'conversationId'>> {
  readonly id: string;
  readonly conversationId?: string;
  /** Null while no agent runs for the conversation. */
  readonly liveSessionId?: string | null;
  /** What the last agent had left running when it ended unexpectedly. */
  readonly endedPrograms?: readonly string[];
  readonly workspaceRevision?: number;
  /** Absent until the workspace index or a snapshot has supplied it. */
  readonly record?: ConversationRecord;
  /** Where files are now that old links in the messages point to. Known once a snapshot has loaded. */
  readonly resourceLinks?: Readonly<Record<string, string>>;
}

/** A conversation's live session, as far as the host has described it. */
export type LiveRuntime = Partial<SessionMetadata> & { id: string };

interface WorkspacePlace {
  readonly id: string;
  readonly revision: number;
  readonly path: string;
}

/** Takes name and place from the stored record, and the model from the running agent. */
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
 * Finds a conversation in the workspace index. The index is polled and its live session may have closed since, so the
 * session is taken only if it still runs.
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

/** Returns the conversation with the latest message, or the first of several. */
export function mostRecentConversationId(conversations: readonly ConversationView[]): string | null {
  const times = conversations.map((view) => Date.parse(view.lastConversationAt || view.createdAt || '') || 0);
  return conversations[times.indexOf(Math.max(...times))]?.id ?? null;
}

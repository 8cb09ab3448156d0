import type { ConversationIndexEntry, WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';

/** The workspace index as the sidebar lists it, most recently used first. */

export interface SidebarGroup {
  readonly key: string;
  /** Undefined for the conversations without a workspace of the user's. Each of them has one of its own. */
  readonly workspace?: WorkspaceIndexEntry;
  readonly conversations: readonly SidebarConversation[];
}

export interface SidebarConversation {
  readonly workspace: WorkspaceIndexEntry;
  readonly entry: ConversationIndexEntry;
}

/** A row of the list. */
export type SidebarRow =
  | { readonly kind: 'group'; readonly key: string; readonly group: SidebarGroup; readonly isExpanded: boolean }
  | { readonly kind: 'trouble'; readonly key: string; readonly workspace: WorkspaceIndexEntry }
  | { readonly kind: 'conversation'; readonly key: string; readonly conversation: SidebarConversation };

export const STANDALONE_KEY = 'standalone';

/** What is said of workspaces that may be taken off the list, because nobody can use them where they should be. */
const ABSENCES = new Map([
  ['workspace_missing', 'workspaceFlow.notFound'],
  ['workspace_drive_silent', 'workspaceFlow.driveSilent'],
  ['workspace_of_original', 'workspaceFlow.ofOriginal'],
  ['workspace_unreadable', 'workspaceFlow.unreadable'],
] as const);

export function absenceOf({ availability, error }: WorkspaceIndexEntry) {
  const absences: ReadonlyMap<string, ReturnType<(typeof ABSENCES)['get']>> = ABSENCES;
  return availability === 'blocked' && error ? absences.get(error.code) : undefined;
}

export function isAbsent(workspace: WorkspaceIndexEntry): boolean {
  return absenceOf(workspace) !== undefined;
}

export function isStandalone(workspace: WorkspaceIndexEntry): boolean {
  return workspace.kind === 'standalone';
}

export function sidebarGroups(workspaces: readonly WorkspaceIndexEntry[]): readonly SidebarGroup[] {
  const groups = newestFirst(
    workspaces.filter((workspace) => !isStandalone(workspace)),
    workspaceActivityTime,
  ).map((workspace) => ({ key: workspace.id, workspace, conversations: conversationsOf(workspace) }));
  const alone = workspaces.filter(isStandalone).flatMap(conversationsOf);
  if (alone.length === 0) return groups;
  const conversations = newestFirst(alone, ({ entry }) => conversationActivityTime(entry));
  return [...groups, { key: STANDALONE_KEY, conversations }];
}

/**
 * Returns the rows to show. A search finds conversations whose name contains the words or whose history does (`hits`),
 * and expands all groups. If only a workspace's own name matches, just its heading is shown.
 */
export function sidebarRows(
  groups: readonly SidebarGroup[],
  query: string,
  hits: ReadonlySet<string>,
  collapsed: ReadonlySet<string>,
): SidebarRow[] {
  const words = query.trim().toLocaleLowerCase();
  const rows: SidebarRow[] = [];
  for (const group of groups) {
    const { key, workspace } = group;
    const shown = words
      ? group.conversations.filter(
          ({ entry: { record } }) => record.name.toLocaleLowerCase().includes(words) || hits.has(record.id),
        )
      : group.conversations;
    if (words && shown.length === 0 && !workspace?.name.toLocaleLowerCase().includes(words)) continue;

    const isExpanded = words !== '' || !collapsed.has(key);
    rows.push({ kind: 'group', key, group, isExpanded });
    if (workspace && workspace.availability !== 'ready') rows.push({ kind: 'trouble', key: `${key}!`, workspace });
    if (!isExpanded) continue;
    for (const conversation of shown) {
      rows.push({ kind: 'conversation', key: conversation.entry.record.id, conversation });
    }
  }
  return rows;
}

/**
 * A conversation without messages is dated by its creation. One whose history has no known date counts as the oldest.
 */
export function conversationActivityTime({ record, lastConversationAt, hasMessages }: ConversationIndexEntry): number {
  return timeOf(lastConversationAt) || (hasMessages === false ? timeOf(record.createdAt) : 0);
}

export function workspaceActivityTime(workspace: WorkspaceIndexEntry): number {
  const conversations: readonly ConversationIndexEntry[] = workspace.conversations;
  const latest = Math.max(0, ...conversations.map(({ lastConversationAt }) => timeOf(lastConversationAt)));
  const isUnused = conversations.every(({ hasMessages }) => hasMessages === false);
  return latest || (isUnused && workspace.availability === 'ready' ? timeOf(workspace.createdAt) : 0);
}

export function timeOf(time: string | null | undefined): number {
  return Date.parse(time ?? '') || 0;
}

function conversationsOf(workspace: WorkspaceIndexEntry): SidebarConversation[] {
  const sorted = newestFirst<ConversationIndexEntry>(workspace.conversations, conversationActivityTime);
  return sorted.map((entry) => ({ workspace, entry }));
}

function newestFirst<Item>(items: readonly Item[], timeOfItem: (item: Item) => number): Item[] {
  const dated = items.map((item) => ({ item, time: timeOfItem(item) }));
  return dated.sort((one, other) => other.time - one.time).map(({ item }) => item);
}

/*
 * Draws the sidebar and holds what belongs to it alone: the search text, the collapsed parts, the
 * open menu and the two dialogs. Workspaces become groups, and groups, search hits and collapsed
 * keys become one flat list of rows, which WindowedList draws through `drawRow`. A row opens the
 * context menu, whose items either start a dialog here or call one of the actions from outside.
 * The index, the search and both dialogs share one error text, so it is cleared whenever a dialog
 * opens or closes. Collapsed parts are also stored, and read back on the first render.
 */
import { type KeyboardEvent, type MouseEvent, useMemo, useState } from 'react';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { CapabilityPanel } from '../capabilities/capability-panel.tsx';
import type { Translate } from '../i18n/i18n.ts';
import { readStored, store } from '../i18n/stored-value.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { BrandMark } from '../shared/brand-mark.tsx';
import { Button, IconButton } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { isInputMethodKey } from '../shared/key-guard.ts';
import { isWindowNarrow } from '../shared/narrow-window.ts';
import { WindowedList } from '../shared/windowed-list.tsx';
import { ContextMenu, type MenuItem } from './context-menu.tsx';
import { MoveDialog } from './move-dialog.tsx';
import { RenameDialog, type RenameTarget } from './rename-dialog.tsx';
import { ConversationRow, GroupRow, heightOfRow, TroubleRow } from './sidebar-rows.tsx';
import { useHistorySearch } from './use-history-search.ts';
import { useWorkspaceIndex } from './use-workspace-index.ts';
import {
  absenceOf,
  isAbsent,
  isStandalone,
  type SidebarConversation,
  type SidebarRow,
  sidebarGroups,
  sidebarRows,
} from './workspace-groups.ts';

/**
 * Holds a JSON array of group keys, whereas the two keys below hold '1' for collapsed and '0' for
 * expanded. Changing any of these names loses the choices that users have stored.
 */
const COLLAPSED_WORKSPACES_KEY = 'brelk-collapsed-workspaces';
const CAPABILITY_COLLAPSED_KEY = 'brelk-capability-collapsed';
const LIST_COLLAPSED_KEY = 'brelk-conversation-collapsed';

export interface SidebarActions {
  onClose: () => void;
  onGoHome: () => void;
  /** With a workspace, creates the conversation there, and does so at once if the workspace's defaults allow it. */
  onNewSession: (workspace?: WorkspaceIndexEntry) => void;
  onManageModules: () => void;
  onSelect: (conversationId: string) => void;
  /**
   * Asks before deleting the conversation or, without one, the whole workspace. If the workspace's folder is missing, it
   * is only taken off the list.
   */
  onDelete: (workspace: WorkspaceIndexEntry, record?: SidebarConversation['entry']['record']) => void;
  onDefaults: (workspace: WorkspaceIndexEntry) => void;
  /**
   * Called without a workspace from the notices above the list, and with one from a trouble row or
   * a workspace's menu.
   */
  onDiagnostics: (workspace?: WorkspaceIndexEntry) => void;
}

/**
 * The position is in viewport coordinates, as ContextMenu compares it with the size of the window.
 */
type MenuTarget = RenameTarget & { readonly x: number; readonly y: number };

/** The left column, with a search, the agent's capabilities, and every workspace with its conversations. */
export function SessionSidebar({
  open,
  dataReady,
  sessions,
  workspaces,
  hasLooseSources,
  activeSessionId,
  askingSessions,
  historyRevision,
  ...actions
}: SidebarActions & {
  open: boolean;
  /**
   * Until this is true, the buttons for a new conversation and for refreshing are disabled.
   */
  dataReady: boolean;
  /**
   * What these say about streaming takes precedence over the `runtime` in the index.
   */
  sessions: readonly { readonly id: string; readonly isStreaming?: boolean }[];
  workspaces: readonly WorkspaceIndexEntry[];
  hasLooseSources: boolean;
  activeSessionId: string | null;
  /** The conversations whose agent waits for an answer of its user. */
  askingSessions: ReadonlySet<string>;
  /** The index is loaded again whenever this changes. */
  historyRevision: number;
}) {
  const { t } = useTranslation();
  // This one object also goes to both dialogs, so an error set there and one from loading show up
  // in the same text.
  const index = useWorkspaceIndex(dataReady, historyRevision);
  const [query, setQuery] = useState('');
  // `setError` is passed on so that trouble with the search appears in the sidebar's own alert.
  // `isOver` holds back the note about no results while the search may still bring some.
  const { hits, isOver } = useHistorySearch(query, index.setError);
  // The function itself is passed, not its result, so the stored value is read only for the first
  // render.
  const [collapsed, setCollapsed] = useState(readCollapsedWorkspaces);
  const [isCapabilityCollapsed, setCapabilityCollapsed] = useState(readCapabilityCollapsed);
  const [isListCollapsed, setListCollapsed] = useState(() => readStored(LIST_COLLAPSED_KEY) === '1');
  // Undefined while no menu is open. The menu keeps the workspace and entry it was opened for,
  // even if the list changes meanwhile.
  const [menu, setMenu] = useState<MenuTarget>();
  const [renamed, setRenamed] = useState<RenameTarget>();
  const [moved, setMoved] = useState<SidebarConversation>();

  const groups = useMemo(() => sidebarGroups(workspaces), [workspaces]);
  // The set is built inside the memo. Built outside, it would be a new object on each render and
  // the rows would always be worked out again.
  const rows = useMemo(() => sidebarRows(groups, query, hits, new Set(collapsed)), [groups, query, hits, collapsed]);
  // A lookup gives undefined both for a session that isn't listed and for one without the flag;
  // `drawRow` then asks the index.
  const streaming = useMemo(() => new Map(sessions.map(({ id, isStreaming }) => [id, isStreaming])), [sessions]);

  /** Escape should only end the search, and not stop the agent. */
  function leaveSearch(event: KeyboardEvent) {
    // With an empty search Escape is left alone and keeps its usual effect. An Escape that belongs
    // to an input method must not clear the text either.
    if (event.key !== 'Escape' || !query || isInputMethodKey(event.nativeEvent)) return;
    event.preventDefault();
    setQuery('');
  }

  function toggleGroup(key: string) {
    // With `['a', 'b']`, toggling `a` gives `['b']`, and toggling it again gives `['b', 'a']`. The
    // order has no meaning, as the rows only need a set. A new array is made each time, since the
    // memo above compares by identity.
    const next = collapsed.includes(key) ? collapsed.filter((other) => other !== key) : [...collapsed, key];
    setCollapsed(next);
    store(COLLAPSED_WORKSPACES_KEY, JSON.stringify(next));
  }

  function toggleCapability() {
    setCapabilityCollapsed(!isCapabilityCollapsed);
    // `isCapabilityCollapsed` still has the value from before the click, so the stored flag is its
    // opposite: '0' if the panel was collapsed and now expands.
    store(CAPABILITY_COLLAPSED_KEY, isCapabilityCollapsed ? '0' : '1');
  }

  function toggleList() {
    setListCollapsed(!isListCollapsed);
    // As above, the flag is written from the old value and therefore reversed.
    store(LIST_COLLAPSED_KEY, isListCollapsed ? '0' : '1');
  }

  function openMenu(event: MouseEvent, target: RenameTarget) {
    // Keeps the browser's own menu from appearing on a right click.
    event.preventDefault();
    // The menu can also be opened with the keyboard, where there is no pointer position.
    const isPointed = event.clientX > 0 || event.clientY > 0;
    const box = event.currentTarget.getBoundingClientRect();
    // Pressing Enter on a button reports the position 0, 0. For a button with its left edge at 40
    // and its bottom at 120 the menu then opens at 40, 120, right below it.
    setMenu({ ...target, x: isPointed ? event.clientX : box.left, y: isPointed ? event.clientY : box.bottom });
  }

  /** These dialogs show the sidebar's error text. What failed in one concerns neither the next nor the sidebar. */
  function changeDialog(change: () => void) {
    // Runs on opening as well as on closing, so an old error is neither carried into a dialog nor
    // left behind in the sidebar.
    index.setError('');
    change();
  }

  function openConversation({ workspace, entry: { record } }: SidebarConversation) {
    // A conversation whose deletion was begun can't be opened any more. Choosing it asks for the
    // deletion again.
    if (record.state === 'deleting') actions.onDelete(workspace, record);
    else actions.onSelect(record.id);
  }

  // Draws one row for WindowedList. What is neither a group nor a trouble row is taken to be a
  // conversation, so a new kind of row needs a branch here and a height in sidebar-rows.tsx.
  function drawRow(row: SidebarRow) {
    if (row.kind === 'group') {
      return (
        <GroupRow
          key={row.key}
          group={row.group}
          isExpanded={row.isExpanded}
          onToggle={toggleGroup}
          onNew={actions.onNewSession}
          onMenu={(event, workspace) => openMenu(event, { workspace })}
        />
      );
    }
    if (row.kind === 'trouble') {
      return (
        <TroubleRow
          key={row.key}
          workspace={row.workspace}
          onDelete={actions.onDelete}
          onDiagnostics={actions.onDiagnostics}
        />
      );
    }
    // The `runtime` may be missing, in which case only the live sessions can mark the row as
    // streaming.
    const { record, runtime } = row.conversation.entry;
    // `??` skips only a missing answer: if the live session says false and the index still says
    // true, the row isn't shown as streaming. With neither, it is false.
    return (
      <ConversationRow
        key={row.key}
        conversation={row.conversation}
        isActive={record.id === activeSessionId}
        isAsking={askingSessions.has(record.id)}
        isStreaming={streaming.get(record.id) ?? runtime?.isStreaming ?? false}
        onOpen={openConversation}
        onMenu={openMenu}
      />
    );
  }

  return (
    <>
      <aside className="session-sidebar" aria-label={t('sessions.sidebar')} data-open={open} inert={!open}>
        <div className="sidebar-tools">
          <IconButton label={t('sessions.goHome')} onClick={actions.onGoHome}>
            <BrandMark />
          </IconButton>
          <label className="search-field sidebar-search">
            <Icon name="search" />
            <input
              value={query}
              placeholder={t('sessions.searchPlaceholder')}
              aria-label={t('sessions.search')}
              onChange={({ target }) => setQuery(target.value)}
              onKeyDown={leaveSearch}
            />
          </label>
          <IconButton
            icon="plus"
            label={t('workspaceFlow.newAction')}
            disabled={!dataReady}
            onClick={() => actions.onNewSession()}
          />
          <IconButton
            icon="refresh"
            label={t('sessions.refresh')}
            disabled={!dataReady || index.isRefreshing}
            onClick={index.reload}
          />
          <IconButton
            icon="close"
            className="sidebar-close"
            label={t('sessions.closeSidebar')}
            onClick={actions.onClose}
          />
        </div>

        <CapabilityPanel
          collapsed={isCapabilityCollapsed}
          onToggleCollapsed={toggleCapability}
          onManageModules={actions.onManageModules}
        />

        <section className="sidebar-workspaces" aria-label={t('workspaceFlow.sidebar')}>
          <header className="sidebar-heading">
            <h2>
              {t('workspaceFlow.workspaces')} <small>{groups.length}</small>
            </h2>
            <IconButton
              icon="chevron"
              label={t(isListCollapsed ? 'sessions.expandConversations' : 'sessions.collapseConversations')}
              aria-expanded={!isListCollapsed}
              onClick={toggleList}
            />
          </header>
          {!isListCollapsed && (
            <WindowedList
              className="sidebar-list"
              rows={rows}
              heightOf={heightOfRow}
              above={
                <>
                  {index.isRefreshing && workspaces.length === 0 && (
                    <p className="note">{t('sessions.loadingIndex')}</p>
                  )}
                  {index.error && (
                    <div className="sidebar-error" role="alert">
                      <p className="alert">{index.error}</p>
                      <Button variant="outline" onClick={() => actions.onDiagnostics()}>
                        {t('workspaceFlow.migration')}
                      </Button>
                    </div>
                  )}
                  {hasLooseSources && (
                    <button type="button" className="sidebar-trouble" onClick={() => actions.onDiagnostics()}>
                      {`${t('workspaceFlow.needsMigration')} · ${t('workspaceFlow.inspectDetails')}`}
                    </button>
                  )}
                  {index.isKnown && !index.isRefreshing && !index.error && groups.length === 0 && (
                    <p className="note">{t('workspaceFlow.empty')}</p>
                  )}
                  {groups.length > 0 && rows.length === 0 && isOver && (
                    <p className="note" role="status">
                      {t('sessions.noResults')}
                    </p>
                  )}
                </>
              }
            >
              {drawRow}
            </WindowedList>
          )}
        </section>
        {menu && (
          <ContextMenu
            label={
              menu.entry
                ? t('workspaceFlow.conversationActions', { name: menu.entry.record.name })
                : t('workspaceFlow.actions', { name: menu.workspace.name })
            }
            x={menu.x}
            y={menu.y}
            items={menuItems(menu, t, actions, {
              // ContextMenu closes itself before it runs the action. That still works because this
              // function holds on to the `menu` of its own render, and not to the state that has
              // just been cleared.
              rename: () => changeDialog(() => setRenamed(menu)),
              move: (conversation) => changeDialog(() => setMoved(conversation)),
            })}
            onClose={() => setMenu(undefined)}
          />
        )}
      </aside>
      {open && (
        <button
          type="button"
          className="sidebar-scrim"
          aria-label={t('sessions.toggleCloseSidebar')}
          onClick={actions.onClose}
        />
      )}

      {renamed && (
        <RenameDialog
          target={renamed}
          workspaces={workspaces}
          index={index}
          onClose={() => changeDialog(() => setRenamed(undefined))}
        />
      )}
      {moved && (
        <MoveDialog
          conversation={moved}
          workspaces={workspaces}
          index={index}
          onClose={() => changeDialog(() => setMoved(undefined))}
        />
      )}
    </>
  );
}

/** Returns the actions for a workspace or for one of its conversations. */
function menuItems(
  { workspace, entry }: RenameTarget,
  t: Translate,
  actions: SidebarActions,
  dialogs: { rename: () => void; move: (conversation: SidebarConversation) => void },
): MenuItem[] {
  // The items depend on the state of the workspace and, if there is an `entry`, on that of its
  // record. They are added in the order in which the menu shows them, with deletion last.
  const { availability, directoryOwnership } = workspace;
  const record = entry?.record;
  // For a workspace there is no record, so the second condition holds and only the availability
  // counts.
  const isReady = availability === 'ready' && record?.state !== 'deleting';
  const items: MenuItem[] = [];
  if (isReady) {
    items.push({
      label: t(record ? 'workspaceFlow.renameConversation' : 'workspaceFlow.renameWorkspace'),
      action: dialogs.rename,
    });
  }
  if (isReady && entry) {
    items.push({
      label: t(isStandalone(workspace) ? 'workspaceFlow.moveIntoWorkspace' : 'workspaceFlow.moveConversation'),
      // Passes a fresh pair, because here `entry` is known to exist, which SidebarConversation
      // requires and RenameTarget doesn't.
      action: () => dialogs.move({ workspace, entry }),
    });
  }
  if (isReady && !record && !isStandalone(workspace)) {
    // Defaults belong to a workspace, so neither a conversation nor the standalone group has this
    // item.
    items.push({ label: t('workspaceFlow.editDefaults'), action: () => actions.onDefaults(workspace) });
  }
  // Nothing of this data runs there.
  if (absenceOf(workspace) !== 'workspaceFlow.ofOriginal') {
    items.push({ label: t('workspaceFlow.diagnostics'), action: () => actions.onDiagnostics(workspace) });
  }

  if (isAbsent(workspace)) {
    // Uses the same action as deletion, but without a record, so it concerns the whole workspace.
    items.push({ label: t('workspaceFlow.unlist'), action: () => actions.onDelete(workspace) });
  }

  // Never delete a whole folder that belongs to the user.
  const isOurs = !isStandalone(workspace) && directoryOwnership !== 'external';
  // A conversation can be deleted even where the folder is external, since the folder stays. So an
  // external workspace has no delete item of its own, while its conversations do. A blocked
  // workspace offers it for neither.
  if (availability !== 'blocked' && (record || isOurs)) {
    const label = record ? 'workspaceFlow.deleteConversation' : 'workspaceFlow.deleteWorkspace';
    // For an isolated workspace this label replaces both others, even when the item is for a
    // conversation.
    items.push({
      label: t(availability === 'isolated' ? 'workspaceFlow.deleteIsolated' : label),
      isDangerous: true,
      action: () => actions.onDelete(workspace, record),
    });
  }
  return items;
}

/** Returns the keys of the groups that the user has collapsed. */
function readCollapsedWorkspaces(): readonly string[] {
  // Stored text may be anything, and JSON.parse throws if it is malformed. Everything then starts
  // expanded.
  try {
    const keys: unknown = JSON.parse(readStored(COLLAPSED_WORKSPACES_KEY) ?? '[]');
    // One wrong element discards the whole list: `["a", 1]` gives an empty one, not `["a"]`.
    return Array.isArray(keys) && keys.every((key) => typeof key === 'string') ? keys : [];
  } catch {
    return [];
  }
}

function readCapabilityCollapsed(): boolean {
  const stored = readStored(CAPABILITY_COLLAPSED_KEY);
  // Null means that the user has never toggled the panel, so the width of the window decides. Once
  // stored, the choice counts at any width.
  return stored === null ? isWindowNarrow() : stored === '1';
}

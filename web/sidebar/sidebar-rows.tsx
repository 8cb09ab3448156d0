/*
 * Draws the three kinds of rows in the sidebar's list: a group's heading, a notice about a
 * workspace in trouble, and a conversation. The rows keep no state and hand clicks back to the
 * sidebar together with the workspace or conversation concerned. Their heights come from one
 * table, which both the list and the rows use, so that the calculated positions agree with what is
 * drawn.
 */
import type { MouseEvent } from 'react';
import { isBeingTakenOver, type WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { AgentBeacon } from '../shared/agent-beacon.tsx';
import { IconButton } from '../shared/button.tsx';
import { Icon } from '../shared/icon.tsx';
import { formatRelativeTime } from './relative-time.ts';
import { absenceOf, type SidebarConversation, type SidebarGroup, type SidebarRow } from './workspace-groups.ts';

/** Must match the style sheet. The list needs the heights before it draws the rows. */
const HEIGHTS: Readonly<Record<SidebarRow['kind'], number>> = { group: 33, trouble: 28, conversation: 31 };

/**
 * Lets the list work out positions from the kind alone: a group followed by two conversations
 * takes 33 + 31 + 31 = 95 pixels.
 */
export function heightOfRow({ kind }: SidebarRow): number {
  return HEIGHTS[kind];
}

/**
 * Draws a group's heading with the number of its conversations. The toggle reports the group's
 * key, which exists even for a group without a workspace.
 */
export function GroupRow({
  group: { key, workspace, conversations },
  isExpanded,
  onToggle,
  onNew,
  onMenu,
}: {
  group: SidebarGroup;
  isExpanded: boolean;
  onToggle: (key: string) => void;
  onNew: (workspace: WorkspaceIndexEntry) => void;
  onMenu: (event: MouseEvent, workspace: WorkspaceIndexEntry) => void;
}) {
  const { t } = useTranslation();
  // A group without a workspace gets a translated name. It has neither a menu nor buttons, because
  // those actions all need a workspace.
  const name = workspace?.name ?? t('workspaceFlow.standalone');
  return (
    <div className="sidebar-group" style={{ height: HEIGHTS.group }}>
      <h3>
        <button
          type="button"
          className="sidebar-group-toggle"
          aria-expanded={isExpanded}
          title={workspace?.path ?? name}
          onClick={() => onToggle(key)}
          onContextMenu={workspace && ((event) => onMenu(event, workspace))}
        >
          <Icon name="chevron" />
          <span>{name}</span>
          <small>{conversations.length}</small>
        </button>
      </h3>
      {workspace && (
        <span className="sidebar-group-actions">
          {workspace.availability === 'ready' && (
            <IconButton icon="plus" label={t('workspaceFlow.newIn', { name })} onClick={() => onNew(workspace)} />
          )}
          <IconButton
            icon="more"
            label={t('workspaceFlow.actions', { name })}
            aria-haspopup="menu"
            onClick={(event) => onMenu(event, workspace)}
          />
        </span>
      )}
    </div>
  );
}

/** Says why a workspace can't be used, and offers a way out. */
export function TroubleRow({
  workspace,
  onDelete,
  onDiagnostics,
}: {
  workspace: WorkspaceIndexEntry;
  onDelete: (workspace: WorkspaceIndexEntry) => void;
  onDiagnostics: (workspace: WorkspaceIndexEntry) => void;
}) {
  const { t } = useTranslation();
  const isDeleting = workspace.availability === 'deleting';
  const absence = absenceOf(workspace);
  // Comes before the other cases because there is nothing for the user to do here: this row is
  // plain text and not a button.
  if (isBeingTakenOver(workspace)) {
    return (
      <p className="sidebar-trouble" data-passing style={{ height: HEIGHTS.trouble }} title={workspace.path}>
        {t('workspaceFlow.beingTakenOver')}
      </p>
    );
  }
  // The reason for an absence is more specific, so it goes before the general text about
  // migration.
  const trouble = absence ?? 'workspaceFlow.needsMigration';
  // Being isolated overrides both texts, but not what a click does, which still depends on
  // `absence`.
  const state = workspace.availability === 'isolated' ? 'workspaceFlow.isolated' : trouble;
  // A click leads to deletion if the workspace is being deleted or is absent, and to the
  // diagnostics otherwise. During a deletion the label offers to continue it, and `state` isn't
  // shown.
  return (
    <button
      type="button"
      className="sidebar-trouble"
      style={{ height: HEIGHTS.trouble }}
      title={workspace.error ? failureText(workspace.error.message) : undefined}
      onClick={() => (isDeleting || absence ? onDelete(workspace) : onDiagnostics(workspace))}
    >
      {isDeleting ? t('workspaceFlow.continueDelete') : `${t(state)} · ${t('workspaceFlow.inspectDetails')}`}
    </button>
  );
}

/**
 * Draws one conversation. A right click on the row and the button at its end open the same menu.
 * Attributes that don't apply are set to undefined, which makes React leave them out.
 */
export function ConversationRow({
  conversation,
  isActive,
  isStreaming,
  isAsking,
  onOpen,
  onMenu,
}: {
  conversation: SidebarConversation;
  isActive: boolean;
  isStreaming: boolean;
  isAsking: boolean;
  onOpen: (conversation: SidebarConversation) => void;
  onMenu: (event: MouseEvent, conversation: SidebarConversation) => void;
}) {
  const { t } = useTranslation();
  const { name, state } = conversation.entry.record;
  return (
    <div className="sidebar-row" style={{ height: HEIGHTS.conversation }}>
      <button
        type="button"
        className="sidebar-conversation"
        aria-current={isActive || undefined}
        // The row still reacts to clicks, so that an interrupted deletion can be continued.
        aria-disabled={state === 'deleting' || undefined}
        title={name}
        onClick={() => onOpen(conversation)}
        onContextMenu={(event) => onMenu(event, conversation)}
      >
        <b dir="auto">{name}</b>
        <AgentBeacon isAsking={isAsking} isWorking={isStreaming} />
        <LastActivity conversation={conversation} />
      </button>
      <IconButton
        icon="more"
        label={t('workspaceFlow.conversationActions', { name })}
        aria-haspopup="menu"
        onClick={(event) => onMenu(event, conversation)}
      />
    </div>
  );
}

/**
 * Fills the end of the row with the most pressing fact. The record's state is checked before the
 * time, so an unfinished deletion isn't hidden behind a recent activity.
 */
function LastActivity({ conversation: { entry } }: { conversation: SidebarConversation }) {
  const { t, language } = useTranslation();
  const { record, lastConversationAt, hasMessages } = entry;
  if (record.state === 'deleting') return <small className="alert">{t('workspaceFlow.unfinishedDelete')}</small>;
  if (record.state === 'start-failed') return <small className="alert">{t('workspaceFlow.startFailed')}</small>;
  // An activity 90 minutes ago is given as one hour, because the formatter rounds down. The text
  // is worked out when the row is drawn, and nothing here updates it as time passes.
  if (lastConversationAt) return <small>{formatRelativeTime(lastConversationAt, language)}</small>;
  // Only an explicit false means that there are no messages. If `hasMessages` is undefined, the
  // activity is called unknown.
  const note = hasMessages === false ? 'workspaceFlow.noMessages' : 'workspaceFlow.unknownActivity';
  return <small>{t(note)}</small>;
}

/*
 * Draws a tab for each open conversation, with its state, its name and a button to close it. The
 * component holds no selection of its own: clicks go to the callbacks, and the new props mark the
 * active tab. Two effects keep that tab scrolled into view, one after changes to the selection or
 * the tabs' names and order, the other when the list changes size.
 */
import { useEffect, useRef } from 'react';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { AgentBeacon } from '../shared/agent-beacon.tsx';
import { IconButton } from '../shared/button.tsx';
import { sessionTitle, shortModelLabel } from '../shared/conversation-labels.ts';
import { Icon } from '../shared/icon.tsx';

/** The conversations that are open in this page. Shows which of them are working or waiting for an answer. */
export function LiveTaskTabs({
  sessions,
  workspaces,
  activeSessionId,
  streamingBySession,
  askingSessions,
  onSelect,
  onClose,
  onNewSession,
}: {
  sessions: readonly ConversationView[];
  workspaces: readonly Pick<WorkspaceIndexEntry, 'id' | 'kind' | 'name'>[];
  activeSessionId: string | null;
  /**
   * A conversation without an entry counts as not working.
   */
  streamingBySession: Readonly<Record<string, boolean>>;
  /** The conversations whose agent waits for an answer of its user. */
  askingSessions: ReadonlySet<string>;
  onSelect: (id: string) => void;
  onClose: (id: string) => void;
  onNewSession: () => void;
}) {
  const { t } = useTranslation();
  const list = useRef<HTMLUListElement>(null);
  // Finds the tab by its `data-active` attribute when called, so it depends on no props and an old
  // copy of the function still works. With 'nearest', a tab that is already fully visible doesn't
  // move; without an active tab nothing happens.
  const showActive = () =>
    list.current?.querySelector('[data-active="true"]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  /** The first conversations of all workspaces have the same name, so tabs of the same name also tell the workspace. */
  function tabTitle(session: ConversationView): string {
    const title = sessionTitle(session);
    const { workspaceId } = session;
    // Only a namesake in another workspace counts. "Chat" in workspaces A and B becomes "A · Chat"
    // and "B · Chat", but two tabs named "Chat" in A alone both stay "Chat".
    const isShared = sessions.some((other) => other.workspaceId !== workspaceId && sessionTitle(other) === title);
    // Conversations of a standalone workspace find nothing here and keep their plain title, even
    // if it is shared.
    const workspace = workspaces.find(({ id, kind }) => id === workspaceId && kind !== 'standalone');
    return isShared && workspace ? `${workspace.name} · ${title}` : title;
  }
  // Joined into one string because React compares dependencies by identity, and a new array would
  // run the effect after every render. The string differs only when tabs are added, removed,
  // reordered or renamed.
  const tabs = sessions.map((session) => `${session.id} ${tabTitle(session)}`).join('\n');
  useEffect(() => {
    showActive();
  }, [activeSessionId, tabs]);
  // Runs once, which suffices because the list element is rendered even without sessions.
  // Narrowing the window, for instance, can push the active tab out of sight although neither the
  // selection nor the names have changed.
  useEffect(() => {
    if (!list.current) return;
    const observer = new ResizeObserver(showActive);
    observer.observe(list.current);
    return () => observer.disconnect();
  }, []);
  return (
    <nav className="task-tabs" aria-label={t('sessions.running')}>
      {sessions.length === 0 && <p className="note">{t('sessions.noneRunning')}</p>}
      <ul ref={list}>
        {sessions.map((session) => {
          const { id, cwd } = session;
          // Also decides below whether the model label appears: a title that carries the
          // workspace's name differs from `sessionTitle(session)`, and the label is then left out.
          const title = tabTitle(session);
          return (
            <li key={id} data-active={id === activeSessionId}>
              <button
                type="button"
                className="task-select"
                title={cwd}
                aria-current={id === activeSessionId ? 'true' : undefined}
                onClick={() => onSelect(id)}
              >
                <span className="task-name">
                  <span
                    className="task-state"
                    title={askingSessions.has(id) ? t('sessions.awaitingResponse') : undefined}
                  >
                    <AgentBeacon isAsking={askingSessions.has(id)} isWorking={streamingBySession[id] === true} />
                  </span>
                  <b dir="auto">{title}</b>
                </span>
                {title === sessionTitle(session) && <small>{shortModelLabel(session)}</small>}
              </button>
              <button
                type="button"
                className="mini-button"
                aria-label={t('sessions.closeNamed', { name: title })}
                onClick={() => onClose(id)}
              >
                <Icon name="close" />
              </button>
            </li>
          );
        })}
      </ul>
      <IconButton icon="plus" label={t('sessions.newTask')} onClick={onNewSession} />
    </nav>
  );
}

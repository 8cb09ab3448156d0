import { useEffect, useRef } from 'react';
import { isBeingTakenOver } from '../../contracts/workspace-index.ts';
import { hostAnswered } from '../conversation/submissions.ts';
import { collectToolCalls } from '../conversation/tool-calls.ts';
import { toolCardOpenState } from '../conversation/tool-card-state.ts';
import { failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { indexedConversation } from '../runtime/conversation-view.ts';
import { forgetDrafts } from '../runtime/forget-drafts.ts';
import { useHostReturn, useRuntimeState, useSessionState } from '../runtime/kernel-hooks.ts';
import { browserKernel, restartHostConnection } from '../runtime/page.ts';
import { sessionTitle } from '../shared/conversation-labels.ts';
import { notices, notify } from '../shared/notices.ts';
import { hasUnsavedForm } from '../shared/writing.ts';

const INDEX_POLL_MS = 10_000;
/** While somebody waits for the conversations of a folder. */
const EAGER_POLL_MS = 2_000;

/** What the page does by itself while it is open. */
export function usePageUpkeep(): void {
  const { connection, health } = useRuntimeState();
  const { sessions, streamingBySession, workspaces } = useSessionState();
  const working = Object.keys(streamingBySession).filter((id) => streamingBySession[id]);
  const interval = workspaces.some(isBeingTakenOver) ? EAGER_POLL_MS : INDEX_POLL_MS;
  useIndexPoll(connection === 'connected' && health?.dataState === 'ready', working.join(), interval);
  useEffect(reconnectWhenSeen, []);
  useEffect(stayWhenFilesAreDropped, []);
  useEffect(askBeforeFormsAreLost, []);
  useEffect(forgetGoneToolCards, [sessions]);
  useEffect(tellOfDeletion, []);
  useEffect(forgetDeletedDrafts, []);
  useHostReturn(() => {
    takeBackUnreachable();
    loadMissingPictures();
  });
}

/**
 * Keeps up with what other windows and programs do to the workspaces. Runs that begin or end here also change the
 * index, so it is then loaded at once.
 */
function useIndexPoll(isReady: boolean, working: string, interval: number): void {
  const failure = useRef('');
  const latestSuccess = useRef(0);
  useEffect(() => {
    if (!isReady) return;
    const poll = () => {
      const begunAt = performance.now();
      browserKernel.commands.session.list().then(
        () => {
          latestSuccess.current = begunAt;
          notify(failure.current, true);
          hostAnswered();
        },
        (cause) => {
          if (begunAt < latestSuccess.current) return;
          failure.current = failureText(cause, i18n.t('app.error.loadLiveSessions'));
          notify(failure.current);
        },
      );
    };
    // Let the page draw the latest change first.
    const first = setTimeout(poll);
    const timer = setInterval(poll, interval);
    return () => {
      clearTimeout(first);
      clearInterval(timer);
    };
  }, [isReady, working, interval]);
}

/**
 * Tells users when the conversation in view was deleted elsewhere. Otherwise it would just disappear while they work in
 * it.
 */
function tellOfDeletion(): () => void {
  const { session } = browserKernel.stores;
  let former = session.get();
  return session.subscribe(() => {
    const state = session.get();
    const left = former.sessions.find(({ id }) => id === former.activeSessionId);
    former = state;
    if (!left || state.activeSessionId || indexedConversation(state, left.id)) return;
    notify(i18n.t('app.notice.deleted', { name: sessionTitle(left) }));
  });
}

/** Conversations are also deleted in other windows. A workspace that is gone as a whole may come back. */
function forgetDeletedDrafts(): () => void {
  const { session } = browserKernel.stores;
  let former = session.get().workspaces;
  return session.subscribe(() => {
    const { workspaces } = session.get();
    if (workspaces === former) return;
    const present = new Set(workspaces.flatMap(({ conversations }) => conversations.map(({ record }) => record.id)));
    const readable = new Set(workspaces.flatMap(({ id, availability }) => (availability === 'ready' ? id : [])));
    for (const { id, conversations } of former) {
      if (!readable.has(id)) continue;
      for (const { record } of conversations) if (!present.has(record.id)) forgetDrafts(record.id);
    }
    former = workspaces;
  });
}

/** Whatever has failed because the host was away says so, and that is no longer true. */
function takeBackUnreachable(): void {
  for (const place of Object.keys(notices.get())) notify(i18n.t('app.error.unreachable'), true, place);
}

/** Browsers try only once to load a picture. */
function loadMissingPictures(): void {
  for (const picture of document.images) {
    if (picture.complete && picture.naturalWidth === 0) picture.setAttribute('src', picture.src);
  }
}

/** After the machine has slept or the browser has saved power, the connection may be lost without notice. */
function reconnectWhenSeen(): () => void {
  const look = () => {
    const isLost = browserKernel.stores.runtime.get().connection !== 'connected';
    if (document.visibilityState === 'visible' && isLost) restartHostConnection();
  };
  document.addEventListener('visibilitychange', look);
  return () => document.removeEventListener('visibilitychange', look);
}

/** Without this, the browser would open a dropped file in place of the workbench. */
function stayWhenFilesAreDropped(): () => void {
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  };
  document.addEventListener('dragover', refuse);
  document.addEventListener('drop', refuse);
  return () => {
    document.removeEventListener('dragover', refuse);
    document.removeEventListener('drop', refuse);
  };
}

/** The desktop application has its own question when its window closes. */
function askBeforeFormsAreLost(): (() => void) | undefined {
  if (window.orbanquelDesktop) return undefined;
  const ask = (event: BeforeUnloadEvent) => {
    if (hasUnsavedForm()) event.preventDefault();
  };
  addEventListener('beforeunload', ask);
  return () => removeEventListener('beforeunload', ask);
}

/**
 * Forgets which tool cards were unfolded once their calls are gone. Working conversations keep theirs, because their
 * calls may still be regrouped.
 */
function forgetGoneToolCards(): void {
  const { session, conversation, toolExecution } = browserKernel.stores;
  const shown = session.get().sessions.map(({ id }) => {
    const state = conversation.find(id);
    if (!state?.isWhole || state.live.active || !toolCardOpenState.hasCards(id)) return [id, null] as const;
    const { byEntry, liveOnly } = collectToolCalls(state.snapshotEntries, toolExecution.get().bySession[id]);
    return [id, new Set([...byEntry.values(), liveOnly].flat().map((call) => call.id))] as const;
  });
  toolCardOpenState.reconcile(new Map(shown));
}

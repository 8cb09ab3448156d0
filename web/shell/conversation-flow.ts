import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { failureCode, failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { readOwn, storeOwn } from '../i18n/stored-value.ts';
import type { BrowserKernel } from '../runtime/browser-kernel.ts';
import { indexedConversation, type LiveRuntime, mostRecentConversationId } from '../runtime/conversation-view.ts';
import { createStore } from '../runtime/create-store.ts';
import { isAppError } from '../runtime/host-request.ts';
import { mapContextStore } from '../runtime/message-contexts.ts';
import { retryDelay } from '../runtime/retry-delay.ts';
import { sessionTitle } from '../shared/conversation-labels.ts';
import { afterLastRun, LastRunRemains } from '../shared/last-run.ts';
import type { Question } from '../shared/question-dialog.tsx';
import { endingWork, WorkGoesOn } from '../shared/running-work.ts';
import { whenFree } from '../shared/when-free.ts';

const ACTIVE_KEY = 'brelk-active-conversation-id';
/**
 * How many histories of conversations without a running agent are kept. A page can stay open for weeks, and each
 * history may take many megabytes.
 */
const KEPT_HISTORIES = 12;

interface ConversationFlowOptions {
  readonly kernel: BrowserKernel;
  notify(notice: string, isOver?: boolean, conversationId?: string): void;
  ask(question: Question): Promise<boolean>;
  /** Called when another conversation comes into view, or none. */
  onLeave?(to: string | null): void;
  /** Called when the user chooses the conversation that is already in view. */
  onReturn?(id: string): void;
  /**
   * For conversations from before plans were stored. Lets the user confirm the configuration, then starts the
   * conversation.
   */
  confirmConfiguration?(conversationId: string, workspace: WorkspaceIndexEntry): Promise<void>;
  /** Called when parts of an earlier run are still active in this workspace and need the user's attention. */
  onLastRunRemains?(workspace: WorkspaceIndexEntry): void;
}

/**
 * Brings conversations into view, starts them and closes them. The user can move on while the host is still answering.
 * Only the latest choice counts, and late answers to earlier ones are dropped.
 */
export function createConversationFlow(options: ConversationFlowOptions) {
  const { kernel, notify, ask } = options;
  const { commands, dispatch, stores } = kernel;
  const { t } = i18n;
  const isLoading = createStore(false);
  /**
   * The conversations whose history the page has, latest last. It is shown while the host is asked for the current one.
   */
  const loaded = new Set<string>();
  let selection = 0;
  let isRestored = false;
  /** Why the last conversation couldn't be loaded. */
  let failure = '';
  let seen: { id: string | null; workspaces?: readonly WorkspaceIndexEntry[]; isListed: boolean } = {
    id: null,
    isListed: false,
  };
  stores.session.subscribe(followFolder);
  stores.runtime.onReturn(() => {
    const { activeSessionId } = stores.session.get();
    if (failure && activeSessionId) void open(activeSessionId);
  });

  async function select(id: string): Promise<void> {
    if (!stores.session.find(id)) {
      const session = indexedConversation(stores.session.get(), id);
      if (!session) return;
      dispatch({ type: 'session/created', session });
    }
    selection += 1;
    const isReturn = isInView(id);
    dispatch({ type: 'session/activated', sessionId: id });
    storeOwn(ACTIVE_KEY, id);
    notify('');
    options.onLeave?.(id);
    if (isReturn) options.onReturn?.(id);
    await open(id);
  }

  async function open(id: string): Promise<void> {
    const mine = selection;
    isLoading.set(!loaded.has(id));
    try {
      await show(id, () => mine === selection);
      if (failure) notify(failure, true);
      failure = '';
      if (mine === selection) {
        loaded.delete(id);
        loaded.add(id);
        forgetOldHistories();
      }
    } catch (cause) {
      if (mine === selection) {
        failure = failureText(cause, t('app.error.loadSnapshot'));
        notify(failure);
      }
    }
    if (mine === selection) isLoading.set(false);
  }

  /** Loads the conversation in view again once its folder is back, or has been found where it is now. */
  function followFolder(): void {
    const state = stores.session.get();
    const { activeSessionId: id, workspaces } = state;
    if (id === seen.id && workspaces === seen.workspaces) return;
    const isListed = id !== null && indexedConversation(state, id) !== undefined;
    const isBack = isListed && id === seen.id && !seen.isListed;
    seen = { id, workspaces, isListed };
    if (isBack) void open(id);
  }

  /** Shows a conversation. If it is long and the page doesn't have it yet, its end loads first. */
  async function show(id: string, isWanted: () => boolean): Promise<void> {
    async function load(part?: 'end'): Promise<boolean> {
      const snapshot = await commands.session.loadSnapshot(id, part);
      if (isWanted()) dispatch({ type: 'session/snapshotReceived', sessionId: id, snapshot });
      return !snapshot.earlierEntries;
    }
    if ((await load(loaded.has(id) ? undefined : 'end')) || !isWanted()) return;
    isLoading.set(!stores.conversation.find(id));
    // The end must not be taken for the whole conversation, so keep trying until the rest has loaded.
    let notice = '';
    for (let failures = 1; isWanted() && !stores.conversation.find(id)?.isWhole; failures += 1) {
      try {
        await load();
        break;
      } catch (cause) {
        if (!isAppError(cause) || !cause.retryable) throw cause;
        notice ||= failureText(cause, t('app.error.loadSnapshot'));
        if (failures === 1) notify(notice);
        await new Promise((resolve) => setTimeout(resolve, retryDelay(failures)));
      }
    }
    notify(notice, true);
  }

  function forgetOldHistories(): void {
    const isIdle = (id: string) =>
      !stores.session.find(id)?.liveSessionId && !stores.conversation.find(id)?.live.queued.length;
    for (const conversationId of [...loaded].filter(isIdle).slice(0, -KEPT_HISTORIES)) {
      loaded.delete(conversationId);
      dispatch({ type: 'session/historyForgotten', sessionId: conversationId });
    }
  }

  function goHome(): void {
    selection += 1;
    isLoading.set(false);
    dispatch({ type: 'session/activated', sessionId: null });
    storeOwn(ACTIVE_KEY, null);
    notify('');
    options.onLeave?.(null);
  }

  /** Runs once for the page. Shows the conversation of the last visit, or else the one with the latest message. */
  function restore(): void {
    const { indexLoaded, workspaces, sessions } = stores.session.get();
    // Don't take users elsewhere if they have already chosen something.
    isRestored ||= selection > 0;
    if (isRestored || !indexLoaded) return;
    const stored = readOwn(ACTIVE_KEY);
    const isThere = workspaces.some(
      ({ availability, conversations }) =>
        availability === 'ready' && conversations.some(({ record }) => record.id === stored),
    );
    const id = isThere ? stored : mostRecentConversationId(sessions);
    if (!id) return;
    isRestored = true;
    void select(id);
  }

  /** Starts the agent of the conversation in view. Fails if the user decides against it or has gone elsewhere. */
  async function activate(id: string): Promise<void> {
    const session = stores.session.find(id);
    if (!session || !isInView(id)) throw new Error(t('conversation.selectionChanged'));
    if (session.liveSessionId) return;
    const workspace = stores.session
      .get()
      .workspaces.find(({ conversations }) => conversations.some(({ record }) => record.id === id));
    if (session.record?.plan === null && workspace && options.confirmConfiguration) {
      await options.confirmConfiguration(id, workspace);
      return;
    }
    const start = (stopCurrent: boolean) =>
      new Promise<void>((resolve, reject) => {
        // Resolve as soon as the agent takes messages, even before the conversation's current state has loaded.
        const begin = () => commands.session.activate(id, stopCurrent ? { stopCurrent } : undefined, resolve);
        const run = () => whenFree(begin, notify, () => isInView(id));
        afterLastRun(commands.session, workspace ? [workspace.id] : [], run).catch((cause) => {
          if (stores.session.liveSessionId(id)) notify(failureText(cause, t('app.error.loadSnapshot')), false, id);
          reject(cause);
        });
      });
    const question = {
      title: t('workspaceFlow.startNamed', { name: sessionTitle(session) }),
      text: t('workspaceFlow.stopSwitch'),
      consent: t('workspaceFlow.stopAndSwitch'),
    };
    const askHere = async (asked: Question) => {
      if (!isInView(id)) throw new Error(t('conversation.selectionChanged'));
      return ask(asked);
    };
    try {
      await endingWork(start, question, askHere);
    } catch (cause) {
      if (cause instanceof LastRunRemains && workspace) options.onLastRunRemains?.(workspace);
      if (!(cause instanceof WorkGoesOn)) throw cause;
      const cancelled = t('conversation.activationCancelled');
      const running = conversationInTheWay(id)?.conversationId;
      // The question promises to return to an agent at work. A program runs on unwatched.
      if (running && cause.isBusy) {
        void select(running);
        notify(cancelled);
      }
      throw new Error(cancelled);
    }
  }

  /** Returns the live session that would have to end for this conversation to start. */
  function conversationInTheWay(id: string): LiveRuntime | undefined {
    const workspace = stores.session.find(id)?.workspaceId;
    const others = Object.values(stores.session.get().runtimes);
    return others.find(({ workspaceId, conversationId }) => workspaceId === workspace && conversationId !== id);
  }

  /** For showing something only. Never ends another conversation of the workspace, not even an idle one. */
  async function activateIfFree(id: string): Promise<boolean> {
    const session = stores.session.find(id);
    if (!session || session.liveSessionId) return Boolean(session);
    // A conversation without a plan needs the user to confirm its configuration.
    if (conversationInTheWay(id) || session.record?.plan === null) return false;
    await activate(id);
    return true;
  }

  /** For anything that the user does with a conversation other than sending a message. */
  async function activateForUse(id: string): Promise<void> {
    const session = stores.session.find(id);
    if (session?.liveSessionId) return;
    const other = conversationInTheWay(id);
    // If the other one is working or has left something running, `activate` asks anyway.
    const isAsked =
      other && (stores.session.isStreaming(other.conversationId ?? '') || other.backgroundCommands?.length);
    if (session && other && !isAsked) {
      const consent = t('conversation.start');
      const title = t('workspaceFlow.startNamed', { name: sessionTitle(session) });
      const question = { title, text: t('conversation.startInstead'), consent };
      if (!(await ask(question))) throw new Error(t('conversation.notStarted'));
    }
    await activate(id);
  }

  async function close(id: string): Promise<void> {
    const session = stores.session.find(id);
    if (!session) return;
    const question = {
      title: t('sessions.closeNamed', { name: sessionTitle(session) }),
      text: t(stores.session.isStreaming(id) ? 'app.confirm.closeStreaming' : 'workspaceFlow.stopClose'),
      consent: t('workspaceFlow.stopRuntime'),
    };
    const before = selection;
    try {
      await endingWork((stopCurrent) => commands.session.close(id, stopCurrent), question, ask);
    } catch (cause) {
      if (cause instanceof WorkGoesOn) return;
      // If the conversation was deleted elsewhere, only its tab is left to close.
      if (failureCode(cause) !== 'conversation_missing') {
        if (before === selection) notify(failureText(cause, t('app.error.closeSession')));
        return;
      }
    }
    loaded.delete(id);
    mapContextStore.clear(id);
    dispatch({ type: 'session/closed', sessionId: id });
    const { activeSessionId, sessions } = stores.session.get();
    if (before !== selection || activeSessionId) return;
    storeOwn(ACTIVE_KEY, null);
    const next = mostRecentConversationId(sessions);
    if (next) await select(next);
  }

  function isInView(id: string): boolean {
    return stores.session.get().activeSessionId === id;
  }

  return {
    isLoading,
    /** Rises whenever the user goes to another conversation or to the start page. */
    selectionCount: () => selection,
    select,
    goHome,
    restore,
    activate,
    activateIfFree,
    activateForUse,
    close,
  };
}

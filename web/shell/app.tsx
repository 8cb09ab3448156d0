import { useCallback, useEffect, useMemo, useState } from 'react';
import { type CanvasAttachRequest, CanvasPane } from '../canvas/canvas-pane.tsx';
import { CitationDetailProvider } from '../conversation/citation-detail.tsx';
import { ConversationStage } from '../conversation/conversation-stage.tsx';
import { ExtensionUiHost } from '../conversation/extension-ui-host.tsx';
import { canvasContextStore } from '../conversation/message-contexts.ts';
import { collectToolCalls } from '../conversation/tool-calls.ts';
import { toolCardOpenState } from '../conversation/tool-card-state.ts';
import { i18n } from '../i18n/i18n.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel, restartHostConnection } from '../runtime/page.ts';
import { failureText } from '../shared/failure-text.ts';
import { useExtensionUiState, useRuntimeState, useSessionState } from '../shared/kernel-hooks.ts';
import { DocumentOpenerContext } from '../shared/openers.ts';
import { readStored } from '../shared/stored-value.ts';
import { useStore } from '../shared/use-store.ts';
import { createCanvasDesk } from './canvas-desk.ts';
import { CommandPalette } from './command-palette.tsx';
import { createConversationFlow } from './conversation-flow.ts';
import { LiveTaskTabs } from './live-task-tabs.tsx';
import { NoticeBar, notify } from './notices.tsx';
import { askUser, QuestionDialog } from './question-dialog.tsx';
import { ShellLayout } from './shell-layout.tsx';
import { useCanvas } from './use-canvas.ts';
import { useShortcuts } from './use-shortcuts.ts';
import { WorkspaceHeader } from './workspace-header.tsx';

const INDEX_POLL_MS = 10_000;

/** A window on which panes lie over each other. */
const narrowWindow = matchMedia('(max-width: 860px)');

/** The root of the workbench: which conversation is in view, and what stands around it. */
export function App() {
  const { t } = useTranslation();
  const { connection, health } = useRuntimeState();
  const { sessions, workspaces, indexLoaded, activeSessionId, streamingBySession, compactingBySession } =
    useSessionState();
  const questions = useExtensionUiState();
  const [isSidebarOpen, setSidebarOpen] = useState(!narrowWindow.matches);
  const [isDockOpen, setDockOpen] = useState(false);
  const [isPaletteOpen, setPaletteOpen] = useState(false);
  const [showThinking] = useState(() => readStored('brelk-show-execution-details') === 'true');
  const [expandThinking] = useState(() => readStored('brelk-expand-thinking') === 'true');

  const active = sessions.find(({ id }) => id === activeSessionId);
  const isStreaming = Boolean(active && streamingBySession[active.id]);
  const isCompacting = Boolean(active && compactingBySession[active.id]);
  const isReady = connection === 'connected' && health?.dataState === 'ready';

  const [desk] = useState(() =>
    createCanvasDesk({
      kernel: browserKernel,
      onOpened() {
        if (!narrowWindow.matches) return;
        setDockOpen(false);
        setSidebarOpen(false);
      },
    }),
  );
  const [flow] = useState(() =>
    createConversationFlow({
      kernel: browserKernel,
      notify,
      ask: askUser,
      onLeave(to) {
        if (narrowWindow.matches) setSidebarOpen(false);
        if (to === null) setDockOpen(false);
      },
    }),
  );
  const isLoading = useStore(flow.isLoading);
  const canvas = useCanvas(desk, active);

  useIndexPoll(isReady);
  useEffect(() => flow.restore(), [flow, indexLoaded, workspaces, sessions]);
  useEffect(reconnectWhenSeen, []);
  useEffect(forgetGoneToolCards, [sessions]);

  const startConversation = useCallback(() => undefined, []);

  function goHome() {
    canvas.close();
    flow.goHome();
  }

  function toggleFiles() {
    const isCovered = narrowWindow.matches && canvas.state.open;
    if (isCovered) canvas.close();
    setDockOpen(!isDockOpen || isCovered);
  }

  async function compact() {
    if (!active) return;
    try {
      await browserKernel.commands.agent.compact(active.id);
      notify(t('app.notice.compacted'));
    } catch (cause) {
      notify(failureText(cause, t('app.error.compact')));
    }
  }

  async function abort(id: string) {
    notify(t('app.notice.aborted'));
    try {
      await browserKernel.commands.agent.abort(id);
    } catch (cause) {
      notify(failureText(cause, t('conversation.sendFailed')));
    }
  }

  useShortcuts({
    openCommands: () => setPaletteOpen(true),
    startConversation,
    openSettings: () => undefined,
    escape() {
      if (canvas.state.open) canvas.close();
      else if (isDockOpen) setDockOpen(false);
      else if (isSidebarOpen && narrowWindow.matches) setSidebarOpen(false);
      else if (active && isStreaming) void abort(active.id);
    },
  });

  async function shareContext(request: CanvasAttachRequest) {
    if (!active) return;
    const context = await browserKernel.commands.canvas.createContext(active.id, request);
    const view = canvas.views.find(
      ({ id, canvas: presentation }) => id === request.viewId && presentation?.revision === request.revision,
    );
    canvasContextStore.add(active.id, context, view?.title);
  }

  const asking = useMemo(
    () => new Set(questions.queue.flatMap(({ sessionId }) => (sessionId ? [sessionId] : []))),
    [questions.queue],
  );
  const needsSession = active ? undefined : t('app.command.requiresSession');
  const commands = [
    {
      id: 'new',
      label: t('app.command.new.label'),
      description: t('app.command.new.description'),
      shortcut: '⌘N',
      action: startConversation,
    },
    {
      id: 'files',
      label: t(isDockOpen ? 'app.command.files.close' : 'app.command.files.open'),
      description: t('app.command.files.description'),
      shortcut: '⌘⇧W',
      action: toggleFiles,
    },
    {
      id: 'canvas',
      label: t(canvas.state.open ? 'canvas.hide' : 'canvas.show'),
      description: t('canvas.description'),
      disabled: canvas.views.length === 0,
      action: canvas.toggle,
    },
    {
      id: 'compact',
      label: t('app.command.compact.label'),
      description: needsSession ?? t('app.command.compact.description'),
      disabled: !active || isStreaming || isCompacting,
      action: compact,
    },
  ];

  return (
    <DocumentOpenerContext value={desk.openDocument}>
      <CitationDetailProvider sessionId={activeSessionId}>
        <ShellLayout
          header={
            <WorkspaceHeader
              connection={connection}
              activeSession={active}
              streaming={isStreaming}
              sidebarOpen={isSidebarOpen}
              fileOpen={isDockOpen}
              canvasOpen={canvas.state.open}
              canvasAvailable={canvas.views.length > 0}
              onToggleSidebar={() => setSidebarOpen(!isSidebarOpen)}
              onToggleFiles={toggleFiles}
              onToggleCanvas={canvas.toggle}
              onGoHome={goHome}
              onOpenModel={() => undefined}
              onOpenCommands={() => setPaletteOpen(true)}
              onOpenSettings={() => undefined}
            />
          }
          sidebar={null}
          tabs={
            <LiveTaskTabs
              sessions={sessions}
              activeSessionId={activeSessionId}
              streamingBySession={streamingBySession}
              pendingDialogSessions={asking}
              onSelect={flow.select}
              onClose={flow.close}
              onNewSession={startConversation}
            />
          }
          conversation={
            <ConversationStage
              session={active}
              loading={isLoading}
              onNewSession={startConversation}
              onActivate={flow.activate}
              showThinking={showThinking}
              expandThinking={expandThinking}
            />
          }
          workspace={null}
          canvas={
            <CanvasPane
              key={activeSessionId}
              session={active ?? null}
              views={canvas.views}
              state={canvas.state}
              documentPositions={desk.positionsOf(activeSessionId ?? '')}
              onActivate={canvas.activate}
              onCloseTab={canvas.closeTab}
              onClose={canvas.close}
              onShareContext={shareContext}
            />
          }
          canvasOpen={canvas.state.open}
          settingsOpen={false}
          overlays={
            <>
              <CommandPalette open={isPaletteOpen} onOpenChange={setPaletteOpen} commands={commands} />
              <ExtensionUiHost pending={questions.current} />
              <QuestionDialog />
              <NoticeBar activeSessionId={activeSessionId} />
            </>
          }
        />
      </CitationDetailProvider>
    </DocumentOpenerContext>
  );
}

/** Follows what other windows and programs do with the workspaces. */
function useIndexPoll(isReady: boolean): void {
  useEffect(() => {
    if (!isReady) return;
    const poll = () => {
      browserKernel.commands.session.list().catch((cause) => {
        notify(failureText(cause, i18n.t('app.error.loadLiveSessions')));
      });
    };
    poll();
    const timer = setInterval(poll, INDEX_POLL_MS);
    return () => clearInterval(timer);
  }, [isReady]);
}

/** A sleeping machine or a browser that saves power loses the connection without saying so. */
function reconnectWhenSeen(): () => void {
  const look = () => {
    const isLost = browserKernel.stores.runtime.get().connection !== 'connected';
    if (document.visibilityState === 'visible' && isLost) restartHostConnection();
  };
  document.addEventListener('visibilitychange', look);
  return () => document.removeEventListener('visibilitychange', look);
}

/** A conversation that works keeps its unfolded cards, whatever they are grouped to. */
function forgetGoneToolCards(): void {
  const { session, conversation, toolExecution } = browserKernel.stores;
  const shown = session.get().sessions.map(({ id }) => {
    const state = conversation.find(id);
    if (!state || state.live.active) return [id, null] as const;
    const { byEntry, liveOnly } = collectToolCalls(state.snapshotEntries, toolExecution.get().bySession[id]);
    return [id, new Set([...byEntry.values(), liveOnly].flat().map((call) => call.id))] as const;
  });
  toolCardOpenState.reconcile(new Map(shown));
}

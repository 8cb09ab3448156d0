/*
 * Builds the whole workbench around one active conversation. Runtime state comes in through hooks,
 * while the desk, flow, creation and deletion objects are made once and live as long as the
 * component. Panels report what the user does to these objects or to small handlers here, the
 * objects and the kernel's commands change the stores, and the hooks bring the result back as a
 * new render. Settings, canvas, file dock and sidebar are separate layers, which leaving a
 * conversation and the Escape key close by their own rules.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import { type CanvasAttachRequest, CanvasPane } from '../canvas/canvas-pane.tsx';
import { selectionName } from '../canvas/selection-name.ts';
import { CitationDetailProvider } from '../conversation/citation-detail.tsx';
import { goOnWriting } from '../conversation/composer.tsx';
import { ConversationStage } from '../conversation/conversation-stage.tsx';
import { ExtensionUiHost } from '../conversation/extension-ui-host.tsx';
import { desktopAdapter } from '../desktop/desktop-adapter.ts';
import { WorkspaceFileDock } from '../files/workspace-file-dock.tsx';
import { failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { useExtensionUiState, useRuntimeState, useSessionState } from '../runtime/kernel-hooks.ts';
import { canvasContextStore } from '../runtime/message-contexts.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStore } from '../runtime/use-store.ts';
import { ConversationStarterContext } from '../shared/conversation-starter.tsx';
import { lazyView } from '../shared/lazy-view.tsx';
import { isWindowNarrow } from '../shared/narrow-window.ts';
import { notify, notifyBriefly } from '../shared/notices.ts';
import { DocumentOpenerContext } from '../shared/openers.ts';
import { askUser, QuestionDialog } from '../shared/question-dialog.tsx';
import { isTyping } from '../shared/writing.ts';
import { SessionSidebar } from '../sidebar/session-sidebar.tsx';
import { createCanvasDesk } from './canvas-desk.ts';
import { rendererFor } from './canvas-renderers.ts';
import { createConversationCreation } from './conversation-creation.ts';
import { createConversationFlow } from './conversation-flow.ts';
import { createDeletion } from './deletion.ts';
import { DeletionDialog } from './deletion-dialog.tsx';
import { Dialogs } from './dialogs.tsx';
import { LiveTaskTabs } from './live-task-tabs.tsx';
import { NoticeBar } from './notices.tsx';
import { usePageUpkeep } from './page-upkeep.ts';
import { paletteCommands } from './palette-commands.ts';
import { usePanes } from './panes.ts';
import { ShellLayout } from './shell-layout.tsx';
import { StorageBar } from './storage-bar.tsx';
import { useCanvas } from './use-canvas.ts';
import { useDialogs } from './use-dialogs.ts';
import { useDisplayChoices } from './use-display-choices.ts';
import { useShortcuts } from './use-shortcuts.ts';
import { WorkspaceHeader } from './workspace-header.tsx';

/**
 * The module exports the page by name, so it is wrapped as `default`, the shape that lazily loaded
 * React components have.
 */
const SettingsPage = lazyView(async () => ({
  default: (await import('../settings/settings-page.tsx')).SettingsPage,
}));

/** The root of the workbench. It connects the conversation in view with everything around it. */
export function App() {
  const { t } = useTranslation();
  const { connection, health } = useRuntimeState();
  const {
    sessions,
    workspaces,
    indexLoaded,
    hasLooseSources,
    activeSessionId,
    streamingBySession,
    compactingBySession,
    geoInteractionBySession,
  } = useSessionState();
  const questions = useExtensionUiState();
  const display = useDisplayChoices();
  const dialogs = useDialogs();
  const { settings } = dialogs;

  // Undefined if no conversation is chosen, and also while the chosen one isn't in the list.
  // Everything below has to cope with both.
  const active = sessions.find(({ id }) => id === activeSessionId);
  const isStreaming = Boolean(active && streamingBySession[active.id]);
  const isCompacting = Boolean(active && compactingBySession[active.id]);
  // Also false as long as the health isn't known.
  const isDataReady = health?.dataState === 'ready';

  // `flow` is declared only further down. That works because the arrow function merely mentions
  // it: `createCanvasDesk` must not call it while it is being set up, or the access would throw.
  // The initializer runs for the first render only, so the desk survives later ones.
  const [desk] = useState(() => createCanvasDesk(browserKernel, (id) => flow.activateForUse(id)));
  const canvas = useCanvas(desk, active);
  const { isSidebarOpen, setSidebarOpen, isDockOpen, setDockOpen, cover } = usePanes(canvas.state.open, canvas.close);
  // Creation and flow need each other. Creation comes first because flow takes `creation.confirm`
  // directly, while creation reaches flow through arrow functions that run later. Both are kept
  // from the first render, and so are the variables that their callbacks captured. What the
  // callbacks use, such as `settings.close` and `setSidebarOpen`, must therefore work without
  // values from a newer render.
  const [{ flow, creation, deletion }] = useState(() => {
    const creation = createConversationCreation({
      selectionCount: () => flow.selectionCount(),
      select: (id) => void flow.select(id),
      notify,
    });
    const flow = createConversationFlow({
      kernel: browserKernel,
      notify,
      ask: askUser,
      // `to` is null if no conversation follows. Only then does the file dock close. Between two
      // conversations it stays as the user left it.
      onLeave(to) {
        settings.close();
        if (isWindowNarrow()) setSidebarOpen(false);
        if (to === null) setDockOpen(false);
      },
      onReturn: goOnWriting,
      confirmConfiguration: creation.confirm,
      // `isTyping` looks at the user's latest act only, so an old draft that they have clicked
      // away from doesn't hold the dialog back.
      onLastRunRemains(workspace) {
        // The message field says so, too, and whoever is writing there again should stay.
        if (!isTyping()) dialogs.openDiagnostics(workspace);
      },
    });
    return { flow, creation, deletion: createDeletion(browserKernel) };
  });
  // State keeps the first object, so the context value stays the same and a render of `App` alone
  // doesn't make its readers render again.
  const [starter] = useState({
    start: flow.activate,
    startIfFree: flow.activateIfFree,
    startForUse: flow.activateForUse,
  });
  const isLoading = useStore(flow.isLoading);
  const deletionCount = useStore(deletion.count);

  usePageUpkeep();
  // Runs again whenever the index, the workspaces or the sessions change, so `restore` must bear
  // repeated calls. Its result goes to React, which accepts only nothing or a cleanup function.
  useEffect(() => flow.restore(), [flow, indexLoaded, workspaces, sessions]);
  // When the user leaves a conversation, cancel whatever was waiting to be sent in it.
  useEffect(() => () => creation.abandon(i18n.t('conversation.selectionChanged')), [creation, activeSessionId]);

  // Calls `open` without arguments, so whatever a caller passes, such as a click event, doesn't
  // reach it.
  const startConversation = useCallback(() => creation.open(), [creation]);

  // The canvas closes first, while the conversation that it was built for is still the active one.
  function goHome() {
    canvas.close();
    flow.goHome();
  }

  const toggleFiles = () => setDockOpen(!isDockOpen);

  async function compact() {
    // `active` stays the conversation of this render during the wait. If the user moves on
    // meanwhile, the notice still carries the id of the one that was compacted.
    if (!active) return;
    try {
      await browserKernel.commands.agent.compact(active.id);
      notifyBriefly(t('app.notice.compacted'), active.id);
    } catch (cause) {
      notify(failureText(cause, t('app.error.compact')), false, active.id);
    }
  }

  async function abort(id: string) {
    // Appears before the host has answered, so the user sees at once that the key or button
    // worked. If the command then fails, a second notice tells them.
    notifyBriefly(t('app.notice.aborted'), id);
    try {
      await browserKernel.commands.agent.abort(id);
    } catch (cause) {
      notify(failureText(cause, t('conversation.sendFailed')), false, id);
    }
  }

  useShortcuts({
    openCommands: () => dialogs.setPaletteOpen(true),
    startConversation,
    openSettings: () => settings.open(),
    toggleFiles,
    // Each press undoes one thing, and the agent comes last, so that closing a panel never stops a
    // run by accident. With the canvas and the dock open during a run, the first press closes the
    // canvas, the second the dock, and the third aborts. A sidebar that covers nothing is left
    // alone.
    escape() {
      if (settings.isOpen) settings.close();
      else if (cover === 'sidebar') setSidebarOpen(false);
      else if (canvas.state.open) canvas.close();
      else if (isDockOpen) setDockOpen(false);
      else if (active && isStreaming) void abort(active.id);
    },
  });

  async function shareContext(request: CanvasAttachRequest) {
    if (!active) return;
    // The conversation must be ready for use before the context is created in it. A failure here
    // or in the next step isn't caught, so it reaches the caller through the promise and nothing
    // is added to the message.
    await flow.activateForUse(active.id);
    const context = await browserKernel.commands.canvas.createContext(active.id, request);
    // Both id and revision have to match, so that the context doesn't get the title of another
    // revision of the view.
    const view = canvas.views.find(
      ({ id, canvas: presentation }) => id === request.viewId && presentation?.revision === request.revision,
    );
    // The name of the selection comes first, then the view's title. Without either, the context is
    // added with no name.
    canvasContextStore.add(active.id, context, selectionName(request.selection) ?? view?.title);
  }

  // Collects the conversations that wait for the user, for the marks in the sidebar and the tabs.
  // Queued questions count too, although only the current one is shown. `flatMap` drops the empty
  // arrays that stand for a missing question or session, and the set merges repeats: questions in
  // A and B and a map request in B give A and B.
  const asking = useMemo(() => {
    const asked = [questions.current, ...questions.queue].flatMap((question) => question?.sessionId ?? []);
    const onMaps = Object.entries(geoInteractionBySession).flatMap(([id, geo]) => (geo.waitingRequest ? id : []));
    return new Set([...asked, ...onMaps]);
  }, [questions, geoInteractionBySession]);
  // Put together anew on each render, so the palette's conditions match what is on the screen.
  const commands = paletteCommands(t, {
    hasAgent: Boolean(active?.liveSessionId),
    isBusy: isStreaming || isCompacting,
    isDockOpen,
    isCanvasOpen: canvas.state.open,
    hasCanvas: canvas.views.length > 0,
    startConversation,
    toggleFiles,
    toggleCanvas: canvas.toggle,
    openModel: () => dialogs.setModelChoiceOpen(true),
    compact,
    openSettings: () => settings.open(),
  });

  // The providers enclose the layout, so any panel in it can start a conversation or open a
  // document without passing handlers down. The canvas pane has the conversation's id as its key:
  // a switch mounts a new pane, and local state of the old one can't leak into it. The deletion
  // count goes to the sidebar as a revision, which changes as the count does.
  return (
    <ConversationStarterContext value={starter}>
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
                settingsOpen={settings.isShown}
                onToggleSidebar={() => setSidebarOpen(!isSidebarOpen)}
                onToggleFiles={toggleFiles}
                onToggleCanvas={canvas.toggle}
                onGoHome={goHome}
                onOpenModel={() => dialogs.setModelChoiceOpen(true)}
                onOpenCommands={() => dialogs.setPaletteOpen(true)}
                onOpenSettings={() => settings.open()}
              />
            }
            sidebar={
              <SessionSidebar
                open={isSidebarOpen}
                dataReady={isDataReady}
                sessions={sessions}
                workspaces={workspaces}
                hasLooseSources={hasLooseSources}
                activeSessionId={activeSessionId}
                askingSessions={asking}
                historyRevision={deletionCount}
                onClose={() => setSidebarOpen(false)}
                onGoHome={goHome}
                onNewSession={creation.open}
                onManageModules={() => settings.open('modules')}
                onSelect={flow.select}
                onDelete={deletion.request}
                onDefaults={creation.editDefaults}
                onDiagnostics={dialogs.openDiagnostics}
              />
            }
            tabs={
              <LiveTaskTabs
                sessions={sessions}
                workspaces={workspaces}
                activeSessionId={activeSessionId}
                streamingBySession={streamingBySession}
                askingSessions={asking}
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
                onReload={flow.select}
                isCovered={settings.isShown}
                showThinking={display.showThinking}
                expandThinking={display.expandThinking}
              />
            }
            workspace={
              <WorkspaceFileDock open={isDockOpen} session={active ?? null} onClose={() => setDockOpen(false)} />
            }
            canvas={
              <CanvasPane
                key={activeSessionId}
                session={active ?? null}
                views={canvas.views}
                state={canvas.state}
                documentPositions={desk.positionsOf(activeSessionId ?? '')}
                rendererFor={rendererFor}
                onActivate={canvas.activate}
                onCloseTab={canvas.closeTab}
                onClose={canvas.close}
                onShareContext={shareContext}
              />
            }
            canvasOpen={canvas.state.open}
            cover={cover}
            settings={
              <SettingsPage
                {...display}
                session={active}
                section={settings.section}
                onSectionChange={settings.setSection}
                onAddModel={() => dialogs.setModelSetupFrom('settings')}
                onBack={settings.close}
              />
            }
            settingsOpen={settings.isShown}
            onCloseSettings={settings.close}
            overlays={
              <>
                <desktopAdapter.UpdateNotice onOpen={() => settings.open('general')} />
                <Dialogs {...{ dialogs, creation, workspaces, commands }} session={active} />
                <ExtensionUiHost pending={questions.current} />
                <DeletionDialog deletion={deletion} />
                <QuestionDialog />
                <StorageBar onOpenDiagnostics={() => dialogs.openDiagnostics()} />
                <NoticeBar activeSessionId={activeSessionId} />
              </>
            }
          />
        </CitationDetailProvider>
      </DocumentOpenerContext>
    </ConversationStarterContext>
  );
}

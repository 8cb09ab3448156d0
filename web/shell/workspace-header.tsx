/*
 * Draws the bar at the top from its props alone and reports clicks through the callbacks in
 * `actions`; it keeps no state of its own. The connection and the streaming flag are folded into
 * one agent state, which drives the status word and the `data-state` attribute. The left side
 * opens the model choice, the right side the commands, panes and settings. The centre leads home
 * in either case: with an active session it shows that session's title and status, otherwise the
 * brand.
 */
import { desktopAdapter } from '../desktop/desktop-adapter.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import type { RuntimeState } from '../runtime/runtime-store.ts';
import { BrandMark } from '../shared/brand-mark.tsx';
import { IconButton } from '../shared/button.tsx';
import { sessionTitle } from '../shared/conversation-labels.ts';
import { Icon } from '../shared/icon.tsx';
import { THINKING_LEVELS } from '../shared/models.ts';
import { shortcutText } from '../shared/shortcut-text.ts';
import { useModelName } from './use-model-name.ts';

interface HeaderActions {
  onToggleSidebar: () => void;
  onToggleFiles: () => void;
  onToggleCanvas: () => void;
  onGoHome: () => void;
  onOpenModel: () => void;
  onOpenCommands: () => void;
  onOpenSettings: () => void;
}

/** The bar at the top, with the model, the current task and buttons for the panes. */
export function WorkspaceHeader({
  connection,
  activeSession,
  streaming,
  sidebarOpen,
  fileOpen,
  canvasOpen,
  canvasAvailable,
  settingsOpen,
  ...actions
}: HeaderActions & {
  connection: RuntimeState['connection'];
  activeSession: ConversationView | undefined;
  streaming: boolean;
  sidebarOpen: boolean;
  fileOpen: boolean;
  canvasOpen: boolean;
  /**
   * When false, the canvas button is disabled, though `canvasOpen` still decides whether it is
   * drawn as pressed.
   */
  canvasAvailable: boolean;
  /**
   * Besides hiding the heading, this is handed to ModelButton as its `revision`, so that value
   * changes whenever the settings open or close.
   */
  settingsOpen: boolean;
}) {
  const { t } = useTranslation();
  // Streaming only refines 'connected'. With any other connection value that value wins, so a lost
  // connection isn't hidden behind a streaming flag that is still true.
  const agentState = connection === 'connected' && streaming ? 'streaming' : connection;
  // The key is put together at run time, so a new connection value needs a text of its own under
  // `header.status`.
  const agentWord = t(`header.status.${agentState}`);
  return (
    <header className="workspace-header">
      {/* The settings have their own heading. */}
      {!settingsOpen && (
        <h1 className="visually-hidden">{activeSession ? sessionTitle(activeSession) : 'Orbanquel Agent'}</h1>
      )}
      <div className="header-side">
        {desktopAdapter.windowControls}
        <IconButton
          icon="menu"
          label={t('header.toggleSidebar')}
          aria-pressed={sidebarOpen}
          onClick={actions.onToggleSidebar}
        />
        <ModelButton session={activeSession} revision={settingsOpen} onClick={actions.onOpenModel} />
      </div>
      {activeSession ? (
        <TaskButton session={activeSession} streaming={streaming} onClick={actions.onGoHome} />
      ) : (
        <button type="button" className="header-centre" onClick={actions.onGoHome}>
          <BrandMark />
          <b>Orbanquel</b>
          <small>AGENT</small>
          <span className="visually-hidden">{t('header.goHome')}</span>
        </button>
      )}
      <div className="header-side">
        <span className="agent-state" data-state={agentState} title={`Agent ${agentWord}`}>
          <span>{agentWord}</span>
        </span>
        <button
          type="button"
          className="key-button"
          title={t('header.openCommands')}
          aria-haspopup="dialog"
          onClick={actions.onOpenCommands}
        >
          <span className="visually-hidden">{t('header.openCommands')}</span>
          <Icon name="command" />
          <kbd>{shortcutText('K')}</kbd>
        </button>
        <IconButton
          icon="folder"
          label={t('header.toggleFiles')}
          aria-pressed={fileOpen}
          onClick={actions.onToggleFiles}
        />
        <IconButton
          icon="map"
          label={t('canvas.toggle')}
          title={t('canvas.description')}
          aria-pressed={canvasOpen}
          disabled={!canvasAvailable}
          onClick={actions.onToggleCanvas}
        />
        <IconButton icon="settings" label={t('header.openSettings')} onClick={actions.onOpenSettings} />
      </div>
    </header>
  );
}

/**
 * Shows the model and the thinking level of the session. Without a `liveSessionId` the button is
 * disabled, so a conversation that isn't live can show its model here but not open the choice.
 */
function ModelButton({
  session,
  revision,
  onClick,
}: {
  session: ConversationView | undefined;
  /**
   * Not read here, only passed on to useModelName, which is why its type can stay open.
   */
  revision: unknown;
  onClick: () => void;
}) {
  const { t } = useTranslation();
  const name = useModelName(session, revision);
  // `||` makes an empty level count as 'off', just like a missing one. A level that isn't in the
  // list leaves this undefined, and the button then shows the session's own value untranslated.
  const level = THINKING_LEVELS.find(({ value }) => value === (session?.thinkingLevel || 'off'));
  return (
    <button
      type="button"
      className="model-button"
      title={name?.reference ?? t('header.modelAndThinking')}
      disabled={!session?.liveSessionId}
      onClick={onClick}
    >
      <span className="visually-hidden">{t('header.modelAndThinking')}</span>
      {name?.provider && <span className="model-provider">{name.provider}</span>}
      <span>{name?.model ?? t('header.selectModel')}</span>
      {session && (
        <small>
          {t('model.ability.thinking')} {level ? t(level.labelKey) : session.thinkingLevel}
        </small>
      )}
      <Icon name="chevron" />
    </button>
  );
}

function TaskButton({
  session,
  streaming,
  onClick,
}: {
  session: ConversationView;
  streaming: boolean;
  onClick: () => void;
}) {
  const { t } = useTranslation();
  const title = sessionTitle(session);
  // Used only for a session with a `liveSessionId`. Without one the button says that the
  // conversation is saved, whatever `streaming` is.
  const state = streaming ? 'header.status.streaming' : 'header.status.ready';
  return (
    <button type="button" className="header-centre" title={title} onClick={onClick}>
      <b dir="auto">{title}</b>
      <small data-streaming={streaming}>{t(session.liveSessionId ? state : 'workspace.conversationSaved')}</small>
      <span className="visually-hidden">{t('header.goHome')}</span>
    </button>
  );
}

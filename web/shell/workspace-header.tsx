import { useTranslation } from '../i18n/use-translation.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import type { RuntimeState } from '../runtime/runtime-store.ts';
import { BrandMark } from '../shared/brand-mark.tsx';
import { IconButton } from '../shared/button.tsx';
import { modelReference, sessionTitle } from '../shared/conversation-labels.ts';
import { desktopAdapter } from '../shared/desktop.ts';
import { Icon } from '../shared/icon.tsx';
import { THINKING_LEVELS } from '../shared/models.ts';

interface HeaderActions {
  onToggleSidebar: () => void;
  onToggleFiles: () => void;
  onToggleCanvas: () => void;
  onGoHome: () => void;
  onOpenModel: () => void;
  onOpenCommands: () => void;
  onOpenSettings: () => void;
}

/** The bar over everything: the model, the task in view, and the ways to what lies beside it. */
export function WorkspaceHeader({
  connection,
  activeSession,
  streaming,
  sidebarOpen,
  fileOpen,
  canvasOpen,
  canvasAvailable,
  ...actions
}: HeaderActions & {
  connection: RuntimeState['connection'];
  activeSession: ConversationView | undefined;
  streaming: boolean;
  sidebarOpen: boolean;
  fileOpen: boolean;
  canvasOpen: boolean;
  canvasAvailable: boolean;
}) {
  const { t } = useTranslation();
  const agentState = connection === 'connected' && streaming ? 'streaming' : connection;
  const agentWord = t(`header.status.${agentState}`);
  return (
    <header className="workspace-header">
      <div className="header-side">
        {desktopAdapter.windowControls}
        <IconButton
          icon="menu"
          label={t('header.toggleSidebar')}
          aria-pressed={sidebarOpen}
          onClick={actions.onToggleSidebar}
        />
        <ModelButton session={activeSession} onClick={actions.onOpenModel} />
      </div>
      {activeSession ? (
        <TaskButton session={activeSession} streaming={streaming} onClick={actions.onGoHome} />
      ) : (
        <button type="button" className="header-centre" aria-label={t('header.goHome')} onClick={actions.onGoHome}>
          <BrandMark />
          <b>Orbanquel</b>
          <small>AGENT</small>
        </button>
      )}
      <div className="header-side">
        <span className="agent-state" data-state={agentState} title={`Agent ${agentWord}`}>
          <span>{agentWord}</span>
        </span>
        <button
          type="button"
          className="key-button"
          aria-label={t('header.openCommands')}
          title={t('header.openCommands')}
          onClick={actions.onOpenCommands}
        >
          ⌘K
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

function ModelButton({ session, onClick }: { session: ConversationView | undefined; onClick: () => void }) {
  const { t } = useTranslation();
  const model = modelReference(session?.model) || session?.modelSpec || t('header.selectModel');
  const level = THINKING_LEVELS.find(({ value }) => value === (session?.thinkingLevel || 'off'));
  return (
    <button
      type="button"
      className="model-button"
      title={t('header.modelAndThinking')}
      disabled={!session?.liveSessionId}
      onClick={onClick}
    >
      <span>{model}</span>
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
  const state = streaming ? 'header.status.streaming' : 'header.status.ready';
  return (
    <button type="button" className="header-centre" aria-label={t('header.goHome')} title={title} onClick={onClick}>
      <b>{title}</b>
      <small data-streaming={streaming}>{t(session.liveSessionId ? state : 'workspace.conversationSaved')}</small>
    </button>
  );
}

import { type ComponentType, useState } from 'react';
import { desktopAdapter } from '../../../web/desktop/desktop-adapter.ts';
import { WindowControls } from '../../../web/desktop/window-controls.tsx';
import type { ConversationView } from '../../../web/runtime/conversation-view.ts';
import { MigrationDiagnosticsDialog } from '../../../web/settings/migration-diagnostics-dialog.tsx';
import { ModelReasoningDialog } from '../../../web/settings/model-reasoning-dialog.tsx';
import { ModelSetupDialog } from '../../../web/settings/model-setup-dialog.tsx';
import { SettingsPage, type SettingsSectionId } from '../../../web/settings/settings-page.tsx';
import { applyTheme, readTheme } from '../../../web/shared/theme.ts';
import { WORKSPACES } from './frame-answers.ts';
import { usePresses } from './presses.ts';
import { pretendDesktop } from './settings-answers.ts';

/** The settings, the model dialogs, the diagnostics and the views of the desktop application. */
export const SETTINGS_PIECES: Record<string, ComponentType> = {
  'settings-general': () => <Settings section="general" />,
  'settings-agent': () => <Settings section="agent" />,
  'settings-modules': () => <Settings section="modules" />,
  'model-refresh': () => <Settings section="agent" press={['刷新模型列表', 'Refresh models']} />,
  'model-menu': () => <Settings section="agent" press={['供应商操作', 'Provider actions']} />,
  'model-removal': () => (
    <Settings section="agent" press={['供应商操作', 'Provider actions', '断开接入', 'Disconnect']} />
  ),
  'model-edit': () => <Settings section="agent" press={['编辑', 'Edit']} />,
  archive: () => <Settings section="modules" drop />,
  'model-choice': () => <Choice />,
  'setup-provider': () => <Setup />,
  'setup-local': () => <Setup press={['本地模型', 'Local model']} />,
  'setup-custom': () => <Setup press={['自定义服务', 'Custom service']} />,
  diagnostics: () => <Diagnostics />,
  'workspace-diagnostics': () => <Diagnostics isWorkspace press={['查看报告与处理选项', 'View report and actions']} />,
  ...Object.fromEntries(
    (['available', 'downloading', 'downloaded', 'error'] as const).map((phase) => [
      `update-${phase}`,
      () => <Update phase={phase} />,
    ]),
  ),
};

const SESSION = { id: 'c1', liveSessionId: 'live', modelSpec: 'gone/model' } as ConversationView;

function Settings({
  section: first,
  press,
  drop,
}: {
  section: SettingsSectionId;
  press?: readonly string[];
  drop?: boolean;
}) {
  const [section, setSection] = useState(first);
  const [theme, setTheme] = useState(readTheme);
  const [isShown, setShown] = useState(true);
  const [names] = useState(press);
  usePresses(names);
  useState(() => {
    if (!drop) return;
    pretendDesktop({});
    setTimeout(() => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([], 'a.zip'));
      document.querySelector('.archive-drop')?.dispatchEvent(new DragEvent('drop', { bubbles: true, dataTransfer }));
    }, 300);
  });
  return (
    <div style={{ position: 'absolute', inset: '0 0 auto' }}>
      <SettingsPage
        theme={theme}
        onThemeChange={(next) => {
          setTheme(next);
          applyTheme(next);
        }}
        showThinking={isShown}
        onShowThinkingChange={setShown}
        expandThinking={false}
        onExpandThinkingChange={() => undefined}
        session={SESSION}
        section={section}
        onSectionChange={setSection}
        onAddModel={() => undefined}
        onBack={() => undefined}
      />
    </div>
  );
}

function Choice() {
  const [isOpen, setOpen] = useState(true);
  const props = { onOpenChange: setOpen, onChosen: () => undefined, onAddModel: () => undefined };
  return <ModelReasoningDialog open={isOpen} session={SESSION} {...props} />;
}

function Setup({ press }: { press?: readonly string[] }) {
  const [isOpen, setOpen] = useState(true);
  const [names] = useState(press);
  usePresses(names);
  return <ModelSetupDialog open={isOpen} onOpenChange={setOpen} onConfigured={console.log} />;
}

function Diagnostics({ isWorkspace, press }: { isWorkspace?: boolean; press?: readonly string[] }) {
  const [isOpen, setOpen] = useState(true);
  const [names] = useState(press);
  usePresses(names);
  return (
    <MigrationDiagnosticsDialog
      open={isOpen}
      onOpenChange={setOpen}
      workspace={isWorkspace ? WORKSPACES[0] : undefined}
    />
  );
}

function Update({ phase }: { phase: 'available' | 'downloading' | 'downloaded' | 'error' }) {
  useState(() =>
    pretendDesktop({
      phase,
      latestVersion: '3.25.0',
      targetVersion: '3.25.0',
      percent: 42.7,
      releaseNotes: '- Maps open twice as fast\n- Reports keep their page breaks\n'.repeat(8),
      ...(phase === 'downloaded' && { errorCode: 'host_busy' }),
      ...(phase === 'error' && { errorCode: 'download_failed' }),
    }),
  );
  return (
    <>
      <WindowControls />
      {desktopAdapter.softwareUpdate}
      <desktopAdapter.UpdateNotice onOpen={() => undefined} />
    </>
  );
}

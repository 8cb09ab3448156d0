/*
 * Draws the sidebar, the new conversation dialog and the file dock with canned data, and gives
 * each variant a name in a table. A variant is a small component that passes its differences as
 * props to one of three wrappers. The wrappers supply the remaining props, log callbacks to the
 * console, and hand a list of button names to `usePresses`, which clicks through to the wanted
 * state after mounting.
 */
import { type ComponentType, useEffect, useState } from 'react';
import type { WorkspaceIndexEntry } from '../../../contracts/workspace-index.ts';
import { WorkspaceFileDock } from '../../../web/files/workspace-file-dock.tsx';
import {
  NewConversationDialog,
  type NewConversationMode,
} from '../../../web/new-conversation/new-conversation-dialog.tsx';
import { DocumentOpenerContext } from '../../../web/shared/openers.ts';
import { SessionSidebar, type SidebarActions } from '../../../web/sidebar/session-sidebar.tsx';
import { manyWorkspaces, sessionStore, WORKSPACES, workspace } from './frame-answers.ts';
import { usePresses } from './presses.ts';

/** The parts of the workbench around the conversation. */
export const FRAME_PIECES: Record<string, ComponentType> = {
  sidebar: () => <Sidebar />,
  'sidebar-empty': () => <Sidebar workspaces={[]} />,
  'sidebar-menu': () => <Sidebar press={['解放路改善 工作区操作', 'Workspace actions for 解放路改善']} />,
  'sidebar-rename': () => (
    <Sidebar
      press={['解放路改善 工作区操作', 'Workspace actions for 解放路改善', '重命名工作区', 'Rename workspace']}
    />
  ),
  'sidebar-move': () => <Sidebar context="c2" press={['移动会话', 'Move conversation']} />,
  'sidebar-many': () => <Sidebar workspaces={manyWorkspaces(5_000)} />,
  'new-conversation': () => <NewConversation />,
  'new-folder': () => <NewConversation press={['创建新文件夹', 'Create a new folder']} />,
  'new-in-workspace': () => <NewConversation workspace={WORKSPACES[2]} />,
  // The element has to be built inside a function. Placed here directly, it would read `DAMAGED`,
  // a `const` further down, before that has a value.
  defaults: () => <NewConversation mode="defaults" workspace={DAMAGED} />,
  files: () => <Files />,
  'no-files': () => <Files session={null} />,
  // `usePresses` takes two names off the list for each click. These files have just one name, so
  // each stands twice. With single names, the first click would use up both.
  cards: () => <Files press={['delay.py', 'delay.py', 'detectors.tsv', 'detectors.tsv']} />,
  capabilities: () => <Sidebar press={['能力中心', 'Capability center']} />,
};

/**
 * The saved model `gone/model` is missing from `MODELS` in settings-answers.ts. It has to stay
 * missing there for this to remain a case of stale defaults.
 */
const DAMAGED = workspace('w9', '解放路改善', [], {
  defaults: {
    domainId: null,
    modelSpec: 'gone/model',
    profile: {
      schemaVersion: 1,
      task: { kind: 'report', expectedOutputs: ['report'], city: '杭州', timeRange: undefined },
      modules: {
        selectionMode: 'explicit',
        selected: [
          { id: 'com.orbanquel.data.detector-flow', version: '1.0.0' },
          { id: 'com.orbanquel.removed', version: '0.9.0' },
        ],
      },
    },
  },
});

/**
 * The default session applies only when the prop is left out. `null` passes through, which is how
 * `no-files` draws the dock without a session.
 */
function Files({
  session = { id: 'c1', cwd: '/home/someone/projects/解放路改善', workspaceId: 'ws_0b51cd5e' },
  press,
}: {
  session?: { id: string; cwd: string; workspaceId: string } | null;
  press?: readonly string[];
}) {
  // Holds on to the array of the first render. A piece writes a new array literal on each render,
  // and `usePresses` starts over with the full list when the array changes, so the buttons would
  // be clicked again.
  const [names] = useState(press);
  usePresses(names);
  return (
    <DocumentOpenerContext value={(request) => console.log(JSON.stringify(request))}>
      <div style={{ position: 'absolute', inset: 0, display: 'flex', justifyContent: 'end' }}>
        <WorkspaceFileDock open session={session} onClose={() => console.log('close')} />
      </div>
    </DocumentOpenerContext>
  );
}

function NewConversation({
  mode = 'create',
  workspace: initial,
  press,
}: {
  mode?: NewConversationMode;
  workspace?: WorkspaceIndexEntry;
  press?: readonly string[];
}) {
  // `initial` counts only for the first render. After that, the dialog sets the workspace through
  // `onWorkspaceChange`.
  const [place, setPlace] = useState(initial);
  const [isOpen, setOpen] = useState(true);
  const [names] = useState(press);
  usePresses(names);
  return (
    <NewConversationDialog
      open={isOpen}
      mode={mode}
      workspace={place}
      workspaces={WORKSPACES}
      onWorkspaceChange={setPlace}
      onOpenChange={setOpen}
      onCreated={(...created) => console.log(JSON.stringify(created))}
      onAddModel={() => console.log('add model')}
      onQuickCreateFinished={() => undefined}
    />
  );
}

/**
 * Builds one logging handler for each name, so `Close` becomes `onClose` and prints its arguments
 * as JSON. Because of the cast through `unknown`, the compiler won't report a handler that
 * `SidebarActions` requires and this list lacks.
 */
const actions = Object.fromEntries(
  ['Close', 'GoHome', 'NewSession', 'ManageModules', 'Select', 'Delete', 'Defaults', 'Diagnostics'].map((name) => [
    `on${name}`,
    (...args: unknown[]) => console.log(name, JSON.stringify(args)),
  ]),
) as unknown as SidebarActions;

function Sidebar({
  workspaces = WORKSPACES,
  press,
  context,
}: {
  workspaces?: typeof WORKSPACES;
  press?: readonly string[];
  context?: string;
}) {
  const [names] = useState(press);
  usePresses(names);
  // Opens a conversation's context menu by a synthetic right click. `context` only switches this
  // on: the row is the second in document order, whatever the value. It does not retry if there
  // are fewer than two rows. The menu may appear later, since `usePresses` keeps looking for its
  // buttons.
  useEffect(() => {
    if (!context) return;
    const row = [...document.querySelectorAll('.sidebar-conversation')][1];
    // React listens at the root, so the event must bubble to reach a handler on the row.
    row?.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, clientX: 120, clientY: 300 }));
  }, [context]);
  return (
    <div style={{ position: 'absolute', inset: 0, background: 'var(--surface-conversation)' }}>
      <SessionSidebar
        open
        dataReady
        sessions={sessionStore.get().sessions}
        workspaces={workspaces}
        hasLooseSources={false}
        activeSessionId="c1"
        askingSessions={new Set(['c2'])}
        historyRevision={0}
        {...actions}
      />
    </div>
  );
}

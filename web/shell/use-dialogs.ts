import { useState } from 'react';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import type { SettingsSectionId } from '../settings/settings-page.tsx';

export type OpenDialogs = ReturnType<typeof useDialogs>;

/** Tracks which dialogs are open, and whether the settings are shown. */
export function useDialogs() {
  const [isPaletteOpen, setPaletteOpen] = useState(false);
  const [isModelChoiceOpen, setModelChoiceOpen] = useState(false);
  /** The view from which the user is adding a model. It is hidden until that is done. */
  const [modelSetupFrom, setModelSetupFrom] = useState<'new-conversation' | 'model-choice' | 'settings'>();
  const [diagnosed, setDiagnosed] = useState<{ readonly workspace: WorkspaceIndexEntry | undefined }>();
  const [isSettingsOpen, setSettingsOpen] = useState(false);
  const [settingsSection, setSettingsSection] = useState<SettingsSectionId>('general');

  return {
    isPaletteOpen,
    setPaletteOpen,
    isModelChoiceOpen,
    setModelChoiceOpen,
    modelSetupFrom,
    setModelSetupFrom,
    diagnosed,
    /** Without a workspace, shows the diagnostics of the whole host. */
    openDiagnostics: (workspace?: WorkspaceIndexEntry) => setDiagnosed({ workspace }),
    closeDiagnostics: () => setDiagnosed(undefined),
    settings: {
      isOpen: isSettingsOpen,
      isShown: isSettingsOpen && modelSetupFrom !== 'settings',
      section: settingsSection,
      setSection: setSettingsSection,
      /** Without a section, opens the one that was shown last. */
      open(section = settingsSection) {
        setSettingsSection(section);
        setSettingsOpen(true);
      },
      close: () => setSettingsOpen(false),
    },
  };
}

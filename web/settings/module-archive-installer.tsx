/*
 * Takes a file by click or drop, asks the desktop application for its path, has the host inspect
 * the archive and opens the preview dialog with the result. The `inspection` state links the
 * steps: a successful inspection sets it, and discarding or the end of an installation clears it.
 * Both host calls run through the shared `operations`, whose markers also tell the button and the
 * dialog what is running.
 */
import { type DragEvent, useRef, useState } from 'react';
import type { ModuleArchiveInspection } from '../../contracts/platform-overview.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Icon } from '../shared/icon.tsx';
import { ModuleArchiveDialog } from './module-archive-dialog.tsx';
import type { SettingsData } from './use-settings-data.ts';

/** Takes an archive from the user's disk, shows its modules and installs the ones that the user chooses. */
export function ModuleArchiveInstaller({ data: { operations, setOverview } }: { data: SettingsData }) {
  const { t } = useTranslation();
  const chooser = useRef<HTMLInputElement>(null);
  const [isOver, setOver] = useState(false);
  // Doubles as the open state of the dialog. Its `importId` tells the host which archive to
  // install from or to discard.
  const [inspection, setInspection] = useState<ModuleArchiveInspection>();
  const { platform } = browserKernel.commands;
  const isInspecting = operations.isRunning('module-archive-inspect');

  async function inspect(file: File | undefined) {
    // Closing the chooser or dropping something other than a file gives no file. A file that
    // arrives during an inspection is ignored.
    if (!file || isInspecting) return;
    // The host reads the archive from the disk, and only the desktop application knows its path.
    const path = await window.orbanquelDesktop?.filePath(file);
    // Without the desktop bridge the optional call gives undefined, which ends here with an error
    // text.
    if (!path) {
      operations.setError(t('settings.error.moduleArchiveDesktop'));
      return;
    }
    // The state is set inside the operation, after the host's answer, so a failed inspection opens
    // no dialog.
    void operations.run('module-archive-inspect', t('settings.error.inspectModuleArchive'), async () =>
      setInspection(await platform.inspectModuleArchive(path)),
    );
  }

  function drop(event: DragEvent) {
    // Otherwise the browser would handle the dropped file itself, for example by opening it.
    event.preventDefault();
    setOver(false);
    // Of several dropped files, only the first is inspected.
    void inspect(event.dataTransfer.files[0]);
  }

  return (
    <>
      <button
        type="button"
        className="archive-drop"
        data-over={isOver || undefined}
        onClick={() => chooser.current?.click()}
        onDragOver={(event) => {
          // An element receives a drop only if it cancels the default of `dragover`.
          event.preventDefault();
          setOver(true);
        }}
        onDragLeave={() => setOver(false)}
        onDrop={drop}
      >
        <Icon name="download" />
        <b>{t(isInspecting ? 'settings.moduleArchive.inspecting' : 'settings.moduleArchive.drop')}</b>
        <small>{t('settings.moduleArchive.browse')}</small>
      </button>
      <input
        ref={chooser}
        type="file"
        hidden
        accept=".zip,application/zip"
        onChange={({ target }) => {
          // The file is taken from the list before the input is emptied below, although `inspect`
          // goes on asynchronously.
          void inspect(target.files?.[0]);
          // Allow choosing the same file again.
          target.value = '';
        }}
      />
      {inspection && (
        <ModuleArchiveDialog
          inspection={inspection}
          isInstalling={operations.isRunning('module-archive-install')}
          onInstall={(selection) =>
            void operations
              .run('module-archive-install', t('settings.error.installModuleArchive'), async () =>
                setOverview(await platform.installModuleArchive(inspection.importId, selection)),
              )
              .then(() => setInspection(undefined))
          }
          onDiscard={() => {
            // Closes the dialog at once instead of waiting for the host.
            setInspection(undefined);
            // If this fails, the host discards the archive after an hour.
            platform.discardModuleArchive(inspection.importId).catch(() => undefined);
          }}
        />
      )}
    </>
  );
}

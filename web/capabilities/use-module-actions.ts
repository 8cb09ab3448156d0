import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { useOperations } from '../shared/use-operations.ts';
import type { CapabilityEntry } from './capability-catalog.ts';
import type { OverviewReload } from './use-platform-overview.ts';

export interface ModuleActions {
  readonly error: string;
  forgetError(): void;
  readonly isToggling: boolean;
  toggle(entry: CapabilityEntry): Promise<void>;
  readonly isOpening: boolean;
  openDirectory(moduleId: string): Promise<void>;
}

/** What can be done with the module behind a capability; one of each at a time. */
export function useModuleActions({ replace, reload }: OverviewReload): ModuleActions {
  const { t } = useTranslation();
  const { error, setError, isRunning, run } = useOperations();
  const { platform } = browserKernel.commands;

  return {
    error,
    forgetError: () => setError(''),
    isToggling: isRunning('toggle'),
    toggle: ({ moduleId, status }) =>
      run('toggle', t('capability.updateFailed'), async () => {
        replace(await platform.setModuleEnabled(moduleId, status === 'disabled'));
        // That answer is about new conversations; the one in view has a plan of its own.
        reload();
      }),
    isOpening: isRunning('open'),
    openDirectory: (moduleId) =>
      run('open', t('capability.openDirectoryFailed'), () => platform.openModuleDirectory(moduleId)),
  };
}

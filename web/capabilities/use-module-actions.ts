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

/** The actions for a capability's module. Each can run only once at a time. */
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
        // The answer describes new conversations, but the one in view has its own plan.
        reload();
      }),
    isOpening: isRunning('open'),
    openDirectory: (moduleId) =>
      run('open', t('capability.openDirectoryFailed'), () => platform.openModuleDirectory(moduleId)),
  };
}

import { useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { failureText } from '../shared/failure-text.ts';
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
  const [error, setError] = useState('');
  const [isToggling, setToggling] = useState(false);
  const [isOpening, setOpening] = useState(false);
  const { platform } = browserKernel.commands;

  return {
    error,
    forgetError: () => setError(''),
    isToggling,
    async toggle({ moduleId, status }) {
      setToggling(true);
      setError('');
      try {
        replace(await platform.setModuleEnabled(moduleId, status === 'disabled'));
        // That answer is about new conversations; the one in view has a plan of its own.
        reload();
      } catch (cause) {
        setError(failureText(cause, t('capability.updateFailed')));
      } finally {
        setToggling(false);
      }
    },
    isOpening,
    async openDirectory(moduleId) {
      setOpening(true);
      setError('');
      try {
        await platform.openModuleDirectory(moduleId);
      } catch (cause) {
        setError(failureText(cause, t('capability.openDirectoryFailed')));
      } finally {
        setOpening(false);
      }
    },
  };
}

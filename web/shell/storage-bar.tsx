/*
 * Shows a status line with a button for the diagnostics while the host reports that its data isn't
 * ready. The text comes from the most specific source there is: the failure of a migration, then a
 * known hindrance, then a general reason.
 */
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { hindranceOf, noticeValues } from '../runtime/host-client.ts';
import { useRuntimeState } from '../runtime/kernel-hooks.ts';
import { Button } from '../shared/button.tsx';

/** Says why the host can't use its data, for as long as that lasts. */
export function StorageBar({ onOpenDiagnostics }: { onOpenDiagnostics: () => void }) {
  const { t } = useTranslation();
  const { health } = useRuntimeState();
  // Without a report about the data there is nothing to say yet, so the bar stays hidden as it
  // does for `ready`.
  if (!health?.dataState || health.dataState === 'ready') return null;
  const isWorking = health.dataState === 'initializing';
  const hindrance = hindranceOf(health);
  // Used if no hindrance is known. Every state other than `initializing` counts as blocked here.
  const reason = isWorking ? 'workspaceFlow.inventoryInitializing' : 'workspaceFlow.inventoryBlocked';
  return (
    <div className="storage-bar" role="status" data-state={hindrance ? 'waiting' : health.dataState}>
      <p>
        {hindrance === 'workspaceFlow.dataCopied'
          ? failureText(health.migration)
          : t(hindrance ?? reason, noticeValues(health))}
      </p>
      <Button variant="outline" onClick={onOpenDiagnostics}>
        {t('workspaceFlow.openMigration')}
      </Button>
    </div>
  );
}

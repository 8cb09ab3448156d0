import type { ReactNode } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from '../shared/button.tsx';
import type { OverviewReload } from './use-platform-overview.ts';

/**
 * Shows the content once it has loaded. It stays visible while it reloads, so that nothing jumps, and an error replaces
 * it.
 */
export function OverviewState({
  source: { overview, isLoading, hasFailed, reload },
  children,
}: {
  source: OverviewReload;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  if (hasFailed) {
    return (
      <div className="capability-failure" role="alert">
        <p className="alert">{t('capability.loadFailed')}</p>
        <Button variant="outline" onClick={reload}>
          {t('common.retry')}
        </Button>
      </div>
    );
  }
  return (
    <div className="capability-content" aria-busy={isLoading}>
      {isLoading && (
        <span className="capability-loading" role="status" aria-label={t('capability.loading')}>
          <i />
          <i />
          <i />
        </span>
      )}
      {overview && children}
    </div>
  );
}

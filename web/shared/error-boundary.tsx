/*
 * Catches what rendering its children throws and shows a panel with the reason instead. React
 * hands the error to the static method, whose state makes the next render choose the panel. A
 * retry clears that state, so the children are mounted afresh and lose the state they had. An
 * `OutdatedPage` error takes another way: its button reloads the whole page.
 */
import { Component, type ReactNode } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { Button } from './button.tsx';
import { OutdatedPage } from './outdated-page.ts';

interface BoundaryProps {
  readonly children: ReactNode;
  /** For panels that the user can also close. */
  readonly onClose?: () => void;
}

/** Confines an error to one panel. The rest of the workbench keeps working, and the user can try the panel again. */
export class ErrorBoundary extends Component<BoundaryProps, { failure: { cause: unknown } | null }> {
  /**
   * The cause sits in an object of its own, so that even a thrown `null` or `undefined` counts as
   * a failure.
   */
  override state: { failure: { cause: unknown } | null } = { failure: null };

  static getDerivedStateFromError(cause: unknown) {
    return { failure: { cause } };
  }

  override render() {
    const { failure } = this.state;
    const { children, onClose } = this.props;
    if (!failure) return children;
    return <FailedPanel cause={failure.cause} onRetry={() => this.setState({ failure: null })} onClose={onClose} />;
  }
}

function FailedPanel({
  cause,
  onRetry,
  onClose,
}: {
  cause: unknown;
  onRetry: () => void;
  onClose: (() => void) | undefined;
}) {
  const { t } = useTranslation();
  const isOutdated = cause instanceof OutdatedPage;
  const reason = cause instanceof Error ? cause.message : String(cause);
  // The callback skips an outdated page, which gets a reload instead of a retry.
  useHostReturn(() => {
    if (!isOutdated) onRetry();
  });
  return (
    <div className="failed-panel" role="alert">
      <strong>{t(isOutdated ? 'common.updated' : 'common.error')}</strong>
      <p>{isOutdated ? t('common.updatedHelp') : reason}</p>
      <div>
        <Button variant="outline" onClick={isOutdated ? () => location.reload() : onRetry}>
          {t(isOutdated ? 'common.reloadPage' : 'common.retry')}
        </Button>
        {onClose && (
          <Button variant="quiet" onClick={onClose}>
            {t('common.close')}
          </Button>
        )}
      </div>
    </div>
  );
}

import { Component, type ReactNode } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from './button.tsx';

/** Keeps a failure inside one panel: the rest of the workbench stays, and the user can try the panel again. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { failure: { cause: unknown } | null }> {
  override state: { failure: { cause: unknown } | null } = { failure: null };

  static getDerivedStateFromError(cause: unknown) {
    return { failure: { cause } };
  }

  override render() {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return <FailedPanel cause={failure.cause} onRetry={() => this.setState({ failure: null })} />;
  }
}

function FailedPanel({ cause, onRetry }: { cause: unknown; onRetry: () => void }) {
  const { t } = useTranslation();
  return (
    <div className="failed-panel" role="alert">
      <strong>{t('common.error')}</strong>
      <p>{cause instanceof Error ? cause.message : String(cause)}</p>
      <Button variant="outline" onClick={onRetry}>
        {t('common.retry')}
      </Button>
    </div>
  );
}

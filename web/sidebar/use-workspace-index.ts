import { useCallback, useEffect, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';

const RETRY_MS = 3_000;

export interface WorkspaceIndexReload {
  readonly isRefreshing: boolean;
  /** The host has answered, so an empty index means that there are no workspaces. */
  readonly isKnown: boolean;
  /** A single text for everything that fails in the sidebar, shown wherever the user is looking. */
  readonly error: string;
  setError(error: string): void;
  /** Loads the index again, and clears the error if that succeeds. */
  reload(): Promise<void>;
  /** Loads the index with its new revisions after a failure, and keeps the error's text. */
  reloadBehindError(): void;
}

/**
 * Loads the workspace index when the sidebar appears, when the data becomes ready, and after every deletion. If that
 * fails, it tries again until it succeeds.
 */
export function useWorkspaceIndex(isDataReady: boolean, historyRevision: number): WorkspaceIndexReload {
  const [isRefreshing, setRefreshing] = useState(false);
  const [isKnown, setKnown] = useState(false);
  const [error, setError] = useState('');
  const [loadError, setLoadError] = useState('');
  const { list } = browserKernel.commands.session;

  const reload = useCallback(async () => {
    setRefreshing(true);
    try {
      await list();
      setKnown(true);
      setError('');
      setLoadError('');
    } catch (cause) {
      setError(failureText(cause));
      setLoadError(failureText(cause));
    } finally {
      setRefreshing(false);
    }
  }, [list]);

  useEffect(() => {
    if (isDataReady) void reload();
    else {
      setRefreshing(false);
      setError('');
    }
  }, [isDataReady, historyRevision, reload]);

  useEffect(() => {
    if (!isDataReady || !loadError) return;
    const retry = async () => {
      await list();
      setKnown(true);
      setLoadError('');
      // A dialog may have failed meanwhile, and shows why.
      setError((shown) => (shown === loadError ? '' : shown));
    };
    const timer = setInterval(() => void retry().catch(() => undefined), RETRY_MS);
    return () => clearInterval(timer);
  }, [isDataReady, loadError, list]);

  // Searches and dialogs say it here as well.
  useHostReturn(() => setError((shown) => (shown === i18n.t('app.error.unreachable') ? '' : shown)));

  const reloadBehindError = useCallback(() => void list().catch(() => undefined), [list]);
  return { isRefreshing, isKnown, error, setError, reload, reloadBehindError };
}

/** Makes a dialog's changes, one at a time. The dialog closes after a success, and otherwise shows the error. */
export function useIndexChange(index: WorkspaceIndexReload, onClose: () => void) {
  const [isBusy, setBusy] = useState(false);

  async function carryOut(change: () => Promise<unknown>): Promise<void> {
    setBusy(true);
    index.setError('');
    try {
      await change();
      onClose();
      void index.reload();
    } catch (cause) {
      index.setError(failureText(cause));
      index.reloadBehindError();
    } finally {
      setBusy(false);
    }
  }

  return { isBusy, carryOut };
}

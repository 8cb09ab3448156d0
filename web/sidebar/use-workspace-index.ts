import { useCallback, useEffect, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { browserKernel } from '../runtime/page.ts';

export interface WorkspaceIndexReload {
  readonly isRefreshing: boolean;
  /** The host has answered: an empty index means that there is nothing. */
  readonly isKnown: boolean;
  /** One text for everything that failed in the sidebar, shown wherever the user is looking. */
  readonly error: string;
  setError(error: string): void;
  /** Reads the index anew; with success, what had failed is over. */
  reload(): Promise<void>;
  /** After a failure: the index with its fresh revisions, and the failure's text stays. */
  reloadBehindError(): void;
}

/** Reads the workspace index when the sidebar appears, when the data become ready and after every deletion. */
export function useWorkspaceIndex(isDataReady: boolean, historyRevision: number): WorkspaceIndexReload {
  const [isRefreshing, setRefreshing] = useState(false);
  const [isKnown, setKnown] = useState(false);
  const [error, setError] = useState('');
  const { list } = browserKernel.commands.session;

  const reload = useCallback(async () => {
    setRefreshing(true);
    try {
      await list();
      setKnown(true);
      setError('');
    } catch (cause) {
      setError(failureText(cause));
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

  const reloadBehindError = useCallback(() => void list().catch(() => undefined), [list]);
  return { isRefreshing, isKnown, error, setError, reload, reloadBehindError };
}

/** One change at a time that a dialog makes. The dialog closes with its success, and otherwise says why it failed. */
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

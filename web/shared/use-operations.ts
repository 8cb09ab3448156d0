import { useCallback, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';

export interface Operations {
  /** The last error. It is cleared when something new is started. */
  readonly error: string;
  setError(error: string): void;
  /** Whether the operation with this marker is running or, without a marker, any operation. */
  isRunning(marker?: string): boolean;
  /** Never fails. An error's message is shown, or else the text in `otherwise`. */
  run(marker: string, otherwise: string, work: () => Promise<unknown>): Promise<void>;
}

/**
 * Runs the work that a page's buttons start. Several operations can run at once, and each disables only its own button.
 */
export function useOperations(): Operations {
  const [running, setRunning] = useState<readonly string[]>([]);
  const [error, setError] = useState('');

  const run = useCallback(async (marker: string, otherwise: string, work: () => Promise<unknown>) => {
    setRunning((markers) => [...markers, marker]);
    setError('');
    try {
      await work();
    } catch (cause) {
      setError(failureText(cause, otherwise));
    } finally {
      setRunning((markers) => markers.filter((other) => other !== marker));
    }
  }, []);

  return {
    error,
    setError,
    isRunning: (marker) => (marker === undefined ? running.length > 0 : running.includes(marker)),
    run,
  };
}

import { useCallback, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';

export interface Operations {
  /** What went wrong last; empty once something new is tried. */
  readonly error: string;
  setError(error: string): void;
  /** Whether the operation with this marker is under way, or any one at all. */
  isRunning(marker?: string): boolean;
  /** Never fails: what goes wrong becomes the error, by its own message or else by the given one. */
  run(marker: string, otherwise: string, work: () => Promise<unknown>): Promise<void>;
}

/** The work that buttons of one page start. Several may run at once; each keeps only its own button waiting. */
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

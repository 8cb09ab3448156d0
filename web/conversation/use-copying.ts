/*
 * Counts successful copies and sets the count back to zero 1.5 seconds after the latest one.
 */
import { useEffect, useState } from 'react';
import { copyText } from '../shared/copy-text.ts';

const COPIED_MS = 1_500;

/** Copies a text, and reports success for a moment. */
export function useCopying(): { isCopied: boolean; copy(text: string): void } {
  const [copies, setCopies] = useState(0);
  // A second copy raises the count from 1 to 2, so the cleanup cancels the old timer and the full
  // time starts again.
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  return {
    isCopied: copies > 0,
    copy(text) {
      copyText(text).then(
        () => setCopies((before) => before + 1),
        () => undefined,
      );
    },
  };
}

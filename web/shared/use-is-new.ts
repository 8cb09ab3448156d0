import { useEffect, useState } from 'react';

/** Nobody can have read something and reacted to it sooner. */
export const READING_MS = 500;

/** Whether a click can't be meant for what has just appeared. Another key stands for something new. */
export function useIsNew(key: string): boolean {
  const [known, setKnown] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(() => setKnown(key), READING_MS);
    return () => clearTimeout(timer);
  }, [key]);
  return known !== key;
}

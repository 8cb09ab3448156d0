import { useEffect, useState } from 'react';

const STEP_MS = 100;

/** Returns how long something took, or has been running so far. Returns null if neither is known. */
export function useElapsedMs(startedAt: number | null, durationMs: number | null): number | null {
  const isCounting = durationMs === null && startedAt !== null;
  const [now, setNow] = useState(Date.now);

  useEffect(() => {
    if (!isCounting) return;
    let frame = 0;
    const tick = () => {
      // Render again only when the tenth of a second changes.
      setNow((before) => {
        const current = Date.now();
        return stepsBetween(startedAt, current) === stepsBetween(startedAt, before) ? before : current;
      });
      frame = requestAnimationFrame(tick);
    };
    tick();
    return () => cancelAnimationFrame(frame);
  }, [isCounting, startedAt]);

  if (!isCounting) return durationMs;
  return stepsBetween(startedAt, now) * STEP_MS;
}

export function formatSeconds(milliseconds: number): string {
  return (milliseconds / 1_000).toFixed(1);
}

function stepsBetween(start: number, end: number): number {
  return Math.floor(Math.max(0, end - start) / STEP_MS);
}

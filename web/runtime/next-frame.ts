/** A hidden window draws no frames: what waits for one is done after this time. */
const LONGEST_WAIT_MS = 100;
const FRAME_MS = 16;

/** False outside a browser. */
export const hasFrames = typeof requestAnimationFrame === 'function';

const waiting = new Set<() => void>();

/** Runs it right before the next frame is drawn, together with all else that waits for it, so that views are drawn once. */
export function onNextFrame(run: () => void): () => void {
  if (waiting.size === 0) awaitFrame();
  waiting.add(run);
  return () => waiting.delete(run);
}

function awaitFrame(): void {
  const frame = hasFrames ? requestAnimationFrame(runAll) : 0;
  const timer = setTimeout(runAll, hasFrames ? LONGEST_WAIT_MS : FRAME_MS);

  function runAll(): void {
    if (hasFrames) cancelAnimationFrame(frame);
    clearTimeout(timer);
    const due = [...waiting];
    waiting.clear();
    for (const run of due) {
      try {
        run();
      } catch (fault) {
        // It reaches the console, and the others still get their turn.
        queueMicrotask(() => {
          throw fault;
        });
      }
    }
  }
}

/** A hidden window draws no frames, so whatever waits for one runs after this time. */
const LONGEST_WAIT_MS = 100;
const FRAME_MS = 16;

/** False outside browsers. */
export const hasFrames = typeof requestAnimationFrame === 'function';

const waiting = new Set<() => void>();

/**
 * Calls `run` right before the next frame, together with everything else that waits for it, so that views render only
 * once.
 */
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
        // The error still reaches the console, and the other callbacks still run.
        queueMicrotask(() => {
          throw fault;
        });
      }
    }
  }
}

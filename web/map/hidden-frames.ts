/**
 * Browsers draw no frames while the page is hidden, and maps load and draw only in frames. But agents need pictures of
 * maps for their reports while the user looks at another tab, so a hidden page gets its frames from a clock.
 */
let clock: Worker | undefined;

/** Can be called for every map. */
export function drawWhileHidden(): void {
  if (clock) return;
  const started = new Worker(new URL('./frame-clock.ts', import.meta.url), { type: 'module' });
  clock = started;
  /** Also those that were asked for while the page could still be seen. */
  const waiting = new Map<number, FrameRequestCallback>();
  const request = window.requestAnimationFrame.bind(window);
  const cancel = window.cancelAnimationFrame.bind(window);

  window.requestAnimationFrame = (run) => {
    const frame = request((time) => {
      waiting.delete(frame);
      run(time);
    });
    waiting.set(frame, run);
    return frame;
  };
  window.cancelAnimationFrame = (frame) => {
    waiting.delete(frame);
    cancel(frame);
  };

  started.onmessage = () => {
    if (!document.hidden) return;
    for (const [frame, run] of [...waiting]) {
      // An earlier one may have cancelled it.
      if (!waiting.has(frame)) continue;
      window.cancelAnimationFrame(frame);
      try {
        run(performance.now());
      } catch (fault) {
        reportError(fault);
      }
    }
  };
  const follow = () => started.postMessage(document.hidden);
  document.addEventListener('visibilitychange', follow);
  follow();
}

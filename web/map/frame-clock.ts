/** Runs in a worker, whose timers browsers don't slow down while the page is hidden. */
const FRAME_MS = 100;

let timer = 0;
self.onmessage = ({ data: isHidden }: MessageEvent<boolean>) => {
  clearInterval(timer);
  if (isHidden) timer = self.setInterval(() => self.postMessage(undefined), FRAME_MS);
};

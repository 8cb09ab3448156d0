/** Calls `stop`, which must end the process, when the window of the terminal is closed. */
export function onHangUp(stop: () => void): void {
  process.on('SIGHUP', stop);
  if (process.platform === 'win32') return;
  process.once('SIGHUP', () => {
    process.on('exit', () => {
      // Node.js would put the terminal in order, which is gone, and abort over that: the system would report a crash.
      process.removeAllListeners('SIGHUP');
      process.kill(process.pid, 'SIGHUP');
    });
  });
}

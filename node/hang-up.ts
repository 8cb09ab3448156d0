/** Calls `stop`, which must end the process, when the terminal's window is closed. */
export function onHangUp(stop: () => void): void {
  process.on('SIGHUP', stop);
  if (process.platform === 'win32') return;
  process.once('SIGHUP', () => {
    process.on('exit', () => {
      // Node.js would try to reset the terminal, which is gone, and abort when that fails. The system would report a
      // crash.
      process.removeAllListeners('SIGHUP');
      process.kill(process.pid, 'SIGHUP');
    });
  });
}

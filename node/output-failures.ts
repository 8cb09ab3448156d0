/**
 * Lets a program survive the loss of whatever reads its output: a closed terminal, an ended `head`, a full disk.
 * Without a listener, every failed write is an uncaught error, and reporting that is another failed write. Call this
 * before anything is printed.
 */
export function ignoreOutputFailures(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

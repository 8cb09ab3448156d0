/**
 * Lets a program outlive whoever reads its output: a closed terminal, an ended `head`, a full disk. Without a listener each
 * failed write is an uncaught failure, and telling of that is the next failed write. Call it before anything is printed.
 */
export function ignoreOutputFailures(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}

import { fork } from 'node:child_process';
import { childEnvironment } from './child-environment.ts';
import { hostPlatform } from './host-platform.ts';

const USUAL_TIMEOUT_MS = 30_000;
const TIMEOUT_PER_CHARACTER_MS = 0.06;
const LONGEST_TIMEOUT_MS = 5 * 60_000;

/**
 * Printing takes longer than this only if something hangs. The limit grows by a minute for each million characters, to
 * allow for busy machines.
 */
export function printTimeoutMs(html: string): number {
  return Math.min(USUAL_TIMEOUT_MS + html.length * TIMEOUT_PER_CHARACTER_MS, LONGEST_TIMEOUT_MS);
}

export type PrintingAnswer = { pdf: Uint8Array } | { error: string };

/**
 * Prints an HTML document to an A4 PDF, in an installed browser that is started for this purpose and sees none of the
 * user's own data. The library that drives the browser takes up to a second to load and much memory, so it runs in a
 * separate process and nobody else has to wait.
 */
export function printInBrowser(html: string): Promise<Uint8Array> {
  const printer = fork(new URL('./browser-printer.js', import.meta.url), {
    env: childEnvironment(),
    // The caller's own options for Node.js may not suit this program.
    execArgv: [],
    // A signal from the terminal is meant for the caller. The printer ends when the caller does.
    detached: hostPlatform.detached,
    serialization: 'advanced',
  });
  printer.send(html);
  return new Promise((resolve, reject) => {
    printer.on('message', (answer: PrintingAnswer) => {
      if ('pdf' in answer) resolve(answer.pdf);
      else reject(new Error(answer.error));
    });
    printer.on('error', reject);
    printer.on('exit', () => reject(new Error('The PDF printer ended early')));
  });
}

import type { FileContent } from '../runtime/session-commands.ts';
import { readFirstSheet, type Sheet } from './read-spreadsheet.ts';

/** Reads a spreadsheet in a worker, so that it doesn't block the page. */

export type SpreadsheetAnswer = { readonly sheet: Sheet } | { readonly error: string };

self.onmessage = async ({ data }: MessageEvent<FileContent>) => {
  const answer = await readFirstSheet(data).then(
    (sheet): SpreadsheetAnswer => ({ sheet }),
    (cause): SpreadsheetAnswer => ({ error: cause instanceof Error ? cause.message : '' }),
  );
  self.postMessage(answer);
};

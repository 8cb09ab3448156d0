import { read, utils } from '@e965/xlsx';
import type { FileContent } from '../runtime/session-commands.ts';
import { shownRowCount } from './table-part.ts';

/** Reads a spreadsheet in a worker, so that it doesn't block the page. */

export interface Sheet {
  readonly name: string;
  readonly rows: readonly (readonly string[])[];
}

export type SpreadsheetAnswer = { readonly sheet: Sheet } | { readonly error: string };

self.onmessage = ({ data }: MessageEvent<FileContent>) => {
  self.postMessage(readFirstSheet(data));
};

function readFirstSheet({ content, encoding }: FileContent): SpreadsheetAnswer {
  try {
    const { SheetNames, Sheets } = read(content, { type: encoding === 'base64' ? 'base64' : 'string', dense: true });
    const name = SheetNames[0] ?? '';
    const sheet = Sheets[name];
    if (!sheet?.['!ref']) return { sheet: { name, rows: [] } };
    const range = utils.decode_range(sheet['!ref']);
    // A sheet often claims to use every possible column, because somebody has coloured a whole row.
    const end = (sheet['!data'] ?? []).reduce((longest, row) => Math.max(longest, row.length), 0);
    range.e.c = Math.max(range.s.c, Math.min(range.e.c, end - 1));
    // Read one row more than is shown, to tell whether there are more.
    range.e.r = Math.min(range.e.r, range.s.r + shownRowCount(range.e.c - range.s.c + 1));
    const rows = utils.sheet_to_json<unknown[]>(sheet, { header: 1, raw: false, defval: '', range });
    return { sheet: { name, rows: rows.map((row) => Array.from(row, String)) } };
  } catch (cause) {
    return { error: cause instanceof Error ? cause.message : '' };
  }
}

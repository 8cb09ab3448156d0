import { read, utils } from '@e965/xlsx';
import type { FileContent } from '../runtime/session-commands.ts';

/** Reads one spreadsheet beside the page, where no frame waits for it. */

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
    const rows = sheet ? utils.sheet_to_json<unknown[]>(sheet, { header: 1, raw: false, defval: '' }) : [];
    return { sheet: { name, rows: rows.map((row) => Array.from(row, String)) } };
  } catch (cause) {
    return { error: cause instanceof Error ? cause.message : '' };
  }
}

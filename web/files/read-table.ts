import { parseTable } from '../../contracts/delimited-text.ts';
import type { FileContent } from '../runtime/session-commands.ts';
import type { Sheet } from './read-spreadsheet.ts';
import type { SpreadsheetAnswer } from './spreadsheet-worker.ts';

/** Reads the rows of a table file. For a spreadsheet, these are the rows of its first sheet, with the sheet's name. */
export async function readTable(extension: string, file: FileContent, signal: AbortSignal): Promise<Sheet> {
  if (extension === 'csv' || extension === 'tsv') {
    return { name: '', rows: parseTable(file.content) };
  }
  const worker = new Worker(new URL('./spreadsheet-worker.ts', import.meta.url), { type: 'module' });
  try {
    return await new Promise<Sheet>((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason));
      worker.onerror = () => reject(new Error(''));
      worker.onmessage = ({ data }: MessageEvent<SpreadsheetAnswer>) => {
        if ('sheet' in data) resolve(data.sheet);
        else reject(new Error(data.error));
      };
      worker.postMessage(file);
    });
  } finally {
    worker.terminate();
  }
}

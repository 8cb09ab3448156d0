import * as fs from 'node:fs';
import { readFile, stat, statfs } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

/**
 * Looks at folders on other drives for the host. If a drive has lost its connection, a call to it can't be cancelled,
 * and neither the thread nor the program that made it ends before the drive is back. So this program waits instead. It
 * ends after the host, as soon as all drives let it.
 */
export interface ScoutQuestion {
  drive: string;
  folders: readonly string[];
  /** Whether the records of the folders are wanted, too. That takes several times as long. */
  withRecords: boolean;
}

/** Each answer is a sign that the drive is there. The very first one belongs to none: the scout is ready. */
export interface ScoutAnswer {
  drive: string;
  folder?: string;
  /** The folder's real path. */
  place?: string;
  /** The text of its records, unless a link leads there. */
  records?: string;
  isLast?: boolean;
}

/** The other function of this name would replace the letter of a network drive by the name of its server on Windows. */
const realpath = promisify(fs.realpath);
const RECORDS = '.brelk/workspace.json';
/** Larger ones are left to whoever opens that workspace. */
const USUAL_BYTES = 4 * 1024 * 1024;

process.on('message', async ({ drive, folders, withRecords }: ScoutQuestion) => {
  const tell = (answer: Omit<ScoutAnswer, 'drive'>) => process.connected && process.send?.({ drive, ...answer });
  const look = async (folder: string) => {
    const place = await realpath(folder);
    tell({ folder, place });
    if (!withRecords) return;
    const file = join(place, RECORDS);
    const [real, info] = await Promise.all([realpath(file), stat(file)]);
    tell({});
    if (real !== file || !info.isFile() || info.size > USUAL_BYTES) return;
    tell({ folder, place, records: await readFile(file, 'utf8') });
  };
  // Systems remember much of what is in folders, but this only the drive itself can tell. A refusal is an answer, too.
  await statfs(folders[0] ?? drive).catch(() => {});
  tell({});
  await Promise.all(folders.map((folder) => look(folder).catch(() => {})));
  tell({ isLast: true });
});
process.send?.({ drive: '' } satisfies ScoutAnswer);
process.on('disconnect', () => process.exit());
// A signal from the terminal is meant for the host, which still needs to know which drives answer while it stops.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {});

import { setImmediate as nextTurn } from 'node:timers/promises';
import { type HistoryHeader, historyHeader, historySources } from '../util/history-files.ts';

export interface FoundHistory {
  file: string;
  key: string;
  /** The header, or the reason why it can't be read. */
  header: HistoryHeader | Error;
}

/** How many files are read before the host can answer other requests again. */
const FILES_AT_ONCE = 32;

/** Yields the headers of all histories in a sessions directory. `problem` is called for whatever can't be listed. */
export async function* readHeaders(
  sessionsDirectory: string,
  problem: (path: string, code: string) => void = () => {},
): AsyncGenerator<FoundHistory> {
  for (const [index, { file, key }] of historySources(sessionsDirectory, problem).entries()) {
    if (index % FILES_AT_ONCE === FILES_AT_ONCE - 1) await nextTurn();
    yield { file, key, header: readHeader(sessionsDirectory, key) };
  }
}

function readHeader(sessionsDirectory: string, key: string): HistoryHeader | Error {
  try {
    return historyHeader(sessionsDirectory, key);
  } catch (error) {
    return error instanceof Error ? error : new Error(String(error));
  }
}

import { setImmediate as nextTurn } from 'node:timers/promises';
import { type HistoryHeader, historyHeader, historySources } from '../util/history-files.ts';

export interface FoundHistory {
  file: string;
  key: string;
  /** Why it can't be read, where it can't. */
  header: HistoryHeader | Error;
}

/** Files between two pauses, in which the host answers others. */
const FILES_AT_ONCE = 32;

/** All histories of a sessions directory; what can't be listed is told to `problem`. */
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

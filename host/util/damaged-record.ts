import { renameSync } from 'node:fs';
import { logHostEvent } from '../../node/diagnostic-log.ts';
import { failureCode } from '../../node/failure.ts';

/**
 * Some records only add something to a conversation, for example how long its tools ran. If one is damaged, the
 * conversation does without it. Before a new one is written, this puts the damaged one and its backup aside, because a
 * person may be able to repair it.
 */
export function putDamagedAside(file: string): void {
  for (const [from, to] of [
    [file, `${file}.damaged`],
    [`${file}.bak`, `${file}.damaged.bak`],
  ] as const) {
    try {
      renameSync(from, to);
    } catch (error) {
      if (failureCode(error) !== 'ENOENT') throw error;
    }
  }
  logHostEvent('warn', 'damaged_record_put_aside', { file });
}

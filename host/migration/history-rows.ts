import { createHash } from 'node:crypto';
import { createReadStream, statSync } from 'node:fs';
import { StringDecoder } from 'node:string_decoder';
import { type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { conflict } from '../../node/failure.ts';
import { type FileVersion, isSameVersion } from './migration-files.ts';

/**
 * A row ends with any of the three kinds of line ends and never contains one. The empty row between "\r" and "\n" is
 * skipped.
 */
const ROW_END = /[\r\n]/;

/**
 * Passes on the rows of a history one by one, so that its size doesn't matter. Returns the version of the file that was
 * read: the digest is calculated from the very bytes that are parsed.
 */
export async function readHistoryRows(
  file: string,
  ending: AbortSignal,
  take: (row: JsonRecord) => void,
): Promise<FileVersion> {
  const before = statSync(file);
  if (!before.isFile()) throw conflict('metadata_corrupt', 'Migration source is not a regular file.');
  const digest = createHash('sha256');
  const decoder = new StringDecoder('utf8');
  let unfinished = '';
  for await (const block of createReadStream(file)) {
    ending.throwIfAborted();
    digest.update(block);
    const [first = '', ...others] = decoder.write(block).split(ROW_END);
    unfinished += first;
    for (const next of others) {
      takeRow(unfinished, take);
      unfinished = next;
    }
  }
  takeRow(unfinished + decoder.end(), take);
  if (!isSameVersion(before, statSync(file))) {
    throw conflict('migration_source_changed', 'History changed while parsing.');
  }
  return { bytes: before.size, sha256: digest.digest('hex') };
}

/**
 * Damaged lines are passed over, as by everybody who reads the file. If an agent was killed while writing, the last one
 * is incomplete.
 */
function takeRow(text: string, take: (row: JsonRecord) => void): void {
  const row = parseJsonRecord(text);
  if (row) take(row);
}

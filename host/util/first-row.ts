import { closeSync, openSync, readSync } from 'node:fs';
import { win32 } from 'node:path';
import { type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';

/**
 * The first row of a history says whose it is and where its conversation works. Everybody who asks for that asks here,
 * so that a damaged row means the same to all of them.
 */
export interface FirstRow {
  /** The line without its end. */
  bytes: Buffer;
  members: JsonRecord;
  /** The id of the history, but only in a row with which agents begin one. */
  id: string | undefined;
  /** The folder as it was written. It may be gone since, or have been on another system. */
  cwd: string | undefined;
}

/** The maximum length of the first line. The agent's own ones are much shorter. */
const LIMIT = 64 * 1024;
/** Enough for nearly every first line. When thousands of files are read, anything more would be wasted. */
const FIRST_BLOCK_BYTES = 4 * 1024;

/** Returns nothing if the first line has no end yet, or isn't a JSON object. */
export function readFirstRow(file: string): FirstRow | undefined {
  const bytes = readFirstLine(file);
  const members = parseJsonRecord(bytes?.toString('utf8'));
  if (!bytes || !members) return undefined;
  const { type, id, cwd } = members;
  // By the rules of Windows, the paths of other systems are absolute too.
  const isPlace = typeof cwd === 'string' && win32.isAbsolute(cwd) && !cwd.includes('\0');
  return {
    bytes,
    members,
    id: type === 'session' && typeof id === 'string' && id.trim() ? id : undefined,
    cwd: isPlace ? cwd : undefined,
  };
}

function readFirstLine(file: string): Buffer | undefined {
  let bytes = Buffer.allocUnsafe(FIRST_BLOCK_BYTES);
  const descriptor = openSync(file, 'r');
  try {
    for (let length = 0; length < LIMIT; ) {
      if (length === bytes.length) bytes = Buffer.concat([bytes], Math.min(4 * length, LIMIT));
      const count = readSync(descriptor, bytes, length, bytes.length - length, length);
      const end = bytes.subarray(0, length + count).indexOf(0x0a, length);
      if (end >= 0) return bytes.subarray(0, end);
      if (count === 0) return undefined;
      length += count;
    }
    return undefined;
  } finally {
    closeSync(descriptor);
  }
}

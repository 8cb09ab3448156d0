import { closeSync, openSync, readSync } from 'node:fs';

/** Enough for nearly every first line. When thousands of files are read, anything more would be wasted. */
const FIRST_BLOCK_BYTES = 4 * 1024;

/**
 * Returns the bytes before the first line feed, or nothing if there is none within the first `limit` bytes of the file.
 */
export function readFirstLine(file: string, limit: number): Buffer | undefined {
  let bytes = Buffer.allocUnsafe(Math.min(FIRST_BLOCK_BYTES, limit));
  const descriptor = openSync(file, 'r');
  try {
    for (let length = 0; length < limit; ) {
      if (length === bytes.length) bytes = Buffer.concat([bytes], Math.min(4 * length, limit));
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

import { closeSync, openSync, readSync } from 'node:fs';

/** The bytes before the first line feed, or nothing when there is none within the first `limit` bytes of the file. */
export function readFirstLine(file: string, limit: number): Buffer | undefined {
  const bytes = Buffer.alloc(limit);
  const descriptor = openSync(file, 'r');
  try {
    let length = 0;
    while (length < limit) {
      const count = readSync(descriptor, bytes, length, limit - length, length);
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

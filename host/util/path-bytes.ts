import { sep } from 'node:path';

/**
 * Returns the path of something in a folder. On Linux, names are bytes and need not be UTF-8: archives from a Chinese
 * Windows unpack to folders whose names would get lost in a text.
 */
export function pathInside(folder: string | Buffer, name: string | Buffer): Buffer {
  return Buffer.concat([Buffer.from(folder), Buffer.from(sep), Buffer.from(name)]);
}

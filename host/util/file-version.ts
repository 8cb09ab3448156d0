import type { BigIntStats } from 'node:fs';

/** Another text whenever a file was written or replaced. */
export function fileVersion({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs, ctimeNs].join(' ');
}

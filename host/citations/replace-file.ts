import { randomUUID } from 'node:crypto';
import { open, rm, writeFile } from 'node:fs/promises';
import { renameWhenFree } from '../../node/rename-when-free.ts';

/**
 * Replaces a file without blocking other work. Either the complete content is on the disk, or the old file stays. The
 * folder must exist, and only the user can read the file.
 */
export async function replaceFile(
  target: string,
  content: Uint8Array | AsyncIterable<string | Uint8Array>,
): Promise<void> {
  const temporary = `${target}.${randomUUID()}.tmp`;
  try {
    const file = await open(temporary, 'wx', 0o600);
    try {
      await writeFile(file, content);
      await file.sync();
    } finally {
      await file.close();
    }
    await renameWhenFree(temporary, target);
  } finally {
    await rm(temporary, { force: true });
  }
}

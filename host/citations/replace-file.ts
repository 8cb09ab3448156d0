import { randomUUID } from 'node:crypto';
import { open, rm, writeFile } from 'node:fs/promises';
import { renameWhenFree } from '../../node/rename-when-free.ts';

/**
 * Puts a file in place whole and on the disk, or leaves what was there, without holding anybody up. The folder must exist;
 * only the user may read the file.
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

import { readFileSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { conflict } from '../../../node/failure.ts';

/**
 * Throws if a drive or another folder is mounted in the directory, or on it. Whoever removed the directory would first
 * empty what is mounted there, and then fail.
 */
export async function assertNothingMounted(directory: string): Promise<void> {
  const place = process.platform === 'linux' ? mountedIn(directory) : await otherDriveIn(directory);
  if (place === undefined) return;
  throw conflict('workspace_folder_mounted', `A drive or folder is mounted here: ${place}. Unmount it and try again.`);
}

/** A mounted folder of the same disk can't be told by its device, but the system's own list has it. */
function mountedIn(directory: string): string | undefined {
  // Names are bytes, so they are compared as such.
  const root = Buffer.from(directory).toString('latin1');
  const places = readFileSync('/proc/self/mountinfo', 'latin1')
    .split('\n')
    .map((line) =>
      (line.split(' ')[4] ?? '').replace(/\\(\d{3})/g, (_, code) => String.fromCharCode(Number(`0o${code}`))),
    );
  const found = places.find((place) => place === root || place.startsWith(`${root}/`));
  return found === undefined ? undefined : Buffer.from(found, 'latin1').toString();
}

async function otherDriveIn(directory: string, device?: number): Promise<string | undefined> {
  const { dev } = await lstat(directory);
  if (device !== undefined && dev !== device) return directory;
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const found = entry.isDirectory() ? await otherDriveIn(join(directory, entry.name), dev) : undefined;
    if (found !== undefined) return found;
  }
  return undefined;
}

import { lstatSync, realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { conflict } from '../../../node/failure.ts';
import { workspaceCreationDigest } from '../../util/workspace-metadata.ts';

/**
 * The identity of a directory, which neither a copy nor another directory with the same path has. It is stored as a
 * digest.
 */
export function directoryIdentity(directory: string): string {
  const info = lstatSync(directory, { bigint: true });
  if (!info.isDirectory() || realpathSync(directory) !== resolve(directory)) {
    throw conflict('workspace_identity_conflict', `${directory} is no longer a folder of its own.`);
  }
  return identityOn(info.dev, info);
}

/**
 * Whether the directory has this identity. The digest includes the number of the drive, which changes when the drive is
 * plugged in again, so all numbers that drives get are tried. That takes a moment, in which others are served.
 */
export async function hasIdentity(directory: string, identity: string): Promise<boolean> {
  if (directoryIdentity(directory) === identity) return true;
  const info = lstatSync(directory, { bigint: true });
  for (let major = 0n; major < MAXIMUM_MAJOR; major += 1n) {
    await nextTurn();
    for (let minor = 0n; minor < 256n; minor += 1n) {
      if (identityOn((major << MAJOR_BITS) | minor, info) === identity) return true;
    }
  }
  return false;
}

/**
 * The identity of a directory on whatever number its drive has, or null if it can't be told from others. Some drives
 * don't know when a directory was created, and have the same numbers as the next one that is connected. So there, only
 * directories on the disk with `ownData` have an identity, and only as long as they stay in their `place`.
 */
export function lastingIdentity(directory: string, ownData: string, place = directory): string | null {
  const info = lstatSync(directory, { bigint: true });
  if (info.birthtimeNs > 0n) return identityOn(0n, info);
  if (info.dev !== lstatSync(ownData, { bigint: true }).dev) return null;
  return workspaceCreationDigest([resolve(place), String(info.ino)]);
}

const MAXIMUM_MAJOR = process.platform === 'win32' ? 0n : 512n;
const MAJOR_BITS = process.platform === 'darwin' ? 24n : 8n;

function identityOn(drive: bigint, { ino, birthtimeNs }: { ino: bigint; birthtimeNs: bigint }): string {
  return workspaceCreationDigest([drive, ino, birthtimeNs].map(String));
}

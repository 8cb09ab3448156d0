/*
 * Adds up the planned bytes of all writes by volume and compares each sum, plus a margin, with the
 * free space. `migrationSpaceRequirements` asks an observer which volume a path belongs to, and by
 * default that is the file system itself. Its result goes to `assertMigrationSpace`, which throws
 * a conflict that carries the figures if a volume is too small. Space that can't be determined
 * leads to a different conflict, so callers can tell it from a shortage.
 */
import { existsSync, realpathSync, statSync } from 'node:fs';
import { statfs } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { conflict, Failure } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';

/**
 * Checks that the disks have room for a conversion: its backups, its new files and the temporary copies made when files
 * are replaced. This happens before anything is written, so that no conversion stops halfway for lack of room.
 */

export interface WriteEstimate {
  /** The path need not exist yet. */
  path: string;
  backupBytes: number;
  newBytes: number;
  /** Needed temporarily while files are being replaced. */
  atomicBytes: number;
}

export interface MigrationVolume {
  volume: string;
  paths: string[];
  backupBytes: number;
  newBytes: number;
  atomicBytes: number;
  marginBytes: number;
  requiredBytes: number;
  availableBytes: number;
}

export interface VolumeObservation {
  volume: string;
  availableBytes: number;
}

export type ObserveVolume = (path: string) => Promise<VolumeObservation> | VolumeObservation;

const LEAST_MARGIN_BYTES = 16 * 1024 * 1024;
const MARGIN_SHARE = 10;

/** Returns one requirement for each volume, in the order in which the volumes first occur. */
export async function migrationSpaceRequirements(
  writes: readonly WriteEstimate[],
  observe: ObserveVolume = observeVolume,
): Promise<MigrationVolume[]> {
  const volumes = new Map<string, MigrationVolume>();
  for (const { path, backupBytes, newBytes, atomicBytes } of writes) {
    // A negative or fractional estimate would falsify the sum of the whole volume, so it ends the
    // calculation.
    if (![backupBytes, newBytes, atomicBytes].every(isByteCount))
      throw new Failure('Invalid migration space estimate.');
    const { volume, availableBytes } = await observed(path, observe);
    const sums = volumes.get(volume) ?? {
      volume,
      paths: [],
      backupBytes: 0,
      newBytes: 0,
      atomicBytes: 0,
      marginBytes: 0,
      requiredBytes: 0,
      availableBytes,
    };
    sums.paths.push(absolutePath(path));
    sums.backupBytes += backupBytes;
    sums.newBytes += newBytes;
    sums.atomicBytes += atomicBytes;
    // Each write observes its volume anew, and the free space may change meanwhile. The lowest
    // reading counts: 900 and then 850 bytes give 850.
    sums.availableBytes = Math.min(sums.availableBytes, availableBytes);
    volumes.set(volume, sums);
  }
  for (const volume of volumes.values()) {
    const bytes = volume.backupBytes + volume.newBytes + volume.atomicBytes;
    // Up to 160 MiB the fixed minimum applies: 100 MiB need 116 MiB. Above that it is a tenth:
    // 1000 MiB need 1100 MiB.
    volume.marginBytes = Math.max(LEAST_MARGIN_BYTES, Math.ceil(bytes / MARGIN_SHARE));
    volume.requiredBytes = bytes + volume.marginBytes;
    // Each estimate is a safe integer, but their sum may not be, and then the comparison with the
    // free space would be inexact.
    if (!isByteCount(volume.requiredBytes)) throw unknownSpace('Migration space estimate is too large.');
  }
  return [...volumes.values()];
}

export function assertMigrationSpace(volumes: readonly MigrationVolume[]): void {
  // Exactly enough space is sufficient, and an empty list passes.
  if (volumes.every(({ availableBytes, requiredBytes }) => availableBytes >= requiredBytes)) return;
  throw conflict(
    'migration_space_insufficient',
    'Insufficient migration space. Free space on the listed volumes and explicitly retry.',
    { volumes },
  );
}

async function observed(path: string, observe: ObserveVolume): Promise<VolumeObservation> {
  const message = 'Migration volume space cannot be verified.';
  let observation: VolumeObservation;
  try {
    observation = await observe(path);
  } catch (cause) {
    throw unknownSpace(message, { cause, path: absolutePath(path) });
  }
  if (!observation.volume || !isByteCount(observation.availableBytes)) throw unknownSpace(message);
  return observation;
}

async function observeVolume(path: string): Promise<VolumeObservation> {
  let existing = resolve(path);
  // Climbs to the nearest existing directory. If only `/data` exists, `/data/a/b.json` is measured
  // at `/data`.
  while (!existsSync(existing) || !statSync(existing).isDirectory()) {
    // The root is its own parent, so the loop would never end there.
    if (existing === dirname(existing)) throw new Error('Cannot locate migration target volume.');
    existing = dirname(existing);
  }
  const directory = realpathSync(existing);
  // The product is calculated with bigint, because it may exceed what a number represents exactly.
  const { bavail, bsize } = await statfs(directory, { bigint: true });
  const availableBytes = Number(bavail * bsize);
  if (!isByteCount(availableBytes)) throw new Error('Cannot reliably represent available disk space.');
  // Directories with the same device number share their free space, so their writes must be added
  // up together.
  return { volume: String(statSync(directory, { bigint: true }).dev), availableBytes };
}

function isByteCount(value: number): boolean {
  return Number.isSafeInteger(value) && value >= 0;
}

function absolutePath(path: string): string {
  return toPosixPath(resolve(path));
}

function unknownSpace(message: string, details = {}) {
  return conflict('migration_space_unknown', message, details);
}

import { statSync } from 'node:fs';
import { hashFile } from '../../node/asset-integrity.ts';
import { fileVersion } from './file-version.ts';

/** The coarsest step in which a disk tells the time of a change: within one, a second change may not show. */
const CLOCK_STEP_MS = 2_000;

/**
 * The SHA-256 of large files that are asked for again and again: taken once a version of a file, by its place, size and
 * times on the disk, and without holding anybody up.
 */
export class FileDigests {
  private readonly known = new Map<string, { version: string; digest: Promise<string> }>();
  private readonly maximumFiles: number;

  constructor(maximumFiles = 256) {
    this.maximumFiles = maximumFiles;
  }

  of(path: string): Promise<string> {
    const version = versionOf(path);
    const known = this.known.get(path);
    this.known.delete(path);
    const entry = known?.version === version ? known : { version, digest: this.take(path, version) };
    this.known.set(path, entry);
    const [longestUnused] = this.known.keys();
    if (this.known.size > this.maximumFiles && longestUnused !== undefined) this.known.delete(longestUnused);
    return entry.digest;
  }

  private async take(path: string, version: string): Promise<string> {
    try {
      const digest = await hashFile(path);
      // What was read while it changed may be neither the old file nor the new one.
      const isSettled = Date.now() - statSync(path).ctimeMs > CLOCK_STEP_MS;
      if (!isSettled || versionOf(path) !== version) this.known.delete(path);
      return digest;
    } catch (error) {
      this.known.delete(path);
      throw error;
    }
  }
}

function versionOf(path: string): string {
  return fileVersion(statSync(path, { bigint: true }));
}

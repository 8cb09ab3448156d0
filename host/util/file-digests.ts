import { statSync } from 'node:fs';
import { hashFile } from '../../node/asset-integrity.ts';
import { fileVersion } from './file-version.ts';

/**
 * The lowest precision with which a disk records the time of a change. A second change within this time may go
 * unnoticed.
 */
const CLOCK_STEP_MS = 2_000;

/**
 * SHA-256 digests of large files that are needed again and again. Each version of a file, recognised by its place, size
 * and times, is read only once and without blocking other work.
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
      // If the file changed while it was read, the digest may belong neither to the old content nor to the new.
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

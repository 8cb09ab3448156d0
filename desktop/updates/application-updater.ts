import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { asPositiveInteger, parseJsonRecord } from '../../contracts/common.ts';
import { hashFile } from '../../node/asset-integrity.ts';
import { renameWhenFree } from '../../node/rename-when-free.ts';
import { installerPath, installerVersion, type ReleaseSource } from './release-page.ts';
import { compareReleaseVersions } from './release-version.ts';

const FEED_TIMEOUT_MS = 15_000;
const SILENCE_TIMEOUT_MS = 30_000;
const MAXIMUM_NOTES_LENGTH = 65_536;

/** An installer as the release feed describes it. */
export interface Release {
  version: string;
  fileName: string;
  size: number;
  /** In lower-case hexadecimal. */
  sha256: string;
  notes: string;
}

/**
 * Finds the newest installer and downloads it. A file gets its final name only after its size and digest have matched
 * the feed, and whoever runs it must check them again.
 */
export class ApplicationUpdater {
  private readonly source: ReleaseSource;
  private readonly currentVersion: string;
  private readonly directory: string;

  constructor(source: ReleaseSource, currentVersion: string, directory: string) {
    this.source = source;
    this.currentVersion = currentVersion;
    this.directory = directory;
  }

  /** Returns nothing if there is no newer version, or no feed for this system. */
  async findUpdate(): Promise<Release | undefined> {
    const address = `${this.source.downloadOrigin}/releases/latest-${process.platform}-${process.arch}.json`;
    const signal = AbortSignal.timeout(FEED_TIMEOUT_MS);
    const response = await fetch(address, { headers: { 'Cache-Control': 'no-cache' }, signal });
    // Some storage services answer 403 for a missing file.
    if (response.status === 404 || response.status === 403) return undefined;
    if (!response.ok) throw new Error('Release feed check failed');
    const release = parseRelease(await response.text(), this.source);
    return compareReleaseVersions(release.version, this.currentVersion) > 0 ? release : undefined;
  }

  /** Also true for an installer that was downloaded before the last start. */
  async isDownloaded(release: Release): Promise<boolean> {
    const file = this.installerFile(release);
    try {
      return (await stat(file)).size === release.size && (await hashFile(file)) === release.sha256;
    } catch {
      return false;
    }
  }

  async download(release: Release, onProgress: (percent: number) => void): Promise<void> {
    const { version, fileName, size, sha256 } = release;
    await mkdir(this.directory, { recursive: true, mode: 0o700 });
    // Installers are large, and older ones are no longer needed.
    for (const name of await readdir(this.directory)) await rm(join(this.directory, name), { force: true });
    const file = this.installerFile(release);
    const silence = new AbortController();
    const timer = setTimeout(() => silence.abort(new Error('The installer stopped arriving')), SILENCE_TIMEOUT_MS);
    try {
      const address = new URL(installerPath(version, fileName), this.source.downloadOrigin);
      const response = await fetch(address, { signal: silence.signal });
      if (!response.ok || !response.body) throw new Error('The installer could not be downloaded');
      const digest = createHash('sha256');
      let received = 0;
      await pipeline(
        Readable.fromWeb(response.body as import('node:stream/web').ReadableStream<Uint8Array>),
        async function* (pieces: AsyncIterable<Uint8Array>) {
          for await (const piece of pieces) {
            timer.refresh();
            received += piece.length;
            if (received > size) break;
            digest.update(piece);
            onProgress((received / size) * 100);
            yield piece;
          }
        },
        createWriteStream(`${file}.part`, { mode: 0o600, flush: true }),
      );
      if (received !== size || digest.digest('hex') !== sha256)
        throw new Error('The installer is not the announced one');
      await renameWhenFree(`${file}.part`, file);
    } catch (error) {
      await rm(`${file}.part`, { force: true });
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  /** The file may only be run after `isDownloaded` has confirmed it. */
  installerFile({ fileName }: Release): string {
    return join(this.directory, fileName);
  }
}

/** The file's name must have the form of an installer's, so it can't lead to another place. */
function parseRelease(text: string, source: ReleaseSource): Release {
  const { version, file, size, sha256, releaseNotes } = parseJsonRecord(text) ?? {};
  const bytes = asPositiveInteger(size);
  const isValid =
    typeof file === 'string' &&
    typeof version === 'string' &&
    installerVersion(file, source) === version &&
    typeof sha256 === 'string' &&
    /^[0-9a-f]{64}$/i.test(sha256);
  if (!isValid || bytes === undefined) throw new Error('The release feed is damaged');
  const notes = typeof releaseNotes === 'string' ? releaseNotes.slice(0, MAXIMUM_NOTES_LENGTH) : '';
  return { version, fileName: file, size: bytes, sha256: sha256.toLowerCase(), notes };
}

import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { failureCode } from '../host/util/failure.ts';

/** A download may take as long as it likes while something arrives. */
const SILENCE_TIMEOUT_MS = 30_000;

/** Saves one of the host's files under its own name, beside what is there already, and gives its path. */
export async function downloadToFile(address: string, directory: string, cookies: string): Promise<string> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error('Download timed out')), SILENCE_TIMEOUT_MS);
  try {
    const response = await fetch(address, { headers: { Cookie: cookies }, redirect: 'error', signal: silence.signal });
    if (!response.ok || !response.body) throw new Error('Download interrupted');
    const body = Readable.fromWeb(response.body as import('node:stream/web').ReadableStream);
    const { file, path } = await createFreeFile(directory, suggestedName(response.headers));
    try {
      await pipeline(
        body,
        async function* (pieces) {
          for await (const piece of pieces) {
            timer.refresh();
            yield piece;
          }
        },
        file.createWriteStream(),
      );
    } catch (error) {
      await rm(path, { force: true });
      throw error;
    }
    return path;
  } finally {
    clearTimeout(timer);
  }
}

/** Creating the file is what takes its name: two downloads at once never write into one. */
async function createFreeFile(directory: string, name: string): Promise<{ file: FileHandle; path: string }> {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
  await mkdir(directory, { recursive: true });
  for (let count = 0; ; count += 1) {
    const path = join(directory, count === 0 ? name : `${stem} (${count})${extension}`);
    try {
      return { file: await open(path, 'wx'), path };
    } catch (error) {
      if (failureCode(error) !== 'EEXIST') throw error;
    }
  }
}

function suggestedName(headers: Headers): string {
  const disposition = headers.get('Content-Disposition') ?? '';
  const encoded = /filename\*=UTF-8''([^;]+)/i.exec(disposition)?.[1];
  const plain = /filename="([^"]*)"/i.exec(disposition)?.[1];
  const name = encoded === undefined ? plain : decodeURIComponent(encoded);
  // Names come from Linux too, and there they may hold what Windows can't store.
  return basename(name ?? '').replace(/[\\/:*?"<>|\p{Cc}]/gu, '_') || 'download.pdf';
}

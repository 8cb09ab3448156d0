import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { failureCode, messageOf } from '../node/failure.ts';
import { renameWhenFree } from '../node/rename-when-free.ts';

/** A download may take any time as long as data keeps arriving. */
const SILENCE_TIMEOUT_MS = 30_000;

/** Saves a file from the host under its own name without replacing any existing file, and returns its path. */
export async function downloadToFile(address: string, directory: string, cookies: string): Promise<string> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error('Download timed out')), SILENCE_TIMEOUT_MS);
  try {
    const response = await fetch(address, { headers: { Cookie: cookies }, redirect: 'error', signal: silence.signal });
    if (!response.ok || !response.body) throw new Error(`The host answered with ${response.status}`);
    return await save(response.body, suggestedName(response.headers), directory, () => timer.refresh());
  } catch (error) {
    silence.signal.throwIfAborted();
    // Errors of the disk help the user; those of a broken connection don't.
    const reason = failureCode(error)?.startsWith('E') ? `: ${messageOf(error)}` : '';
    throw new Error(`Download interrupted${reason}`, { cause: error });
  } finally {
    clearTimeout(timer);
  }
}

/**
 * The file gets its final name only when it is complete, so that nobody mistakes half a report for a whole one,
 * whatever ends this process.
 */
async function save(
  body: ReadableStream<Uint8Array>,
  name: string,
  directory: string,
  onPiece: () => void,
): Promise<string> {
  await mkdir(directory, { recursive: true });
  const part = await createFreeFile(directory, `${name}.part`);
  try {
    await pipeline(
      Readable.fromWeb(body as import('node:stream/web').ReadableStream),
      async function* (pieces) {
        for await (const piece of pieces) {
          onPiece();
          yield piece;
        }
      },
      part.file.createWriteStream(),
    );
    const { file, path } = await createFreeFile(directory, name);
    await file.close();
    await renameWhenFree(part.path, path);
    return path;
  } catch (error) {
    await rm(part.path, { force: true });
    throw error;
  }
}

/** Creating the file reserves its name, so two simultaneous downloads never write to the same file. */
async function createFreeFile(directory: string, name: string): Promise<{ file: FileHandle; path: string }> {
  const extension = extname(name);
  const stem = name.slice(0, name.length - extension.length);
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
  // Names may come from Linux and contain characters that Windows doesn't allow.
  return basename(name ?? '').replace(/[\\/:*?"<>|\p{Cc}]/gu, '_') || 'download.pdf';
}

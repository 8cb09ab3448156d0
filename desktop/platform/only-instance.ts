import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { failureCode } from '../../node/failure.ts';
import { acquireWriteLease } from '../../node/json-storage.ts';
import { sha256 } from '../../node/sha256.ts';

const KNOCK_ATTEMPTS = 20;
const KNOCK_PAUSE_MS = 100;

/**
 * True for the first start on this data, until its process ends, however that happens. Any other start gives false once the
 * first one knows of it.
 */
export async function becomeOnlyInstance(dataDirectory: string, onSecondStart: () => void): Promise<boolean> {
  const door = doorOf(dataDirectory);
  try {
    const release = acquireWriteLease(join(dataDirectory, 'desktop'));
    process.once('exit', release);
  } catch (error) {
    if (failureCode(error) !== 'writer_busy') throw error;
    await knock(door);
    return false;
  }
  // Left behind by a shell that was killed; only the holder of the lease comes here.
  if (process.platform !== 'win32') rmSync(door, { force: true });
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).destroy();
    onSecondStart();
  });
  // In a folder with a very long name there is no door; a second start then ends without a word.
  server.on('error', () => {});
  server.listen(door).unref();
  return true;
}

function doorOf(dataDirectory: string): string {
  if (process.platform !== 'win32') return join(dataDirectory, 'desktop.sock');
  const name = sha256(resolve(dataDirectory).toLowerCase()).slice(0, 32);
  return `\\\\.\\pipe\\orbanquel-desktop-${name}`;
}

/** The first instance may have begun only a moment ago. */
async function knock(door: string): Promise<void> {
  for (let attempt = 0; attempt < KNOCK_ATTEMPTS && !(await isOpen(door)); attempt += 1) await delay(KNOCK_PAUSE_MS);
}

function isOpen(door: string): Promise<boolean> {
  return new Promise((answer) => {
    const visitor = connect(door, () => {
      visitor.destroy();
      answer(true);
    });
    visitor.once('error', () => answer(false));
  });
}

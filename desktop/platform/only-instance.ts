import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { failureCode } from '../../node/failure.ts';
import { sha256 } from '../../node/sha256.ts';
import { acquireWriteLease } from '../../node/write-lease.ts';

const KNOCK_ATTEMPTS = 20;
const KNOCK_PAUSE_MS = 100;

/**
 * Returns true for the first start on this data, until its process ends, however that happens. Any later start gets
 * false once the first one has been told.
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
  // A killed shell leaves this file behind. Only the holder of the lease gets here, so nobody is using it.
  if (process.platform !== 'win32') rmSync(door, { force: true });
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).destroy();
    onSecondStart();
  });
  // If the folder's name is too long, this socket can't be opened, and a second start then just ends.
  server.on('error', () => {});
  server.listen(door).unref();
  return true;
}

function doorOf(dataDirectory: string): string {
  if (process.platform !== 'win32') return join(dataDirectory, 'desktop.sock');
  const name = sha256(resolve(dataDirectory).toLowerCase()).slice(0, 32);
  return `\\\\.\\pipe\\orbanquel-desktop-${name}`;
}

/** The first instance may have started only a moment ago. */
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

import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { basename, dirname, join, resolve } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { dataHolder } from '../../contracts/host-protocol.ts';
import { failureCode } from '../../node/failure.ts';
import { ownProcess } from '../../node/lease-owner.ts';
import { sha256 } from '../../node/sha256.ts';
import { acquireWriteLease } from '../../node/write-lease.ts';

const KNOCK_ATTEMPTS = 20;
const KNOCK_PAUSE_MS = 100;

/** "elsewhere" means that the application only runs on another machine, or in another container, with the same data. */
export type Instance = 'first' | 'second' | 'elsewhere';

/**
 * Returns "second" if the application is already running here, once that one has been told. Otherwise, this start
 * counts as the first until its process ends, however that happens.
 */
export async function becomeOnlyInstance(dataDirectory: string, onSecondStart: () => void): Promise<Instance> {
  const everywhere = join(dataDirectory, 'desktop');
  const here = `${everywhere}-${ownProcess().machineId}`;
  let isElsewhere = false;
  for (const place of [here, everywhere]) {
    try {
      process.once('exit', acquireWriteLease(place));
    } catch (error) {
      if (failureCode(error) !== 'writer_busy') throw error;
      isElsewhere = dataHolder(error)?.isElsewhere === true;
      if (isElsewhere) continue;
      await knock([here, everywhere].map(doorOf));
      return 'second';
    }
  }
  const door = doorOf(isElsewhere ? here : everywhere);
  // A killed shell leaves this file behind. Only the holder of the lease gets here, so nobody is using it.
  if (process.platform !== 'win32') rmSync(door, { force: true });
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).destroy();
    onSecondStart();
  });
  // If the folder's name is too long, this socket can't be opened, and a second start then just ends.
  server.on('error', () => {});
  server.listen(door).unref();
  return isElsewhere ? 'elsewhere' : 'first';
}

function doorOf(place: string): string {
  if (process.platform !== 'win32') return `${place}.sock`;
  const name = sha256(dirname(resolve(place)).toLowerCase()).slice(0, 32);
  return `\\\\.\\pipe\\orbanquel-${basename(place)}-${name}`;
}

/** The first instance may have started only a moment ago. */
async function knock(doors: readonly string[]): Promise<void> {
  for (let attempt = 0; attempt < KNOCK_ATTEMPTS; attempt += 1) {
    for (const door of doors) if (await isOpen(door)) return;
    await delay(KNOCK_PAUSE_MS);
  }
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

import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { basename, dirname, join, resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { dataHolder } from '../../contracts/host-protocol.ts';
import { failureCode } from '../../node/failure.ts';
import { ownProcess } from '../../node/lease-owner.ts';
import { sha256 } from '../../node/sha256.ts';
import { acquireWriteLease, type WriteLease } from '../../node/write-lease.ts';

/** An ending instance takes up to five seconds, and then its window is gone. */
const PATIENCE_MS = 10_000;
const KNOCK_PAUSE_MS = 100;
const WELCOME = 'welcome';

/** "elsewhere" means that the application only runs on another machine, or in another container, with the same data. */
export type Instance = 'first' | 'second' | 'elsewhere';

/**
 * Returns "second" if the application is already running here, once that one has been told. Otherwise, this start
 * counts as the first until its process ends, however that happens. While the running one is ending, this start waits
 * and then takes its place. `onSecondStart` returns whether there will be a window.
 */
export async function becomeOnlyInstance(dataDirectory: string, onSecondStart: () => boolean): Promise<Instance> {
  const everywhere = join(dataDirectory, 'desktop');
  const here = `${everywhere}-${ownProcess().machineId}`;
  const startedAt = Date.now();
  let instance = claim(here, everywhere);
  while (instance === 'second') {
    for (const place of [here, everywhere]) if (await isWelcome(doorOf(place))) return instance;
    if (Date.now() - startedAt > PATIENCE_MS) return instance;
    await delay(KNOCK_PAUSE_MS);
    instance = claim(here, everywhere);
  }
  const door = doorOf(instance === 'elsewhere' ? here : everywhere);
  // A killed shell leaves this file behind. Only the holder of the lease gets here, so nobody is using it.
  if (process.platform !== 'win32') rmSync(door, { force: true });
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).end(onSecondStart() ? WELCOME : '');
  });
  // If the folder's name is too long, this socket can't be opened, and a second start then just ends.
  server.on('error', () => {});
  server.listen(door).unref();
  return instance;
}

function claim(...places: string[]): Instance {
  const leases: WriteLease[] = [];
  let instance: Instance = 'first';
  for (const place of places) {
    try {
      leases.push(acquireWriteLease(place));
    } catch (error) {
      if (failureCode(error) !== 'writer_busy') throw error;
      instance = dataHolder(error)?.isElsewhere === true ? 'elsewhere' : 'second';
      if (instance === 'elsewhere') continue;
      for (const release of leases) release();
      return instance;
    }
  }
  for (const release of leases) process.once('exit', release);
  return instance;
}

function doorOf(place: string): string {
  if (process.platform !== 'win32') return `${place}.sock`;
  const name = sha256(dirname(resolve(place)).toLowerCase()).slice(0, 32);
  return `\\\\.\\pipe\\orbanquel-${basename(place)}-${name}`;
}

/** Nobody answers if the first instance started only a moment ago, or is ending. */
async function isWelcome(door: string): Promise<boolean> {
  try {
    return (await text(connect(door))) === WELCOME;
  } catch {
    return false;
  }
}

import { lstatSync, readdirSync, readFileSync, statfsSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { asPositiveInteger, asRecord } from '../contracts/common.ts';
import { hasSuccessor, processExited, processNamespace, processStart, systemBootId } from './process-existence.ts';
import { sha256 } from './sha256.ts';

/**
 * What the holder of a lock writes into it, and what others conclude from that. Process ids only mean something within
 * one machine and one container, but several of them may share a disk.
 */
export interface LeaseOwner {
  pid: number;
  nonce: string;
  /** Absent if the system has none, and in locks written by earlier versions. */
  bootId?: string | undefined;
  /** When the process started, by its own clock at that time. */
  startedAt?: number | undefined;
  /** The same, as the system counts it. This and everything below are absent in locks written by earlier versions. */
  start?: string | undefined;
  /** The name of the machine or container, for people. */
  machine?: string | undefined;
  /** Distinguishes machines and containers that have the same name. */
  machineId?: string | undefined;
  /** The processes among which the id is unique. */
  processes?: string | undefined;
  /** The number of the lock's folder on its disk. A copy of the folder has another one. */
  folder?: number | undefined;
  /** All locks that a process holds end together, and have this in common. */
  life?: string | undefined;
}

/** The owner as found in a lock. */
export interface FoundOwner extends LeaseOwner {
  file: string;
  /** Changes each time the holder shows that it is there. */
  sign: string;
}

/** "unknown" means that the holder is on another machine or in another container, so that only its signs can tell. */
export type OwnerState = 'alive' | 'gone' | 'unknown';

const NONCE_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
export const OLDER_OWNER_NAME = 'owner.json';
/** ext2 to ext4, XFS, Btrfs, F2FS, ZFS, eCryptfs and the memory itself, as Linux numbers them. */
const OWN_DISKS = new Set([0xef53, 0x58465342, 0x9123683e, 0xf2f52010, 0x2fc12fc1, 0xf15f, 0x01021994]);

let self: Omit<LeaseOwner, 'nonce' | 'folder' | 'life'> | undefined;

/** Returns what this process writes into all its locks. */
export function ownProcess(): Omit<LeaseOwner, 'nonce' | 'folder' | 'life'> {
  self ??= {
    pid: process.pid,
    bootId: systemBootId(),
    startedAt: Math.round(performance.timeOrigin),
    start: processStart('self'),
    machine: hostname(),
    machineId: sha256(`${hostname()} ${systemId()}`).slice(0, 16),
    processes: processNamespace(),
  };
  return self;
}

function systemId(): string {
  try {
    return readFileSync('/etc/machine-id', 'utf8').trim();
  } catch {
    return '';
  }
}

/** File managers and programs that keep several machines alike leave files of their own in any folder. */
export function isOwnerName(name: string): boolean {
  return /^owner\.(?:[0-9a-f-]{36}\.)?json$/i.test(name);
}

/**
 * Returns the owner of a lock if the lock is exactly as a holder leaves it. Anything else can't be verified and gives
 * nothing.
 */
export function readOwner(lock: string): FoundOwner | undefined {
  try {
    if (!lstatSync(lock).isDirectory()) return undefined;
    const [name, ...others] = readdirSync(lock).filter(isOwnerName);
    if (name === undefined || others.length > 0) return undefined;
    const file = join(lock, name);
    const info = lstatSync(file);
    if (!info.isFile()) return undefined;
    const found = asRecord(JSON.parse(readFileSync(file, 'utf8')));
    const pid = asPositiveInteger(found?.pid);
    const nonce = found?.nonce;
    if (!found || pid === undefined || typeof nonce !== 'string' || !NONCE_PATTERN.test(nonce)) return undefined;
    if (name !== `owner.${nonce}.json` && name !== OLDER_OWNER_NAME) return undefined;
    const textOf = (member: keyof LeaseOwner) => (typeof found[member] === 'string' ? found[member] : undefined);
    return {
      file,
      sign: `${nonce} ${info.mtimeMs}`,
      pid,
      nonce,
      bootId: textOf('bootId'),
      startedAt: asPositiveInteger(found.startedAt),
      start: textOf('start'),
      machine: textOf('machine'),
      machineId: textOf('machineId'),
      processes: textOf('processes'),
      folder: asPositiveInteger(found.folder),
      life: textOf('life'),
    };
  } catch {
    return undefined;
  }
}

/** Judges the holder of a lock that this process doesn't hold itself. */
export function ownerState(lock: string, owner: LeaseOwner): OwnerState {
  const own = ownProcess();
  const isOtherBoot = owner.bootId !== undefined && own.bootId !== undefined && owner.bootId !== own.bootId;
  if (owner.machineId === undefined) {
    // Earlier versions don't say where they are, and never show signs.
    if (isOtherBoot) return 'gone';
  } else if (isOtherBoot) {
    // This machine has been restarted. But many machines may have been set up from one image, and share a disk.
    const isAlone = process.platform !== 'linux' || isOwnDisk(lock);
    return owner.machineId === own.machineId && isAlone ? 'gone' : 'unknown';
  } else if (owner.processes !== own.processes || (own.bootId === undefined && owner.machineId !== own.machineId)) {
    return 'unknown';
  }
  // In a container, a process gets the same id at every start.
  if (owner.pid === process.pid) return 'gone';
  if (processExited(owner.pid) || isReplaced(owner) || isCopy(lock, owner)) return 'gone';
  return 'alive';
}

function isReplaced({ pid, start, startedAt }: LeaseOwner): boolean {
  const present = start === undefined ? undefined : processStart(pid);
  if (present !== undefined) return present !== start;
  return startedAt !== undefined && hasSuccessor(pid, startedAt);
}

/** A backup or a copy of the data may contain the lock of a host that still runs, but on the original. */
function isCopy(lock: string, { folder }: LeaseOwner): boolean {
  return folder !== undefined && isOwnDisk(lock) && lstatSync(lock).ino !== folder;
}

/**
 * Whether the system itself manages this disk, so that all programs see every change at once and files keep their
 * numbers. In any doubt the answer is no.
 */
export function isOwnDisk(path: string): boolean {
  try {
    return process.platform === 'linux' && OWN_DISKS.has(statfsSync(path).type);
  } catch {
    return false;
  }
}

/** Says in one sentence who is using the data. */
export function describeHolder({ pid, machine }: LeaseOwner, isElsewhere: boolean): string {
  return isElsewhere && machine !== undefined
    ? `Orbanquel Agent on ${machine} (process ${pid}) is still using this data.`
    : `Another Orbanquel Agent (process ${pid}) is still using this data.`;
}

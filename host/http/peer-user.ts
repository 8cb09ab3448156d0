import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';
import { release } from 'node:os';
import { failureCode } from '../../node/failure.ts';

/** The files in which Linux lists every connection with the user who opened it. No other system offers this. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6'] as const;
const NO_INODE = '0';
const ROOT = 0;
/** In a container that knows only some of the machine's accounts, this one stands for all others. */
const UNKNOWN_USER = 65_534;
/**
 * A line of the tables with both ends, user and inode. A program can use an IPv4 address in its IPv6 form, and the
 * connection is then listed in that form. Two states don't count. 02 is a connection that is still being opened, which
 * anybody can try between the same two ends through another network interface. 06 is one that has ended, of which there
 * may be tens of thousands.
 */
const ENTRY = /: (?:0{16}FFFF0000)?(\w+:\w+) (?:0{16}FFFF0000)?(\w+:\w+) (?!0[26])\w+ \S+ \S+ \S+ +(\d+) +\d+ (\d+)/g;
const LOOPBACK = /^(?:::ffff:)?127\.|^::1$/;

/**
 * Whether this system tells who opened a connection. This is settled once: if the tables can't be read only for a
 * moment, perhaps because somebody has used up the host's files, nobody must get in by that.
 */
export const TELLS_USERS = tellsUsers();

/** It takes milliseconds to read the tables. If that happened more often, others would have to wait for it. */
const PAUSE_MS = 100;

/** The users of the sockets that connect one end to the other, by both ends as the tables write them. */
type Connections = Map<string, (number | undefined)[]>;

const users = new WeakMap<Socket, Promise<number | undefined>>();
let askedAt = 0;
/** The last look at the tables that has begun in the background, and the one after it. */
let look: Promise<unknown> = Promise.resolve();
let nextLook: Promise<Connections> | undefined;

/**
 * Whether a connection was opened by the user who runs this host, or by root. Every account on the machine can reach
 * 127.0.0.1, and whoever controls an agent can use its user's files and shell. What isn't proved counts as foreign,
 * except on systems that tell nothing: there, everybody counts as the user.
 */
export async function isFromOwnUser(socket: Socket): Promise<boolean> {
  return !TELLS_USERS || [process.getuid?.(), ROOT].includes(await userOf(socket));
}

/** Returns the account of this machine that opened a connection, or nothing if it can't be proved. */
export function userOf(socket: Socket): Promise<number | undefined> {
  const user = users.get(socket) ?? askSystem(socket).catch(() => undefined);
  users.set(socket, user);
  return user;
}

/**
 * Whether an agent of this host can have sent the request. Agents run on this machine as the host's user and call the
 * address that they were given. Behind a proxy, strangers' requests come from this machine too, but ask for another
 * address.
 */
export async function isFromAgent({ socket, headers }: IncomingMessage, endpoint: string): Promise<boolean> {
  const { remoteAddress = '', localAddress } = socket;
  const isLocal = remoteAddress === localAddress || LOOPBACK.test(remoteAddress);
  return isLocal && headers.host === new URL(endpoint).host && isFromOwnUser(socket);
}

async function askSystem(socket: Socket): Promise<number | undefined> {
  if (!TELLS_USERS) return undefined;
  const { localAddress, localPort, remoteAddress, remotePort } = socket;
  // A connection that has already ended has no addresses any more.
  if (!localAddress || !localPort || !remoteAddress || !remotePort) return undefined;
  const ends = `${listedEnd(remoteAddress, remotePort)} ${listedEnd(localAddress, localPort)}`;
  const look = performance.now() - askedAt > PAUSE_MS ? readTables : shareTables;
  askedAt = performance.now();
  const likely = remoteAddress.includes('.') ? TABLES.slice(0, 1) : TABLES.slice(1);
  let listed = (await look(likely)).get(ends);
  // An entry can also be left out because others were removed while the table was being read.
  listed ??= (await look(TABLES)).get(ends);
  // User and inode are read one after the other, so a socket that is closed in between looks like an open one of root.
  if (listed?.includes(ROOT)) listed = (await look(TABLES)).get(ends);
  if (!isConnected(socket)) return undefined;
  if (!listed) return isWindowsProgram(remoteAddress) ? process.getuid?.() : undefined;
  return listed.every((user) => user === listed[0]) ? listed[0] : undefined;
}

/**
 * Whether the other end is still the same. If it has reset the connection, another program may already use its port, and
 * would be taken for the sender. Node.js keeps the addresses of a connection, so they don't tell.
 */
function isConnected(socket: Socket): boolean {
  const { _handle: handle } = socket as { _handle?: { getpeername?(into: object): number } | null };
  return !socket.destroyed && (handle?.getpeername?.({}) ?? 0) === 0;
}

function readTables(names: readonly string[]): Connections {
  const texts = names.map((table) => {
    try {
      return readFileSync(table, 'latin1');
    } catch (error) {
      return emptyIfMissing(error);
    }
  });
  return listedUsers(texts.join(''));
}

/**
 * Returns the tables as they are after this call, without holding up others. Whoever asks while they are being read
 * shares the next look.
 */
function shareTables(): Promise<Connections> {
  nextLook ??= look.then(() => {
    nextLook = undefined;
    const texts = Promise.all(TABLES.map((table) => readFile(table, 'latin1').catch(emptyIfMissing)));
    look = texts.catch(() => {});
    return texts.then((all) => listedUsers(all.join('')));
  });
  return nextLook;
}

/** Without IPv6, its table doesn't exist. */
function emptyIfMissing(error: unknown): string {
  if (failureCode(error) === 'ENOENT') return '';
  throw error;
}

/**
 * Returns the users of all sockets in the text of the tables. A socket without an inode belongs to nobody: its program
 * has closed it, while its last request may still be on its way. Older versions of Linux list it as root's.
 */
export function listedUsers(text: string): Connections {
  const connections: Connections = new Map();
  for (const [, from, to, user, inode] of text.matchAll(ENTRY)) {
    const ends = `${from} ${to}`;
    const owner = inode === NO_INODE ? undefined : Number(user);
    connections.set(ends, [...(connections.get(ends) ?? []), owner]);
  }
  return connections;
}

/**
 * Under Windows, its programs can reach those of Linux over loopback, and aren't in the tables. Accounts of Linux are no
 * boundary there, because the Windows user can become any of them.
 */
function isWindowsProgram(address: string): boolean {
  return /microsoft/i.test(release()) && LOOPBACK.test(address);
}

function tellsUsers(): boolean {
  try {
    return readFileSync(TABLES[0], 'latin1') !== '' && (process.getuid?.() !== UNKNOWN_USER || knowsAllUsers());
  } catch {
    return false;
  }
}

function knowsAllUsers(): boolean {
  return /^\s*0\s+0\s+4294967295\s*$/.test(readFileSync('/proc/self/uid_map', 'latin1'));
}

/** Returns address and port in the tables' own form, where the bytes of each word are reversed. */
function listedEnd(address: string, port: number): string {
  const older = address.replace(/^::ffff:(?=.*\.)/, '');
  const digits = older.includes('.')
    ? older.split('.').map((byte) => hexadecimal(Number(byte), 2))
    : groups(address).map((group) => group.toUpperCase().padStart(4, '0'));
  return `${digits.join('').replace(/(..)(..)(..)(..)/g, '$4$3$2$1')}:${hexadecimal(port, 4)}`;
}

/** Returns the eight groups of an IPv6 address, including the zeros that its text leaves out. */
function groups(address: string): string[] {
  const [start = [], end = []] = address.split('::').map((half) => half.split(':').filter(Boolean));
  return [...start, ...Array(Math.max(8 - start.length - end.length, 0)).fill('0'), ...end];
}

function hexadecimal(value: number, digits: number): string {
  return value.toString(16).toUpperCase().padStart(digits, '0');
}

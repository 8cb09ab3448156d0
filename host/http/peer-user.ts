import { readFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';

/** Where Linux lists every connection with the user who opened it. No other system tells. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];
const ESTABLISHED = '01';
const ROOT = 0;
/** A program may name an older address in the newer form, and is listed under it. */
const MAPPED = '(?:0{16}FFFF0000)?';
const LOOPBACK = /^(?:::ffff:)?127\.|^::1$/;

const answers = new WeakMap<Socket, boolean>();

/**
 * Whether a connection over loopback comes from the user whose host this is, or from root. Every account of a machine
 * reaches 127.0.0.1, and whoever drives an agent has its user's files and shell.
 */
export function isFromOwnUser(socket: Socket): boolean {
  const isOwn = answers.get(socket) ?? askSystem(socket);
  answers.set(socket, isOwn);
  return isOwn;
}

/**
 * Whether an agent of this host can have sent the request: it runs on this machine as the host's user, and calls the address
 * that it was given. Behind a proxy every stranger comes from this machine too, but asks for another address.
 */
export function isFromAgent({ socket, headers }: IncomingMessage, endpoint: string): boolean {
  const { remoteAddress = '', localAddress } = socket;
  const isLocal = remoteAddress === localAddress || LOOPBACK.test(remoteAddress);
  return isLocal && headers.host === new URL(endpoint).host && isFromOwnUser(socket);
}

function askSystem({ localAddress, localPort, remoteAddress, remotePort }: Socket): boolean {
  const here = listedEnd(localAddress, localPort);
  const there = listedEnd(remoteAddress, remotePort);
  const peer = connection(there, here);
  // An end that was closed at once, with its request on the way, has no user any more and shows as root's.
  if (peer) return peer.state === ESTABLISHED && [process.getuid?.(), ROOT].includes(peer.user);
  // Without an entry it lies outside, in the system that runs this one; or it was torn down, and this end with it.
  return connection(here, there)?.state === ESTABLISHED || !TABLES.some(listed);
}

function connection(from: string, to: string): { state: string; user: number } | undefined {
  const entry = new RegExp(` ${MAPPED}${from} ${MAPPED}${to} (\\w+)(?: +\\S+){3} +(\\d+)`);
  for (const table of TABLES) {
    const [, state, user] = entry.exec(listed(table)) ?? [];
    if (state !== undefined) return { state, user: Number(user) };
  }
  return undefined;
}

/** Empty where the system has no such table, or shows it to nobody. */
function listed(table: string): string {
  try {
    return readFileSync(table, 'latin1');
  } catch {
    return '';
  }
}

/** As the tables write it: the bytes of each word from the last to the first. */
function listedEnd(address = '', port = 0): string {
  const older = address.replace(/^::ffff:(?=.*\.)/, '');
  const digits = older.includes('.')
    ? older.split('.').map((byte) => hexadecimal(Number(byte), 2))
    : groups(address).map((group) => group.toUpperCase().padStart(4, '0'));
  return `${digits.join('').replace(/(..)(..)(..)(..)/g, '$4$3$2$1')}:${hexadecimal(port, 4)}`;
}

/** The eight groups of a newer address, with the zeros that its text leaves out. */
function groups(address: string): string[] {
  const [start = [], end = []] = address.split('::').map((half) => half.split(':').filter(Boolean));
  return [...start, ...Array(Math.max(8 - start.length - end.length, 0)).fill('0'), ...end];
}

function hexadecimal(value: number, digits: number): string {
  return value.toString(16).toUpperCase().padStart(digits, '0');
}

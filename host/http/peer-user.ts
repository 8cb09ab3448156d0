import { readFileSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import type { Socket } from 'node:net';

/** The files in which Linux lists every connection with the user who opened it. No other system offers this. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];
const ESTABLISHED = '01';
const ROOT = 0;
/** A program can use an IPv4 address in its IPv6 form, and the connection is then listed in that form. */
const MAPPED = '(?:0{16}FFFF0000)?';
const LOOPBACK = /^(?:::ffff:)?127\.|^::1$/;

const answers = new WeakMap<Socket, boolean>();

/**
 * Whether a connection over loopback was opened by the user who runs this host, or by root. Every account on the
 * machine can reach 127.0.0.1, and whoever controls an agent can use its user's files and shell.
 */
export function isFromOwnUser(socket: Socket): boolean {
  const isOwn = answers.get(socket) ?? askSystem(socket);
  answers.set(socket, isOwn);
  return isOwn;
}

/**
 * Whether an agent of this host can have sent the request. Agents run on this machine as the host's user and call the
 * address that they were given. Behind a proxy, strangers' requests come from this machine too, but ask for another
 * address.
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
  // If the peer closed its socket at once, while the request was still on its way, the table shows it without a user,
  // which looks like root.
  if (peer) return peer.state === ESTABLISHED && [process.getuid?.(), ROOT].includes(peer.user);
  // If the peer isn't listed, it is outside the container in which the host runs, or its socket was torn down together
  // with ours.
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

/** Returns an empty text if the system has no such table or nobody can read it. */
function listed(table: string): string {
  try {
    return readFileSync(table, 'latin1');
  } catch {
    return '';
  }
}

/** Returns address and port in the tables' own form, where the bytes of each word are reversed. */
function listedEnd(address = '', port = 0): string {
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

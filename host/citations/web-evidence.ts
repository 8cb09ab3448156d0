import { promises as dns, type LookupAddress } from 'node:dns';
import { lstatSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import type { ClientRequest, IncomingMessage } from 'node:http';
import { type RequestOptions, request } from 'node:https';
import { BlockList, isIP } from 'node:net';
import { basename, join } from 'node:path';
import { Failure } from '../../node/failure.ts';
import { sha256 } from '../../node/sha256.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { hashCitationFile } from './citation-files.ts';
import { replaceFile } from './replace-file.ts';

/**
 * Reads the pages that an agent names, from the public internet only. A name is resolved once, all its addresses must
 * be public, and the connection goes to the very address that was checked. So the owner of a name can't lead the host
 * into its own network, neither by a second answer of the name server nor by a redirect.
 */

/** The access to the internet. */
export interface Internet {
  /** Returns all addresses of a name in the resolver's order. An address resolves to itself. */
  resolve(hostname: string): Promise<LookupAddress[]>;
  request(url: URL, options: RequestOptions, answer: (response: IncomingMessage) => void): ClientRequest;
}

export const INTERNET: Internet = {
  resolve: (hostname) => dns.lookup(hostname, { all: true, verbatim: true }),
  request,
};

/** A page and the only address from which it may be read. */
export interface PublicTarget {
  url: URL;
  address: string;
  family: number;
}

const IDLE_TIMEOUT_MS = 10_000;
/** Without this limit, a page that sends one byte at a time could keep its agent waiting for months. */
const PAGE_TIMEOUT_MS = 120_000;
const SNAPSHOT_LIMIT = 2 * 1024 * 1024;
const LONGEST_ADDRESS = 2_000;
export const SNAPSHOTS = '.brelk/citation-snapshots';
const ACCEPTED_TYPES = 'text/html, text/plain, application/xhtml+xml';

const PRIVATE_IPV4: readonly (readonly [string, number])[] = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.168.0.0', 16],
  ['224.0.0.0', 3],
];
const PRIVATE_IPV6: readonly (readonly [string, number])[] = [
  // IPv6 ranges that contain IPv4 addresses, among them loopback and the unspecified address.
  ['::', 96],
  ['::ffff:0:0', 96],
  ['2002::', 16],
  ['fc00::', 7],
  ['fe80::', 9],
  ['ff00::', 8],
];
/** Networks without IPv4 reach all IPv4 addresses through this prefix, including private ones. */
const IPV4_GATEWAY = '64:ff9b::';

const privateIpv4 = blockList('ipv4', PRIVATE_IPV4);
const privateIpv6 = blockList('ipv6', [
  ...PRIVATE_IPV6,
  ...PRIVATE_IPV4.map(([network, prefix]) => [IPV4_GATEWAY + network, 96 + prefix] as const),
]);

function blockList(family: 'ipv4' | 'ipv6', networks: readonly (readonly [string, number])[]): BlockList {
  const list = new BlockList();
  for (const [network, prefix] of networks) list.addSubnet(network, prefix, family);
  return list;
}

/** Whether an address can't be on the public internet. Names never count as private, because their addresses decide. */
export function isPrivateAddress(address: string): boolean {
  const bare = address.replace(/^\[(.*)\]$/, '$1');
  const family = isIP(bare);
  if (family === 0) return false;
  return family === 4 ? privateIpv4.check(bare, 'ipv4') : privateIpv6.check(bare, 'ipv6');
}

export async function publicCitationTarget(rawUrl: string, internet = INTERNET): Promise<PublicTarget> {
  if (!URL.canParse(rawUrl)) throw new Failure('Web citation URL is invalid.');
  const url = new URL(rawUrl);
  const hostname = url.hostname.replace(/^\[(.*)\]$/, '$1');
  const hasLogin = url.username !== '' || url.password !== '';
  if (url.protocol !== 'https:' || hostname === '' || hasLogin || isPrivateAddress(hostname)) throw notPublic();
  const addresses = await internet.resolve(hostname);
  const [first] = addresses;
  if (!first || addresses.some(({ address }) => isPrivateAddress(address))) throw notPublic();
  return { url, ...first };
}

/** Resolves with the response as soon as its head has arrived. The body is still to be read. */
export function fetchPinnedPublicCitation(
  { url, address, family }: PublicTarget,
  signal: AbortSignal,
  internet = INTERNET,
): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const options: RequestOptions = {
      // Each call opens its own connection, because a reused one leads to an address that was checked for another call.
      agent: false,
      headers: { Accept: ACCEPTED_TYPES },
      signal,
      lookup: (_, { all }, answer) => (all ? answer(null, [{ address, family }]) : answer(null, address, family)),
    };
    let answer: IncomingMessage | undefined;
    const call = internet.request(url, options, (response) => {
      answer = response;
      resolve(response);
    });
    call.on('error', reject);
    // Once a response is being read, errors of the request itself go unnoticed.
    const giveUp = () => (answer ?? call).destroy(new Failure('Web citation fetch timed out.'));
    const limit = setTimeout(giveUp, PAGE_TIMEOUT_MS);
    call.once('close', () => clearTimeout(limit));
    call.on('socket', (socket) => socket.once('connect', () => socket.setTimeout(IDLE_TIMEOUT_MS, giveUp)));
    call.end();
  });
}

/** Returns the text of a page. Every other response, including a redirect, is refused without reading it. */
export async function readWebSnapshot(response: IncomingMessage, url: URL): Promise<Buffer> {
  try {
    const { statusCode = 0, headers } = response;
    const [type = ''] = (headers['content-type'] ?? '').split(';', 1);
    const isPage = type.toLowerCase().startsWith('text/') || type.toLowerCase() === 'application/xhtml+xml';
    const { 'content-encoding': encoding = 'identity' } = headers;
    const isReadable = encoding.toLowerCase() === 'identity';
    const reason =
      statusCode < 200 || statusCode > 299
        ? refusalOf(response, url)
        : (!isPage && noPage(type)) || (!isReadable && `${url.hostname} sends pages only in a compressed form.`);
    if (reason) throw new Failure(`Web citation fetch failed: ${reason}`);
    const tooLarge = new Failure('Web citation snapshot exceeds 2 MB.');
    if (Number(headers['content-length']) > SNAPSHOT_LIMIT) throw tooLarge;
    const blocks: Buffer[] = [];
    let size = 0;
    for await (const block of response as AsyncIterable<Buffer>) {
      size += block.length;
      if (size > SNAPSHOT_LIMIT) throw tooLarge;
      blocks.push(block);
    }
    return Buffer.concat(blocks);
  } finally {
    response.destroy();
  }
}

/** Says why a server sent no page, so that the agent knows what to do instead. */
function refusalOf({ statusCode, headers: { location = '' } }: IncomingMessage, url: URL): string {
  const isMoved =
    statusCode !== undefined && statusCode >= 300 && statusCode <= 399 && URL.canParse(location, url.href);
  if (!isMoved) return `${url.hostname} refused the page (${statusCode}).`;
  return `the page has moved to ${new URL(location, url).href.slice(0, LONGEST_ADDRESS)}. Cite that address.`;
}

function noPage(type: string): string {
  return `this is no web page but a file (${type || 'of unknown type'}). Download it and register it in "sources".`;
}

/**
 * Stores a page in the workspace, named by the digests of its address and its content, and returns its path. A page
 * that is already stored isn't written again.
 */
export async function keepWebSnapshot(workspace: string, url: URL, body: Buffer): Promise<string> {
  const digest = sha256(body);
  const path = `${SNAPSHOTS}/${urlDigest(url)}-${digest}.html`;
  const directory = snapshotDirectory(workspace);
  await mkdir(directory, { recursive: true });
  const file = join(directory, basename(path));
  const existing = lstatSync(file, { throwIfNoEntry: false });
  if (!existing) await replaceFile(file, body);
  else if (!existing.isFile() || (await hashCitationFile(file)) !== digest) {
    throw new Failure('Citation snapshot is unsafe or has changed.');
  }
  return path;
}

function snapshotDirectory(workspace: string): string {
  try {
    return workspaceMetadataPath(workspace, SNAPSHOTS);
  } catch (cause) {
    throw new Failure('Citation snapshot directory is outside this session.', { cause });
  }
}

/** The digest covers the whole address, including its fragment. */
export function urlDigest(url: URL): string {
  return sha256(url.href);
}

function notPublic(): Failure {
  return new Failure('Only public HTTPS URLs may be cited.');
}

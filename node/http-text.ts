import { globalAgent, request as httpRequest, type IncomingMessage } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { finished, pipeline, type Readable } from 'node:stream';
import { createBrotliDecompress, createUnzip } from 'node:zlib';
import { failureCode, messageOf } from './failure.ts';

export interface TextRequest {
  headers: Record<string, string>;
  /** Covers the whole exchange, however slowly the body arrives. */
  signal: AbortSignal;
  /** A longer text is returned as an empty one. */
  maximumBytes: number;
}

export interface TextAnswer {
  status: number;
  /** The server's own word for the status. */
  reason: string;
  text: string;
}

/**
 * Gets a text in the way in which agents reach their models. `fetch` wouldn't do: it refuses a list of ports that local
 * servers may well use. A redirect is not followed, because the headers may contain a key.
 */
export function getText(url: string, { headers, signal, maximumBytes }: TextRequest): Promise<TextAnswer> {
  return new Promise((resolve, reject) => {
    const send = url.startsWith('https:') ? httpsRequest : httpRequest;
    // Without an agent, no connection stays open. But only the global one knows the proxy.
    const agent = usesProxy() ? undefined : false;
    const request = send(url, { headers, signal, agent }, (response) => {
      const { statusCode: status = 0, statusMessage: reason = '' } = response;
      textOf(response, maximumBytes).then((text) => resolve({ status, reason, text }), reject);
    });
    request.on('error', reject).end();
  });
}

async function textOf(response: IncomingMessage, maximumBytes: number): Promise<string> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of await unpacked(response)) {
    chunks.push(chunk as Buffer);
    length += (chunk as Buffer).length;
    if (length > maximumBytes) return '';
  }
  return Buffer.concat(chunks).toString('utf8');
}

/** Node.js itself decides this, when it starts. Earlier versions know no proxies. */
function usesProxy(): boolean {
  const { options } = globalAgent as { options?: { proxyEnv?: unknown } };
  return options?.proxyEnv !== undefined;
}

/** What goes wrong where only the proxy leads out of the network. */
const NO_WAY_OUT = ['ENOTFOUND', 'EAI_AGAIN', 'ETIMEDOUT', 'ENETUNREACH', 'EHOSTUNREACH'];

/** Returns why a server could not be reached. */
export function networkReason(error: unknown): string {
  // If a host name has several addresses, there is one error for each, and the error around them has no text.
  const cause = error instanceof AggregateError ? error.errors[0] : error;
  const reason = messageOf(cause) || String(cause);
  const hasProxy = Object.entries(process.env).some(([name, value]) => value && /^https?_proxy$/i.test(name));
  if (!hasProxy || usesProxy() || !NO_WAY_OUT.includes(failureCode(cause) ?? '')) return reason;
  return `${reason}. A proxy is set, but not used: see "Behind a proxy" in the README`;
}

/**
 * Returns the body of a response. Some servers compress theirs though nobody has asked for it, and some gateways unpack
 * it on the way but still call it compressed.
 */
export async function unpacked(response: IncomingMessage): Promise<Readable> {
  const { 'content-encoding': encoding = '' } = response.headers;
  const isPacked = /^(x-)?gzip$|^deflate$/i.test(encoding);
  if (!isPacked && encoding !== 'br') return response;
  const start = isPacked ? await firstPiece(response) : undefined;
  if (start && !isGzipOrDeflate(start)) return response;
  // The reader hears of a failure from the stream itself.
  return pipeline(response, isPacked ? createUnzip() : createBrotliDecompress(), () => {});
}

/** Returns the first piece of the body, which also stays in the response. An empty body has none. */
function firstPiece(response: IncomingMessage): Promise<Buffer | undefined> {
  return new Promise((resolve) => {
    response.once('readable', () => {
      const piece: Buffer | null = response.read();
      if (!piece) return;
      response.unshift(piece);
      resolve(piece);
    });
    // An empty body may end without ever becoming readable.
    finished(response, () => resolve(undefined));
  });
}

/** The first byte may arrive alone. */
function isGzipOrDeflate([first = 0, second]: Buffer): boolean {
  // 31 divides the number that the first two bytes of deflate make.
  return first === 0x1f || (first % 16 === 8 && (second === undefined || (first * 256 + second) % 31 === 0));
}

import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';

/** The length of text that is converted at once, which takes about a millisecond. */
const BLOCK_CHARACTERS = 256 * 1024;
/** How many levels down the rows of a history are in its answer. */
const LEVELS = 3;

/**
 * Answers with JSON that may be as long as a whole conversation, while others are served. The body must not be changed
 * until this returns.
 */
export async function writeLongJson(res: ServerResponse, body: object): Promise<void> {
  res.writeHead(200, { 'Content-Type': 'application/json', 'X-Content-Type-Options': 'nosniff' });
  // If the client has gone away, it needs no answer.
  await pipeline(Readable.from(jsonBlocks(body)), res).catch(() => {});
}

/** Yields the text of the body and lets others work after each block. */
export async function* jsonBlocks(body: object): AsyncGenerator<string> {
  let block = '';
  for (const piece of jsonPieces(body, LEVELS)) {
    block += piece;
    if (block.length < BLOCK_CHARACTERS) continue;
    yield block;
    block = '';
    await nextTurn();
  }
  yield block;
}

/** Joined together, the pieces are the text that `JSON.stringify` would return. */
export function* jsonPieces(value: unknown, levels: number): Generator<string> {
  if (levels === 0 || typeof value !== 'object' || value === null) {
    yield JSON.stringify(value) ?? 'null';
    return;
  }
  const isList = Array.isArray(value);
  let separator = isList ? '[' : '{';
  for (const [name, member] of Object.entries(value)) {
    if (member === undefined && !isList) continue;
    yield isList ? separator : `${separator}${JSON.stringify(name)}:`;
    yield* jsonPieces(member, levels - 1);
    separator = ',';
  }
  yield `${separator === ',' ? '' : separator}${isList ? ']' : '}'}`;
}

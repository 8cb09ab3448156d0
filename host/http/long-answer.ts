import type { ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';

/** What becomes text in one go: about a millisecond's work. */
const BLOCK_CHARACTERS = 256 * 1024;
/** How deep the rows of a history lie in its answer. */
const LEVELS = 3;

/**
 * Answers with JSON that may be as long as everything that was said in a conversation, while others are served. Nobody may
 * change the body until this returns.
 */
export async function writeLongJson(res: ServerResponse, body: object): Promise<void> {
  res.writeHead(200, { 'Content-Type': 'application/json', 'X-Content-Type-Options': 'nosniff' });
  // A client that has gone away needs no answer.
  await pipeline(Readable.from(jsonBlocks(body)), res).catch(() => {});
}

/** The text of the body, with a pause for others after each block. */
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

/** Together the same text as `JSON.stringify` makes at once. */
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

import { isUtf8 } from 'node:buffer';
import { encodingOf } from '../../contracts/text-encoding.ts';

/** Blanks, line ends and commas lie below it, and no byte of a longer character does, in either encoding. */
const FIRST_INNER_BYTE = 0x30;
const LONGEST_WORD = 4_096;

/**
 * Turns the output of a command into text as it comes, line by line: most programs write UTF-8, but those of a Chinese
 * Windows, and older tables anywhere, are in GB18030.
 */
export class OutputDecoder {
  private rest: Buffer = Buffer.alloc(0);

  add(bytes: Buffer): string {
    const all = Buffer.concat([this.rest, bytes]);
    const start = all.findLastIndex((byte) => byte < FIRST_INNER_BYTE) + 1;
    const word = all.subarray(start);
    // Whatever can be read already is shown at once.
    this.rest = isUtf8(word) || word.length > LONGEST_WORD ? Buffer.alloc(0) : word;
    return decode(all.subarray(0, all.length - this.rest.length));
  }

  /** What is left when nothing more comes. */
  end(): string {
    const { rest } = this;
    this.rest = Buffer.alloc(0);
    return decode(rest);
  }
}

function decode(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString('utf8');
  let text = '';
  for (let start = 0; start < bytes.length; ) {
    const end = bytes.indexOf('\n', start) + 1 || bytes.length;
    const line = bytes.subarray(start, end);
    text += new TextDecoder(encodingOf(line) ?? 'utf-8', { ignoreBOM: true }).decode(line);
    start = end;
  }
  return text;
}

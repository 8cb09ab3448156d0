import { isUtf8 } from 'node:buffer';
import { encodingOf } from '../../contracts/text-encoding.ts';

/** Blanks, line ends and commas lie below it, and no byte of a longer character does, in either encoding. */
const FIRST_INNER_BYTE = 0x30;
const LONGEST_WORD = 4_096;
const LONGEST_CHARACTER = 4;
const LINE_FEED = 0x0a;

const gb18030 = new TextDecoder('gb18030', { fatal: true, ignoreBOM: true });

/**
 * Turns the output of a command into text as it comes, line by line: most programs write UTF-8, but those of a Chinese
 * Windows, and older tables anywhere, are in GB18030.
 */
export class OutputDecoder {
  private rest: Buffer = Buffer.alloc(0);

  add(bytes: Buffer): string {
    const all = Buffer.concat([this.rest, bytes]);
    const word = all.subarray(all.findLastIndex((byte) => byte < FIRST_INNER_BYTE) + 1);
    // Whatever can be read already is shown at once.
    const readable = isUtf8(word) ? word.length : word.length > LONGEST_WORD ? wholeCharacters(word) : 0;
    this.rest = word.subarray(readable);
    return decode(all.subarray(0, all.length - this.rest.length));
  }

  /** What is left when nothing more comes. */
  end(): string {
    const { rest } = this;
    this.rest = Buffer.alloc(0);
    return decode(rest);
  }
}

/** How many bytes there are up to the end of the last character that is complete. */
function wholeCharacters(word: Buffer): number {
  const ends = Array.from({ length: LONGEST_CHARACTER }, (_, missing) => word.length - missing);
  const endIn = (isWhole: (bytes: Buffer) => boolean) => ends.find((end) => isWhole(word.subarray(0, end)));
  return endIn(isUtf8) ?? endIn((bytes) => decodeOlder(bytes) !== undefined) ?? word.length;
}

function decode(bytes: Buffer): string {
  if (isUtf8(bytes)) return bytes.toString('utf8');
  let text = '';
  for (let start = 0; start < bytes.length; ) {
    const end = bytes.indexOf('\n', start) + 1 || bytes.length;
    text += decodeLine(bytes.subarray(start, end));
    start = end;
  }
  return text;
}

function decodeLine(line: Buffer): string {
  if (isUtf8(line)) return line.toString('utf8');
  // UTF-8 that is cut in a character often reads as whole characters of the older kind.
  const older = line.at(-1) === LINE_FEED ? decodeOlder(line) : undefined;
  return older ?? new TextDecoder(encodingOf(line) ?? 'utf-8', { ignoreBOM: true }).decode(line);
}

/** Nothing for what isn't whole in it. */
function decodeOlder(bytes: Buffer): string | undefined {
  if (bytes.includes(0)) return undefined;
  try {
    return gb18030.decode(bytes);
  } catch {
    return undefined;
  }
}

import { isUtf8 } from 'node:buffer';
import { decodeEuropean, encodingOf } from '../../contracts/text-encoding.ts';

/** Spaces, line ends and commas are below this value, and no byte of a multi-byte character is, in either encoding. */
const FIRST_INNER_BYTE = 0x30;
const LONGEST_WORD = 4_096;
const LONGEST_CHARACTER = 4;
const LINE_FEED = 0x0a;

const gb18030 = new TextDecoder('gb18030', { fatal: true, ignoreBOM: true });

/**
 * Decodes the output of a command as it arrives, line by line. Most programs write UTF-8, but programs on a Chinese
 * Windows, and older tables anywhere, use GB18030, or the letters of European offices.
 */
export class OutputDecoder {
  private rest: Buffer = Buffer.alloc(0);

  add(bytes: Buffer): string {
    const all = Buffer.concat([this.rest, bytes]);
    const word = all.subarray(all.findLastIndex((byte) => byte < FIRST_INNER_BYTE) + 1);
    // Everything that can already be decoded is shown at once.
    const readable = isUtf8(word) ? word.length : word.length > LONGEST_WORD ? wholeCharacters(word) : 0;
    this.rest = word.subarray(readable);
    return decode(all.subarray(0, all.length - this.rest.length));
  }

  /** Returns the rest once nothing more will arrive. */
  end(): string {
    const { rest } = this;
    this.rest = Buffer.alloc(0);
    return decode(rest);
  }
}

/** Returns the length up to the end of the last complete character. */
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
  // UTF-8 that is cut inside a character can often be read as complete GB18030 characters.
  const older = line.at(-1) === LINE_FEED ? (decodeEuropean(line) ?? decodeOlder(line)) : undefined;
  return older ?? new TextDecoder(encodingOf(line) ?? 'utf-8', { ignoreBOM: true }).decode(line);
}

/** Returns nothing if the bytes aren't complete characters of the older encoding. */
function decodeOlder(bytes: Buffer): string | undefined {
  if (bytes.includes(0)) return undefined;
  try {
    return gb18030.decode(bytes);
  } catch {
    return undefined;
  }
}

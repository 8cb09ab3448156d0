import { decodeEarly, namedEncoding, withLetters } from './text-encoding.ts';

/**
 * A DXF file as pairs of a group code and a value, in order. Reads binary files, and text files of every version and
 * code page.
 */
export interface DxfTokens {
  /** The pair that `next` moved to. */
  readonly code: number;
  readonly value: string;
  /** Returns false at the end of the file. */
  next(): boolean;
}

const BINARY_MARK = 'AutoCAD Binary DXF\r\n\x1a\0';
const HEAD_BYTES = 64 * 1024;
const FIRST_UNICODE_VERSION = 1021;

export function dxfTokens(bytes: Uint8Array): DxfTokens {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, HEAD_BYTES));
  // Binary files have other bytes between these.
  const isUnicode = Number(/\$ACADVER\W+1?\W*AC(\d+)/.exec(head)?.[1]) >= FIRST_UNICODE_VERSION;
  const codePage = /\$DWGCODEPAGE\W+3?\W*([\w-]+)/.exec(head)?.[1] ?? '';
  if (head.startsWith(BINARY_MARK)) {
    return new BinaryTokens(bytes, new TextDecoder(isUnicode ? undefined : namedEncoding(codePage)));
  }
  return new TextTokens(withLetters(isUnicode ? new TextDecoder().decode(bytes) : decodeEarly(bytes, codePage)));
}

class TextTokens implements DxfTokens {
  code = 0;
  value = '';
  private readonly text: string;
  private position = 0;

  constructor(text: string) {
    this.text = text;
  }

  next(): boolean {
    const code = this.line();
    const value = this.line();
    if (code === undefined || value === undefined) return false;
    this.code = Number(code);
    this.value = value;
    if (!Number.isInteger(this.code)) throw new Error('Not a DXF file');
    return true;
  }

  private line(): string | undefined {
    if (this.position >= this.text.length) return undefined;
    const found = this.text.indexOf('\n', this.position);
    const end = found < 0 ? this.text.length : found;
    const start = this.position;
    this.position = end + 1;
    return this.text.slice(start, this.text.charCodeAt(end - 1) === 13 && end > start ? end - 1 : end);
  }
}

class BinaryTokens implements DxfTokens {
  code = 0;
  value = '';
  private readonly bytes: Uint8Array;
  private readonly view: DataView;
  private readonly decoder: TextDecoder;
  private position = BINARY_MARK.length;

  constructor(bytes: Uint8Array, decoder: TextDecoder) {
    this.bytes = bytes;
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    this.decoder = decoder;
  }

  next(): boolean {
    if (this.position + 2 > this.bytes.length) return false;
    this.code = this.view.getInt16(this.take(2), true);
    this.value = this.read(this.code);
    return true;
  }

  private read(code: number): string {
    if (isBetween(code, 10, 59, 110, 149, 210, 239, 460, 469, 1010, 1059)) {
      return String(this.view.getFloat64(this.take(8), true));
    }
    if (isBetween(code, 60, 79, 170, 179, 270, 289, 370, 389, 400, 409, 1060, 1070)) {
      return String(this.view.getInt16(this.take(2), true));
    }
    if (isBetween(code, 90, 99, 420, 429, 440, 459, 1071, 1071)) return String(this.view.getInt32(this.take(4), true));
    if (isBetween(code, 160, 169)) return String(this.view.getBigInt64(this.take(8), true));
    if (isBetween(code, 290, 299)) return String(this.view.getUint8(this.take(1)));
    if (isBetween(code, 310, 319, 1004, 1004)) {
      this.take(this.view.getUint8(this.take(1)));
      return '';
    }
    const end = this.bytes.indexOf(0, this.position);
    if (end < 0) throw new Error('Not a DXF file');
    return withLetters(this.decoder.decode(this.bytes.subarray(this.take(end + 1 - this.position), end)));
  }

  private take(count: number): number {
    const start = this.position;
    this.position += count;
    return start;
  }
}

/** Whether the code lies in one of the ranges. Each range is given by its first and last code. */
function isBetween(code: number, ...limits: number[]): boolean {
  return limits.some((first, index) => index % 2 === 0 && code >= first && code <= (limits[index + 1] ?? first));
}

export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030' | 'windows-1252';

/** Determines the encoding of a text from its first bytes. Returns nothing if they don't belong to a text. */
export function encodingOf(bytes: Uint8Array): TextEncoding | undefined {
  const wide = wideEncodingOf(bytes);
  if (wide) return wide;
  if (bytes.includes(0)) return undefined;
  if (isValid(bytes, 'utf-8')) return 'utf-8';
  if (decodeEuropean(bytes) !== undefined) return 'windows-1252';
  // Tables from Chinese offices often use the older encoding.
  return isValid(bytes, 'gb18030') ? 'gb18030' : undefined;
}

function isValid(bytes: Uint8Array, encoding: TextEncoding): boolean {
  try {
    new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true });
    return true;
  } catch {
    return false;
  }
}

/**
 * Decodes a complete text file without its byte order mark, or returns nothing if it isn't a text. Replacement
 * characters take the place of damaged ones.
 */
export function decodeText(bytes: Uint8Array): string | undefined {
  const wide = wideEncodingOf(bytes);
  if (wide) return new TextDecoder(wide).decode(bytes);
  if (bytes.includes(0)) return undefined;
  const text = new TextDecoder().decode(bytes);
  if (isReadable(text)) return text;
  const european = decodeEuropean(bytes);
  if (european !== undefined) return european;
  const older = new TextDecoder('gb18030').decode(bytes);
  return isReadable(older) ? older : text;
}

/** Decodes what older programs of European offices write, or returns nothing if it is something else. */
export function decodeEuropean(bytes: Uint8Array): string | undefined {
  const letters = new TextDecoder('windows-1252').decode(bytes);
  if (/[^\t\n\f\r\x1b\x20-\x7e\xa0-\uffff]/.test(letters)) return undefined;
  const unusual = letters.match(/[^\0-\x7f]+/g) ?? [];
  // Chinese signs have two such bytes, but umlauts and accents stand alone.
  return unusual.filter(({ length }) => length === 1).length * 2 > unusual.length ? letters : undefined;
}

/** A few broken characters don't mean that a text has another encoding. */
function isReadable(text: string): boolean {
  const broken = text.match(/\ufffd/g)?.length ?? 0;
  return broken === 0 || broken * 5 <= (text.match(/[^\0-\x7f]/g)?.length ?? 0);
}

/** Recognises the encoding by the byte order mark. */
function wideEncodingOf([first, second]: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

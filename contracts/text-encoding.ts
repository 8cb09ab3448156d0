export type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'gb18030';

/** How the text is written whose first bytes these are; nothing for what is no text. */
export function encodingOf(bytes: Uint8Array): TextEncoding | undefined {
  const wide = wideEncodingOf(bytes);
  if (wide) return wide;
  if (bytes.includes(0)) return undefined;
  // Tables from Chinese offices are often written the older way.
  return (['utf-8', 'gb18030'] as const).find((encoding) => {
    try {
      new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: true });
      return true;
    } catch {
      return false;
    }
  });
}

/** A whole text file, without its byte order mark; nothing for what is no text. What is damaged in it has marks in its place. */
export function decodeText(bytes: Uint8Array): string | undefined {
  const wide = wideEncodingOf(bytes);
  if (wide) return new TextDecoder(wide).decode(bytes);
  if (bytes.includes(0)) return undefined;
  const text = new TextDecoder().decode(bytes);
  const damaged = text.match(/\ufffd/g)?.length ?? 0;
  // One broken character doesn't make another encoding of a text.
  if (damaged <= (text.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0)) return text;
  return new TextDecoder(encodingOf(bytes) ?? 'utf-8').decode(bytes);
}

/** By its byte order mark. */
function wideEncodingOf([first, second]: Uint8Array): 'utf-16le' | 'utf-16be' | undefined {
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : undefined;
}

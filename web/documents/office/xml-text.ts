/**
 * Reads XML in workers, which have no parser. The parts of spreadsheets are large, but always consist of the same few
 * elements.
 */

const ENTITIES: Readonly<Record<string, string>> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: "'" };

/** Removes comments, and writes marked sections as usual text. */
export function plainXml(xml: string): string {
  if (!xml.includes('<!')) return xml;
  return xml.replace(/<!--[\s\S]*?-->|<!\[CDATA\[([\s\S]*?)\]\]>/g, (_, text = '') =>
    text.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
  );
}

/**
 * Returns the opening tags of all elements with this name. Programs write different prefixes in front of it, and some
 * write a plain ">" in attributes.
 */
export function tagsOf(xml: string, name: string): string[] {
  return xml.match(new RegExp(`<(?:\\w+:)?${name}(?=[\\s/>])(?:[^<>"']|"[^<"]*"|'[^<']*')*>`, 'g')) ?? [];
}

export function attributeOf(tag: string, name: string): string | undefined {
  const value = new RegExp(`\\s(?:\\w+:)?${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`).exec(tag);
  return value ? unescapeXml(value[1] ?? value[2] ?? '') : undefined;
}

export function isOn(tag: string, name: string, otherwise = false): boolean {
  const value = attributeOf(tag, name);
  return value === undefined ? otherwise : value !== '0' && value !== 'false';
}

/**
 * Returns the text of all `t` elements, without the phonetic hints for Chinese characters. Raised and lowered digits stay
 * so, because "10³" would otherwise read as 103.
 */
export function richTextOf(xml: string): string {
  let text = '';
  const spoken = xml.replace(/<(?:\w+:)?rPh[\s>][\s\S]*?<\/(?:\w+:)?rPh>/g, '');
  for (const run of spoken.split(/<\/(?:\w+:)?r>/)) {
    const place = attributeOf(tagsOf(run, 'vertAlign')[0] ?? '', 'val') ?? '';
    for (const [, piece = ''] of run.matchAll(/<(?:\w+:)?t(?:\s[^<>]*)?>([^<]*)</g)) {
      text += shiftedDigits(unescapeXml(piece), place);
    }
  }
  return text;
}

const SHIFTED_DIGITS: Readonly<Record<string, string>> = {
  superscript: '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻',
  subscript: '₀₁₂₃₄₅₆₇₈₉₊₋',
};

/** Writes digits as raised or lowered ones, if the place is one of these. */
export function shiftedDigits(text: string, place: string): string {
  const digits = SHIFTED_DIGITS[place];
  return digits ? text.replace(/[-+\d]/g, (sign) => digits['0123456789+-'.indexOf(sign)] ?? sign) : text;
}

export function unescapeXml(text: string): string {
  if (!text.includes('&') && !text.includes('_x')) return text;
  return withSigns(
    text.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (written, hex?: string, decimal?: string, name = '') => {
      if (!hex && !decimal) return ENTITIES[name] ?? written;
      const code = hex ? Number.parseInt(hex, 16) : Number(decimal);
      return code <= 0x10ffff ? String.fromCodePoint(code) : '';
    }),
  );
}

/** Puts in the signs that spreadsheets write as numbers, because XML can't contain them. */
export function withSigns(text: string): string {
  return text
    .replace(/_x([\da-f]{4})_/gi, (_, hex) => String.fromCharCode(Number.parseInt(hex, 16)))
    .replace(/\r\n?/g, '\n');
}

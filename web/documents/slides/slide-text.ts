import {
  asEmu,
  asHundredthPt,
  type SourceParagraph,
  type SourceParagraphProperties,
  type SourceTextBody,
  type SourceTextRun,
  type SourceTextStyle,
} from '@pptx-glimpse/document';
import { PRIVATE_SIGN, readable, SYMBOL_FONTS } from '../office/office-fonts.ts';
import { letters } from './slide-letters.ts';
import { markOf, numberScheme } from './slide-numbers.ts';

export const EMU_PER_POINT = 12_700;
export const EMU_PER_PIXEL = 9_525;
export const DEFAULT_FONT_SIZE = 18;

/**
 * Writes into each paragraph what it inherits, and the mark that it has in a list. The slide library passes on few
 * properties, and counts paragraphs that nobody sees.
 */
export function completeText(text: SourceTextBody, styles: readonly (SourceTextStyle | undefined)[]): SourceTextBody {
  /** How far each level of a list has been counted. */
  let counts: { readonly scheme: string; readonly number: number }[] = [];
  const paragraphs = text.paragraphs.map((paragraph): SourceParagraph => {
    const level = paragraph.properties?.level ?? 0;
    const looks = [text.listStyle, ...styles].map((style) => style?.levels[level] ?? style?.defaultParagraph);
    const inherited = merged(paragraph.properties, ...looks);
    const hasSymbol = SYMBOL_FONTS.test(inherited.bulletFont ?? '');
    const look = hasSymbol ? { ...inherited, bulletFont: 'sans-serif' } : inherited;
    const lettering = merged(...[paragraph.properties, ...looks].map((one) => one?.defaultRunProperties));
    const runs = joined(paragraph.runs.map((run) => written(run, merged(run.properties, lettering))));
    const complete = { ...paragraph, runs, properties: { ...look, defaultRunProperties: lettering } };
    if (isEmpty(paragraph)) return marked(complete, '');

    const bullet = look.bullet?.type === 'char' ? look.bullet.char : '';
    const counted = numberScheme(bullet);
    counts = counts.slice(0, level + 1);
    if (!counted) {
      counts = counts.slice(0, level);
      return marked(
        complete,
        hasSymbol ? symbols(bullet, inherited.bulletFont ?? '').replace(PRIVATE_SIGN, '•') : bullet,
      );
    }
    const before = counts[level];
    const number = before?.scheme === bullet ? before.number + 1 : counted.start;
    counts[level] = { scheme: bullet, number };
    return marked(complete, markOf(counted.scheme, number));
  });
  // Nobody sees the empty lines at the end, and a text that is made to fit would become tiny for them.
  const isAtTop = (text.properties?.anchor ?? 'top') === 'top';
  const last = paragraphs.findLastIndex((paragraph) => !isEmpty(paragraph));
  return { ...text, paragraphs: spaced(isAtTop ? paragraphs.slice(0, last + 1) : paragraphs) };
}

/** Adds the space after one paragraph to that before the next, because the library takes only the larger. */
function spaced(paragraphs: readonly SourceParagraph[]): SourceParagraph[] {
  const space = (paragraph: SourceParagraph | undefined, side: 'spaceBefore' | 'spaceAfter') => {
    const { [side]: spacing, defaultRunProperties } = paragraph?.properties ?? {};
    const size = paragraph?.runs[0]?.properties?.fontSize ?? defaultRunProperties?.fontSize ?? DEFAULT_FONT_SIZE;
    return lengthOf(spacing, size);
  };
  return paragraphs.map((paragraph, index) => {
    const [above, own] = [space(paragraphs[index - 1], 'spaceAfter'), space(paragraph, 'spaceBefore')];
    if (above === 0 || own === 0) return paragraph;
    const spaceBefore = { type: 'pts', value: asHundredthPt((above + own) * 100) } as const;
    return { ...paragraph, properties: { ...paragraph.properties, spaceBefore } };
  });
}

/** Returns a spacing in points, which may be a share of something else. */
export function lengthOf(spacing: SourceParagraphProperties['spaceBefore'], whole: number): number {
  return spacing?.type === 'pts' ? spacing.value / 100 : ((spacing?.value ?? 0) / 100_000) * whole;
}

/**
 * Returns signs that every computer has for those of a symbol font, whose letters may be written as usual ones. Those that
 * nothing is known about become private signs.
 */
export function symbols(text: string, font: string): string {
  const signs = text.replace(/[!-\u00ff]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) + 0xf000));
  if (/^(?:wingdings \d|webdings)/i.test(font)) return signs;
  return readable(signs, /^symbol/i.test(font) ? font : 'Wingdings');
}

/** Lines without text keep their height by a letter that nobody sees. */
export const INVISIBLE = '\u200b';

export function isEmpty({ runs }: SourceParagraph): boolean {
  return runs.every(({ text }) => !text.replaceAll(INVISIBLE, '').trim());
}

/** Stands in place of a font for scripts that slides seldom have, where all letters are capitals. */
export const CAPITALS = 'capitals';

/** Follows the name of a font, with a colour, where text is highlighted. The slide library passes on nothing else. */
export const HIGHLIGHT = ',highlight-';

function written(run: SourceTextRun, look: Partial<NonNullable<SourceTextRun['properties']>>): SourceTextRun {
  const text = look.typefaceCs === CAPITALS ? run.text.toUpperCase() : run.text;
  // Chinese fonts have other quotation marks, so they are only for Chinese text.
  const isLatin = look.typeface && !/[\u2e80-\uffff]/.test(text);
  const properties = { ...run.properties, ...(isLatin && { typefaceEa: look.typeface }) };
  const { highlight, typefaceEa = '+' } = properties;
  if (highlight?.kind !== 'srgb') return { ...run, text, properties };
  const font = typefaceEa.startsWith('+') ? 'sans-serif' : typefaceEa;
  return { ...run, text, properties: { ...properties, typefaceEa: `${font}${HIGHLIGHT}${highlight.hex}` } };
}

/** Joins runs of the same look. Words are often split where somebody has edited them, and lines would break there. */
function joined(runs: readonly SourceTextRun[]): SourceTextRun[] {
  const all: SourceTextRun[] = [];
  for (const run of runs) {
    const last = all.at(-1);
    const isSame = last && JSON.stringify(last.properties) === JSON.stringify(run.properties);
    if (isSame) all[all.length - 1] = { ...last, text: last.text + run.text };
    else all.push(run);
  }
  return all;
}

/** The first look is the strongest. */
export function merged<Look extends object>(...looks: readonly (Look | undefined)[]): Partial<Look> {
  return Object.assign({}, ...looks.toReversed());
}

type Complete = SourceParagraph & { readonly properties: SourceParagraphProperties };

/** Puts a mark before a paragraph, and makes room for it if the text would begin upon it. */
function marked(paragraph: Complete, mark: string): SourceParagraph {
  const { properties, runs } = paragraph;
  const { align, bulletFont, bulletColor, bulletSizePct = 100_000, defaultRunProperties } = properties;
  const { marginLeft = 0, indent = 0 } = properties;
  if (!mark) {
    // The library ignores the indentation of a first line without a mark. Its text follows an invisible one.
    const isHanging = indent < 0 && (align ?? 'left') === 'left' && !isEmpty(paragraph);
    const bullet = isHanging ? { type: 'char' as const, char: INVISIBLE } : { type: 'none' as const };
    const margin = isHanging ? marginLeft : marginLeft + Math.min(0, indent);
    return { ...paragraph, properties: { ...properties, bullet, marginLeft: asEmu(margin) } };
  }
  const first = merged(runs.find(({ text }) => text.trim())?.properties, defaultRunProperties);
  const size = (first.fontSize ?? DEFAULT_FONT_SIZE) * (bulletSizePct / 100_000);
  if (align === 'center' || align === 'right') {
    // The library would put the mark at the edge of the shape, far from its text.
    const run = (text: string, more: SourceTextRun['properties'] = {}): SourceTextRun => ({
      kind: 'textRun',
      text,
      properties: { ...first, ...(first.highlight && { typefaceEa: 'sans-serif' }), underline: false, ...more },
    });
    const look = { ...(bulletFont && { typeface: bulletFont }), ...(bulletColor && { color: bulletColor }) };
    return {
      ...paragraph,
      properties: { ...properties, bullet: { type: 'none' } },
      runs: [run(mark, look), run('\u00a0'), ...runs],
    };
  }
  const width = letters.measureTextWidth(`${mark} `, size, first.bold ?? false, bulletFont ?? first.typeface);
  const room = Math.max(-indent, width * EMU_PER_PIXEL);
  return {
    ...paragraph,
    properties: {
      ...properties,
      bullet: { type: 'char', char: mark },
      marginLeft: asEmu(marginLeft + indent + room),
      indent: asEmu(-room),
    },
  };
}

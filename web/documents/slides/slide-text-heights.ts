import type { SourceParagraph, SourceTextRun } from '@pptx-glimpse/document';
import { letters } from './slide-letters.ts';
import { DEFAULT_FONT_SIZE, EMU_PER_PIXEL, EMU_PER_POINT, lengthOf } from './slide-text.ts';

/** Estimates how much room texts take. All lengths are in the units of the file. */

/** The space around a text above and below, and at its sides, where the file states none. */
export const DEFAULT_MARGIN = 45_720;
export const DEFAULT_SIDE_MARGIN = 91_440;

/** Returns how high a text is in this width. The space before its first line and after its last doesn't count. */
export function heightOfText(paragraphs: readonly SourceParagraph[], width: number, font: string): number {
  const last = paragraphs.length - 1;
  const tight = paragraphs.map((paragraph, index) => {
    const { spaceBefore, spaceAfter, ...properties } = paragraph.properties ?? {};
    const spacing = { ...(index > 0 && { spaceBefore }), ...(index < last && { spaceAfter }) };
    return { ...paragraph, properties: { ...properties, ...spacing } } as SourceParagraph;
  });
  return tight.reduce((sum, paragraph) => sum + heightOfParagraph(paragraph, width, font), 0);
}

export function heightOfParagraph({ runs, properties }: SourceParagraph, width: number, font: string): number {
  const { spaceBefore, spaceAfter, lineSpacing, marginLeft = 0 } = properties ?? {};
  const size = Math.max(...runs.map(({ properties }) => properties?.fontSize ?? DEFAULT_FONT_SIZE), 1);
  const natural = size * letters.getLineHeightRatio(runs[0]?.properties?.typeface);
  const line = lineSpacing ? lengthOf(lineSpacing, natural) : natural;
  const lines = countLines(runs, (width - marginLeft) / EMU_PER_PIXEL, font) * line;
  return (lines + lengthOf(spaceBefore, size) + lengthOf(spaceAfter, size)) * EMU_PER_POINT;
}

/** Here and below, widths are in pixels. */
function countLines(runs: readonly SourceTextRun[], room: number, font: string): number {
  let [lines, used] = [1, 0];
  for (const { word, width } of wordsOf(runs, font)) {
    if (word === '\n' || (used > 0 && word.trim() && used + width > room)) {
      lines += 1;
      used = 0;
    }
    used += width;
    // A word that is longer than its line is broken.
    for (; word.trim() && used > room && room > 0; used -= room) lines += 1;
  }
  return lines;
}

export function longestWord(runs: readonly SourceTextRun[], font: string): number {
  return Math.max(0, ...wordsOf(runs, font).map(({ width }) => width));
}

/** Chinese text may be broken after each sign. */
function wordsOf(runs: readonly SourceTextRun[], font: string): { word: string; width: number }[] {
  return runs.flatMap(({ text, properties }) => {
    const { fontSize = DEFAULT_FONT_SIZE, bold = false, typeface = '' } = properties ?? {};
    const family = typeface.startsWith('+') ? font : typeface;
    const words = text.match(/\n|[\u2e80-\uffff]|[^\s\u2e80-\uffff]+|[^\S\n]+/g) ?? [];
    return words.map((word) => ({ word, width: letters.measureTextWidth(word, fontSize, bold, family) }));
  });
}

import type { PptxSourceModel } from '@pptx-glimpse/document';
import { type ConvertOptions, DEFAULT_FONT_MAPPING, renderPptxSourceModelToSvg } from 'pptx-glimpse';

/** Layouts say in this way where the number of a slide belongs. */
export const SLIDE_NUMBER = '\uf8f3';
/** The size at which letters are measured, in pixels. */
const MEASURED = 100;
const PIXELS_PER_POINT = 96 / 72;
/**
 * The usual height of lines and of the letters in them, in units of their size. Fonts for many scripts have room for the
 * tallest of them, which would tear the lines of a text apart, and others say that they need none.
 */
const LINE_HEIGHTS = [1.15, 1.3] as const;
const LETTER_HEIGHTS = [0.9, 1] as const;

/** Fonts of the same width that free systems have. */
const REPLACEMENTS: Readonly<Record<string, string>> = {
  ...DEFAULT_FONT_MAPPING,
  Arial: 'Nimbus Sans',
  Helvetica: 'Nimbus Sans',
  'Arial Narrow': 'Liberation Sans Narrow',
  'Times New Roman': 'Nimbus Roman',
  Times: 'Nimbus Roman',
  'Palatino Linotype': 'P052',
  'Courier New': 'Nimbus Mono PS',
};

interface Letters {
  measureTextWidth(text: string, points: number, isBold: boolean, latin?: string | null, asian?: string | null): number;
  getLineHeightRatio(latin?: string | null, asian?: string | null): number;
  getAscenderRatio(latin?: string | null, asian?: string | null): number;
}

/** The library measures letters in fonts that it is given, and lets nobody else measure but its loader for them. */
type Draw = (
  source: PptxSourceModel,
  options: ConvertOptions,
  load: () => Promise<{ readonly measurer: Letters; readonly fontResolver: { resolveFont(): null } }>,
) => ReturnType<typeof renderPptxSourceModelToSvg>;
const draw: Draw = renderPptxSourceModelToSvg;

/**
 * Draws a slide whose lines break where they are full. Few computers have all fonts of a presentation, and the text would
 * run out of its slide if it were measured in one font and shown in another.
 */
export async function drawSlide(source: PptxSourceModel, index: number, number: number): Promise<string> {
  // A slide that hides the graphics of its master hides those of its layout as well.
  const isPlain = source.slides[index]?.showMasterShapes === false;
  const slideLayouts = source.slideLayouts.map((layout) => (isPlain ? { ...layout, shapes: [] } : layout));
  const { slides } = await draw(
    { ...source, slideLayouts },
    { slides: [index + 1], textOutput: 'text', fontMapping: REPLACEMENTS },
    async () => ({
      measurer: letters,
      fontResolver: { resolveFont: () => null },
    }),
  );
  return (slides[0]?.svg ?? '').replaceAll(SLIDE_NUMBER, String(number));
}

const pen = document.createElement('canvas').getContext('2d');
const widths = new Map<string, number>();

export const letters: Letters = {
  measureTextWidth(text, points, isBold, latin, asian) {
    const font = fontOf(isBold, latin, asian);
    const key = `${font}\n${text}`;
    const width = widths.get(key) ?? measure(text, font)?.width ?? 0;
    widths.set(key, width);
    return (width / MEASURED) * points * PIXELS_PER_POINT;
  },
  getLineHeightRatio(latin, asian) {
    const { fontBoundingBoxAscent = MEASURED, fontBoundingBoxDescent = 0 } =
      measure('', fontOf(false, latin, asian)) ?? {};
    return within(LINE_HEIGHTS, (fontBoundingBoxAscent + fontBoundingBoxDescent) / MEASURED);
  },
  getAscenderRatio(latin, asian) {
    return within(
      LETTER_HEIGHTS,
      (measure('', fontOf(false, latin, asian))?.fontBoundingBoxAscent ?? MEASURED) / MEASURED,
    );
  },
};

function within([least, most]: readonly [number, number], value: number): number {
  return Math.min(most, Math.max(least, value));
}

function measure(text: string, font: string): TextMetrics | undefined {
  if (pen) pen.font = font;
  return pen?.measureText(text);
}

/** Names the fonts in the order in which the drawn text has them. */
function fontOf(isBold: boolean, ...wanted: readonly (string | null | undefined)[]): string {
  const families = wanted.flatMap((name) => (name ? [name, REPLACEMENTS[name] ?? []].flat() : []));
  const isSerif = /mincho|明朝|^times new roman$|^georgia$|^cambria$|(?<!sans.*)serif/i.test(families[0] ?? '');
  return `${isBold ? 'bold ' : ''}${MEASURED}px ${families.map((name) => `${JSON.stringify(name)}, `).join('')}${isSerif ? 'serif' : 'sans-serif'}`;
}

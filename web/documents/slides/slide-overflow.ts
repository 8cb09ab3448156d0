/*
 * Moves text that is too long for its shape, going by estimated heights of its paragraphs. A shape
 * with several columns is first split into one shape per column, and each result is then checked
 * for text that has to run out at the top. The split must come first, because the second step
 * measures the paragraphs of one column between the margins that the split has set. Only the
 * outermost shapes of slides are treated, so members of groups stay as they are.
 */
import { asEmu, type PptxSourceModel, type SourceParagraph, type SourceShapeNode } from '@pptx-glimpse/document';
import { DEFAULT_MARGIN, DEFAULT_SIDE_MARGIN, heightOfParagraph, heightOfText } from './slide-text-heights.ts';

/** Says where text goes that is longer than its shape. The slide library always lets it run out at the bottom. */
export function withOverflow(source: PptxSourceModel): PptxSourceModel {
  const font = source.themes[0]?.fontScheme?.minorLatin ?? '';
  const slides = source.slides.map((slide) => ({
    ...slide,
    shapes: slide.shapes.flatMap((shape) => columnsOf(shape, font)).map((shape) => anchored(shape, font)),
  }));
  return { ...source, slides };
}

/** Text that stands at the bottom or in the middle of its shape also runs out at the top. */
function anchored(shape: SourceShapeNode, font: string): SourceShapeNode {
  const text = shape.kind === 'shape' ? shape.textBody : undefined;
  const { anchor = 'top', autoFit, vert = 'horz', wrap, ...margins } = text?.properties ?? {};
  const isFitted = autoFit === 'normAutofit' || autoFit === 'spAutofit';
  if (shape.kind !== 'shape' || !text || !shape.transform || anchor === 'top' || isFitted || vert !== 'horz')
    return shape;
  const { marginTop = DEFAULT_MARGIN, marginBottom = DEFAULT_MARGIN } = margins;
  const { marginLeft = DEFAULT_SIDE_MARGIN, marginRight = DEFAULT_SIDE_MARGIN } = margins;
  const width = wrap === 'none' ? Number.POSITIVE_INFINITY : shape.transform.width - marginLeft - marginRight;
  const missing = heightOfText(text.paragraphs, width, font) - (shape.transform.height - marginTop - marginBottom);
  if (missing <= 0) return shape;
  // A negative margin lifts the text above the shape. With a margin of 10 and 40 missing, it
  // becomes -30 at the bottom and -10 in the middle.
  const top = asEmu(marginTop - missing / (anchor === 'bottom' ? 1 : 2));
  return { ...shape, textBody: { ...text, properties: { ...text.properties, anchor: 'top', marginTop: top } } };
}

/** Lets text flow into the next column, which becomes a shape of its own. */
function columnsOf(shape: SourceShapeNode, font: string): SourceShapeNode[] {
  const text = shape.kind === 'shape' ? shape.textBody : undefined;
  const { numCol: count = 1, autoFit, marginTop, marginBottom, ...settings } = text?.properties ?? {};
  // All columns shrink alike, as far as the file says.
  const { fontScale = 1, lnSpcReduction = 0 } = settings;
  if (shape.kind !== 'shape' || !text || !shape.transform || count < 2) return [shape];
  const { marginLeft = DEFAULT_SIDE_MARGIN, marginRight = DEFAULT_SIDE_MARGIN } = settings;
  const width = (shape.transform.width - marginLeft - marginRight) / count;
  const height = shape.transform.height - (marginTop ?? DEFAULT_MARGIN) - (marginBottom ?? DEFAULT_MARGIN);

  const columns: SourceParagraph[][] = [[]];
  let used = 0;
  for (const paragraph of text.paragraphs) {
    // Measured at full size in a widened column, then shrunk: at a scale of 0.5, a width of 300
    // counts as 600 and a height of 80 as 40.
    const needed = heightOfParagraph(paragraph, width / fontScale, font) * fontScale * (1 - lnSpcReduction);
    // Paragraphs are never divided. One that is too high still goes into an empty column, and the
    // last column takes all the rest.
    if (used > 0 && used + needed > height && columns.length < count) {
      columns.push([]);
      used = 0;
    }
    columns.at(-1)?.push(paragraph);
    used += needed;
  }
  return columns.map((paragraphs, index) => {
    // Each copy keeps the full frame, and only margins narrow it. With a width of 1000, margins of
    // 50 and three columns, the second has 350 on both sides.
    const properties = {
      ...settings,
      ...(marginTop !== undefined && { marginTop }),
      ...(marginBottom !== undefined && { marginBottom }),
      marginLeft: asEmu(marginLeft + index * width),
      marginRight: asEmu(marginRight + (count - index - 1) * width),
    };
    const own = { ...shape, textBody: { ...text, properties, paragraphs } };
    if (index === 0) return own;
    // Later copies lie on the first, so a fill would cover its text.
    const { style, effects, ...plain } = own;
    return { ...plain, fill: { kind: 'none' }, outline: { fill: { kind: 'none' } } };
  });
}

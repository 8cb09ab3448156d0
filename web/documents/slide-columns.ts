import { asEmu, type PptxSourceModel, type SourceParagraph, type SourceShapeNode } from '@pptx-glimpse/document';
import { DEFAULT_MARGIN, DEFAULT_SIDE_MARGIN, heightOfParagraph } from './slide-table-heights.ts';

/**
 * Lets text flow from one column of its shape into the next. The slide library makes it as narrow as a column, but leaves
 * it in the first, where it runs out of the slide. Each further column becomes a shape of its own.
 */
export function withColumns(source: PptxSourceModel): PptxSourceModel {
  const font = source.themes[0]?.fontScheme?.minorLatin ?? '';
  const slides = source.slides.map((slide) => ({
    ...slide,
    shapes: slide.shapes.flatMap((shape) => columnsOf(shape, font)),
  }));
  return { ...source, slides };
}

function columnsOf(shape: SourceShapeNode, font: string): SourceShapeNode[] {
  const text = shape.kind === 'shape' ? shape.textBody : undefined;
  const { numCol: count = 1, marginTop, marginBottom, ...settings } = text?.properties ?? {};
  if (shape.kind !== 'shape' || !text || !shape.transform || count < 2) return [shape];
  const { marginLeft = DEFAULT_SIDE_MARGIN, marginRight = DEFAULT_SIDE_MARGIN } = settings;
  const width = (shape.transform.width - marginLeft - marginRight) / count;
  const height = shape.transform.height - (marginTop ?? DEFAULT_MARGIN) - (marginBottom ?? DEFAULT_MARGIN);

  const columns: SourceParagraph[][] = [[]];
  let used = 0;
  for (const paragraph of text.paragraphs) {
    const needed = heightOfParagraph(paragraph, width, font);
    if (used > 0 && used + needed > height && columns.length < count) {
      columns.push([]);
      used = 0;
    }
    columns.at(-1)?.push(paragraph);
    used += needed;
  }
  return columns.map((paragraphs, index) => {
    const properties = {
      ...text.properties,
      numCol: 1,
      marginLeft: asEmu(marginLeft + index * width),
      marginRight: asEmu(marginRight + (count - index - 1) * width),
    };
    const own = { ...shape, textBody: { ...text, properties, paragraphs } };
    if (index === 0) return own;
    const { style, effects, ...plain } = own;
    return { ...plain, fill: { kind: 'none' }, outline: { fill: { kind: 'none' } } };
  });
}

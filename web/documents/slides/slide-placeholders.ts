import type {
  PptxSourceModel,
  SourcePlaceholder,
  SourceShape,
  SourceShapeNode,
  SourceSlideLayout,
  SourceSlideMaster,
  SourceTable,
  SourceTextStyle,
} from '@pptx-glimpse/document';
import { paleFill } from './slide-colors.ts';
import { completeText, isEmpty, merged } from './slide-text.ts';

/**
 * Gives the shapes of slides what they inherit from the placeholders of their layout and its master: place, outline,
 * background and the look of their text. The slide library looks for placeholders by their number alone, and takes over
 * only a part of what they say.
 */
export function withInheritance(source: PptxSourceModel): PptxSourceModel {
  const { defaultTextStyle } = source.presentation;
  const masterOf = (layout: SourceSlideLayout | undefined) =>
    source.slideMasters.find(({ partPath }) => partPath === layout?.masterPartPath);

  const inherit = (shape: SourceShapeNode, master?: SourceSlideMaster, layout?: SourceSlideLayout) => {
    if (shape.kind === 'connector' || shape.kind === 'group' || shape.kind === 'raw') return shape;
    const { placeholder } = shape;
    const own = placeholder && placeFor(placeholder, layout?.shapes ?? []);
    const general = placeholder && placeFor({ type: own?.placeholder?.type ?? placeholder.type }, master?.shapes ?? []);
    const transform = shape.transform ?? own?.transform ?? general?.transform;
    const placed = { ...shape, ...(transform && { transform }) };
    if (placed.kind === 'table') return withCompleteCells(placed);
    if (placed.kind !== 'shape') return placed;

    const { textBody } = placed;
    const family = placeholder && familyOf(own?.placeholder?.type ?? placeholder.type);
    const styles = master?.txStyles;
    const style = family === 'title' ? styles?.titleStyle : family === 'body' ? styles?.bodyStyle : styles?.otherStyle;
    const inherited: readonly (SourceTextStyle | undefined)[] = placeholder
      ? [own?.textBody?.listStyle, general?.textBody?.listStyle, style]
      : [defaultTextStyle, style];
    const settings = merged(textBody?.properties, own?.textBody?.properties, general?.textBody?.properties);
    // A title that is never wrapped would run out of its slide where its font is missing.
    const properties = placeholder && settings.wrap === 'none' ? { ...settings, wrap: 'square' as const } : settings;
    const { placeholder: _, ...plain } = placed;
    const theme = source.themes.find(({ partPath }) => partPath === master?.themePartPath);
    return {
      // The library leaves out placeholders without text.
      ...(isGround(placed) ? plain : placed),
      ...(placeholder && groundOf(placed, own, general)),
      ...paleFill(placed, theme),
      ...(textBody && { textBody: completeText({ ...textBody, properties }, inherited) }),
    };
  };

  /** Leaves the placeholders out, so that nothing is taken from them a second time, and what is nowhere on the slide. */
  const complete = (shapes: readonly SourceShapeNode[], master?: SourceSlideMaster) =>
    shapes
      .filter((shape) => (shape.kind === 'raw' || shape.transform) && !('placeholder' in shape && shape.placeholder))
      .map((shape) => inherit(shape, master));
  return {
    ...source,
    slideMasters: source.slideMasters.map((master) => ({ ...master, shapes: complete(master.shapes, master) })),
    slideLayouts: source.slideLayouts.map((layout) => ({
      ...layout,
      shapes: complete(layout.shapes, masterOf(layout)),
    })),
    slides: source.slides.map((slide) => {
      const layout = source.slideLayouts.find(({ partPath }) => partPath === slide.layoutPartPath);
      return { ...slide, shapes: slide.shapes.map((shape) => inherit(shape, masterOf(layout), layout)) };
    }),
  };
}

/** With several empty lines, a placeholder is the ground of something. With a picture, it may be a stored formula. */
function isGround({ textBody, fill }: SourceShape): boolean {
  const { paragraphs = [] } = textBody ?? {};
  return (paragraphs.length > 1 || (paragraphs.length > 0 && fill?.kind === 'image')) && paragraphs.every(isEmpty);
}

function withCompleteCells(shape: SourceTable): SourceTable {
  const rows = shape.table.rows.map((row) => ({
    ...row,
    cells: row.cells.map(({ textBody, ...cell }) => ({
      ...cell,
      ...(textBody && { textBody: completeText(textBody, []) }),
    })),
  }));
  return { ...shape, table: { ...shape.table, rows } };
}

/** White titles can't be read without the background of their placeholder. */
function groundOf(
  shape: SourceShape,
  own: SourceShape | undefined,
  general: SourceShape | undefined,
): Partial<SourceShape> {
  const geometry = shape.geometry ?? own?.geometry ?? general?.geometry;
  // Image fills can't be taken over, because they are only valid in the part that refers to them.
  const fill = [shape.fill, own?.fill, general?.fill].find((candidate) => candidate && candidate.kind !== 'raw');
  const outline = shape.outline ?? own?.outline ?? general?.outline;
  return {
    ...(geometry && { geometry }),
    ...(!shape.fill &&
      !shape.style &&
      fill?.kind !== 'image' && { ...(fill && { fill }), ...(outline && { outline }) }),
  };
}

function placeFor({ type, index }: SourcePlaceholder, shapes: readonly SourceShapeNode[]): SourceShape | undefined {
  const places = shapes.filter((shape) => shape.kind === 'shape' && shape.placeholder !== undefined) as SourceShape[];
  const family = familyOf(type);
  const isAkin = ({ placeholder }: SourceShape) => familyOf(placeholder?.type) === family;
  const numbered = places.filter(({ placeholder }) => index !== undefined && placeholder?.index === index);
  return (
    numbered.find(isAkin) ??
    numbered[0] ??
    places.find(({ placeholder }) => placeholder?.type === type) ??
    places.find(isAkin)
  );
}

/** Placeholders of one family stand for each other when a slide gets another layout. */
function familyOf(type = 'obj'): string {
  if (type === 'title' || type === 'ctrTitle') return 'title';
  return /^(?:dt|ftr|hdr|sldNum)$/.test(type) ? type : 'body';
}

import type { PptxSourceModel, SourceShape, SourceShapeNode } from '@pptx-glimpse/document';

/**
 * Text in one of the layout's placeholders also gets that placeholder's background and outline. White titles can't be
 * read without them.
 */
export function withPlaceholderLooks(source: PptxSourceModel): PptxSourceModel {
  const slides = source.slides.map((slide) => {
    const layout = source.slideLayouts.find(({ partPath }) => partPath === slide.layoutPartPath);
    const master = source.slideMasters.find(({ partPath }) => partPath === layout?.masterPartPath);
    const shapes = slide.shapes.map((shape) => {
      if (shape.kind !== 'shape' || !shape.placeholder) return shape;
      const { type, index } = shape.placeholder;
      const own =
        layout?.shapes.filter(isPlace).find(({ placeholder }) => index !== undefined && placeholder?.index === index) ??
        layout?.shapes.filter(isPlace).find(({ placeholder }) => placeholder?.type === type);
      const general = master?.shapes
        .filter(isPlace)
        .find(({ placeholder }) => placeholder?.type === (own?.placeholder?.type ?? type));
      // Image fills can't be taken over, because they are only valid in the part that refers to them.
      const fill = [shape.fill, own?.fill, general?.fill].find((candidate) => candidate && candidate.kind !== 'raw');
      const outline = shape.outline ?? own?.outline ?? general?.outline;
      if (shape.fill || shape.style || fill?.kind === 'image') return shape;
      return { ...shape, ...(fill && { fill }), ...(outline && { outline }) };
    });
    return { ...slide, shapes };
  });
  return { ...source, slides };
}

function isPlace(shape: SourceShapeNode): shape is SourceShape {
  return shape.kind === 'shape' && shape.placeholder !== undefined;
}

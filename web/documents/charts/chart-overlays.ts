import type { OfficeArchive } from '../office/office-archive.ts';
import { attributeIn, childOf, readXml, relationsOf } from '../office/office-xml.ts';

/** A place in a chart, in the units of the file. */
interface Place {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** A shape that lies on a chart. One that lies on its side is as high in itself as it looks wide. */
export interface ChartOverlay {
  readonly shape: Element;
  readonly own: Place;
  readonly seen: Place;
}

/** In 60,000ths of a degree, as in the file. */
const HALF_TURN = 10_800_000;

/**
 * Returns what somebody has written and drawn on a chart of this size, such as the key figure in the middle of a ring. It
 * is stored apart from the chart.
 */
export async function overlaysOf(
  archive: OfficeArchive,
  chart: string,
  size: Pick<Place, 'width' | 'height'>,
): Promise<ChartOverlay[]> {
  const [[, path = ''] = []] = await relationsOf(archive, chart, 'chartUserShapes');
  const { documentElement } = await readXml(archive, path);
  // Pictures would be looked for among those of the document around the chart.
  for (const picture of [...documentElement.querySelectorAll('pic, blipFill')]) picture.remove();
  return [...documentElement.children].flatMap((anchor) => {
    const shape = [...anchor.children].find(({ localName }) => /^(?:sp|cxnSp|grpSp)$/.test(localName));
    if (!shape) return [];
    const share = (name: string, part: string) => Number(childOf(childOf(anchor, name), part)?.textContent ?? 0);
    const [left, top] = [share('from', 'x') * size.width, share('from', 'y') * size.height];
    const extent = childOf(anchor, 'ext');
    const [width, height] = extent
      ? [Number(attributeIn(extent, 'cx')), Number(attributeIn(extent, 'cy'))]
      : [share('to', 'x') * size.width - left, share('to', 'y') * size.height - top];
    const turn = Number(shape.querySelector('xfrm')?.getAttribute('rot') ?? 0) / HALF_TURN;
    const isOnSide = Math.abs(Math.sin(turn * Math.PI)) > Math.SQRT1_2;
    const turned = { left: left + (width - height) / 2, top: top + (height - width) / 2, width: height, height: width };
    const seen = { left, top, width, height };
    return { shape, seen, own: isOnSide ? turned : seen };
  });
}

import { childOf } from '../office/office-xml.ts';
import { MAIN, type SlidePart } from './slide-part.ts';

/** Lengths and angles that every outline may use, as far as the slide library doesn't know them. */
const USUAL_GUIDES: Readonly<Record<string, string>> = {
  hc: '*/ w 1 2',
  vc: '*/ h 1 2',
  '3cd8': 'val 8100000',
  '5cd8': 'val 13500000',
  '7cd8': 'val 18900000',
  ...Object.fromEntries([3, 5, 6, 8, 10, 12, 32].map((part) => [`wd${part}`, `*/ w 1 ${part}`])),
  ...Object.fromEntries([3, 5, 6, 8, 10, 12, 32].map((part) => [`hd${part}`, `*/ h 1 ${part}`])),
  ...Object.fromEntries([2, 4, 6, 8, 16, 32].map((part) => [`ssd${part}`, `*/ ss 1 ${part}`])),
};

/** Completes the outline that a shape describes itself. The library draws a rectangle, or nothing, if it can't follow it. */
export function mendOutline(slide: SlidePart, geometry: Element): void {
  const guide = (name: string, formula: string) => {
    const element = slide.element('<a:gd/>');
    element.setAttribute('name', name);
    element.setAttribute('fmla', formula);
    return element;
  };
  const guides = childOf(geometry, 'gdLst') ?? slide.element('<a:gdLst/>');
  const written = geometry.outerHTML;
  const wanted = Object.entries(USUAL_GUIDES).filter(([name]) => written.includes(name));
  guides.prepend(...wanted.map(([name, formula]) => guide(name, formula)));
  geometry.prepend(guides);

  // A path that has no size is as large as its shape.
  const size = childOf(childOf(geometry.parentElement ?? undefined, 'xfrm'), 'ext');
  for (const path of geometry.getElementsByTagNameNS(MAIN, 'path')) {
    if (!Number(path.getAttribute('w'))) path.setAttribute('w', size?.getAttribute('cx') ?? '0');
    if (!Number(path.getAttribute('h'))) path.setAttribute('h', size?.getAttribute('cy') ?? '0');
  }

  // Browsers draw nothing for an arc that ends where it begins, so a whole circle needs two.
  for (const [index, arc] of [...geometry.getElementsByTagNameNS(MAIN, 'arcTo')].entries()) {
    const [half, middle] = [`half${index}`, `middle${index}`];
    guides.append(
      guide(half, `*/ ${arc.getAttribute('swAng')} 1 2`),
      guide(middle, `+- ${arc.getAttribute('stAng')} ${half} 0`),
    );
    arc.setAttribute('swAng', half);
    const second = arc.cloneNode() as Element;
    second.setAttribute('stAng', middle);
    arc.after(second);
  }
}

import { attributeIn, childOf } from '../office/office-xml.ts';
import { type Box, colorIn, type Look } from './word-shapes.ts';

/**
 * Reads the drawings of Word files: text boxes, shapes and groups of them, charts, and pictures placed anywhere on a
 * page.
 */

export interface Shape extends Box {
  readonly look?: Look | undefined;
  /** The element that contains the shape's paragraphs. */
  readonly text?: Element | undefined;
  readonly textColor?: string | undefined;
  /** The vertical alignment of its text, as a CSS value. */
  readonly align?: string | undefined;
  /** Text that is stretched to fill the whole shape. */
  readonly banner?: string | undefined;
  /** The relationship ids of the content. */
  readonly picture?: string | undefined;
  /** How much of the picture is cut off at its left, top, right and bottom, as shares of its size. */
  readonly crop?: readonly number[] | undefined;
  /** How strongly the picture is drawn. */
  readonly opacity?: string | undefined;
  /** How the picture is mirrored. */
  readonly mirror?: string | undefined;
  readonly chart?: string | undefined;
  readonly diagram?: string | undefined;
  /** The chart as it was drawn. */
  readonly svg?: string | undefined;
  /** Set for content that can't be drawn. */
  readonly missing?: boolean;
}

export interface Drawing {
  readonly width: number;
  readonly height: number;
  readonly shapes: readonly Shape[];
  /** Absent for drawings in a line of text. */
  readonly anchor?: Anchor | undefined;
}

export interface Anchor {
  readonly horizontal: Position;
  readonly vertical: Position;
  readonly wrap: 'none' | 'beside' | 'between';
  readonly isBehind: boolean;
}

export interface Position {
  readonly from: string;
  readonly align: string;
  readonly offset: number;
}

export type ThemeColors = Readonly<Record<string, string>>;

export const EMU_PER_POINT = 12_700;

function points(element: Element | null | undefined, name: string): number {
  return Number(element?.getAttribute(name) ?? 0) / EMU_PER_POINT;
}

/**
 * Returns nothing for a picture in a line of text, because the library draws those well unless they are faded or mirrored.
 */
export function readDrawing(drawing: Element, theme: ThemeColors): readonly Drawing[] | undefined {
  const frame = childOf(drawing, 'anchor') ?? childOf(drawing, 'inline');
  const [content] = childOf(childOf(frame, 'graphic'), 'graphicData')?.children ?? [];
  if (!frame) return undefined;
  const isAnchored = frame.localName === 'anchor';
  const isChanged = Boolean(content?.querySelector('blip > alphaModFix') || mirrorOf(childOf(content, 'spPr')));
  if (content?.localName === 'pic' && !isAnchored && !isChanged) return undefined;
  const extent = childOf(frame, 'extent');
  const [width, height] = [points(extent, 'cx'), points(extent, 'cy')];
  const whole = { left: 0, top: 0, width, height };
  const isHidden = /^(?:1|true)$/.test(childOf(frame, 'docPr')?.getAttribute('hidden') ?? '');
  const shapes = isHidden ? [] : content ? readShapes(content, whole, theme) : [{ ...whole, missing: true }];
  return [{ width, height, shapes, anchor: isAnchored ? anchorOf(frame) : undefined }];
}

function anchorOf(frame: Element): Anchor {
  function position(name: string): Position {
    const element = childOf(frame, name);
    return {
      from: element?.getAttribute('relativeFrom') ?? '',
      align: childOf(element, 'align')?.textContent ?? '',
      offset: Number(childOf(element, 'posOffset')?.textContent ?? 0) / EMU_PER_POINT,
    };
  }
  const isBeside = ['wrapSquare', 'wrapTight', 'wrapThrough'].some((name) => childOf(frame, name));
  return {
    horizontal: position('positionH'),
    vertical: position('positionV'),
    wrap: childOf(frame, 'wrapTopAndBottom') ? 'between' : isBeside ? 'beside' : 'none',
    isBehind: /^(?:1|true)$/.test(frame.getAttribute('behindDoc') ?? ''),
  };
}

/** Reads an element's shapes. `box` is its place in the drawing. */
export function readShapes(element: Element, box: Box, theme: ThemeColors): Shape[] {
  const { localName: name } = element;
  if (name === 'chart') return [{ ...box, chart: attributeIn(element, 'id') }];
  if (name === 'relIds') return [{ ...box, diagram: attributeIn(element, 'dm') }];
  if (name === 'contentPart') return [{ ...box, missing: true }];
  // A group copied from a slide fills its place, whatever units it uses.
  if (name === 'lockedCanvas') return [...element.children].flatMap((child) => readShapes(child, box, theme));
  if (name === 'graphicFrame') {
    const [content] = childOf(childOf(element, 'graphic'), 'graphicData')?.children ?? [];
    return content ? readShapes(content, box, theme) : [];
  }
  if (/^(?:wgp|grpSp|wpc|spTree|drawing)$/.test(name)) {
    const transform = childOf(childOf(element, 'grpSpPr'), 'xfrm');
    const [from, size] = [childOf(transform, 'chOff'), childOf(transform, 'chExt')];
    const scaleX = points(size, 'cx') ? box.width / points(size, 'cx') : 1;
    const scaleY = points(size, 'cy') ? box.height / points(size, 'cy') : 1;
    return [...element.children].flatMap((child) => {
      const properties = childOf(child, 'grpSpPr') ?? childOf(child, 'spPr') ?? child;
      const own = childOf(properties, 'xfrm');
      const [offset, extent] = [childOf(own, 'off'), childOf(own, 'ext')];
      if (!extent) return child.localName === 'spTree' ? readShapes(child, box, theme) : [];
      const place = {
        left: box.left + (points(offset, 'x') - points(from, 'x')) * scaleX,
        top: box.top + (points(offset, 'y') - points(from, 'y')) * scaleY,
        width: points(extent, 'cx') * scaleX,
        height: points(extent, 'cy') * scaleY,
      };
      return readShapes(child, place, theme);
    });
  }
  if (!/^(?:wsp|sp|cxnSp|pic)$/.test(name)) return [];
  const properties = childOf(element, 'spPr');
  const picture = childOf(childOf(element, 'blipFill') ?? childOf(properties, 'blipFill'), 'blip');
  const cut = childOf(picture?.parentElement ?? undefined, 'srcRect');
  const fading = childOf(picture, 'alphaModFix');
  const embedded = [...(picture?.attributes ?? [])].find(({ localName }) => localName === 'embed')?.value;
  if (name === 'pic' && !embedded) return [{ ...box, missing: true }];
  const body = childOf(element, 'bodyPr') ?? childOf(childOf(element, 'txBody'), 'bodyPr');
  return [
    {
      ...box,
      look: lookOf(element, properties, theme),
      picture: embedded,
      crop: cut && ['l', 't', 'r', 'b'].map((side) => Number(cut.getAttribute(side) ?? 0) / 100_000),
      opacity: fading && String(Number(fading.getAttribute('amt') ?? 100_000) / 100_000),
      mirror: mirrorOf(properties),
      text: childOf(childOf(element, 'txbx'), 'txbxContent') ?? childOf(element, 'txBody'),
      textColor: colorIn(childOf(childOf(element, 'style'), 'fontRef'), theme),
      align: { ctr: 'center', b: 'end' }[body?.getAttribute('anchor') ?? ''],
    },
  ];
}

function isTurned(properties: Element | undefined, name: 'flipH' | 'flipV'): boolean {
  return /^(?:1|true)$/.test(childOf(properties, 'xfrm')?.getAttribute(name) ?? '');
}

function mirrorOf(properties: Element | undefined): string {
  return (isTurned(properties, 'flipH') ? 'scaleX(-1)' : '') + (isTurned(properties, 'flipV') ? 'scaleY(-1)' : '');
}

function lookOf(element: Element, properties: Element | undefined, theme: ThemeColors): Look {
  const style = childOf(element, 'style');
  const ofStyle = (name: string) => {
    const reference = childOf(style, name);
    return reference?.getAttribute('idx') === '0' ? undefined : colorIn(reference, theme);
  };
  const line = childOf(properties, 'ln');
  const transform = childOf(properties, 'xfrm');
  const gradient = childOf(childOf(properties, 'gradFill'), 'gsLst');
  const pattern = childOf(childOf(properties, 'pattFill'), 'fgClr');
  const fill = colorIn(childOf(properties, 'solidFill') ?? gradient?.children[0] ?? pattern, theme);
  const hasArrow = (name: string) => !['none', null, undefined].includes(childOf(line, name)?.getAttribute('type'));
  return {
    path: pathOf(childOf(childOf(properties, 'custGeom'), 'pathLst')),
    outline: childOf(properties, 'prstGeom')?.getAttribute('prst') ?? 'rect',
    fill: childOf(properties, 'noFill') || childOf(properties, 'blipFill') ? undefined : (fill ?? ofStyle('fillRef')),
    line: childOf(line, 'noFill') ? undefined : (colorIn(childOf(line, 'solidFill'), theme) ?? ofStyle('lnRef')),
    lineWidth: points(line, 'w') || 0.75,
    hasStartArrow: hasArrow('headEnd'),
    hasEndArrow: hasArrow('tailEnd'),
    isFlipped: isTurned(properties, 'flipV') !== isTurned(properties, 'flipH'),
    rotation: Number(transform?.getAttribute('rot') ?? 0) / 60_000,
  };
}

const PATH_COMMANDS: Readonly<Record<string, string>> = {
  moveTo: 'M',
  lnTo: 'L',
  cubicBezTo: 'C',
  quadBezTo: 'Q',
  close: 'Z',
};

/** Returns the first outline of a freehand shape. */
function pathOf(list: Element | undefined): Look['path'] {
  const path = list?.children[0];
  if (!path) return undefined;
  // Arcs are left out, so the next line starts where the arc would have started.
  const drawn = [...path.children].filter(({ localName }) => PATH_COMMANDS[localName]);
  const commands = drawn.map((command) => {
    const places = [...command.children].map((place) => `${place.getAttribute('x')} ${place.getAttribute('y')}`);
    return PATH_COMMANDS[command.localName] + places.join(' ');
  });
  const size = (name: string) => Number(path.getAttribute(name)) || 1;
  return /[^-\d.\sMLCQZ]/.test(commands.join(''))
    ? undefined
    : { commands: commands.join(''), width: size('w'), height: size('h') };
}

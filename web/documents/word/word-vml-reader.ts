/*
 * Turns the VML in a picture element into drawings measured in points. readVml hands each group or
 * shape at the top to readRoot, which finds its box and whether it is anchored. From there
 * shapesOf descends through nested groups and returns one flat list of shapes. Each group's box
 * must be known before those of its children, because it defines the Space in which boxOf converts
 * their units. lookOf combines what a shape states itself with what its shapetype states.
 */
import { childOf } from '../office/office-xml.ts';
import type { Anchor, Drawing, Position, Shape } from './word-drawing-reader.ts';
import type { Box, Look } from './word-shapes.ts';

/** Reads the drawings of older Word files, whose shapes are written in VML. */

const POINTS: Readonly<Record<string, number>> = { pt: 1, in: 72, cm: 28.35, mm: 2.835, px: 0.75, pc: 12 };
/** By the number at the end of a type's name. */
const OUTLINES: Readonly<Record<string, string>> = {
  ...{ 2: 'roundRect', 3: 'ellipse', 4: 'diamond', 5: 'triangle', 6: 'rtTriangle', 7: 'parallelogram', 9: 'hexagon' },
  ...{ 13: 'rightArrow', 15: 'homePlate', 20: 'line', 32: 'line', 33: 'line', 34: 'line', 55: 'chevron' },
  ...{ 66: 'leftArrow', 67: 'downArrow', 68: 'upArrow', 69: 'leftRightArrow', 110: 'diamond', 111: 'parallelogram' },
  ...{ 116: 'roundRect', 120: 'ellipse', 176: 'roundRect' },
};
/**
 * The number of the type for pictures. lookOf gives these no fill, line or path.
 */
const PICTURE = '75';
const LINE_WIDTH = 450;
/**
 * The name of an element comes before the number of its type when lookOf chooses the outline.
 */
const ELEMENTS: Readonly<Record<string, string>> = { roundrect: 'roundRect', oval: 'ellipse', line: 'line' };
const SHAPE = /^(?:rect|roundrect|oval|line|shape|polyline|arc|curve|image)$/;

export function readVml(picture: Element): Drawing[] {
  // Types are collected from the whole document, because a shape may refer to one that is defined
  // in another picture.
  const types = new Map([...picture.ownerDocument.querySelectorAll('shapetype')].map((type) => [type.id, type]));
  const roots = [...picture.children].filter(({ localName }) => localName === 'group' || SHAPE.test(localName));
  return roots.map((root) => readRoot(root, types));
}

function readRoot(root: Element, types: ReadonlyMap<string, Element>): Drawing {
  const style = styleOf(root);
  // At the top there is no group, so lengths without a unit count as points.
  let box = boxOf(root, style, { left: 0, top: 0, scaleX: 1, scaleY: 1 });
  // Lines between paragraphs state no width.
  if (root.hasAttribute('o:hr') && !box.width) box = { ...box, width: LINE_WIDTH };
  const isAnchored = style.get('position') === 'absolute';
  // The shapes are placed relative to the drawing. Its own offset goes into the anchor alone, or
  // it would count twice.
  const whole = { ...box, left: 0, top: 0 };
  const { width, height } = box;
  return {
    width,
    height,
    shapes: shapesOf(root, whole, types),
    anchor: isAnchored ? anchorOf(root, style, box) : undefined,
  };
}

type Styles = ReadonlyMap<string, string>;

/**
 * Names are lowercased for lookup, but values keep their case. If a property is repeated, the last
 * one counts.
 */
function styleOf(element: Element): Styles {
  const rules = (element.getAttribute('style') ?? '').split(';').map((rule) => rule.split(':'));
  return new Map(rules.map(([name = '', value = '']) => [name.trim().toLowerCase(), value.trim()]));
}

/** Lengths without a unit are in the units of the group. */
function length(written: string | undefined, unit = 1): number {
  // With a unit of 0.05, "1.5in" gives 108 and "200" gives 10. Missing or unreadable text gives 0,
  // and an unknown unit is treated like none.
  const [, number = '0', name = ''] = /^(-?[\d.]+)\s*([a-z]*)/.exec(written ?? '') ?? [];
  return Number(number) * (POINTS[name] ?? unit);
}

/**
 * Where the zero point of a group's coordinates lies, in points, and how many points one of its
 * units measures.
 */
interface Space {
  readonly left: number;
  readonly top: number;
  readonly scaleX: number;
  readonly scaleY: number;
}

function boxOf(element: Element, style: Styles, { left, top, scaleX, scaleY }: Space): Box {
  const [from, to] = ['from', 'to'].map((name) => element.getAttribute(name)?.split(',') ?? []);
  // Lines state two ends instead of a size. From 10,40 to 110,20 gives left 10, top 20, width 100
  // and height 20. This loses the direction, which lookOf works out again for isFlipped.
  if (from?.length && to?.length) {
    const [x1, x2] = [length(from[0], scaleX), length(to[0], scaleX)];
    const [y1, y2] = [length(from[1], scaleY), length(to[1], scaleY)];
    const corner = { left: left + Math.min(x1, x2), top: top + Math.min(y1, y2) };
    return { ...corner, width: Math.abs(x2 - x1), height: Math.abs(y2 - y1) };
  }
  // Position and margin are added up, since either may be missing and then counts as 0.
  return {
    left: left + length(style.get('left'), scaleX) + length(style.get('margin-left'), scaleX),
    top: top + length(style.get('top'), scaleY) + length(style.get('margin-top'), scaleY),
    width: length(style.get('width'), scaleX),
    height: length(style.get('height'), scaleY),
  };
}

function anchorOf(root: Element, style: Styles, { left, top }: Box): Anchor {
  const position = (side: string, offset: number): Position => {
    // The value "absolute" means that the offset decides, so it is passed on as no alignment.
    const align = style.get(`mso-position-${side}`) ?? '';
    return { from: style.get(`mso-position-${side}-relative`) ?? '', align: align === 'absolute' ? '' : align, offset };
  };
  // A missing wrap element counts as none. Types other than none and topAndBottom, such as square,
  // put the text beside the drawing.
  const wrap = childOf(root, 'wrap')?.getAttribute('type') ?? 'none';
  return {
    horizontal: position('horizontal', left),
    vertical: position('vertical', top),
    wrap: wrap === 'topAndBottom' ? 'between' : wrap === 'none' ? 'none' : 'beside',
    isBehind: style.get('z-index')?.startsWith('-') ?? false,
  };
}

function shapesOf(element: Element, box: Box, types: ReadonlyMap<string, Element>): Shape[] {
  if (element.localName === 'group') {
    const pair = (name: string, usual: string) => (element.getAttribute(name) ?? usual).split(',').map(Number);
    const [originX = 0, originY = 0] = pair('coordorigin', '0,0');
    const [across = 1000, down = 1000] = pair('coordsize', '1000,1000');
    // A size of 0 is replaced by 1 to avoid dividing by zero.
    const [scaleX, scaleY] = [box.width / (across || 1), box.height / (down || 1)];
    // For a group 200 points wide at left 0, with an origin of 500 and a size of 1000, scaleX is
    // 0.2 and left is -100. A child at 600 then lands at -100 + 120 = 20 points.
    const space = { left: box.left - originX * scaleX, top: box.top - originY * scaleY, scaleX, scaleY };
    // The child's box is already in points when it is passed down, so a nested group can derive
    // its own scale from it in the same way.
    return [...element.children].flatMap((child) => shapesOf(child, boxOf(child, styleOf(child), space), types));
  }
  if (!SHAPE.test(element.localName) || styleOf(element).get('visibility') === 'hidden') return [];
  const data = childOf(element, 'imagedata');
  const textbox = childOf(element, 'textbox');
  // The prefix is compared as well, because an id without it is not the relation that leads to the
  // image.
  const relation = [...(data?.attributes ?? [])].find(({ localName, prefix }) => localName === 'id' && prefix === 'r');
  const align = styleOf(element).get('v-text-anchor');
  return [
    {
      ...box,
      look: lookOf(element, types),
      picture: relation?.value,
      text: childOf(textbox, 'txbxContent'),
      align: { middle: 'center', bottom: 'end' }[align ?? ''],
      banner: childOf(element, 'textpath')?.getAttribute('string') ?? undefined,
    },
  ];
}

function lookOf(element: Element, types: ReadonlyMap<string, Element>): Look {
  const name = element.getAttribute('type')?.replace('#', '') ?? '';
  const type = types.get(name);
  // An attribute of the shape overrides the same one of its type.
  const value = (attribute: string) => element.getAttribute(attribute) ?? type?.getAttribute(attribute) ?? undefined;
  const isOff = (attribute: string) => /^(?:f|false)$/.test(value(attribute) ?? '');
  // Takes just the first word or hex value: "#ff0000 [3204]" becomes "#ff0000".
  const color = (written: string | undefined, usual: string) => /^(?:#[\da-f]+|\w+)/i.exec(written ?? '')?.[0] ?? usual;
  const number = /_t(\d+)$/.exec(name)?.[1] ?? '';
  const isPicture = number === PICTURE || element.localName === 'image' || childOf(element, 'imagedata') !== undefined;
  const stroke = childOf(element, 'stroke');
  const hasArrow = (side: string) => !['none', null, undefined].includes(stroke?.getAttribute(side));
  // One flip, x or y, reverses the slope of a line. Both together cancel out, which is why the
  // length of the value is compared with 1 below.
  const flip = styleOf(element).get('flip') ?? '';
  const [from, to] = ['from', 'to'].map(
    (end) =>
      element
        .getAttribute(end)
        ?.split(',')
        .map((part) => length(part)) ?? [],
  );
  // Since y grows downwards, a line rises if x and y change in opposite directions: from 0,50 to
  // 100,0 gives 100 * -50, which is negative.
  const isRising = ((to?.[0] ?? 0) - (from?.[0] ?? 0)) * ((to?.[1] ?? 0) - (from?.[1] ?? 0)) < 0;
  const opacity = childOf(element, 'fill')?.getAttribute('opacity') ?? '1';
  // Opacity is a fraction or, with an f at the end, a number of 65536ths: "32768f" is 0.5.
  const share = opacity.endsWith('f') ? Number.parseInt(opacity, 10) / 65_536 : Number(opacity);
  const fill = color(value('fillcolor'), 'white');
  // A known type number has an outline here already, so its path is not read.
  const path = OUTLINES[number] ? undefined : pathOf(value('path'), value('coordsize'));
  // A line width without a unit is in 12700ths of a point, so 9525 gives 0.75. That is also the
  // width if none or 0 is stated.
  return {
    path: isPicture ? undefined : path,
    outline: ELEMENTS[element.localName] ?? OUTLINES[number] ?? 'rect',
    fill: isPicture || isOff('filled') ? undefined : `color-mix(in srgb, ${fill} ${share * 100}%, transparent)`,
    line: isPicture || isOff('stroked') ? undefined : color(value('strokecolor'), 'black'),
    lineWidth: length(value('strokeweight'), 1 / 12_700) || 0.75,
    hasStartArrow: hasArrow('startarrow'),
    hasEndArrow: hasArrow('endarrow'),
    isFlipped: isRising || flip.length === 1,
    rotation: Number.parseFloat(styleOf(element).get('rotation') ?? '0') || 0,
  };
}

/**
 * Upper case stands for absolute positions in SVG and lower case for relative ones, so r, v and t
 * become lower case. The end mark e has no counterpart and is dropped.
 */
const PATH_COMMANDS: Readonly<Record<string, string>> = {
  m: 'M',
  l: 'L',
  c: 'C',
  x: 'Z',
  r: 'l',
  v: 'c',
  t: 'm',
  e: '',
};

/** Reads curves and lines. Returns nothing for a path that is calculated from other values. */
function pathOf(written = '', size = '1000,1000'): Look['path'] {
  if (!written || /[^-\d.,\smlcxrvte]/.test(written)) return undefined;
  // Omitted numbers are 0.
  const full = written.replace(/([a-z]|,)(?=,)/g, '$10').replace(/,(?=[a-z]|$)/g, ',0');
  // For example, "m,l,21600r21600,xe" has been filled up to "m0,0l0,21600r21600,0xe" and becomes
  // "M0,0L0,21600l21600,0Z".
  const commands = full.replace(/[a-z]/g, (command) => PATH_COMMANDS[command] ?? '');
  const [width = 1000, height = 1000] = size.split(',').map(Number);
  return { commands, width, height };
}

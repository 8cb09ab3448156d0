/*
 * Replaces a shape's preset geometry with a path computed from its size and adjustment values.
 * withTrueOutline packs both into a Sides object and looks the preset up in two tables. Outlines
 * in STRAIGHT are lists of steps that turned() orients and writes as path text, while functions in
 * ROUND write theirs directly, partly through arc() and onEllipse(). A shape without a transform,
 * or whose preset is in neither table, comes back as it was.
 */
import type { SourceShapeNode } from '@pptx-glimpse/document';
import { EMU_PER_PIXEL } from './slide-text.ts';

/**
 * Outlines of arrows and arcs. The slide library draws some of them in other proportions or mirrored, and a rectangle in
 * place of others, which may hide half a slide. Outlines are described as for an arrow that points to the right, and
 * turned where they are drawn.
 */

interface Sides {
  /**
   * For arrows that point up or down, turned() swaps width and height, so outlines take the width
   * as the length along the arrow.
   */
  readonly width: number;
  readonly height: number;
  /** Returns a setting as a length, measured by the shorter side unless told otherwise. */
  readonly share: (number: number, usual: number, whole?: number) => number;
  /** Returns a setting as an angle, clockwise from the right. */
  readonly angle: (number: number, usual: number) => number;
}

type Point = readonly [x: number, y: number];
/** A line goes to one point, a curve to the last of three. */
type Step = Point | readonly [Point, Point, Point];
type Direction = 'right' | 'left' | 'up' | 'down';

export function withTrueOutline(shape: SourceShapeNode): SourceShapeNode {
  if (shape.kind !== 'shape' && shape.kind !== 'connector') return shape;
  if (!shape.transform || !shape.geometry || !('preset' in shape.geometry)) return shape;
  const { preset, adjustValues = {} } = shape.geometry;
  const [width, height] = [shape.transform.width / EMU_PER_PIXEL, shape.transform.height / EMU_PER_PIXEL];
  // Setting 1 may be stored as adj1 or as adj. A stored 0 counts, because ?? falls back on missing
  // values only.
  const setting = (number: number, usual: number) =>
    adjustValues[`adj${number}`] ?? (number === 1 ? adjustValues.adj : undefined) ?? usual;
  const sides: Sides = {
    width,
    height,
    // Negative settings become 0, but there is no upper limit, so outlines that need one apply it
    // themselves. With sides of 200 and 100, a setting of 25,000 gives 25, or 50 if the width is
    // passed as the whole.
    share: (number, usual, whole = Math.min(width, height)) => (Math.max(0, setting(number, usual)) / 100_000) * whole,
    // 10,800,000 is half a turn, so 16,200,000 points to the top. Negative angles are kept, which
    // the head of a backward arrow relies on.
    angle: (number, usual) => (setting(number, usual) / 10_800_000) * Math.PI,
  };
  const [outline, direction] = STRAIGHT[preset] ?? [];
  const commands = outline && direction ? turned(outline, direction, sides) : ROUND[preset]?.(sides);
  // The path's width and height state the space of its commands, so they must be in the same
  // pixels as these.
  return commands ? { ...shape, geometry: { kind: 'custom', paths: [{ width, height, commands }] } } : shape;
}

/**
 * Upright outlines are drawn lying and written with x and y exchanged, and left and up count from
 * the far end. Pointing up in 100 by 40, an arrow is drawn 40 long, so its tip (40, 50) is written
 * as 50 0, the middle of the top.
 */
function turned(outline: (sides: Sides) => readonly Step[], direction: Direction, sides: Sides): string {
  const isUpright = direction === 'up' || direction === 'down';
  const lying = isUpright ? { ...sides, width: sides.height, height: sides.width } : sides;
  const written = ([x, y]: Point) => {
    const along = direction === 'left' || direction === 'up' ? lying.width - x : x;
    return isUpright ? `${y} ${along}` : `${along} ${y}`;
  };
  const steps = outline(lying).map((step) =>
    typeof step[0] === 'number'
      ? `L ${written(step as Point)}`
      : `C ${(step as readonly Point[]).map(written).join(' ')}`,
  );
  // Only the first L becomes the M that a path must begin with, so an outline has to start with a
  // point, not a curve.
  return `${steps.join(' ').replace('L', 'M')} Z`;
}

/**
 * Setting 1 is the shaft's share of the height, setting 2 the length of the head. At 200 by 100
 * the usual values put the neck at 150 and the shaft between 25 and 75.
 */
function arrow({ width, height, share }: Sides): Step[] {
  const neck = width - Math.min(width, share(2, 50_000));
  const edge = (height - share(1, 50_000, height)) / 2;
  return [
    [0, edge],
    [neck, edge],
    [neck, 0],
    [width, height / 2],
    [neck, height],
    [neck, height - edge],
    [0, height - edge],
  ];
}

/**
 * The added last point pulls in the middle of the tail, with the same slope as the head. At 200 by
 * 100 it lies 50 * 50 / 100 = 25 deep.
 */
function notchedArrow(sides: Sides): Step[] {
  const { width, height, share } = sides;
  return [
    ...arrow(sides),
    [(share(1, 50_000) * Math.min(width, share(2, 50_000))) / Math.min(width, height), height / 2],
  ];
}

function doubleArrow(sides: Sides): Step[] {
  const { width, height, share } = sides;
  // Half the width at most, so that the two heads may meet but not overlap.
  const neck = Math.min(width / 2, share(2, 50_000));
  const edge = (height - share(1, 50_000, height)) / 2;
  return [
    [0, height / 2],
    [neck, 0],
    [neck, edge],
    [width - neck, edge],
    [width - neck, 0],
    [width, height / 2],
    [width - neck, height],
    [width - neck, height - edge],
    [neck, height - edge],
    [neck, height],
  ];
}

/** A box that an arrow comes out of. */
function boxWithArrow({ width, height, share }: Sides): Step[] {
  const box = share(4, 64_977, width);
  const neck = Math.max(box, width - share(3, 25_000));
  // Both are distances from the middle line: setting 1 is the whole thickness of the shaft, but
  // setting 2 half the width of the head.
  const [shaft, head] = [share(1, 25_000) / 2, share(2, 25_000)];
  const middle = height / 2;
  return [
    [0, 0],
    [box, 0],
    [box, middle - shaft],
    [neck, middle - shaft],
    [neck, middle - head],
    [width, middle],
    [neck, middle + head],
    [neck, middle + shaft],
    [box, middle + shaft],
    [box, height],
    [0, height],
  ];
}

/** Swings from the upper right corner over the left side to the lower right. */
function curvedArrow({ width, height, share }: Sides): Step[] {
  const [shaft, head, neck] = [share(1, 25_000), share(2, 50_000), width - share(3, 25_000)];
  const tip = height - head / 2;
  const [outer, inner] = [tip + shaft / 2, tip - shaft / 2];
  // These shares of a half axis let a curve follow an ellipse.
  const swing = (from: number, to: number): Step[] => {
    // On the way back up, bend is negative, which puts the control points in the right order
    // without a second case.
    const [middle, bend] = [(from + to) / 2, ((to - from) / 2) * 0.55];
    const left = from < to ? 0 : shaft / 4;
    const [start, end] = from < to ? [width, neck] : [neck, width];
    return [
      [
        [start * 0.45, from],
        [left, middle - bend],
        [left, middle],
      ],
      [
        [left, middle + bend],
        [end * 0.45, to],
        [end, to],
      ],
    ];
  };
  return [
    [width, 0],
    ...swing(0, outer),
    [neck, height],
    [width, tip],
    [neck, height - head],
    [neck, inner],
    ...swing(inner, shaft),
  ];
}

function bentUpArrow({ width, height, share }: Sides): Step[] {
  const [shaft, head, neck] = [share(1, 25_000), share(2, 25_000), share(3, 25_000)];
  // The tip lies half a head's width from the right side. At 200 by 100 it is at 175, with the
  // head from 150 to 200.
  const middle = width - head;
  return [
    [0, height - shaft],
    [middle - shaft / 2, height - shaft],
    [middle - shaft / 2, neck],
    [width - 2 * head, neck],
    [middle, 0],
    [width, neck],
    [middle + shaft / 2, neck],
    [middle + shaft / 2, height],
    [0, height],
  ];
}

/** Comes from below on the left, and goes back down on the right. */
function turningArrow({ width, height, share }: Sides): Step[] {
  const [shaft, head, tip] = [share(1, 25_000), share(2, 25_000), share(5, 75_000, height)];
  const neck = tip - share(3, 25_000);
  const [outer, inner] = [width - head + shaft / 2, width - head - shaft / 2];
  // The limits keep the two upper corners from overlapping and let them end above the head.
  const bend = Math.min(share(4, 43_750), outer / 2, neck);
  // The inner corner shares its centre with the outer one, so its radius is smaller by the shaft.
  // A shaft thicker than the bend gives a square corner.
  const turn = Math.max(0, bend - shaft);
  return [
    [0, height],
    [0, bend],
    [
      [0, bend * 0.45],
      [bend * 0.45, 0],
      [bend, 0],
    ],
    [outer - bend, 0],
    [
      [outer - bend * 0.45, 0],
      [outer, bend * 0.45],
      [outer, bend],
    ],
    [outer, neck],
    [width, neck],
    [width - head, tip],
    [width - 2 * head, neck],
    [inner, neck],
    [inner, shaft + turn],
    [
      [inner, shaft + turn * 0.45],
      [inner - turn * 0.45, shaft],
      [inner - turn, shaft],
    ],
    [shaft + turn, shaft],
    [
      [shaft + turn * 0.45, shaft],
      [shaft, shaft + turn * 0.45],
      [shaft, shaft + turn],
    ],
    [shaft, height],
  ];
}

/** Comes from below and turns to the right. */
function bentArrow({ width, height, share }: Sides): Step[] {
  const [shaft, head, neck, bend] = [share(1, 25_000), share(2, 25_000), share(3, 25_000), share(4, 43_750)];
  // The shaft is centred on the tip, which lies head below the top. At 100 by 100 it runs from
  // 12.5 to 37.5.
  const [upper, lower, inner] = [head - shaft / 2, head + shaft / 2, Math.max(0, bend - shaft)];
  return [
    [0, height],
    [0, upper + bend],
    [
      [0, upper + bend * 0.45],
      [bend * 0.45, upper],
      [bend, upper],
    ],
    [width - neck, upper],
    [width - neck, 0],
    [width, head],
    [width - neck, 2 * head],
    [width - neck, lower],
    [shaft + inner, lower],
    [
      [shaft + inner * 0.45, lower],
      [shaft, lower + inner * 0.45],
      [shaft, lower + inner],
    ],
    [shaft, height],
  ];
}

/**
 * The direction is for turned(). Outlines already described as they should appear, such as
 * bentUpArrow, have 'right', which changes nothing.
 */
const STRAIGHT: Readonly<Record<string, readonly [(sides: Sides) => readonly Step[], Direction]>> = {
  rightArrow: [arrow, 'right'],
  leftArrow: [arrow, 'left'],
  upArrow: [arrow, 'up'],
  downArrow: [arrow, 'down'],
  notchedRightArrow: [notchedArrow, 'right'],
  // Its stripes are left out.
  stripedRightArrow: [arrow, 'right'],
  leftRightArrow: [doubleArrow, 'right'],
  upDownArrow: [doubleArrow, 'down'],
  rightArrowCallout: [boxWithArrow, 'right'],
  leftArrowCallout: [boxWithArrow, 'left'],
  upArrowCallout: [boxWithArrow, 'up'],
  downArrowCallout: [boxWithArrow, 'down'],
  curvedRightArrow: [curvedArrow, 'right'],
  curvedLeftArrow: [curvedArrow, 'left'],
  curvedUpArrow: [curvedArrow, 'up'],
  curvedDownArrow: [curvedArrow, 'down'],
  bentUpArrow: [bentUpArrow, 'right'],
  bentArrow: [bentArrow, 'right'],
  uturnArrow: [turningArrow, 'right'],
  chevron: [
    ({ width, height, share }) => {
      const slope = Math.min(width, share(1, 50_000));
      return [
        [0, 0],
        [width - slope, 0],
        [width, height / 2],
        [width - slope, height],
        [0, height],
        [slope, height / 2],
      ];
    },
    'right',
  ],
  hexagon: [
    ({ width, height, share }) => {
      // At the limit of half the width, the upper and lower edges shrink to points and leave a
      // diamond.
      const slope = Math.min(width / 2, share(1, 25_000));
      return [
        [slope, 0],
        [width - slope, 0],
        [width, height / 2],
        [width - slope, height],
        [slope, height],
        [0, height / 2],
      ];
    },
    'right',
  ],
  parallelogram: [
    ({ width, height, share }) => {
      const slope = share(1, 25_000);
      return [
        [slope, 0],
        [width, 0],
        [width - slope, height],
        [0, height],
      ];
    },
    'right',
  ],
  trapezoid: [
    ({ width, height, share }) => {
      const slope = share(1, 25_000);
      return [
        [slope, 0],
        [width - slope, 0],
        [width, height],
        [0, height],
      ];
    },
    'right',
  ],
};

const ROUND: Readonly<Record<string, (sides: Sides) => string>> = {
  arc: (sides) => arc(sides, 0, sides.angle(1, 16_200_000), sides.angle(2, 0)),
  chord: (sides) => `${arc(sides, 0, sides.angle(1, 2_700_000), sides.angle(2, 16_200_000))} Z`,
  pie: (sides) =>
    `${arc(sides, 0, sides.angle(1, 0), sides.angle(2, 16_200_000))} L ${sides.width / 2} ${sides.height / 2} Z`,
  blockArc: (sides) => {
    // Usually the upper half, clockwise from left to right. The inner arc goes back the other way,
    // and its M becomes an L so that both edges form one closed band.
    const [from, to] = [sides.angle(1, 10_800_000), sides.angle(2, 0)];
    return `${arc(sides, 0, from, to)} ${arc(sides, sides.share(3, 25_000), to, from, true).replace('M', 'L')} Z`;
  },
  // The inner edges run the same way round as the outline. Otherwise they would cut a hole into it.
  cube: ({ width, height, share }) => {
    const depth = share(1, 25_000);
    const [right, bottom] = [width - depth, height - depth];
    const outline = `M 0 ${depth} L ${depth} 0 L ${width} 0 L ${width} ${bottom} L ${right} ${height} L 0 ${height} Z`;
    return `${outline} M 0 ${depth} L ${right} ${depth} L ${right} ${height} M ${width} 0 L ${right} ${depth}`;
  },
  can: ({ width, height, share }) => {
    // Half the height of the lid. The curves all turn clockwise, so the same text bulges up when
    // it runs to the right and down when it runs to the left.
    const lid = share(1, 25_000) / 2;
    const curve = `A ${width / 2} ${lid} 0 0 1`;
    const outline = `M 0 ${lid} ${curve} ${width} ${lid} L ${width} ${height - lid} ${curve} 0 ${height - lid} Z`;
    return `${outline} M ${width} ${lid} ${curve} 0 ${lid}`;
  },
  circularArrow: (sides) => roundArrow(sides, false),
  leftCircularArrow: (sides) => roundArrow(sides, true),
};

function roundArrow(sides: Sides, isBackward: boolean): string {
  const { share, angle } = sides;
  const [shaft, head] = [share(1, 12_500), share(5, 12_500)];
  const [to, from] = [angle(3, isBackward ? 1_142_319 : 20_457_681), angle(4, 10_800_000)];
  // The usual forward arrow ends at 20,457,681, and 1,142,319 more complete the turn, so its tip
  // is at the far right. The backward one gets there from the other side, ending at 0.
  const tip = to + angle(2, isBackward ? -1_142_319 : 1_142_319);
  const at = (inset: number, place: number) => `L ${onEllipse(sides, inset, place).join(' ')}`;
  return [
    arc(sides, head - shaft / 2, from, to, isBackward),
    at(0, to),
    at(head, tip),
    at(2 * head, to),
    arc(sides, head + shaft / 2, to, from, !isBackward).replace('M', 'L'),
    'Z',
  ].join(' ');
}

/** Follows the ellipse that lies so far within the shape, clockwise unless told otherwise. */
function arc(sides: Sides, inset: number, from: number, to: number, isBackward = false): string {
  const turn = 2 * Math.PI;
  // A remainder can be negative, hence the added turn: from 270° to 0° gives -270 + 360 = 90°.
  // Equal angles mean nearly the whole ellipse, because an arc whose ends coincide isn't drawn.
  const sweep = (((isBackward ? from - to : to - from) % turn) + turn) % turn || turn * 0.9999;
  const end = from + (isBackward ? -sweep : sweep);
  const radii = [sides.width / 2 - inset, sides.height / 2 - inset].map((radius) => Math.max(0, radius)).join(' ');
  const flags = `${Number(sweep > Math.PI)} ${Number(!isBackward)}`;
  return `M ${onEllipse(sides, inset, from).join(' ')} A ${radii} 0 ${flags} ${onEllipse(sides, inset, end).join(' ')}`;
}

/**
 * Stretches the angle before using it. With half axes of 100 and 50, 45° becomes about 63.4°,
 * which gives a point 44.7 to the right and 44.7 down, so it is seen at 45°.
 */
function onEllipse({ width, height }: Sides, inset: number, angle: number): Point {
  const [x, y] = [Math.max(0, width / 2 - inset), Math.max(0, height / 2 - inset)];
  // The angle is that which is seen, also in a flat ellipse.
  const place = Math.atan2(x * Math.sin(angle), y * Math.cos(angle));
  return [width / 2 + x * Math.cos(place), height / 2 + y * Math.sin(place)];
}

/*
 * Draws shapes as SVG pictures for CSS backgrounds and turns the colour elements of drawings into
 * CSS colours. drawShape chooses one SVG element for a look, surrounds it with a margin and hands
 * it to asPicture, which encodes the whole as a data URL. colorIn works separately: it resolves a
 * name through the theme and then wraps the result in nested color-mix calls. Nothing is kept
 * between calls.
 */
import { escapeHtml } from '../../shared/escape-html.ts';
import { childOf } from '../office/office-xml.ts';

/** The outlines and colours of shapes, for both kinds of drawings in Word files. */

/** In points. */
export interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface Look {
  /**
   * A key of OUTLINES or SAME, or a name that drawShape handles itself, such as roundRect, ellipse
   * or line. An unknown name gives a rectangle.
   */
  readonly outline: string;
  /** In units of its own. */
  readonly path?: { readonly commands: string; readonly width: number; readonly height: number } | undefined;
  readonly fill?: string | undefined;
  readonly line?: string | undefined;
  readonly lineWidth: number;
  /**
   * Arrowheads are drawn on lines, not on polygons or paths.
   */
  readonly hasStartArrow?: boolean;
  readonly hasEndArrow?: boolean;
  /** Whether a line rises from left to right. */
  readonly isFlipped?: boolean;
  readonly rotation?: number;
}

/** In percent of the width and the height. All other shapes are drawn as rectangles. */
const OUTLINES: Readonly<Record<string, string>> = {
  triangle: '50,0 100,100 0,100',
  rtTriangle: '0,0 100,100 0,100',
  diamond: '50,0 100,50 50,100 0,50',
  parallelogram: '25,0 100,0 75,100 0,100',
  trapezoid: '25,0 75,0 100,100 0,100',
  hexagon: '25,0 75,0 100,50 75,100 25,100 0,50',
  pentagon: '50,0 100,38 81,100 19,100 0,38',
  homePlate: '0,0 75,0 100,50 75,100 0,100',
  chevron: '0,0 75,0 100,50 75,100 0,100 25,50',
  rightArrow: '0,25 60,25 60,0 100,50 60,100 60,75 0,75',
  leftArrow: '100,25 40,25 40,0 0,50 40,100 40,75 100,75',
  downArrow: '25,0 75,0 75,60 100,60 50,100 0,60 25,60',
  upArrow: '25,100 75,100 75,40 100,40 50,0 0,40 25,40',
  leftRightArrow: '0,50 25,0 25,25 75,25 75,0 100,50 75,100 75,75 25,75 25,100',
  star5: '50,0 62,38 100,38 69,61 81,100 50,76 19,100 31,61 0,38 38,38',
};
/**
 * Looked up once, before the outline is chosen, so each value must be a name that drawShape draws
 * directly, not another alias.
 */
const SAME: Readonly<Record<string, string>> = {
  flowChartDecision: 'diamond',
  flowChartInputOutput: 'parallelogram',
  flowChartTerminator: 'roundRect',
  flowChartAlternateProcess: 'roundRect',
  flowChartConnector: 'ellipse',
};

/** The space around a shape for its line and arrowheads. */
export const AROUND = 6;

/**
 * The first match decides: a path, then an ellipse, a line or a polygon. Otherwise the rectangle
 * remains. The left and top of the box are not used, and the shape starts AROUND points inside the
 * picture.
 */
export function drawShape(look: Look, { width, height }: Box): string {
  const { fill = 'none', line = 'none', lineWidth, isFlipped } = look;
  const outline = SAME[look.outline] ?? look.outline;
  const arrow = (isShown: boolean | undefined, name: string) => (isShown ? ` marker-${name}="url(#arrow)"` : '');
  const paint = `fill="${escapeHtml(fill)}" stroke="${escapeHtml(line)}" stroke-width="${lineWidth}"`;
  // A triangle in a box of 200 by 80 gets the corners 100,0 200,80 0,80.
  const corners = OUTLINES[outline]?.replace(
    /([\d.]+),([\d.]+)/g,
    (_, x, y) => `${(x * width) / 100},${(y * height) / 100}`,
  );
  // The radius follows the shorter side: a box of 60 by 30 gets corners of 5.
  let shape = `<rect width="${width}" height="${height}" ${outline === 'roundRect' ? `rx="${Math.min(width, height) / 6}"` : ''} ${paint}/>`;
  if (look.path) {
    const { commands, width: across, height: down } = look.path;
    // A path 1000 units wide in a box of 100 is scaled by 0.1. Without non-scaling-stroke its line
    // would become ten times thinner, too. A width or height of 0 gives a scale of 1.
    const scale = `transform="scale(${width / across || 1} ${height / down || 1})" vector-effect="non-scaling-stroke"`;
    shape = `<path fill-rule="evenodd" d="${commands}" ${scale} ${paint}/>`;
  } else if (outline === 'ellipse') {
    shape = `<ellipse cx="${width / 2}" cy="${height / 2}" rx="${width / 2}" ry="${height / 2}" ${paint}/>`;
  } else if (/^line$|Connector\d/.test(outline)) {
    // In SVG, y grows downwards, so a rising line starts at the full height and ends at 0.
    const [from, to] = isFlipped ? [height, 0] : [0, height];
    const ends = arrow(look.hasStartArrow, 'start') + arrow(look.hasEndArrow, 'end');
    shape = `<line x2="${width}" y1="${from}" y2="${to}" ${paint}${ends}/>`;
  } else if (corners) shape = `<polygon points="${corners}" ${paint}/>`;
  // One marker serves both ends, because auto-start-reverse turns it around at the start of the
  // line.
  const marker = `<marker id="arrow" viewBox="0 0 10 10" refX="9" refY="5" markerWidth="6" markerHeight="6" orient="auto-start-reverse"><path d="M0 0L10 5L0 10z" fill="${escapeHtml(line)}"/></marker>`;
  return asPicture(
    `${marker}<g transform="translate(${AROUND} ${AROUND})">${shape}</g>`,
    width + 2 * AROUND,
    height + 2 * AROUND,
  );
}

/** Returns a picture as the value of a CSS background. */
export function asPicture(svg: string, width: number, height: number): string {
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}" preserveAspectRatio="none" font-family="sans-serif">${svg}</svg>`;
  // Encoding matters here: a bare quote would end the CSS string, and the # of a colour or of the
  // arrow's reference would start a fragment.
  return `url("data:image/svg+xml,${encodeURIComponent(picture)}") 0 0 / 100% 100%`;
}

/** For documents without a theme. */
const USUAL_THEME: Readonly<Record<string, string>> = {
  ...{ dk1: '000000', lt1: 'FFFFFF', dk2: '44546A', lt2: 'E7E6E6', accent1: '4472C4', accent2: 'ED7D31' },
  ...{ accent3: 'A5A5A5', accent4: 'FFC000', accent5: '5B9BD5', accent6: '70AD47' },
};

const THEME_NAMES: Readonly<Record<string, string>> = { tx1: 'dk1', bg1: 'lt1', tx2: 'dk2', bg2: 'lt2' };

/** Returns the colour inside an element such as `solidFill`. */
export function colorIn(element: Element | undefined, theme: Readonly<Record<string, string>>): string | undefined {
  const color = [...(element?.children ?? [])].find(({ localName }) => localName.endsWith('Clr'));
  if (!color) return undefined;
  const value = color.getAttribute('val') ?? '';
  const name = THEME_NAMES[value] ?? value;
  // The file's theme wins over the usual one. A system colour is in neither, so its lastClr is
  // used before the written value itself.
  const known = theme[name] ?? USUAL_THEME[name] ?? color.getAttribute('lastClr') ?? value;
  const base = /^[\da-f]{6}$/i.test(known) ? `#${known}` : known;
  // Shares are written in thousandths of a percent, so 75000 becomes 75. A missing one becomes
  // NaN, which fails the comparison in mix and leaves the colour unchanged.
  const share = (name: string) => Number(childOf(color, name)?.getAttribute('val') ?? Number.NaN) / 1_000;
  const [tint, shade, darker] = [share('tint'), share('shade'), share('lumMod')];
  const mix = (one: string, part: number, other: string) =>
    part >= 0 ? `color-mix(in srgb, ${one} ${part}%, ${other})` : one;
  // A lumMod of 40000 with a lumOff of 60000 gives 40% of the colour in white. The same lumMod
  // without lumOff mixes it with black. Transparency comes last, so that it applies to the
  // finished colour.
  const mixed = mix(mix(mix(base, tint, 'white'), shade, 'black'), darker, share('lumOff') > 0 ? 'white' : 'black');
  return mix(mixed, share('alpha'), 'transparent');
}

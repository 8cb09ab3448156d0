import { i18n } from '../../i18n/i18n.ts';
import { CHART_GROUND } from '../charts/chart-drawing.ts';
import { SHEET_FONTS } from '../office/office-fonts.ts';
import { HIGHLIGHT, INVISIBLE } from './slide-text.ts';

/** Arrowheads grow with their line. On lines thinner than this, in pixels, they stay the same. */
const THINNEST_ARROW_LINE = 2;
/**
 * The library draws medium arrowheads this many pixels long. In Office, they are three times as long as their line is
 * thick.
 */
const MEDIUM_ARROW = 8;
const ARROW_SHARE = 3;

/** The size of superscripts and subscripts, relative to the text beside them. */
const RAISED_SIZE = 0.66;

/** Used where no font is given, as in charts. */
const USUAL_FONTS = `Calibri, Carlito, ${SHEET_FONTS}`;

/** What would hide a chart's ground. */
const PAINTED = 'image, [fill]:not(text, tspan, [fill="none"]), [stroke]:not([stroke="none"])';

/** Corrects what the slide library gets wrong in a slide that it has drawn. */
export function mendDrawing(drawing: ParentNode): void {
  readFlipped(drawing);
  mendText(drawing);
  highlight(drawing);
  mendLines(drawing);
  lowerGrounds(drawing);
}

/** Text is never reflected along with its shape. */
function readFlipped(drawing: ParentNode): void {
  for (const shape of drawing.querySelectorAll('g[transform$="scale(-1, 1)"]')) {
    const [flip = ''] = /translate\([^)]*\) scale\(-1, 1\)$/.exec(shape.getAttribute('transform') ?? '') ?? [];
    for (const part of shape.children) {
      if (part.localName !== 'text' && !part.querySelector('text')) continue;
      part.setAttribute('transform', `${flip} ${part.getAttribute('transform') ?? ''}`);
    }
  }
}

function mendText(drawing: ParentNode): void {
  for (const text of drawing.querySelectorAll('text:not([font-family])')) text.setAttribute('font-family', USUAL_FONTS);
  for (const place of drawing.querySelectorAll('text')) {
    // The library writes this in place of a picture that it can't draw.
    if (!/^\[(?:EMF|WMF)\]$/.test(place.textContent ?? '')) continue;
    const note = document.createElementNS('http://www.w3.org/2000/svg', 'title');
    note.textContent = i18n.t('office.notDrawn');
    place.parentElement?.prepend(note);
    // Most such pictures are transparent, and text below them can still be read.
    place.parentElement?.querySelector('rect')?.setAttribute('fill-opacity', '0.5');
  }
  for (const mark of drawing.querySelectorAll('tspan')) {
    if (mark.textContent === INVISIBLE && mark.nextElementSibling?.hasAttribute('dy') === false) {
      mark.nextElementSibling.removeAttribute('x');
    }
  }
  for (const mark of drawing.querySelectorAll('tspan:not([font-size])')) {
    // A list marker has the size and the colour of its text.
    const text = mark.nextElementSibling;
    for (const name of ['font-size', 'fill']) {
      const value = text?.getAttribute(name);
      if (value && !mark.hasAttribute(name)) mark.setAttribute(name, value);
    }
    const isHighlighted = mark.getAttribute('font-family')?.includes(HIGHLIGHT) && text?.hasAttribute('font-size');
    if (isHighlighted) mark.removeAttribute('font-family');
  }
  for (const text of drawing.querySelectorAll('tspan[baseline-shift]')) {
    const [, size, unit] = /^([\d.]+)(\D*)$/.exec(text.getAttribute('font-size') ?? '') ?? [];
    if (size) text.setAttribute('font-size', `${Number(size) * RAISED_SIZE}${unit}`);
  }
}

/** Draws the colour behind highlighted text, which is often black on a black slide. */
function highlight(drawing: ParentNode): void {
  const marked = [...drawing.querySelectorAll<SVGTSpanElement>(`tspan[font-family*="${HIGHLIGHT}"]`)];
  const colors = marked.map((words) => {
    const [start = '', end = ''] = words.getAttribute('font-family')?.split(HIGHLIGHT) ?? [];
    const color = /^#?[\da-f]{6}/i.exec(end)?.[0] ?? '';
    words.setAttribute('font-family', start + end.slice(color.length));
    return color.replace(/^#?/, '#');
  });
  for (const [index, words] of marked.entries()) {
    const text = words.closest('text');
    if (!text || words.getNumberOfChars() === 0) continue;
    const { x, y, height } = words.getExtentOfChar(0);
    const ground = document.createElementNS('http://www.w3.org/2000/svg', 'rect');
    const place = { x, y, width: words.getComputedTextLength(), height, fill: colors[index] };
    for (const [name, value] of Object.entries(place)) ground.setAttribute(name, String(value));
    ground.setAttribute('transform', text.getAttribute('transform') ?? '');
    text.before(ground);
  }
}

/** Text and tables may stand below a chart that has no ground of its own. Its ground is laid below the text. */
function lowerGrounds(drawing: ParentNode): void {
  for (const ground of drawing.querySelectorAll(`.${CHART_GROUND}`)) {
    const chart = ground.closest('svg > g');
    let lower = chart;
    while (lower?.previousElementSibling?.matches('g') && !lower.previousElementSibling.querySelector(PAINTED)) {
      lower = lower.previousElementSibling;
    }
    if (!chart || lower === chart) continue;
    const place = chart.cloneNode() as Element;
    const scale = ground.parentElement?.cloneNode() as Element;
    scale.append(ground);
    place.append(scale);
    lower?.before(place);
  }
}

function mendLines(drawing: ParentNode): void {
  for (const shape of drawing.querySelectorAll<SVGGElement>('g[filter]')) {
    // A shadow is measured by its shape. Browsers would leave out a level line that has one.
    const { width, height } = shape.getBBox();
    if (width === 0 || height === 0) shape.removeAttribute('filter');
  }
  // Freehand shapes are drawn in their own units, which also scales their lines.
  for (const path of drawing.querySelectorAll('path[transform^="scale("]')) {
    // The paths of one shape share the line of their group.
    const width = path.closest('[stroke-width]')?.getAttribute('stroke-width');
    if (!width) continue;
    const [x = 1, y = x] = (path.getAttribute('transform')?.match(/[\d.e-]+/g) ?? []).map(Number).filter(Boolean);
    path.setAttribute('stroke-width', String(Number(width) / Math.sqrt(x * y)));
  }
  for (const line of drawing.querySelectorAll('[marker-start], [marker-end]')) {
    const thickness = Math.max(THINNEST_ARROW_LINE, Number(line.getAttribute('stroke-width') ?? 1));
    for (const end of ['marker-start', 'marker-end']) {
      const [, id] = /#([^)]+)/.exec(line.getAttribute(end) ?? '') ?? [];
      const marker = id && drawing.querySelector(`[id="${CSS.escape(id)}"]`);
      if (!marker) continue;
      const [width, height] = ['markerWidth', 'markerHeight'].map((name) => Number(marker.getAttribute(name)));
      const factor = (thickness * ARROW_SHARE) / MEDIUM_ARROW;
      marker.setAttribute('viewBox', `0 0 ${width} ${height}`);
      marker.setAttribute('markerWidth', String((width ?? 0) * factor));
      marker.setAttribute('markerHeight', String((height ?? 0) * factor));
      // Otherwise the arrowhead at the beginning would point along the line.
      marker.setAttribute('orient', 'auto-start-reverse');
    }
  }
}

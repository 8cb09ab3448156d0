import { i18n } from '../i18n/i18n.ts';
import { SHEET_FONTS } from './sheet-heights.ts';

/** Arrowheads grow with their line; on thin ones they are as large as on this one, in pixels. */
const THINNEST_ARROW_LINE = 2;
/** What the library draws of medium size is so many pixels long, and three times as long as its line is thick in Office. */
const MEDIUM_ARROW = 8;
const ARROW_SHARE = 3;

/** Of small letters above or below the line, against those beside them. */
const RAISED_SIZE = 0.66;

/** Where nothing else is said, as in charts. */
const USUAL_FONTS = `Calibri, Carlito, ${SHEET_FONTS}`;

/** The signs that lists are marked with, in fonts that only some computers have. */
const SYMBOLS: Readonly<Record<string, string>> = {
  l: '●',
  n: '■',
  q: '❑',
  v: '❖',
  ü: '✓',
  Ø: '➢',
  '§': '▪',
  à: '➔',
  è: '➔',
  '·': '•',
};

/** Puts right what the slide library gets wrong in a slide that it drew. */
export function mendDrawing(drawing: ParentNode): void {
  mendText(drawing);
  mendLines(drawing);
}

function mendText(drawing: ParentNode): void {
  for (const text of drawing.querySelectorAll('text:not([font-family])')) text.setAttribute('font-family', USUAL_FONTS);
  for (const place of drawing.querySelectorAll('text')) {
    // Stands where a picture can't be drawn.
    if (!/^\[(?:EMF|WMF)\]$/.test(place.textContent ?? '')) continue;
    const note = document.createElementNS('http://www.w3.org/2000/svg', 'title');
    note.textContent = i18n.t('office.notDrawn');
    place.parentElement?.prepend(note);
  }
  for (const mark of drawing.querySelectorAll('tspan:not([font-size])')) {
    // The mark of a list is as large as its text, and of the same colour.
    const text = mark.nextElementSibling;
    for (const name of ['font-size', 'fill']) {
      const value = text?.getAttribute(name);
      if (value && !mark.hasAttribute(name)) mark.setAttribute(name, value);
    }
  }
  for (const mark of drawing.querySelectorAll('tspan[font-family*="Wingdings"], tspan[font-family*="Symbol"]')) {
    const letter = mark.textContent?.replace(/[\uf000-\uf0ff]/, (sign) =>
      String.fromCharCode(sign.charCodeAt(0) & 0xff),
    );
    const symbol = SYMBOLS[letter ?? ''];
    if (!symbol) continue;
    mark.textContent = symbol;
    mark.setAttribute('font-family', 'sans-serif');
  }
  for (const text of drawing.querySelectorAll('tspan[baseline-shift]')) {
    const [, size, unit] = /^([\d.]+)(\D*)$/.exec(text.getAttribute('font-size') ?? '') ?? [];
    if (size) text.setAttribute('font-size', `${Number(size) * RAISED_SIZE}${unit}`);
  }
}

function mendLines(drawing: ParentNode): void {
  // Freehand shapes are drawn in their own units, and their lines with them.
  for (const path of drawing.querySelectorAll('path[transform^="scale("][stroke-width]')) {
    const [x = 1, y = x] = (path.getAttribute('transform')?.match(/[\d.e-]+/g) ?? []).map(Number).filter(Boolean);
    path.setAttribute('stroke-width', String(Number(path.getAttribute('stroke-width')) / Math.sqrt(x * y)));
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
      // The library lets the one at the beginning point along the line.
      marker.setAttribute('orient', 'auto-start-reverse');
    }
  }
}

/*
 * Waits until the map is drawn, checks that the picture isn't blank, and composes a PNG of the map
 * with legend, layer list and description below it. The height of each block is measured before
 * the final canvas is created, because resizing a canvas erases it. All layout is in CSS pixels,
 * and one scale on the final context turns it into the pixels of the map's canvas. Drawing
 * functions share that context and set the font and colours they need themselves.
 */
import type { Map as LibraryMap } from 'maplibre-gl';
import type { GeoScene } from '../../contracts/geo.ts';
import type { GeoLayer } from '../../contracts/geo-layers.ts';
import { i18n } from '../i18n/i18n.ts';
import { type LegendSection, layerMark, legendOf, markWidth } from './legend.ts';

/** Pictures of the map for reports and for the agent, with its legend, layers and description. */

/** Large layers take time. The agent waits slightly longer than this. */
const RENDER_LIMIT_MS = 50_000;
/**
 * The map is shrunk to 16 by 16, so only 256 pixels have to be examined.
 */
const PROBE_SIZE = 16;

/**
 * This and the sizes below are CSS pixels, whatever the pixel density of the map.
 */
const MARGIN = 13;
const MOST_COLUMNS = 3;
const COLUMN_GAP = 12;
const ROW_HEIGHT = 28;
const LINE_HEIGHT = 18;

/**
 * Height of a legend row with one line of text. Each further line adds KEY_LINE, and KEY_GAP lies
 * between mark and label.
 */
const KEY_ROW = 17;
const KEY_LINE = 14;
const KEY_GAP = 8;

/** Runs `capture` once the map has drawn all its data. */
export function waitForMapRender<Result>(
  map: LibraryMap,
  capture: () => Result,
  limitMs = RENDER_LIMIT_MS,
): Promise<Result> {
  // The first of idle, a failure event or the timeout decides. The capture runs inside the idle
  // handler and not after the promise, because a WebGL canvas can lose its pixels once the browser
  // has shown the frame.
  return new Promise((resolve, reject) => {
    // Returns a function, so that the same helper serves as event listener and as timer callback.
    const fail = (message: string) => () => settle(() => reject(new Error(message)));
    const endings = [
      map.on('idle', () => settle(() => resolve(capture()))),
      map.on('remove', fail('Map was closed before screenshot capture')),
      map.on('error', fail('Map resources failed to load; retry the screenshot after the map is ready')),
      map.on('webglcontextlost', fail('Map graphics context was lost; reopen the map and retry')),
    ];
    const timer = setTimeout(fail('Map rendering timed out; wait for the map to load and retry'), limitMs);

    // Removes the timer and all listeners before the outcome runs, so no second ending can follow.
    // If the capture throws, the promise is rejected instead of staying open.
    function settle(outcome: () => void): void {
      clearTimeout(timer);
      for (const { unsubscribe } of endings) unsubscribe();
      try {
        outcome();
      } catch (cause) {
        reject(cause);
      }
    }

    try {
      // Comes after the listeners and the timer, which settle needs. The repaint makes a map that
      // is already at rest fire idle again; without it the wait would end in the timeout.
      map.resize();
      map.triggerRepaint();
    } catch (cause) {
      settle(() => reject(cause));
    }
  });
}

/**
 * Throws if the picture is empty, fully transparent, or entirely black or entirely white.
 */
export function assertMapNotBlank(canvas: HTMLCanvasElement): void {
  // Has to come first, since drawImage throws its own, less helpful error for a canvas without
  // width or height.
  if (canvas.width === 0 || canvas.height === 0) {
    throw new Error('Map screenshot has no dimensions; reopen the map and retry');
  }
  const context = newContext(PROBE_SIZE, PROBE_SIZE);
  context.drawImage(canvas, 0, 0, PROBE_SIZE, PROBE_SIZE);
  const { data } = context.getImageData(0, 0, PROBE_SIZE, PROBE_SIZE);
  // Four bytes make a pixel, so the 1024 bytes become 256 views of red, green, blue and alpha.
  // They share the buffer and copy nothing.
  const pixels = Array.from({ length: data.length / 4 }, (_, index) => data.subarray(index * 4, index * 4 + 4));
  // All pixels must have the same level in all three colours: a mix of black and white passes, and
  // so does a white picture with a single channel at 254.
  const isBlank =
    pixels.every(([, , , alpha]) => alpha === 0) ||
    [0, 255].some((level) => pixels.every((pixel) => pixel.subarray(0, 3).every((channel) => channel === level)));
  if (isBlank) throw new Error('Map screenshot is blank; wait for the map to render and retry');
}

/**
 * Values ready for a canvas, which can't resolve CSS variables itself. The last two belong to the
 * checkbox of a shown layer: its tick and the box behind it.
 */
interface Colors {
  readonly font: string;
  readonly surface: string;
  readonly border: string;
  readonly primary: string;
  readonly secondary: string;
  readonly tertiary: string;
  readonly tick: string;
  readonly ticked: string;
}

/**
 * Returns the picture as a PNG data URL. From top to bottom it holds the map, the legend, the
 * layer list and the description; a block without content takes no height.
 */
export function composeMapScreenshot(
  canvas: HTMLCanvasElement,
  container: HTMLElement,
  scene: GeoScene,
  visibilityOverrides: ReadonlyMap<string, boolean>,
): string {
  // The client size is 0 for a canvas that isn't laid out; its pixel size then serves instead.
  const width = canvas.clientWidth || canvas.width;
  const height = canvas.clientHeight || canvas.height;
  // A canvas 1600 pixels wide that is shown at 800 gives a ratio of 2.
  const ratio = canvas.width / Math.max(1, width);
  const colors = colorsOf(container);
  // An override by the user wins; otherwise only an explicit false hides the layer, as in the
  // panel.
  const isVisible = ({ id, visible }: GeoLayer) => visibilityOverrides.get(id) ?? visible !== false;

  // Last layer first, in the same order as the list in the panel.
  const layers = scene.layers.toReversed();
  // No layers still give one column, because the legend uses the columns too, and five layers give
  // three. At a width of 800, three columns are (800 - 26 - 24) / 3 = 250 wide.
  const columns = Math.max(1, Math.min(MOST_COLUMNS, layers.length));
  const columnWidth = (width - 2 * MARGIN - (columns - 1) * COLUMN_GAP) / columns;
  const measuring = newContext(1, 1);
  const sections = legendOf(scene, isVisible);
  // Runs the real drawing code on a canvas of one pixel just to learn the height, so measuring and
  // drawing can't disagree.
  const keyHeight = drawKey(measuring, sections, { top: 0, columns, columnWidth }, colors);
  // Five layers in three columns need two rows, so 2 * 28 + 12 = 68.
  const listHeight = layers.length > 0 ? ROW_HEIGHT * Math.ceil(layers.length / columns) + 12 : 0;
  // Set after drawKey, which leaves its own font behind, since wrapping depends on the font.
  measuring.font = `11px ${colors.font}`;
  const lines = wrapped(measuring, scene.metadata.description ?? '', Math.max(1, width - 2 * MARGIN));
  const textHeight = lines.length > 0 ? LINE_HEIGHT * lines.length + 14 : 0;

  const listTop = height + keyHeight;
  const textTop = listTop + listHeight;
  // Rounded up, so that a fraction of a pixel doesn't cut off the last row.
  const context = newContext(canvas.width, Math.ceil((textTop + textHeight) * ratio));
  context.scale(ratio, ratio);
  context.drawImage(canvas, 0, 0, width, height);
  drawMapNotes(context, container, width, height);
  // Covers only the part below the map, and must come before anything that is drawn there.
  context.fillStyle = colors.surface;
  context.fillRect(0, height, width, textTop + textHeight - height);
  if (sections.length > 0) separate(context, height, width, colors);
  drawKey(context, sections, { top: height, columns, columnWidth }, colors);
  if (layers.length > 0) separate(context, listTop, width, colors);
  for (const [index, layer] of layers.entries()) {
    // Fills row by row: with three columns, index 4 lands in the second column of the second row.
    const x = MARGIN + (index % columns) * (columnWidth + COLUMN_GAP);
    const y = listTop + 6 + ROW_HEIGHT * Math.floor(index / columns);
    drawLayer(context, layer, isVisible(layer), { x, y, width: columnWidth }, colors);
  }
  if (lines.length > 0) separate(context, textTop, width, colors);
  // The layer rows changed the font, so the one used for wrapping is set again; otherwise lines
  // could overrun the margin.
  context.font = `11px ${colors.font}`;
  context.fillStyle = colors.secondary;
  for (const [index, line] of lines.entries()) context.fillText(line, MARGIN, textTop + 19 + LINE_HEIGHT * index);
  return context.canvas.toDataURL('image/png');
}

/**
 * Draws one entry of the list: checkbox, colour mark, title, and the type name at the right edge.
 * A layer without a title shows its id.
 */
function drawLayer(
  context: CanvasRenderingContext2D,
  layer: GeoLayer,
  isVisible: boolean,
  { x, y, width }: { readonly x: number; readonly y: number; readonly width: number },
  colors: Colors,
): void {
  const { id, title = id, type } = layer;
  context.fillStyle = isVisible ? colors.ticked : colors.surface;
  context.fillRect(x + 1, y + 8, 11, 11);
  context.beginPath();
  // A shown layer gets a tick on a filled box, a hidden one just an outline. The half pixels keep
  // the thin outline sharp.
  if (isVisible) {
    context.moveTo(x + 3.5, y + 13.5);
    context.lineTo(x + 6, y + 16);
    context.lineTo(x + 10, y + 11);
  } else {
    context.rect(x + 1.5, y + 8.5, 10, 10);
  }
  context.strokeStyle = isVisible ? colors.tick : colors.tertiary;
  context.lineWidth = isVisible ? 1.5 : 1;
  context.stroke();

  context.globalAlpha = isVisible ? 1 : 0.35;
  drawLayerMark(context, layer, { x: x + 18, middle: y + 13.5 }, colors);
  // Reset at once, because only the mark is faded; hidden text gets a paler colour instead.
  context.globalAlpha = 1;

  const typeName = i18n.t(`geo.type.${type}`);
  context.font = `10px ${colors.font}`;
  context.fillStyle = colors.tertiary;
  // Measured in the smaller font before it changes. The title gets the rest: with a width of 250
  // and a type name of 40, 250 - 40 - 48 = 162, where 48 is its offset of 38 and a gap of 10.
  const typeWidth = context.measureText(typeName).width;
  context.fillText(typeName, x + width - typeWidth, y + 18);
  context.font = `11px ${colors.font}`;
  context.fillStyle = isVisible ? colors.primary : colors.tertiary;
  context.fillText(shortened(context, title, Math.max(1, width - typeWidth - 48)), x + 38, y + 18);
}

/** Draws the colours of a layer as the list beside the map does. */
function drawLayerMark(
  context: CanvasRenderingContext2D,
  layer: GeoLayer,
  { x, middle }: { readonly x: number; readonly middle: number },
  { tertiary }: Colors,
): void {
  const { mark, colors } = layerMark(layer);
  const [width, height] = { circle: [10, 10], line: [14, 4], fill: [14, 10] }[mark] as [number, number];
  // Centres the mark in a slot 14 wide, so a circle starts 2 further right and the titles still
  // line up.
  const left = x + (14 - width) / 2;
  // A clip can only be taken back by restoring the saved state; without that, everything drawn
  // later would be cut to this mark.
  context.save();
  context.beginPath();
  context.roundRect(left, middle - height / 2, width, height, mark === 'circle' ? 5 : 2);
  context.clip();
  // Puts the colours side by side as equal stripes: two colours in a line mark are 7 wide each.
  for (const [index, color] of colors.entries()) {
    context.fillStyle = color;
    context.fillRect(left + (index * width) / colors.length, middle - height / 2, width / colors.length, height);
  }
  // Makes a colour visible that is as light as the background.
  context.strokeStyle = tertiary;
  // The clip still applies and hides the outer half of this outline, so it doesn't enlarge the
  // mark.
  context.lineWidth = 1;
  context.stroke();
  context.restore();
}

/** Draws the legend, putting each section into the shortest column. Returns the height that it takes. */
function drawKey(
  context: CanvasRenderingContext2D,
  sections: readonly LegendSection[],
  { top, columns, columnWidth }: { readonly top: number; readonly columns: number; readonly columnWidth: number },
  colors: Colors,
): number {
  // Height used so far in each column, counted from the top of the legend.
  const heights = Array.from({ length: columns }, () => 0);
  let column = 0;
  let former: string | undefined;
  for (const section of sections) {
    const { layerId, title, mark, classes } = section;
    const indent = markWidth(section) + KEY_GAP;
    // Keep a layer's sections together.
    if (layerId !== former) column = heights.indexOf(Math.min(...heights));
    // The shortest column is looked up only when the layer changes. Heights of 40, 0 and 20 pick
    // the second column, and a tie picks the leftmost.
    former = layerId;
    const x = MARGIN + column * (columnWidth + COLUMN_GAP);
    let y = top + 8 + (heights[column] ?? 0);
    if (title) {
      context.font = `600 11px ${colors.font}`;
      context.fillStyle = colors.primary;
      const lines = wrapped(context, title, columnWidth);
      for (const [index, line] of lines.entries()) context.fillText(line, x, y + 12 + KEY_LINE * index);
      y += KEY_ROW + KEY_LINE * (lines.length - 1);
    }
    context.font = `11px ${colors.font}`;
    for (const entry of classes) {
      const lines = wrapped(context, entry.label, columnWidth - indent);
      const below = KEY_LINE * (lines.length - 1);
      // A circle of size 30 makes its row 33 high, while a size of 8 leaves it at 17. Fill
      // swatches have a fixed size, so only the text counts.
      const rowHeight = Math.max(KEY_ROW + below, mark === 'fill' ? 0 : entry.size + 3);
      const middle = y + rowHeight / 2;
      drawMark(context, mark, entry, { x, middle, width: markWidth(section) }, colors);
      context.fillStyle = colors.secondary;
      // Moves the first baseline up by half of the extra lines, which centres the label on the
      // mark: two lines stand 7 above and 7 below the place of a single one.
      const first = middle + 3.5 - below / 2;
      for (const [index, line] of lines.entries()) context.fillText(line, x + indent, first + KEY_LINE * index);
      y += rowHeight;
    }
    // Takes off the start offset and adds a gap of 6. The result doesn't depend on top, so the
    // height measured at 0 also holds at the real position.
    heights[column] = y + 6 - top - 8;
  }
  return sections.length > 0 ? Math.max(...heights) + 10 : 0;
}

/** Draws the scale and the basemap's attribution, which are separate elements above the map. */
function drawMapNotes(context: CanvasRenderingContext2D, container: HTMLElement, width: number, height: number): void {
  const scale = container.querySelector<HTMLElement>('.maplibregl-ctrl-scale');
  const source = container.querySelector('.maplibregl-ctrl-attrib-inner')?.textContent;
  context.font = '10px sans-serif';
  if (scale) {
    context.fillStyle = 'rgba(255, 255, 255, 0.75)';
    context.fillRect(10.5, height - 27, scale.offsetWidth, 16.5);
    context.beginPath();
    context.moveTo(10.5, height - 17);
    context.lineTo(10.5, height - 10.5);
    context.lineTo(10.5 + scale.offsetWidth, height - 10.5);
    context.lineTo(10.5 + scale.offsetWidth, height - 17);
    // Sets both styles, as the scale's text below is filled in the colour of its line.
    context.strokeStyle = context.fillStyle = '#475569';
    context.lineWidth = 2;
    context.stroke();
    context.fillText(scale.textContent, 16, height - 15);
  }
  // A missing or empty attribution draws nothing, not even its pale background.
  if (!source) return;
  // Right-aligned with 8 to spare: at a width of 800, a text of 200 starts at 592 and its
  // background at 588.
  const from = width - context.measureText(source).width - 8;
  context.fillStyle = 'rgba(255, 255, 255, 0.75)';
  context.fillRect(from - 4, height - 16, width - from + 4, 16);
  context.fillStyle = '#334155';
  context.fillText(source, from, height - 5);
}

/**
 * Repeats the shapes of the legend sample on the page, so changes to one have to be made in the
 * other.
 */
function drawMark(
  context: CanvasRenderingContext2D,
  mark: LegendSection['mark'],
  { color, size }: LegendSection['classes'][number],
  { x, middle, width }: { readonly x: number; readonly middle: number; readonly width: number },
  { border }: Colors,
): void {
  context.fillStyle = color;
  context.beginPath();
  if (mark === 'circle') context.arc(x + width / 2, middle, size / 2, 0, 2 * Math.PI);
  else if (mark === 'line') {
    context.roundRect(x, middle - size / 2, width, size, Math.min(size, width) / 2);
  } else {
    // The outline is drawn before the fill, which then covers its inner half and leaves a border
    // of 1 around the swatch.
    context.roundRect(x + 3, middle - 5.5, 16, 11, 2);
    context.strokeStyle = border;
    context.lineWidth = 2;
    context.stroke();
  }
  context.fill();
}

/**
 * Draws a dividing line across the picture. The half pixel centres it on one pixel row; on a whole
 * number it would blur over two.
 */
function separate(context: CanvasRenderingContext2D, y: number, width: number, { border }: Colors): void {
  context.beginPath();
  context.moveTo(0, y + 0.5);
  context.lineTo(width, y + 0.5);
  context.strokeStyle = border;
  context.lineWidth = 1;
  context.stroke();
}

/**
 * Cuts the text to fit the context's current font, which the caller has to set first. It goes by
 * whole code points, so surrogate pairs aren't split, and returns the ellipsis alone if nothing
 * else fits.
 */
function shortened(context: CanvasRenderingContext2D, text: string, width: number): string {
  if (context.measureText(text).width <= width) return text;
  let kept = '';
  for (const character of text) {
    if (context.measureText(`${kept}${character}…`).width > width) break;
    kept += character;
  }
  return `${kept}…`;
}

/** What stays on one line if it fits: Latin words with what follows them, or single Chinese signs. */
const WORD_OR_SIGN = /[^\s\p{Script=Han}]+\s?|./gu;

/**
 * Breaks text into lines for the context's current font. Empty text gives no lines at all, while
 * an empty paragraph within a text gives one blank line.
 */
function wrapped(context: CanvasRenderingContext2D, text: string, width: number): string[] {
  if (text === '') return [];
  return text
    .replaceAll('\t', '  ')
    .split('\n')
    .flatMap((paragraph) => {
      const lines = [''];
      let used = 0;
      const widthOf = (part: string) => context.measureText(part).width;
      const words = paragraph.match(WORD_OR_SIGN) ?? [];
      // A word that is wider than a whole line is split into characters; other words stay in one
      // piece.
      for (const part of words.flatMap((word) => (widthOf(word) > width ? [...word] : word))) {
        // The space after a word doesn't count: with a width of 100 and 70 used, a word of 28 plus
        // a space of 4 still fits. Something must already be on the line, so a single sign that is
        // too wide causes no empty line before it.
        if (used > 0 && used + widthOf(part.trimEnd()) > width) {
          lines.push('');
          used = 0;
        }
        lines.push(lines.pop() + part);
        used += widthOf(part);
      }
      return lines;
    });
}

/**
 * Reads the colours in force at the container, so the picture follows the page's theme. An unset
 * variable reads as an empty string and gives way to the fixed value.
 */
function colorsOf(container: HTMLElement): Colors {
  const style = getComputedStyle(container);
  const read = (name: string, otherwise: string) => style.getPropertyValue(name).trim() || otherwise;
  return {
    font: read('--oq-font-ui', 'sans-serif'),
    surface: read('--surface-default', '#fbfbfa'),
    border: read('--border-default', 'rgba(36, 36, 36, 0.075)'),
    primary: read('--text-primary', '#242424'),
    secondary: read('--text-secondary', '#66635f'),
    tertiary: read('--text-tertiary', '#96918b'),
    ticked: read('--interactive-primary-bg', '#a85a3a'),
    tick: read('--interactive-primary-fg', '#ffffff'),
  };
}

/**
 * Creates a canvas that is never added to the page. Callers can rely on a context, because a
 * browser that gives none leads to an error here.
 */
function newContext(width: number, height: number): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Screenshot canvas is unavailable');
  return context;
}

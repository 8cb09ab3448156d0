/*
 * Turns image names into pictures for the map. `setLayers` registers each layer's chart under a
 * name prefix. When the map lacks an image, it passes the name to `addImage`, which finds the
 * chart by that prefix, reads the state and the percentages from the rest, and adds the finished
 * drawing. Names that match no registered chart are ignored, so `setLayers` has to run before the
 * map asks for a layer's images.
 */
import type { Map as LibraryMap } from 'maplibre-gl';
import type { GeoChart, GeoLayer } from '../../contracts/geo-layers.ts';
import { CHART_IMAGE_PREFIX } from './map-layers.ts';
import { drawableColor } from './visual-values.ts';

const PIXEL_RATIO = 2;
const HIGHLIGHT = '#0f766e';
/**
 * Canvas angles start at three o'clock and grow clockwise, so a quarter turn back is twelve
 * o'clock.
 */
const TOP = -Math.PI / 2;
const FULL = 2 * Math.PI;

/** Draws a scene's small charts when the map first needs them, and each distinct one only once. */
export class ChartImages {
  private readonly map: LibraryMap;
  /** By the prefix of the layer's image names. */
  private readonly charts = new Map<string, GeoChart>();

  constructor(map: LibraryMap) {
    this.map = map;
    map.setMissingStyleImageResolver((name) => this.addImage(name));
  }

  /** Removes the images of earlier layers, so that a changed chart never shows an old one. */
  setLayers(layers: readonly GeoLayer[]): void {
    for (const name of this.map.listImages()) {
      if (name.startsWith(CHART_IMAGE_PREFIX)) this.map.removeImage(name);
    }
    this.charts.clear();
    for (const { id, chart } of layers) {
      if (chart) this.charts.set(`${CHART_IMAGE_PREFIX}${id}:`, chart);
    }
  }

  destroy(): void {
    this.map.setMissingStyleImageResolver(null);
    this.charts.clear();
  }

  /**
   * For a layer `a`, the name may continue after CHART_IMAGE_PREFIX with `a:normal:30_70`, which
   * gives the values 30 and 70. The prefix ends at the first colon, so a layer whose id contains
   * one would never be found.
   */
  private addImage(name: string): void {
    const prefix = name.slice(0, name.indexOf(':') + 1);
    const chart = this.charts.get(prefix);
    if (!chart || this.map.hasImage(name)) return;
    const [state, shares] = name.slice(prefix.length).split(':');
    const values = shares?.split('_').map(Number) ?? [];
    // Without shares the list is empty and passes `every`, so an `active` name needs none; `30_x`
    // gives NaN and is refused.
    if ((state !== 'normal' && state !== 'active') || !values.every(Number.isFinite)) return;
    const image = drawOnChart(chart, (context) => {
      if (state === 'active') drawMark(context, chart);
      else if (chart.type === 'bar') drawBar(context, chart, values[0] ?? 0);
      else drawRound(context, chart, values);
    });
    this.map.addImage(name, image, { pixelRatio: PIXEL_RATIO });
  }
}

function drawOnChart(chart: GeoChart, draw: (context: CanvasRenderingContext2D) => void): ImageData {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = Math.round(chart.size * PIXEL_RATIO);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas 2D context is unavailable');
  // A chart of size 40 gets 80 × 80 pixels, while the drawing code keeps counting from 0 to 40.
  context.scale(PIXEL_RATIO, PIXEL_RATIO);
  draw(context);
  return context.getImageData(0, 0, canvas.width, canvas.height);
}

/** Draws the mark only around the chart, because it lies above the number in the chart. */
function drawMark(context: CanvasRenderingContext2D, { size, type }: GeoChart): void {
  context.beginPath();
  if (type === 'bar') {
    const { left, width, height } = barFrame(size);
    context.rect(left - 1, 2, width + 2, height + 2);
  } else context.arc(size / 2, size / 2, size / 2 - 1.5, 0, FULL);
  stroke(context, HIGHLIGHT, 3);
}

/** Here and below, `values` are percentages. */
function drawRound(context: CanvasRenderingContext2D, chart: GeoChart, values: readonly number[]) {
  const { size, type } = chart;
  const center = size / 2;
  const radius = center - 2;
  const arc = (distance: number, from = 0, to = FULL) => {
    context.beginPath();
    context.arc(center, center, distance, from, to);
  };
  const disc = (distance: number) => {
    arc(distance);
    context.fillStyle = '#ffffff';
    context.fill();
  };

  disc(radius + 1);
  // A single value in a donut is progress along a ring; otherwise the values are shares of a
  // whole. At size 40 the ring is 6.4 wide and centred on radius 14.8, so its outer edge is at 18.
  if (type === 'donut' && values.length === 1) {
    const [value = 0] = values;
    const width = Math.max(4, 0.16 * size);
    arc(radius - width / 2);
    stroke(context, trackColor(chart), width);
    arc(radius - width / 2, TOP, TOP + (FULL * Math.min(100, value)) / 100);
    context.lineCap = 'round';
    // With round ends, even an arc of no length could leave a dot.
    if (value > 0) stroke(context, colorOf(chart, 0), width);
  } else {
    drawWedges(context, chart, values, center, radius);
    if (type === 'donut') disc(0.54 * radius);
    arc(radius);
    stroke(context, '#ffffff', 1.5);
  }
}

function drawWedges(
  context: CanvasRenderingContext2D,
  chart: GeoChart,
  values: readonly number[],
  center: number,
  radius: number,
) {
  // Shares needn't add up to 100: 30 and 30 give two halves. A zero is skipped but keeps its place
  // in the colours, and if all are zero, nothing is divided.
  const total = values.reduce((sum, value) => sum + value, 0);
  let from = TOP;
  for (const [index, value] of values.entries()) {
    if (value <= 0) continue;
    const to = from + (FULL * value) / total;
    context.beginPath();
    context.moveTo(center, center);
    context.arc(center, center, radius, from, to);
    context.closePath();
    context.fillStyle = colorOf(chart, index);
    context.fill();
    from = to;
  }
}

function barFrame(size: number) {
  const width = Math.max(8, 0.38 * size);
  return { left: (size - width) / 2, width, height: size - 6 };
}

function drawBar(context: CanvasRenderingContext2D, chart: GeoChart, value: number) {
  const { size } = chart;
  const { left, width, height } = barFrame(size);
  const filled = (height * Math.min(100, value)) / 100;
  context.fillStyle = trackColor(chart);
  context.fillRect(left, 3, width, height);
  context.fillStyle = colorOf(chart, 0);
  // At size 40 and value 25, 8.5 of the track's 34 are filled, from 28.5 down to 37, where the
  // track ends.
  context.fillRect(left, size - 3 - filled, width, filled);
  context.beginPath();
  context.rect(left, 3, width, height);
  stroke(context, '#ffffff', 2);
}

function stroke(context: CanvasRenderingContext2D, color: string, width: number): void {
  context.strokeStyle = color;
  context.lineWidth = width;
  context.stroke();
}

function colorOf({ colors }: GeoChart, index: number): string {
  return drawableColor(colors[index] ?? colors[0] ?? HIGHLIGHT);
}

function trackColor({ trackColor: color = '#e5e7eb' }: GeoChart): string {
  return drawableColor(color);
}

import { type Box, type DrawingModel, type DrawingText, isVisible, type Pieces } from './drawing-model.ts';

/** Where a drawing is looked at: a point of it, and how many pixels of the page one of its units takes. */
export interface Camera {
  /** Relative to the model's origin. */
  x: number;
  y: number;
  zoom: number;
}

/** Red, green and blue from 0 to 1. */
export type Color = readonly [number, number, number];

export interface Colors {
  /** Of the sheet. */
  readonly paper: Color;
  readonly selection: Color;
}

const VERTEX = `#version 300 es
uniform vec2 center; uniform vec2 scale; uniform float dot_size;
in vec2 point; in vec4 color; out vec4 ink;
void main() { gl_Position = vec4((point - center) * scale, 0.0, 1.0); gl_PointSize = dot_size; ink = color; }`;

/* White lines are meant for a black sheet, and yellow ones can hardly be seen on a white one: both are moved away from it. */
const FRAGMENT = `#version 300 es
precision mediump float;
uniform vec3 paper; uniform vec4 cover; in vec4 ink; out vec4 result;
const vec3 brightness = vec3(0.2126, 0.7152, 0.0722);
void main() {
  vec3 color = ink.rgb;
  float sheet = dot(paper, brightness);
  float most = max(color.r, max(color.g, color.b));
  float hue = most == 0.0 ? 0.0 : 1.0 - min(color.r, min(color.g, color.b)) / most;
  vec3 far = sheet > 0.5 ? mix(vec3(0.1), color * 0.62, hue) : mix(vec3(0.93), color * 0.5 + 0.5, hue);
  color = mix(far, color, smoothstep(0.1, 0.4, abs(dot(color, brightness) - sheet)));
  result = vec4(mix(color, cover.rgb, cover.a), 1.0);
}`;

const SMALLEST_TEXT = 3;
const CAPITAL_SHARE = 0.72;
const LINE_HEIGHT = 5 / 3;
const DOT_PIXELS = 3;

interface Buffers {
  readonly vertices: WebGLVertexArrayObject;
  readonly all: readonly WebGLBuffer[];
  readonly count: number;
}

/**
 * Puts a drawing onto two canvases above each other: lines and areas by the graphics card, texts by the browser, which knows
 * every script. One painter shows one drawing at a time, and forgets it with `release`.
 */
export class DrawingPainter {
  readonly element: HTMLDivElement;
  private readonly shapes = document.createElement('canvas');
  private readonly letters = document.createElement('canvas');
  private readonly gl: WebGL2RenderingContext;
  private readonly program: WebGLProgram;
  private readonly uniforms: Record<'center' | 'scale' | 'paper' | 'cover' | 'dot_size', WebGLUniformLocation | null>;

  constructor() {
    const gl = this.shapes.getContext('webgl2', { antialias: true, powerPreference: 'high-performance' });
    if (!gl) throw new Error('CAD viewer could not be initialized.');
    this.gl = gl;
    this.program = linkedProgram(gl);
    const uniform = (name: string) => gl.getUniformLocation(this.program, name);
    this.uniforms = {
      center: uniform('center'),
      scale: uniform('scale'),
      paper: uniform('paper'),
      cover: uniform('cover'),
      dot_size: uniform('dot_size'),
    };
    this.element = document.createElement('div');
    this.element.append(this.shapes, this.letters);
  }

  get size(): readonly [number, number] {
    return [this.element.clientWidth, this.element.clientHeight];
  }

  /** Gives the drawing's shapes to the graphics card. */
  load(model: DrawingModel): LoadedDrawing {
    const kind = (pieces: readonly Pieces[]) => pieces.map((list) => this.buffers(list));
    return {
      model,
      triangles: kind(model.triangles),
      lines: kind(model.lines),
      dots: kind(model.dots),
      selected: undefined,
    };
  }

  release({ triangles, lines, dots, selected }: LoadedDrawing): void {
    for (const buffers of [...triangles, ...lines, ...dots, ...Object.values(selected ?? {})]) this.free(buffers);
  }

  /** Prepares the shapes of the chosen entities to be drawn once more, in the colour of the selection. */
  select(drawing: LoadedDrawing, entities: ReadonlySet<number>): void {
    for (const buffers of Object.values(drawing.selected ?? {})) this.free(buffers);
    const { model } = drawing;
    const chosen = (lists: readonly Pieces[], corners: number) =>
      this.buffers(chosenPieces(model, lists, corners, entities));
    drawing.selected =
      entities.size === 0
        ? undefined
        : { triangles: chosen(model.triangles, 3), lines: chosen(model.lines, 2), dots: chosen(model.dots, 1) };
  }

  draw(drawing: LoadedDrawing, camera: Camera, colors: Colors, selection: ReadonlySet<number>): void {
    const { gl, uniforms } = this;
    const [width, height] = this.size;
    const density = window.devicePixelRatio;
    for (const canvas of [this.shapes, this.letters]) {
      const [across, down] = [Math.round(width * density), Math.round(height * density)];
      if (canvas.width !== across) canvas.width = across;
      if (canvas.height !== down) canvas.height = down;
    }
    gl.viewport(0, 0, this.shapes.width, this.shapes.height);
    gl.clearColor(...colors.paper, 1);
    gl.clear(gl.COLOR_BUFFER_BIT);
    if (width === 0 || height === 0) return;

    gl.useProgram(this.program);
    gl.uniform2f(uniforms.center, camera.x, camera.y);
    gl.uniform2f(uniforms.scale, (2 * camera.zoom) / width, (2 * camera.zoom) / height);
    gl.uniform3f(uniforms.paper, ...colors.paper);
    gl.uniform1f(uniforms.dot_size, DOT_PIXELS * density);
    gl.uniform4f(uniforms.cover, 0, 0, 0, 0);
    const { layers } = drawing.model;
    const paint = (buffers: Buffers | undefined, mode: number) => {
      if (!buffers || buffers.count === 0) return;
      gl.bindVertexArray(buffers.vertices);
      gl.drawArrays(mode, 0, buffers.count);
    };
    for (const [kind, mode] of [
      [drawing.triangles, gl.TRIANGLES],
      [drawing.lines, gl.LINES],
      [drawing.dots, gl.POINTS],
    ] as const) {
      for (const [index, layer] of layers.entries()) if (isVisible(layer)) paint(kind[index], mode);
    }
    if (drawing.selected) {
      gl.uniform4f(uniforms.cover, ...colors.selection, 1);
      gl.uniform1f(uniforms.dot_size, 2 * DOT_PIXELS * density);
      paint(drawing.selected.triangles, gl.TRIANGLES);
      // Twice, a pixel apart: a wide line is more than many graphics cards can draw.
      for (const shift of [0, 1]) {
        gl.uniform2f(
          uniforms.center,
          camera.x - shift / density / camera.zoom,
          camera.y + shift / density / camera.zoom,
        );
        paint(drawing.selected.lines, gl.LINES);
      }
      paint(drawing.selected.dots, gl.POINTS);
    }
    gl.bindVertexArray(null);
    this.drawTexts(drawing.model, camera, colors, selection, density);
  }

  private drawTexts(
    model: DrawingModel,
    camera: Camera,
    colors: Colors,
    selection: ReadonlySet<number>,
    density: number,
  ): void {
    const context = this.letters.getContext('2d');
    if (!context) return;
    const [width, height] = this.size;
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.clearRect(0, 0, this.letters.width, this.letters.height);
    const view = visibleBox(camera, width, height);
    const font = getComputedStyle(this.element).fontFamily;
    for (const text of model.texts) {
      const layer = model.layers[text.layer];
      const size = (text.height * camera.zoom) / CAPITAL_SHARE;
      if (size < SMALLEST_TEXT || !layer || !isVisible(layer) || !isInView(model, text.entity, view)) continue;
      const [x, y] = [(text.x - camera.x) * camera.zoom + width / 2, (camera.y - text.y) * camera.zoom + height / 2];
      context.setTransform(density, 0, 0, density, density * x, density * y);
      context.rotate(-text.rotation);
      context.scale(text.stretch || 1, 1);
      context.font = `${size}px ${font}`;
      context.fillStyle = selection.has(text.entity) ? css(colors.selection) : readable(text.color, colors.paper);
      context.textAlign = text.align;
      drawLines(context, text, size, camera.zoom);
    }
  }

  private buffers({ points, colors }: Pick<Pieces, 'points' | 'colors'>): Buffers {
    const { gl } = this;
    const vertices = gl.createVertexArray();
    gl.bindVertexArray(vertices);
    const all = [
      this.attribute('point', points, 2, gl.FLOAT, false),
      this.attribute('color', colors, 4, gl.UNSIGNED_BYTE, true),
    ];
    gl.bindVertexArray(null);
    return { vertices, all, count: points.length / 2 };
  }

  private attribute(name: string, data: ArrayBufferView, size: number, type: number, isShare: boolean): WebGLBuffer {
    const { gl } = this;
    const buffer = gl.createBuffer();
    gl.bindBuffer(gl.ARRAY_BUFFER, buffer);
    gl.bufferData(gl.ARRAY_BUFFER, data, gl.STATIC_DRAW);
    const place = gl.getAttribLocation(this.program, name);
    gl.enableVertexAttribArray(place);
    gl.vertexAttribPointer(place, size, type, isShare, 0, 0);
    return buffer;
  }

  private free({ vertices, all }: Buffers): void {
    this.gl.deleteVertexArray(vertices);
    for (const buffer of all) this.gl.deleteBuffer(buffer);
  }
}

export interface LoadedDrawing {
  readonly model: DrawingModel;
  readonly triangles: readonly Buffers[];
  readonly lines: readonly Buffers[];
  readonly dots: readonly Buffers[];
  selected: Record<'triangles' | 'lines' | 'dots', Buffers> | undefined;
}

export function visibleBox({ x, y, zoom }: Camera, width: number, height: number): Box {
  const [across, up] = [width / 2 / zoom, height / 2 / zoom];
  return { left: x - across, right: x + across, bottom: y - up, top: y + up };
}

function isInView({ boxes }: DrawingModel, entity: number, view: Box): boolean {
  const first = entity * 4;
  return (
    (boxes[first] ?? 0) <= view.right &&
    (boxes[first + 2] ?? 0) >= view.left &&
    (boxes[first + 1] ?? 0) <= view.top &&
    (boxes[first + 3] ?? 0) >= view.bottom
  );
}

function chosenPieces(
  { layers }: DrawingModel,
  lists: readonly Pieces[],
  corners: number,
  entities: ReadonlySet<number>,
): Pick<Pieces, 'points' | 'colors'> {
  const points: number[] = [];
  for (const [index, { points: all, owners }] of lists.entries()) {
    const layer = layers[index];
    if (!layer || !isVisible(layer)) continue;
    let owner = -1;
    let isChosen = false;
    for (let piece = 0; piece < owners.length; piece += 1) {
      if (owners[piece] !== owner) {
        owner = owners[piece] ?? 0;
        isChosen = entities.has(owner);
      }
      if (!isChosen) continue;
      for (let at = piece * corners * 2; at < (piece + 1) * corners * 2; at += 1) points.push(all[at] ?? 0);
    }
  }
  return { points: Float32Array.from(points), colors: new Uint8Array(points.length * 2) };
}

function drawLines(context: CanvasRenderingContext2D, text: DrawingText, size: number, zoom: number): void {
  const lines = text.width > 0 ? wrapped(context, text.lines, (text.width * zoom) / (text.stretch || 1)) : text.lines;
  const capital = size * CAPITAL_SHARE;
  const step = capital * LINE_HEIGHT * text.spacing;
  const below = step * (lines.length - 1);
  const first = { alphabetic: 0, top: capital, middle: (capital - below) / 2, bottom: -below }[text.baseline];
  for (const [index, line] of lines.entries()) context.fillText(line, 0, first + index * step);
}

/** Breaks between words, and between any two Chinese characters. */
function wrapped(context: CanvasRenderingContext2D, lines: readonly string[], width: number): string[] {
  return lines.flatMap((line) => {
    if (context.measureText(line).width <= width * 1.02) return [line];
    const broken: string[] = [];
    let current = '';
    for (const word of line.match(/[\u2e80-\uffef]|\s+|[^\s\u2e80-\uffef]+/g) ?? []) {
      if (current.trim() !== '' && context.measureText(current + word).width > width) {
        broken.push(current.trimEnd());
        current = word.trimStart();
      } else current += word;
    }
    return [...broken, current];
  });
}

/** As the shapes' colours are moved away from the sheet's. */
function readable(color: number, paper: Color): string {
  const ink: Color = [(color >> 16) / 255, ((color >> 8) & 0xff) / 255, (color & 0xff) / 255];
  const sheet = brightness(paper);
  const most = Math.max(...ink);
  const hue = most === 0 ? 0 : 1 - Math.min(...ink) / most;
  const share = Math.min(1, Math.max(0, (Math.abs(brightness(ink) - sheet) - 0.1) / 0.3));
  const weight = share * share * (3 - 2 * share);
  const move = (channel: number) => {
    const far = sheet > 0.5 ? 0.1 + (channel * 0.62 - 0.1) * hue : 0.93 + (channel * 0.5 + 0.5 - 0.93) * hue;
    return far + (channel - far) * weight;
  };
  return css([move(ink[0]), move(ink[1]), move(ink[2])]);
}

function brightness([red, green, blue]: Color): number {
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function css(color: Color): string {
  return `rgb(${color.map((channel) => Math.round(channel * 255)).join(' ')})`;
}

function linkedProgram(gl: WebGL2RenderingContext): WebGLProgram {
  const program = gl.createProgram();
  for (const [type, source] of [
    [gl.VERTEX_SHADER, VERTEX],
    [gl.FRAGMENT_SHADER, FRAGMENT],
  ] as const) {
    const shader = gl.createShader(type);
    if (!shader) throw new Error('CAD viewer could not be initialized.');
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
    throw new Error(`CAD viewer could not be initialized. ${gl.getProgramInfoLog(program) ?? ''}`.trim());
  }
  return program;
}

import { type Box, type Chunk, type DrawingModel, type DrawingText, isShown, touches } from './drawing-model.ts';
import { isWhite } from './white-texts.ts';

/** The point of the drawing at the centre of the view, and how many pixels of the page one drawing unit takes. */
export interface Camera {
  /** Relative to the model's origin. */
  x: number;
  y: number;
  zoom: number;
}

/** Red, green and blue from 0 to 1. */
type Color = readonly [number, number, number];

export interface Colors {
  /** The colour of the sheet. */
  readonly paper: Color;
  readonly selection: Color;
}

/*
 * Coordinates come in two parts. A single number is too coarse on the graphics card for a drawing of a whole town,
 * which would shake when zoomed in.
 */
const VERTEX = `#version 300 es
uniform vec2 center; uniform vec2 center_rest; uniform vec2 scale; uniform float dot_size; uniform float depth;
in vec2 point; in vec2 point_rest; in vec4 color; in float order; out vec4 ink;
void main() {
  gl_Position = vec4(((point - center) + (point_rest - center_rest)) * scale, 1.0 - 2.0 * order / depth, 1.0);
  gl_PointSize = dot_size;
  ink = color;
}`;

/*
 * White lines are meant for a black sheet, and yellow ones are hard to see on a white one, so colours that are too
 * close to the sheet's are moved away from it. Pale grey lines, as in base maps, stay pale. An almost white sheet counts
 * as white, or white areas would all but vanish on it.
 */
const FRAGMENT = `#version 300 es
precision mediump float;
uniform vec3 paper; uniform vec4 cover; uniform vec2 contrast; in vec4 ink; out vec4 result;
const vec3 brightness = vec3(0.2126, 0.7152, 0.0722);
void main() {
  vec3 color = ink.rgb;
  float sheet = dot(paper, brightness);
  float most = max(color.r, max(color.g, color.b));
  float hue = most == 0.0 ? 0.0 : 1.0 - min(color.r, min(color.g, color.b)) / most;
  float away = abs(dot(color, brightness) - step(0.5, sheet));
  vec3 grey = away < 0.05 || hue > 0.2 ? vec3(0.1) : color * 0.9;
  vec3 far = sheet > 0.5 ? mix(grey, color * 0.62, hue) : mix(vec3(0.93), color * 0.5 + 0.5, hue);
  color = mix(far, color, smoothstep(contrast.x, contrast.y, away));
  result = vec4(mix(mix(paper, color, ink.a), cover.rgb, cover.a), 1.0);
}`;
const UNIFORMS = ['center', 'center_rest', 'scale', 'paper', 'cover', 'dot_size', 'depth', 'contrast'] as const;

const SMALLEST_TEXT = 3;
const CAPITAL_SHARE = 0.72;
const LINE_HEIGHT = 5 / 3;
const DOT_PIXELS = 2;
/** When the view rests, details smaller than this many pixels may be left out. */
const FINE_CELL = 0.75;
/**
 * Colours closer to white (on a dark sheet, to black) than the first value are changed. Those farther away than the
 * second one stay.
 */
const LINE_CONTRAST = [0.1, 0.4];
const AREA_CONTRAST = [0, 0.004];
/**
 * While the view moves, the last complete picture is reused if it covers at least this much of the view and isn't
 * enlarged by more than this.
 */
const LEAST_COVER = 0.6;
const MOST_ENLARGED = 2;
const THIN = [[0, 0]] as const;
const THICK = [...THIN, [1, 0], [0, 1]] as const;
/** How often transparent areas of different chunks may take turns. If there are more, the rest is mixed roughly. */
const MOST_TURNS = 4_000;
/** How strongly a selected area takes on the selection's colour. */
const SELECTED_AREA = 0.6;
const FRAME_MS = 16;
const LEAST_PIECES = 40_000;

interface LoadedChunk {
  readonly chunk: Chunk;
  readonly vertices: WebGLVertexArrayObject;
  readonly buffers: readonly WebGLBuffer[];
  /** The corners that belong to selected entities. */
  selected: { readonly buffer: WebGLBuffer; readonly count: number } | undefined;
}

export interface LoadedDrawing {
  readonly model: DrawingModel;
  chunks: readonly LoadedChunk[];
}

/**
 * Draws on two canvases, one above the other. The graphics card draws lines and areas, while the browser draws texts,
 * because it knows every script. The painter measures how much the machine can draw in a frame, and draws no more than
 * that while the view moves. Drawings survive the loss of the graphics card. Free each one with `release`.
 */
export class DrawingPainter {
  readonly element: HTMLDivElement;
  private readonly shapes = document.createElement('canvas');
  private readonly letters = document.createElement('canvas');
  private readonly gl: WebGL2RenderingContext;
  private readonly drawings = new Set<LoadedDrawing>();
  private program: WebGLProgram;
  private uniforms: Record<(typeof UNIFORMS)[number], WebGLUniformLocation | null>;
  /** How many pieces can be drawn within a frame. */
  private quickPieces = 4 * LEAST_PIECES;
  private measured: WebGLSync | undefined;
  /** The drawing and the view of the last complete picture. */
  private picture: { readonly drawing: LoadedDrawing; readonly camera: Camera } | undefined;

  /** `restored` is called when everything must be drawn again. */
  constructor(restored: () => void) {
    const gl = this.shapes.getContext('webgl2', { antialias: true, powerPreference: 'high-performance' });
    if (!gl) throw new Error('CAD viewer could not be initialized.');
    this.gl = gl;
    this.program = linkedProgram(gl);
    this.uniforms = this.uniformPlaces();
    this.element = document.createElement('div');
    this.element.append(this.shapes, this.letters);
    // Without this, the browser never restores the canvas.
    this.shapes.addEventListener('webglcontextlost', (event) => event.preventDefault());
    this.shapes.addEventListener('webglcontextrestored', () => {
      this.program = linkedProgram(gl);
      this.uniforms = this.uniformPlaces();
      this.measured = undefined;
      for (const drawing of this.drawings) drawing.chunks = drawing.model.chunks.map((chunk) => this.loadChunk(chunk));
      restored();
    });
  }

  /** Frees the graphics card at once, because a page may use it for only a few canvases. */
  destroy(): void {
    for (const drawing of this.drawings) this.release(drawing);
    this.gl.getExtension('WEBGL_lose_context')?.loseContext();
  }

  private uniformPlaces(): DrawingPainter['uniforms'] {
    const places = UNIFORMS.map((name) => [name, this.gl.getUniformLocation(this.program, name)]);
    return Object.fromEntries(places) as DrawingPainter['uniforms'];
  }

  get size(): readonly [number, number] {
    return [this.element.clientWidth, this.element.clientHeight];
  }

  /** Loads the drawing's shapes into the graphics card. */
  load(model: DrawingModel): LoadedDrawing {
    const drawing = { model, chunks: model.chunks.map((chunk) => this.loadChunk(chunk)) };
    this.drawings.add(drawing);
    return drawing;
  }

  release(drawing: LoadedDrawing): void {
    this.drawings.delete(drawing);
    for (const { vertices, buffers, selected } of drawing.chunks) {
      this.gl.deleteVertexArray(vertices);
      for (const buffer of buffers) this.gl.deleteBuffer(buffer);
      if (selected) this.gl.deleteBuffer(selected.buffer);
    }
  }

  /** Prepares the selected entities to be drawn a second time, in the selection's colour. */
  select({ model, chunks }: LoadedDrawing, entities: ReadonlySet<number>): void {
    const { gl } = this;
    const isChosen = new Uint8Array(entities.size === 0 ? 0 : model.handles.length);
    for (const entity of entities) isChosen[entity] = 1;
    for (const loaded of chunks) {
      if (loaded.selected) gl.deleteBuffer(loaded.selected.buffer);
      loaded.selected = undefined;
      if (entities.size === 0) continue;
      const { corners, owners } = loaded.chunk;
      const chosen: number[] = [];
      for (const [piece, entity] of owners.entries()) {
        if (isChosen[entity] !== 1) continue;
        for (let corner = 0; corner < corners; corner += 1) chosen.push(piece * corners + corner);
      }
      if (chosen.length === 0) continue;
      const buffer = gl.createBuffer();
      gl.bindVertexArray(null);
      gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, buffer);
      gl.bufferData(gl.ELEMENT_ARRAY_BUFFER, Uint32Array.from(chosen), gl.STATIC_DRAW);
      loaded.selected = { buffer, count: chosen.length };
    }
  }

  /** Returns true if the picture is incomplete, because the view is moving and there is too much to draw in time. */
  draw(
    drawing: LoadedDrawing,
    camera: Camera,
    colors: Colors,
    selection: ReadonlySet<number>,
    isMoving: boolean,
  ): boolean {
    const { gl, uniforms } = this;
    const [width, height] = this.size;
    if (width === 0 || height === 0) return false;
    const density = window.devicePixelRatio;
    const view = visibleBox(camera, width, height);
    const { model } = drawing;
    const seen = drawing.chunks.filter(({ chunk }) => touches(chunk.box, view) && isShown(model, chunk));
    const cell = FINE_CELL / camera.zoom / density;
    const wanted = seen.map(({ chunk }) => piecesFor(chunk, cell));
    const total = wanted.reduce((sum, count) => sum + count, 0);
    // The first pieces of each chunk show most of it.
    const share = isMoving ? Math.min(1, this.quickPieces / total) : 1;
    if (share < 1 && this.movePicture(drawing, camera)) return true;
    this.picture = share < 1 ? undefined : { drawing, camera: { ...camera } };
    for (const canvas of [this.shapes, this.letters]) {
      canvas.style.transform = '';
      const [across, down] = [Math.round(width * density), Math.round(height * density)];
      if (canvas.width !== across) canvas.width = across;
      if (canvas.height !== down) canvas.height = down;
    }

    gl.viewport(0, 0, this.shapes.width, this.shapes.height);
    gl.clearColor(...colors.paper, 1);
    gl.clear(gl.COLOR_BUFFER_BIT | gl.DEPTH_BUFFER_BIT);
    gl.enable(gl.DEPTH_TEST);
    gl.depthFunc(gl.LEQUAL);
    gl.useProgram(this.program);
    gl.uniform2f(uniforms.scale, (2 * camera.zoom) / width, (2 * camera.zoom) / height);
    gl.uniform3f(uniforms.paper, ...colors.paper);
    gl.uniform1f(uniforms.depth, model.depth + 1);
    gl.uniform1f(uniforms.dot_size, DOT_PIXELS * density);
    gl.uniform4f(uniforms.cover, 0, 0, 0, 0);
    this.lookAt(camera.x, camera.y);
    const modes = { 1: gl.POINTS, 2: gl.LINES, 3: gl.TRIANGLES };
    // Among pieces drawn together, lines lie above areas and dots above lines.
    for (const corners of [3, 2, 1] as const) {
      gl.uniform2fv(uniforms.contrast, corners === 3 ? AREA_CONTRAST : LINE_CONTRAST);
      for (const [index, { chunk, vertices }] of seen.entries()) {
        if (chunk.corners !== corners || chunk.opacity < 1) continue;
        gl.bindVertexArray(vertices);
        gl.drawArrays(modes[corners], 0, Math.ceil((wanted[index] ?? 0) * share) * corners);
      }
    }
    gl.blendFunc(gl.CONSTANT_ALPHA, gl.ONE_MINUS_CONSTANT_ALPHA);
    this.drawTransparent(
      // Invisible ones would hide that an area below them is selected.
      seen.filter(({ chunk }) => chunk.opacity > 0 && chunk.opacity < 1),
      share,
    );
    gl.uniform4f(uniforms.cover, ...colors.selection, 1);
    gl.uniform1f(uniforms.dot_size, 3 * DOT_PIXELS * density);
    gl.blendColor(0, 0, 0, SELECTED_AREA);
    for (const { chunk, vertices, selected } of seen) {
      if (!selected) continue;
      // Selected areas must not hide what lies on them, but selected lines are always visible.
      for (const part of [gl.DEPTH_TEST, gl.BLEND]) {
        if (chunk.corners === 3) gl.enable(part);
        else gl.disable(part);
      }
      gl.bindVertexArray(vertices);
      gl.bindBuffer(gl.ELEMENT_ARRAY_BUFFER, selected.buffer);
      // Draw lines several times, each shifted by a pixel, because many graphics cards can't draw wide ones.
      const pixel = 1 / density / camera.zoom;
      for (const [right, up] of chunk.corners === 2 ? THICK : THIN) {
        this.lookAt(camera.x - right * pixel, camera.y - up * pixel);
        gl.drawElements(modes[chunk.corners], selected.count, gl.UNSIGNED_INT, 0);
      }
    }
    gl.disable(gl.BLEND);
    gl.bindVertexArray(null);
    this.measure(total * share);
    this.drawTexts(model, camera, view, colors, selection, density);
    return share < 1;
  }

  /**
   * Draws areas from the lowest to the highest, because each is mixed with what lies below it. Those of one chunk follow
   * each other until one of another chunk lies between them.
   */
  private drawTransparent(seen: readonly LoadedChunk[], share: number): void {
    const { gl } = this;
    const waiting = seen.map(({ chunk, vertices }) => {
      return { ...chunk, vertices, next: 0, orders: chunk.orders.subarray(0, Math.ceil(chunk.orders.length * share)) };
    });
    const lowest = ({ orders, next }: (typeof waiting)[number]) => orders[next] ?? Infinity;
    gl.uniform2fv(this.uniforms.contrast, AREA_CONTRAST);
    gl.enable(gl.BLEND);
    // Overlapping parts of the same area are drawn once.
    gl.depthFunc(gl.LESS);
    for (let turn = 0; ; turn += 1) {
      const [first, second] = waiting.sort((one, other) => lowest(one) - lowest(other));
      if (!first || lowest(first) === Infinity) break;
      const start = first.next;
      const isInOrder = turn < MOST_TURNS;
      gl.depthMask(isInOrder);
      const end = second && isInOrder ? lowest(second) : Infinity;
      while (lowest(first) < end) first.next += 1;
      gl.blendColor(0, 0, 0, first.opacity);
      gl.bindVertexArray(first.vertices);
      gl.drawArrays(gl.TRIANGLES, 3 * start, 3 * (first.next - start));
    }
    gl.depthFunc(gl.LEQUAL);
    gl.depthMask(true);
  }

  /** Shifts and scales the last picture to match the camera. Returns false if it would cover too little of the view. */
  private movePicture(drawing: LoadedDrawing, { x, y, zoom }: Camera): boolean {
    const { picture } = this;
    if (picture?.drawing !== drawing) return false;
    const [width, height] = this.size;
    const enlarged = zoom / picture.camera.zoom;
    const [right, down] = [(picture.camera.x - x) * zoom, (y - picture.camera.y) * zoom];
    const cover = (size: number, shift: number) =>
      (Math.min(size, size / 2 + shift + (size * enlarged) / 2) -
        Math.max(0, size / 2 + shift - (size * enlarged) / 2)) /
      size;
    if (enlarged > MOST_ENLARGED || cover(width, right) < LEAST_COVER || cover(height, down) < LEAST_COVER)
      return false;
    for (const canvas of [this.shapes, this.letters]) {
      canvas.style.transform = `translate(${right}px, ${down}px) scale(${enlarged})`;
    }
    return true;
  }

  private lookAt(x: number, y: number): void {
    const [coarseX, coarseY] = [Math.fround(x), Math.fround(y)];
    this.gl.uniform2f(this.uniforms.center, coarseX, coarseY);
    this.gl.uniform2f(this.uniforms.center_rest, x - coarseX, y - coarseY);
  }

  /** Measures how long the graphics card takes for this many pieces, one picture at a time. */
  private measure(pieces: number): void {
    const { gl } = this;
    if (this.measured || pieces < LEAST_PIECES) return;
    const sync = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    if (!sync) return;
    this.measured = sync;
    gl.flush();
    const start = performance.now();
    const look = () => {
      if (this.measured !== sync) return;
      if (gl.clientWaitSync(sync, 0, 0) === gl.TIMEOUT_EXPIRED) {
        setTimeout(look, 4);
        return;
      }
      this.measured = undefined;
      gl.deleteSync(sync);
      const inFrame = (pieces * FRAME_MS) / Math.max(1, performance.now() - start);
      this.quickPieces = Math.max(LEAST_PIECES, inFrame);
    };
    setTimeout(look, 0);
  }

  private drawTexts(
    model: DrawingModel,
    camera: Camera,
    view: Box,
    colors: Colors,
    selection: ReadonlySet<number>,
    density: number,
  ): void {
    const context = this.letters.getContext('2d');
    if (!context) return;
    const [width, height] = this.size;
    context.setTransform(1, 0, 0, 1, 0, 0);
    context.clearRect(0, 0, this.letters.width, this.letters.height);
    const font = getComputedStyle(this.element).fontFamily;
    for (const text of model.texts) {
      const size = (text.height * camera.zoom) / CAPITAL_SHARE;
      if (size < SMALLEST_TEXT || !touches(text.box, view) || !isShown(model, text)) continue;
      const [x, y] = [(text.x - camera.x) * camera.zoom + width / 2, (camera.y - text.y) * camera.zoom + height / 2];
      context.setTransform(density, 0, 0, density, density * x, density * y);
      context.rotate(-text.rotation);
      context.font = `${size}px ${font}`;
      if (text.fit) {
        const fitting = (text.width * camera.zoom) / (context.measureText(text.lines[0] ?? '').width || 1);
        context.scale(fitting, text.fit === 'size' ? fitting : 1);
      } else context.scale(text.stretch || 1, 1);
      context.fillStyle = selection.has(text.entity) ? css(colors.selection) : readable(text.color, colors.paper);
      context.textAlign = text.align;
      if (!selection.has(text.entity) && isWhite(model, text)) {
        // Some are longer than the dark area, and "12.50" must not read "2.5". The edge shows the rest of them.
        context.strokeStyle = context.fillStyle;
        context.lineWidth = Math.max(size / 12, 2);
        context.lineJoin = 'round';
        drawLines(context, 'strokeText', text, size, camera.zoom);
        context.fillStyle = 'white';
      }
      drawLines(context, 'fillText', text, size, camera.zoom);
    }
  }

  private loadChunk(chunk: Chunk): LoadedChunk {
    const { gl } = this;
    const { corners, points, colors, orders } = chunk;
    const coarse = Float32Array.from(points);
    const vertices = gl.createVertexArray();
    gl.bindVertexArray(vertices);
    const buffers = [
      this.attribute('point', coarse, 2, gl.FLOAT, false),
      this.attribute(
        'point_rest',
        Float32Array.from(points, (value, at) => value - (coarse[at] ?? 0)),
        2,
        gl.FLOAT,
        false,
      ),
      this.attribute('color', forCorners(colors, corners, Uint32Array), 4, gl.UNSIGNED_BYTE, true),
      this.attribute('order', forCorners(orders, corners, Float32Array), 1, gl.FLOAT, false),
    ];
    gl.bindVertexArray(null);
    return { chunk, vertices, buffers, selected: undefined };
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
}

function visibleBox({ x, y, zoom }: Camera, width: number, height: number): Box {
  const [across, up] = [width / 2 / zoom, height / 2 / zoom];
  return { left: x - across, right: x + across, bottom: y - up, top: y + up };
}

function piecesFor({ details, owners }: Chunk, cell: number): number {
  return details.find((detail) => detail.cell <= cell)?.count ?? owners.length;
}

/** Repeats the value of each piece for all its corners. */
function forCorners<List extends Uint32Array | Float32Array>(
  values: Uint32Array,
  corners: number,
  type: new (length: number) => List,
): List {
  const all = new type(values.length * corners);
  for (let index = 0; index < all.length; index += 1) all[index] = values[Math.floor(index / corners)] ?? 0;
  return all;
}

function drawLines(
  context: CanvasRenderingContext2D,
  draw: 'fillText' | 'strokeText',
  text: DrawingText,
  size: number,
  zoom: number,
): void {
  const lines =
    text.width > 0 && !text.fit ? wrapped(context, text.lines, (text.width * zoom) / (text.stretch || 1)) : text.lines;
  const capital = size * CAPITAL_SHARE;
  const step = capital * LINE_HEIGHT * text.spacing;
  const below = step * (lines.length - 1);
  const first = { alphabetic: 0, top: capital, middle: (capital - below) / 2, bottom: -below }[text.baseline];
  for (const [index, line] of lines.entries()) context[draw](line, 0, first + index * step);
}

/** Breaks lines between words, and between any two Chinese characters. */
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

/** Changes a text's colour in the way the shader changes the colours of lines, but pale grey words become dark. */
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

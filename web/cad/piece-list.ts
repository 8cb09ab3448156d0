import type { Box, Chunk, Place } from './drawing-model.ts';

/** Small enough that skipping a chunk pays off, and large enough for a single call to the graphics card. */
const CHUNK_PIECES = 8_192;
/** The levels of detail, as numbers of cells across a chunk. Beyond the last one, every piece is drawn. */
const DETAILS = [48, 96, 192];

/**
 * Collects the lines, triangles or dots of one place while a drawing is read. It grows without copying everything at
 * each step.
 */
export class PieceList {
  private readonly place: Place & Pick<Chunk, 'opacity'>;
  private readonly corners: 1 | 2 | 3;
  private points = new Float64Array(256);
  private colors = new Uint32Array(128);
  private owners = new Uint32Array(128);
  private orders = new Uint32Array(128);
  private count = 0;

  constructor(place: PieceList['place'], corners: 1 | 2 | 3) {
    this.place = place;
    this.corners = corners;
  }

  /** Adds a piece with as many points as this list's pieces have corners. No colour means the colour of the sheet. */
  add(
    entity: number,
    order: number,
    color: number | undefined,
    ...[x1, y1, x2 = 0, y2 = 0, x3 = 0, y3 = 0]: [number, number, number?, number?, number?, number?]
  ): void {
    const { corners, count } = this;
    if ((count + 1) * corners * 2 > this.points.length) this.points = grown(this.points, Float64Array);
    if (count + 1 > this.owners.length) {
      this.colors = grown(this.colors, Uint32Array);
      this.owners = grown(this.owners, Uint32Array);
      this.orders = grown(this.orders, Uint32Array);
    }
    const { points } = this;
    const first = count * corners * 2;
    points[first] = x1;
    points[first + 1] = y1;
    if (corners > 1) {
      points[first + 2] = x2;
      points[first + 3] = y2;
    }
    if (corners > 2) {
      points[first + 4] = x3;
      points[first + 5] = y3;
    }
    this.colors[count] =
      color === undefined ? 0 : (0xff000000 | ((color & 0xff) << 16) | (color & 0xff00) | ((color >> 16) & 0xff)) >>> 0;
    this.owners[count] = entity;
    this.orders[count] = order;
    this.count += 1;
  }

  /**
   * Groups the pieces into chunks by where they lie. Each chunk begins with the pieces that show most of it. Transparent
   * ones stay together and begin with the lowest. `shifts` says how far entities have been sent up or down, if any have.
   */
  finish(shifts?: Int32Array): Chunk[] {
    if (this.count === 0) return [];
    const { orders, owners } = this;
    const all = Uint32Array.from({ length: this.count }, (_, piece) => piece);
    if (shifts) {
      for (const piece of all) orders[piece] = (orders[piece] ?? 0) + (shifts[owners[piece] ?? 0] ?? 0);
      all.sort((first, second) => (orders[first] ?? 0) - (orders[second] ?? 0));
    }
    return this.place.opacity < 1 ? [this.chunk(all, this.boxOf(all))] : this.split(all);
  }

  private split(pieces: Uint32Array): Chunk[] {
    const box = this.boxOf(pieces);
    if (pieces.length <= CHUNK_PIECES) return pieces.length === 0 ? [] : [this.chunk(pieces, box)];
    const axis = box.right - box.left >= box.top - box.bottom ? 0 : 1;
    const [from, to] = axis === 0 ? [box.left, box.right] : [box.bottom, box.top];
    const middle = (from + to) / 2;
    const { points, corners } = this;
    const sides = new Uint8Array(pieces.length);
    const counts = [0, 0, 0];
    for (let index = 0; index < pieces.length; index += 1) {
      const first = (pieces[index] ?? 0) * corners * 2 + axis;
      let low = points[first] ?? 0;
      let high = low;
      for (let at = first + 2; at < first + corners * 2; at += 2) {
        const value = points[at] ?? 0;
        if (value < low) low = value;
        else if (value > high) high = value;
      }
      // Long pieces get a chunk of their own, because they would make either half as large as the whole.
      const side = high - low >= (to - from) / 2 ? 2 : (low + high) / 2 < middle ? 0 : 1;
      sides[index] = side;
      counts[side] = (counts[side] ?? 0) + 1;
    }
    const [lower, upper, long] = counts.map((count) => new Uint32Array(count)) as [
      Uint32Array,
      Uint32Array,
      Uint32Array,
    ];
    const lists = [lower, upper, long];
    const ends = [0, 0, 0];
    for (let index = 0; index < pieces.length; index += 1) {
      const side = sides[index] ?? 0;
      const end = ends[side] ?? 0;
      (lists[side] ?? lower)[end] = pieces[index] ?? 0;
      ends[side] = end + 1;
    }
    const rest = [...this.split(lower), ...this.split(upper)];
    return long.length === 0 ? rest : [this.chunk(long, this.boxOf(long)), ...rest];
  }

  private chunk(unordered: Uint32Array, box: Box): Chunk {
    const { pieces, details } = this.byDetail(unordered, box);
    const size = this.corners * 2;
    const points = new Float64Array(pieces.length * size);
    for (const [index, piece] of pieces.entries()) {
      for (let offset = 0; offset < size; offset += 1) {
        points[index * size + offset] = this.points[piece * size + offset] ?? 0;
      }
    }
    const inOrder = (values: Uint32Array) => pieces.map((piece) => values[piece] ?? 0);
    return {
      ...this.place,
      corners: this.corners,
      box,
      points,
      colors: inOrder(this.colors),
      owners: inOrder(this.owners),
      orders: inOrder(this.orders),
      details,
    };
  }

  /**
   * Puts the pieces that matter most first. If several begin and end in the same cells, one of them is enough for a
   * view in which the cells are too small to see into.
   */
  private byDetail(pieces: Uint32Array, box: Box): Pick<Chunk, 'details'> & { pieces: Uint32Array } {
    const size = Math.max(box.right - box.left, box.top - box.bottom);
    if (pieces.length < 64 || size === 0 || this.place.opacity < 1) return { pieces, details: [] };
    const { corners, points } = this;
    const ordered = new Uint32Array(pieces.length);
    const details: Chunk['details'][number][] = [];
    let count = 0;
    // Start with the last piece, which lies above the others.
    const rest = pieces.slice().reverse();
    let left = rest.length;
    for (const cells of DETAILS) {
      const cell = size / cells;
      const taken = new KeySet(pieces.length);
      const isNew = (piece: number) => {
        let key = 0;
        for (let corner = 0; corner < corners; corner += 1) {
          const at = (piece * corners + corner) * 2;
          const across = Math.floor(((points[at] ?? 0) - box.left) / cell);
          const up = Math.floor(((points[at + 1] ?? 0) - box.bottom) / cell);
          // Three corners don't fit into a key at full precision, so a triangle's last corner is rounded.
          key =
            key * 2 ** (corner === 2 ? 12 : 20) +
            (corner === 2 ? ((across >> 4) << 6) | (up >> 4) : (across << 10) | up);
        }
        return taken.add(key);
      };
      for (const piece of ordered.subarray(0, count)) isNew(piece);
      let kept = 0;
      for (let index = 0; index < left; index += 1) {
        const piece = rest[index] ?? 0;
        if (isNew(piece)) {
          ordered[count] = piece;
          count += 1;
        } else {
          rest[kept] = piece;
          kept += 1;
        }
      }
      left = kept;
      details.push({ cell, count });
    }
    ordered.set(rest.subarray(0, left), count);
    return { pieces: ordered, details };
  }

  private boxOf(pieces: Uint32Array): Box {
    let [left, bottom, right, top] = [Infinity, Infinity, -Infinity, -Infinity];
    const { points, corners } = this;
    for (const piece of pieces) {
      for (let at = piece * corners * 2; at < (piece + 1) * corners * 2; at += 2) {
        const [x = 0, y = 0] = [points[at], points[at + 1]];
        if (x < left) left = x;
        if (x > right) right = x;
        if (y < bottom) bottom = y;
        if (y > top) top = y;
      }
    }
    return { left, bottom, right, top };
  }
}

/**
 * A set of whole numbers up to 2^53. It is several times as fast as the built-in `Set`, which matters for large
 * drawings.
 */
class KeySet {
  private readonly keys: Float64Array;
  private readonly mask: number;

  constructor(maximum: number) {
    const size = 2 ** Math.ceil(Math.log2(maximum * 2 + 1));
    this.keys = new Float64Array(size);
    this.mask = size - 1;
  }

  /** Returns whether the key is new. */
  add(key: number): boolean {
    const wanted = key + 1;
    let place = (Math.imul(key % 2 ** 31, 0x9e3779b1) ^ Math.imul(key / 2 ** 31, 0x85ebca6b)) >>> 8;
    while (true) {
      place &= this.mask;
      const found = this.keys[place];
      if (found === wanted) return false;
      if (found === 0) {
        this.keys[place] = wanted;
        return true;
      }
      place += 1;
    }
  }
}

function grown<List extends { set(values: List): void; length: number }>(
  list: List,
  type: new (n: number) => List,
): List {
  const larger = new type(list.length * 2);
  larger.set(list);
  return larger;
}

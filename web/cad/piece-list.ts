import type { Pieces } from './drawing-model.ts';

/** Lines, triangles or dots of one layer while a drawing is read; grows without copying at every step. */
export class PieceList {
  private readonly corners: number;
  private points = new Float32Array(256);
  private colors = new Uint8Array(512);
  private owners = new Uint32Array(128);
  private count = 0;

  constructor(corners: 1 | 2 | 3) {
    this.corners = corners;
  }

  /** As many points as a piece of this list has corners. */
  add(entity: number, color: number, x1: number, y1: number, x2 = 0, y2 = 0, x3 = 0, y3 = 0): void {
    const { corners, count } = this;
    if ((count + 1) * corners * 2 > this.points.length) this.points = grown(this.points, Float32Array);
    if ((count + 1) * corners * 4 > this.colors.length) this.colors = grown(this.colors, Uint8Array);
    if (count + 1 > this.owners.length) this.owners = grown(this.owners, Uint32Array);
    const first = count * corners * 2;
    const { points } = this;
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
    for (let corner = 0; corner < corners; corner += 1) {
      const at = (count * corners + corner) * 4;
      this.colors[at] = color >> 16;
      this.colors[at + 1] = (color >> 8) & 0xff;
      this.colors[at + 2] = color & 0xff;
      this.colors[at + 3] = 0xff;
    }
    this.owners[count] = entity;
    this.count += 1;
  }

  finish(): Pieces {
    const { corners, count } = this;
    return {
      points: this.points.slice(0, count * corners * 2),
      colors: this.colors.slice(0, count * corners * 4),
      owners: this.owners.slice(0, count),
    };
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

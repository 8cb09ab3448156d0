import earcut from 'earcut';
import type { Path } from './curves.ts';

type Triangle = readonly [x1: number, y1: number, x2: number, y2: number, x3: number, y3: number];

/** Returns the area that the loops enclose, in triangles. Loops within loops are filled and left out in turn. */
export function filledArea(loops: readonly Path[]): Triangle[] {
  const areas = loops
    .map((loop) => ({ loop, size: Math.abs(areaOf(loop)), holes: [] as Path[] }))
    .sort((first, second) => second.size - first.size);
  const outer: typeof areas = [];
  for (const area of areas) {
    const [x = 0, y = 0] = area.loop;
    const around = areas.filter((other) => other.size > area.size && contains(other.loop, x, y));
    if (around.length % 2 === 0) outer.push(area);
    else around.at(-1)?.holes.push(area.loop);
  }
  const triangles: Triangle[] = [];
  for (const { loop, holes } of outer) {
    const points = [loop, ...holes].flat();
    let start = 0;
    const starts = holes.map((_, index) => (start += (index === 0 ? loop : (holes[index - 1] ?? [])).length / 2));
    const corners = earcut(points, starts);
    const at = (corner = 0): [number, number] => [points[corner * 2] ?? 0, points[corner * 2 + 1] ?? 0];
    for (let index = 0; index < corners.length; index += 3) {
      triangles.push([...at(corners[index]), ...at(corners[index + 1]), ...at(corners[index + 2])]);
    }
  }
  return triangles;
}

function areaOf(loop: Path): number {
  let area = 0;
  for (let index = 0; index < loop.length; index += 2) {
    const next = (index + 2) % loop.length;
    area += (loop[index] ?? 0) * (loop[next + 1] ?? 0) - (loop[next] ?? 0) * (loop[index + 1] ?? 0);
  }
  return area / 2;
}

function contains(loop: Path, x: number, y: number): boolean {
  let isInside = false;
  for (let index = 0; index < loop.length; index += 2) {
    const next = (index + 2) % loop.length;
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = [loop[index], loop[index + 1], loop[next], loop[next + 1]];
    if (y1 > y !== y2 > y && x < x1 + ((y - y1) / (y2 - y1)) * (x2 - x1)) isInside = !isInside;
  }
  return isInside;
}

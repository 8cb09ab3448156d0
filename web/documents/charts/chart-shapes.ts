import { escapeHtml } from '../../shared/escape-html.ts';

/** The building blocks of charts. */

export interface Box {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** In units of the chart. */
export const FONT = 11;
export const LINE = 16;
const TEXT_COLOR = '#595959';
const MOVES = [0, 1, 2, 3, 4];
/** Labels of several lines would soon lie on the legend or the title, or find no place at all. */
const MOVES_OF_LONG = [0, 1, -1, 2, -2, 3, -3, 4, -4];

export function text(content: string, x: number, y: number, anchor: 'start' | 'middle' | 'end', more = ''): string {
  if (!content) return '';
  const color = more.includes('fill=') ? '' : ` fill="${TEXT_COLOR}"`;
  return `<text x="${round(x)}" y="${round(y)}" text-anchor="${anchor}"${color} ${more}>${escapeHtml(content)}</text>`;
}

export function line(x1: number, y1: number, x2: number, y2: number, color: string): string {
  return `<line x1="${round(x1)}" y1="${round(y1)}" x2="${round(x2)}" y2="${round(y2)}" stroke="${color}"/>`;
}

export function widthOf(content: string): number {
  return [...content].reduce((sum, letter) => sum + (letter > '\u2e80' ? FONT : FONT * 0.58), 0);
}

/** Breaks a text into lines. What doesn't fit into the last one is cut off. */
export function wrap(content: string, room: number, most: number): string[] {
  const lines = content.split('\n').flatMap((written) => {
    const broken = [''];
    // Chinese text may be broken after each sign.
    for (const piece of written.match(/[\u2e80-\uffff]|[^\s\u2e80-\uffff]+\s*|\s+/g) ?? []) {
      const line = `${broken.at(-1)}${piece}`;
      if (widthOf(line.trimEnd()) <= room || !broken.at(-1)) broken[broken.length - 1] = line;
      else broken.push(piece);
    }
    return broken;
  });
  const last = lines.slice(most - 1).join(' ');
  return [...lines.slice(0, most - 1), last].flatMap((line) => (line.trim() ? cut(line.trim(), room) : []));
}

/** Collects the labels of points. Where one would lie on another, it moves away from its point in small steps. */
export class Labels {
  private readonly taken: Box[] = [];
  private readonly written: string[] = [];

  write(
    content: string | readonly string[],
    [x, y]: readonly [number, number],
    anchor: 'start' | 'middle' | 'end',
    [stepX, stepY]: readonly [number, number],
    more = '',
  ): void {
    const lines = typeof content === 'string' ? [content] : content;
    if (!lines.some(Boolean)) return;
    const width = Math.max(...lines.map(widthOf));
    const height = FONT * lines.length;
    const left = x - (anchor === 'start' ? 0 : anchor === 'end' ? width : width / 2);
    for (const move of lines.length > 1 ? MOVES_OF_LONG : MOVES) {
      const [moveX, moveY] = [move * stepX * FONT, move * stepY * FONT];
      const box = { x: left + moveX, y: y + moveY, width, height };
      if (this.taken.some((other) => meet(box, other))) continue;
      this.taken.push(box);
      this.written.push(...lines.map((line, below) => text(line, x + moveX, y + moveY + below * FONT, anchor, more)));
      return;
    }
  }

  /** Returns the labels, which lie above all that is drawn of the points. */
  drawn(): string {
    return this.written.join('');
  }
}

function meet(one: Box, other: Box): boolean {
  const isApart = (start: 'x' | 'y', size: 'width' | 'height') =>
    one[start] + one[size] <= other[start] || other[start] + other[size] <= one[start];
  return !isApart('x', 'width') && !isApart('y', 'height');
}

export function cut(content: string, room: number): string {
  if (widthOf(content) <= room) return content;
  let shorter = content;
  while (shorter && widthOf(`${shorter}…`) > room) shorter = shorter.slice(0, -1);
  return `${shorter}…`;
}

/** Cuts names off at their end, or in the middle if they would all read the same. */
export function cutApart(names: readonly string[], room: number): string[] {
  const shorter = names.map((name) => cut(name, room));
  if (new Set(shorter).size === new Set(names).size) return shorter;
  return names.map((name) => {
    const beginning = cut(name, room / 2);
    if (widthOf(name) <= room) return name;
    let end = name;
    while (end && widthOf(beginning + end) > room) end = end.slice(1);
    return beginning + end;
  });
}

export function round(value: number): number {
  return Math.round(value * 100) / 100;
}

/*
 * Builds pieces of SVG as strings, with coordinates rounded to two decimals. The width of a text
 * is estimated from its letters, and shortening relies on that estimate.
 */
import { escapeHtml } from '../shared/escape-html.ts';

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

export function text(content: string, x: number, y: number, anchor: 'start' | 'middle' | 'end', more = ''): string {
  if (!content) return '';
  // Two fill attributes on one element would be invalid, so the usual color gives way to one in
  // the extra attributes.
  const color = more.includes('fill=') ? '' : ` fill="${TEXT_COLOR}"`;
  return `<text x="${round(x)}" y="${round(y)}" text-anchor="${anchor}"${color} ${more}>${escapeHtml(content)}</text>`;
}

export function line(x1: number, y1: number, x2: number, y2: number, color: string): string {
  return `<line x1="${round(x1)}" y1="${round(y1)}" x2="${round(x2)}" y2="${round(y2)}" stroke="${color}"/>`;
}

export function widthOf(content: string): number {
  return [...content].reduce((sum, letter) => sum + (letter > '\u2e80' ? FONT : FONT * 0.58), 0);
}

export function cut(content: string, room: number): string {
  if (widthOf(content) <= room) return content;
  let shorter = content;
  // If nothing fits, the ellipsis alone remains, even where it is wider than the room.
  while (shorter && widthOf(`${shorter}…`) > room) shorter = shorter.slice(0, -1);
  return `${shorter}…`;
}

export function round(value: number): number {
  return Math.round(value * 100) / 100;
}

import type { ImagePart, TextPart } from '../../contracts/extension.ts';

/** How much of one tool result a model can read. The workbench shows no more either. */
const LONGEST_OUTPUT = 50_000;
/** How much of a text a tool may return, so that its own notes still fit. */
export const LONGEST_TEXT = LONGEST_OUTPUT - 200;

/** The beginning of a long output says what it is about, and the end says how it went. */
const HEAD = 10_000;

/** Collects output of any length and keeps its beginning and its end. */
export class LimitedText {
  private head = '';
  private tail = '';
  private length = 0;

  append(text: string): void {
    this.length += text.length;
    const room = HEAD - this.head.length;
    this.head += text.slice(0, room);
    this.tail += text.slice(room);
    // Cutting in large steps avoids copying the whole tail for every short piece.
    if (this.tail.length > 2 * LONGEST_TEXT) this.tail = this.tail.slice(-LONGEST_TEXT);
  }

  toString(): string {
    if (this.length <= LONGEST_TEXT) return this.head + this.tail;
    const room = LONGEST_TEXT - HEAD;
    const omitted = this.length - HEAD - room;
    return `${this.head}\n\n[… ${omitted} characters omitted …]\n\n${this.tail.slice(-room)}`;
  }

  /** Returns the last characters, at most `maximum`. */
  end(maximum: number): string {
    return (this.head + this.tail).slice(-maximum);
  }
}

/** Shortens the texts of all parts so that together they stay within the limit. */
export function limitOutput(content: (TextPart | ImagePart)[]): (TextPart | ImagePart)[] {
  let room = LONGEST_OUTPUT;
  return content.map((part) => {
    if (part.type !== 'text') return part;
    const cut = part.text.length > room;
    const text = cut ? `${part.text.slice(0, room)}\n\n[… ${part.text.length - room} characters omitted]` : part.text;
    room = Math.max(0, room - part.text.length);
    return cut ? { ...part, text } : part;
  });
}

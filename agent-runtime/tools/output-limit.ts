import type { ImagePart, TextPart } from '../../contracts/extension.ts';

/** What a model gets to read of one tool result; the workbench shows no more either. */
const LONGEST_OUTPUT = 50_000;
/** What a tool may give of a text, so that its own notes on it still fit. */
export const LONGEST_TEXT = LONGEST_OUTPUT - 200;

/** The begin of a long output says what it is about, and its end how it went out. */
const HEAD = 10_000;

/** Collects an output of any length and keeps its begin and its end. */
export class LimitedText {
  private head = '';
  private tail = '';
  private length = 0;

  append(text: string): void {
    this.length += text.length;
    const room = HEAD - this.head.length;
    this.head += text.slice(0, room);
    this.tail += text.slice(room);
    // Cut in large steps, or every short piece would copy the whole tail.
    if (this.tail.length > 2 * LONGEST_TEXT) this.tail = this.tail.slice(-LONGEST_TEXT);
  }

  toString(): string {
    if (this.length <= LONGEST_TEXT) return this.head + this.tail;
    const room = LONGEST_TEXT - HEAD;
    const omitted = this.length - HEAD - room;
    return `${this.head}\n\n[… ${omitted} characters omitted …]\n\n${this.tail.slice(-room)}`;
  }

  /** The last `maximum` characters. */
  end(maximum: number): string {
    return (this.head + this.tail).slice(-maximum);
  }
}

/** The parts with all their texts together within the limit. */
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

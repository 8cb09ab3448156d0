/**
 * Some servers send thoughts as part of the text, between tags at the beginning of the answer. If the server's template
 * has already written the opening tag, only the closing one arrives.
 */
export class TaggedThoughts {
  private state: 'start' | 'thoughts' | 'words' | 'answer' = 'start';
  /** The end of what has arrived, if it may belong to a tag. */
  private held = '';
  /** Whether nothing but white space has come since the last tag. */
  private isAfterTag = false;
  /** Whether what has arrived is inside quoted code. */
  private isQuoted = false;

  /** Takes the next piece of the text and returns what is certain by now. */
  read(delta: string): TextPiece[] {
    const text = this.held + delta;
    this.held = '';
    if (this.state === 'start') {
      const opening = OPENING.exec(text);
      if (!opening && MAY_OPEN.test(text)) {
        this.held = text;
        return [];
      }
      this.state = opening ? 'thoughts' : 'words';
      this.isAfterTag = opening !== null;
      return this.readOn(text.slice(opening?.[0].length));
    }
    return this.readOn(text);
  }

  /** Returns what was still held. No more text may follow. */
  end(): TextPiece[] {
    const { held } = this;
    this.held = '';
    return held === '' ? [] : [{ kind: this.state === 'thoughts' ? 'thoughts' : 'words', text: held }];
  }

  private readOn(next: string): TextPiece[] {
    const text = this.isAfterTag ? next.trimStart() : next;
    this.isAfterTag &&= text === '';
    if (this.state === 'answer') return pieces('words', text);
    const closing = (this.state === 'thoughts' ? CLOSING : LONE_CLOSING).exec(text);
    if (closing && !(this.state === 'words' && this.isQuotedAt(text.slice(0, closing.index)))) {
      const before = text.slice(0, closing.index);
      const wasThinking = this.state === 'thoughts';
      const after = text.slice(closing.index + closing[0].length);
      this.state = 'answer';
      this.isAfterTag = after === '';
      return [
        ...pieces(wasThinking ? 'thoughts' : 'words', before),
        ...(wasThinking ? [] : [{ kind: 'were thoughts' as const, text: '' }]),
        ...pieces('words', after),
      ];
    }
    const end = closing ? text.length : text.search(MAY_CLOSE);
    const certain = end < 0 ? text : text.slice(0, end);
    this.held = text.slice(certain.length);
    this.isQuoted = this.isQuotedAt(certain);
    return pieces(this.state === 'thoughts' ? 'thoughts' : 'words', certain);
  }

  private isQuotedAt(text: string): boolean {
    return this.isQuoted !== ((text.split('`').length - 1) % 2 === 1);
  }
}

export interface TextPiece {
  /** "were thoughts": all words so far were thoughts. */
  kind: 'words' | 'thoughts' | 'were thoughts';
  text: string;
}

/** Answers may well begin with another word in square brackets, as a heading. */
const OPENING = /^\s*(?:<(?:seed:)?(?:think|thinking|thought|reasoning)>|\[think\])\s*/i;
const MAY_OPEN = /^\s*(?:[<[][\w:]{0,14})?$/;
const CLOSING = /\s*[<[]\/(?:seed:)?(?:think|thinking|thought|reasoning)[>\]]\s*/i;
const LONE_CLOSING = /\s*[<[]\/(?:seed:)?think[>\]]\s*/i;
const MAY_CLOSE = /\s*(?:[<[]\/?[\w:]{0,14})?$/;

function pieces(kind: TextPiece['kind'], text: string): TextPiece[] {
  return text === '' ? [] : [{ kind, text }];
}

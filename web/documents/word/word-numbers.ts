import { listNumber } from '../office/list-numbers.ts';
import { attributeIn, childOf, childrenOf, isOn, settingOf } from '../office/office-xml.ts';
import type { Piece, Style } from './word-model.ts';

/** Numbers headings and lists as Word does, because browsers count each list for itself. */

/** What the Word library draws lists with: a level of a list. */
interface DrawnLevel {
  readonly id: string;
  readonly level: number;
}

interface Level {
  readonly start: number;
  readonly form: string;
  /** Such as "%1.%2", with the numbers of the levels. */
  readonly text: string;
  /** What stands between the number and the text. */
  readonly gap: string;
  /** The deepest level after which this one starts again, counted from 1. It never does for 0. */
  readonly restart: number;
  /** All numbers are plain ones, whatever their levels say. */
  readonly isPlain: boolean;
  readonly style: string | undefined;
}

interface List {
  /** Lists with a common model also share their numbers. */
  readonly model: string;
  readonly levels: readonly (Level | undefined)[];
  /** The first use of one of these levels starts it again. */
  readonly restarted: readonly number[];
}

const LEVELS = 9;
const GAPS: Readonly<Record<string, string>> = { nothing: '', space: '\\a0' };

export class WordNumbers {
  private readonly lists = new Map<string, List | undefined>();
  private readonly styles: ReadonlyMap<string, Style>;
  /** The class of paragraphs with each number. */
  private readonly written = new Map<string, string>();

  constructor(
    private readonly numbering: Element,
    styles: readonly Style[],
    private readonly drawn: DrawnLevel[],
  ) {
    this.styles = new Map(styles.map((style) => [style.id, style]));
  }

  /** Numbers the paragraphs of a text. Those in its text boxes are counted for themselves. */
  number(root: Piece): void {
    const [text, boxes] = [new Count(), new Count()];
    const visit = (piece: Piece, count: Count) => {
      const isParagraph = piece.type === 'paragraph';
      if (isParagraph) this.numberParagraph(piece, count);
      for (const child of piece.children ?? []) visit(child, isParagraph ? boxes : count);
    };
    visit(root, text);
  }

  /** The style sheet that puts the numbers in front of the paragraphs. */
  get rules(): string {
    return [...this.written]
      .map(([content, name]) => `p[class].${name}:not(.docx-num-none-0)::before { content: "${content}"; }`)
      .join('\n');
  }

  private numberParagraph(piece: Piece, count: Count): void {
    const place = this.placeOf(piece);
    if (!place) return;
    const list = this.listOf(place.id);
    // A style may take the number from a heading. The library would still draw that of the style on which it is based.
    piece.numbering = list ? place : { id: 'none', level: 0 };
    if (!list) return;
    const numbers = count.next(place, list);
    const level = list.levels[place.level];
    if (!level || level.form === 'bullet') return;
    const text = level.text.replace(/%(\d)/g, (_, number) => {
      const form = list.levels[Number(number) - 1]?.form ?? 'decimal';
      return listNumber(numbers[Number(number) - 1] ?? 1, level.isPlain && form !== 'none' ? 'decimal' : form);
    });
    const content = text.replace(/["\\]/g, '\\$&') + (text && level.gap);
    const name = this.written.get(content) ?? `number-${this.written.size + 1}`;
    this.written.set(content, name);
    piece.className = `${piece.className ?? ''} ${name}`.trim();
  }

  /** Returns the list and level of a paragraph. Each may come from its style, or from one on which that is based. */
  private placeOf({ numbering, styleName }: Piece): DrawnLevel | undefined {
    const chain: Style[] = [];
    for (let style = this.styles.get(styleName ?? ''); style && !chain.includes(style); ) {
      chain.push(style);
      style = this.styles.get(style.basedOn ?? '');
    }
    const inherited = chain.map(({ paragraphProps }) => paragraphProps?.numbering);
    const id = numbering?.id ?? inherited.find((own) => own?.id !== undefined)?.id;
    if (id === undefined) return undefined;
    const levels = this.listOf(id)?.levels ?? [];
    const linked = chain
      .map((style) => levels.findIndex((level) => level?.style === style.id))
      .find((level) => level >= 0);
    const level = numbering?.level ?? linked ?? inherited.find((own) => own?.level !== undefined)?.level ?? 0;
    return { id, level: Math.min(level, LEVELS - 1) };
  }

  private listOf(id: string): List | undefined {
    if (!this.lists.has(id)) {
      this.lists.set(id, undefined);
      this.lists.set(id, this.readList(id));
    }
    return this.lists.get(id);
  }

  private readList(id: string): List | undefined {
    const list = childrenOf(this.numbering, 'num').find((element) => attributeIn(element, 'numId') === id);
    const model = list && settingOf(list, 'abstractNumId');
    const source = childrenOf(this.numbering, 'abstractNum').find(
      (element) => attributeIn(element, 'abstractNumId') === model,
    );
    if (!list || !source || model === undefined) return undefined;
    const changes = childrenOf(list, 'lvlOverride').map((element) => {
      const start = settingOf(element, 'startOverride');
      return {
        level: Number(attributeIn(element, 'ilvl')),
        start: start === undefined ? undefined : Number(start),
        changed: childOf(element, 'lvl'),
      };
    });
    const base = this.linkedList(id, source) ?? { model, levels: readLevels(childrenOf(source, 'lvl')) };
    const levels = [...base.levels];
    for (const { level, start, changed } of changes) {
      const own = changed ? readLevel(changed) : levels[level];
      if (own) levels[level] = { ...own, start: start ?? own.start };
    }
    return { ...base, levels, restarted: changes.flatMap(({ level, start }) => (start === undefined ? [] : level)) };
  }

  /** Returns the list to which a model refers by a style. The library would draw nothing for it. */
  private linkedList(id: string, source: Element): Pick<List, 'model' | 'levels'> | undefined {
    const linked = this.styles.get(settingOf(source, 'numStyleLink') ?? '')?.paragraphProps?.numbering?.id;
    const list = linked === undefined ? undefined : this.listOf(linked);
    if (list) this.drawn.push(...this.drawn.filter((level) => level.id === linked).map((level) => ({ ...level, id })));
    return list;
  }
}

/** How far the lists of a text have been counted. */
class Count {
  private readonly models = new Map<string, (number | undefined)[]>();
  private readonly restarted = new Set<string>();

  /** Counts a paragraph, and returns the numbers of all levels. */
  next({ id, level: place }: DrawnLevel, { model, levels, restarted }: List): readonly (number | undefined)[] {
    const numbers = this.models.get(model) ?? [];
    this.models.set(model, numbers);
    if (restarted.includes(place) && !this.restarted.has(id)) {
      this.restarted.add(id);
      numbers[place] = undefined;
    }
    const startOf = (level: number) => levels[level]?.start ?? 1;
    for (let level = 0; level < place; level += 1) numbers[level] ??= startOf(level);
    const before = numbers[place];
    numbers[place] = before === undefined ? startOf(place) : before + 1;
    for (let level = place + 1; level < LEVELS; level += 1) {
      if (place < (levels[level]?.restart ?? level)) numbers[level] = undefined;
    }
    return numbers;
  }
}

function readLevels(elements: readonly Element[]): (Level | undefined)[] {
  const levels: (Level | undefined)[] = [];
  for (const element of elements) levels[Number(attributeIn(element, 'ilvl'))] = readLevel(element);
  return levels;
}

function readLevel(element: Element): Level {
  const [format] = element.getElementsByTagNameNS('*', 'numFmt');
  return {
    start: Number(settingOf(element, 'start') ?? 0),
    // Numbers such as 001 are described by an example, next to a form for older programs.
    form: (format && (attributeIn(format, 'format')?.split(',')[0] ?? attributeIn(format, 'val'))) ?? 'decimal',
    text: settingOf(element, 'lvlText') ?? '',
    gap: GAPS[settingOf(element, 'suff') ?? ''] ?? '\\9',
    restart: Number(settingOf(element, 'lvlRestart') ?? attributeIn(element, 'ilvl')),
    isPlain: isOn(childOf(element, 'isLgl')),
    style: settingOf(element, 'pStyle'),
  };
}

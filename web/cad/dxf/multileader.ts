import type { Path } from './curves.ts';
import type { DxfRecord } from './dxf-document.ts';

/** A note with lines that point to what it is about. */
interface Multileader {
  /** Each runs from the arrow's tip to the note. */
  readonly lines: Path[];
  readonly arrowSize: number;
  readonly text: MultileaderText | undefined;
  /** A block that is shown instead of a text, given by the handle of its record. */
  readonly block:
    | {
        readonly record: string;
        readonly place: [number, number];
        readonly scale: [number, number];
        readonly rotation: number;
      }
    | undefined;
}

interface MultileaderText {
  readonly content: string;
  readonly place: [number, number];
  readonly height: number;
  readonly rotation: number;
  readonly width: number;
  readonly align: 'left' | 'center' | 'right';
  readonly color: number;
}

const CLOSINGS = new Set([301, 303, 305]);

type Part = 'CONTEXT_DATA{' | 'LEADER{' | 'LEADER_LINE{';

/** The entity consists of parts nested in braces, and the same code means something different in each kind of part. */
export function readMultileader({ codes, values }: DxfRecord): Multileader {
  const context = new Map<number, string>();
  const lines: Path[] = [];
  const around: Part[] = [];
  let leader = new Map<number, number>();
  let tips: Path[] = [];
  for (const [index, code] of codes.entries()) {
    const value = values[index] ?? '';
    const part = around.at(-1);
    if (isPart(value.trim())) {
      around.push(value.trim() as Part);
      if (value.trim() === 'LEADER{') [leader, tips] = [new Map(), []];
      if (value.trim() === 'LEADER_LINE{') tips.push([]);
    } else if (CLOSINGS.has(code)) {
      around.pop();
      if (part === 'LEADER{') lines.push(...tips.map((tip) => [...tip, ...landing(leader)]));
    } else if (part === 'CONTEXT_DATA{') {
      if (!context.has(code)) context.set(code, value);
    } else if (part === 'LEADER{') leader.set(code, Number(value));
    else if (part === 'LEADER_LINE{' && (code === 10 || code === 20)) tips.at(-1)?.push(Number(value));
  }

  const number = (code: number, missing = 0) => Number(context.get(code) ?? missing);
  const align = (['left', 'center', 'right'] as const)[number(171, 1) - 1] ?? 'left';
  const text = number(290) === 1 && {
    content: context.get(304) ?? '',
    place: [number(12), number(22)] as [number, number],
    height: number(41),
    rotation: number(42),
    width: number(43),
    align,
    color: number(90),
  };
  const block = number(296) === 1 && {
    record: (context.get(341) ?? '').trim().toUpperCase(),
    place: [number(15), number(25)] as [number, number],
    scale: [number(16, 1), number(26, 1)] as [number, number],
    rotation: number(46),
  };
  return { lines, arrowSize: number(140), text: text || undefined, block: block || undefined };
}

function isPart(value: string): boolean {
  return value === 'CONTEXT_DATA{' || value === 'LEADER{' || value === 'LEADER_LINE{';
}

/** Returns the point where a leader's lines meet, and the short straight piece from there to the note. */
function landing(leader: ReadonlyMap<number, number>): Path {
  const at = (code: number) => leader.get(code) ?? 0;
  if (!leader.has(10)) return [];
  return [at(10), at(20), at(10) + at(11) * at(40), at(20) + at(21) * at(40)];
}

import { listNumber } from '../office/list-numbers.ts';
import { shiftedDigits } from '../office/xml-text.ts';

/** An element with its options and its arguments, in which no other element is left. */
const ELEMENT = /\\([abdfilorsx])((?: ?\\(?:[lrbfv]c\\.|[a-z]{2}) ?\d*)*) ?\(([^()\\]*)\)/gi;
const DEEPEST = 20;
const SIGNS = '(),;\\';
/** What signs turn into while they are text and not part of the command. */
const KEPT = 0xf8e0;
const PHONETIC = /(\\o ?\\a[a-z] ?\()\\s ?\\up ?\d* ?\([^()]*\)[,;]/gi;

/**
 * Writes in a single line what an EQ field shows, which is stored only as a command: circled numbers and ticked boxes such
 * as "eq \o\ac(□,√)", and the formulas of older files.
 */
export function equationText(command: string): string {
  let text = command
    .replace(/\s+/g, ' ')
    .replace(/^ ?eq /i, '')
    .replace(/\\\* ?(?:"[^"]*"|[^ \\]+) ?/g, '')
    .replace(PHONETIC, '$1')
    .replace(/(?<!\\[lrbfv]c)\\([(),;\\])/gi, (_, sign) => keep(sign));
  for (let depth = 0; depth < DEEPEST && text.includes('\\'); depth += 1) {
    text = text.replace(ELEMENT, (_, name: string, options: string, content: string) => {
      // Where a comma stands within numbers, semicolons separate the arguments.
      const parts = content.split(content.includes(';') ? ';' : ',').map((part) => part.trim());
      return keep(written(name.toLowerCase(), options, parts));
    });
  }
  return text.replace(/[\uf8e0-\uf8e4]/g, (sign) => SIGNS[sign.charCodeAt(0) - KEPT] ?? '').trim();
}

function keep(text: string): string {
  return text.replace(/[(),;\\]/g, (sign) => String.fromCharCode(KEPT + SIGNS.indexOf(sign)));
}

function written(name: string, options: string, parts: readonly string[]): string {
  const [first = '', second = '', third = ''] = parts;
  switch (name) {
    case 'f':
      // A number may stand before the field, and 2 and three quarters aren't 23/4.
      return `(${operand(first)}/${operand(second)})`;
    case 'r':
      return parts.length > 1 ? `${shiftedDigits(first, 'superscript')}√${operand(second)}` : `√${operand(first)}`;
    case 'o':
      return framed(first, second) ?? parts.join('');
    case 's':
      return parts.map((part) => shiftedDigits(part, /\\do/i.test(options) ? 'subscript' : 'superscript')).join(' ');
    case 'b': {
      const sign = (side: string) => new RegExp(`\\\\${side}c\\\\(.)`, 'i').exec(options)?.[1] ?? '';
      const both = options ? sign('b') : '(';
      return (sign('l') || both) + parts.join(',') + (sign('r') || (CLOSING[both] ?? both));
    }
    case 'i': {
      const sign = /\\su/i.test(options) ? '∑' : /\\pr/i.test(options) ? '∏' : '∫';
      return `${sign}${shiftedDigits(first, 'subscript')}${shiftedDigits(second, 'superscript')} ${third}`;
    }
    case 'd':
      return '';
    default:
      return parts.join(name === 'l' ? ',' : ' ');
  }
}

const CLOSING: Readonly<Record<string, string>> = { '(': ')', '[': ']', '{': '}', '<': '>' };

function operand(text: string): string {
  return /^(?:[\p{L}\p{M}\p{N}.\uf8e2]*|\uf8e0[^\uf8e0\uf8e1]*\uf8e1)$/u.test(text) ? text : `(${text})`;
}

const TICKS: Readonly<Record<string, string>> = { '√': '☑', '✓': '☑', '×': '☒', '': '☐' };

/** Returns a sign within a circle or a box, which are stored as two signs on top of each other. */
function framed(frame: string, sign: string): string | undefined {
  if (/^[□■☐]$/.test(frame)) return TICKS[sign] ?? `[${sign}]`;
  if (!/^[○◯〇△◇]$/.test(frame)) return undefined;
  const circled = /^\d\d?$/.test(sign) ? listNumber(Number(sign), 'decimalEnclosedCircle') : '';
  return /^\D$/.test(circled) ? circled : `(${sign})`;
}

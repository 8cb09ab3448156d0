import { attributeIn, childOf, childrenOf } from '../office/office-xml.ts';
import { shiftedDigits } from '../office/xml-text.ts';
import { MAIN, RELATIONSHIPS, type SlidePart } from './slide-part.ts';

/**
 * Shows formulas by the picture of their text that PowerPoint stores, or else writes them in a single line. The slide
 * library would leave them out of their sentence.
 */
export function writeFormulas(slide: SlidePart): void {
  for (const choice of slide.all('AlternateContent')) {
    const [newer, usual] = [childOf(choice, 'Choice'), childOf(choice, 'Fallback')];
    if (!newer || newer.getElementsByTagNameNS('*', 'oMath').length === 0) continue;
    const [picture] = usual?.getElementsByTagNameNS(MAIN, 'blip') ?? [];
    const isStored = slide.relations.some(([id]) => id === picture?.getAttributeNS(RELATIONSHIPS, 'embed'));
    choice.replaceWith(...(usual && isStored ? usual : newer).children);
  }
  for (const formula of slide.all('oMath')) {
    const run = slide.element('<a:r><a:t/></a:r>');
    const look = formula.getElementsByTagNameNS(MAIN, 'rPr')[0]?.cloneNode(true);
    if (look) run.prepend(look);
    childOf(run, 't')?.append(lineOf(formula));
    let place = formula;
    while (place.parentElement && !/^(?:p|fld)$/.test(place.parentElement.localName)) place = place.parentElement;
    place.parentElement?.insertBefore(run, place);
    formula.remove();
  }
}

const OPERANDS = /^(?:[\p{L}\p{M}\p{N}.,]+|\([^()]*\))$/u;
const USUAL_ACCENT = '\u0302';

/** Writes a term in one line, such as "(a+b)/c". */
function lineOf(term: Element): string {
  const part = (name: string) => partsOf(childOf(term, name));
  const operand = (name: string) => (OPERANDS.test(part(name)) ? part(name) : `(${part(name)})`);
  const settings = childOf(term, `${term.localName}Pr`);
  const sign = (name: string) => attributeIn(childOf(settings, name), 'val');
  const raised = () => (part('sup') ? marked(part('sup'), 'superscript', '^') : '');
  const lowered = () => (part('sub') ? marked(part('sub'), 'subscript', '_') : '');
  switch (term.localName) {
    case 't':
      return term.textContent;
    case 'f': {
      const fraction = `${operand('num')}/${operand('den')}`;
      return isFactor(term) ? `(${fraction})` : fraction;
    }
    case 'sSup':
    case 'sSub':
    case 'sSubSup':
      return operand('e') + lowered() + raised();
    case 'nary':
      return `${sign('chr') ?? '∫'}${lowered()}${raised()} ${part('e')}`;
    case 'rad':
      return `${part('deg') && marked(part('deg'), 'superscript', '')}√${operand('e')}`;
    case 'func':
      return `${part('fName')} ${part('e')}`;
    case 'acc':
      return part('e') + (sign('chr') ?? USUAL_ACCENT);
    case 'd': {
      const inside = childrenOf(term, 'e')
        .map(partsOf)
        .join(sign('sepChr') ?? '|');
      return (sign('begChr') ?? '(') + inside + (sign('endChr') ?? ')');
    }
    case 'eqArr':
    case 'm':
      return [...term.children].map(partsOf).filter(Boolean).join('; ');
    default:
      return partsOf(term);
  }
}

/** Whether letters, numbers or brackets touch a term. Behind "3600/h", they would seem to stand below the line. */
function isFactor({ previousElementSibling: before, nextElementSibling: after }: Element): boolean {
  return /[\p{L}\p{N})]$/u.test(before?.textContent ?? '') || /^[\p{L}\p{N}(]/u.test(after?.textContent ?? '');
}

function partsOf(term: Element | undefined): string {
  return Array.from(term?.children ?? [], lineOf).join('');
}

/** Digits can be written small. What else is raised or lowered needs a sign that says so. */
function marked(text: string, place: string, sign: string): string {
  if (/^[-+\d]+$/.test(text)) return shiftedDigits(text, place);
  return sign + (text.length > 1 ? `(${text})` : text);
}

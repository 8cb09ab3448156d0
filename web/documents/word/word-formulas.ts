import { attributeIn, childOf, childrenOf } from '../office/office-xml.ts';

/**
 * Rewrites the terms of formulas that the Word library would leave out, such as a letter with both an index and an
 * exponent, so that a formula never says something else.
 */
export function repairFormulas(root: Element): void {
  for (const term of [...root.getElementsByTagName('*')]) {
    if (term.namespaceURI?.endsWith('/math')) REPAIRS[term.localName]?.(term);
  }
}

/** Joins an index and an exponent with the letter before them, which they were separated from for the library. */
export function joinMarks(formulas: ParentNode): void {
  for (const place of formulas.querySelectorAll('mrow > msubsup:only-child > mo:first-child:empty')) {
    const letter = place.parentElement?.parentElement?.previousElementSibling;
    if (letter) place.replaceWith(letter);
  }
}

/** Where the file names no sign. */
const USUAL_ACCENT = '\u0302';
const USUAL_SEPARATOR = '|';
/** Accents that stand on a letter by themselves, and how they look above a whole term. */
const ACCENTS: Readonly<Record<string, string>> = {
  '\u0300': '`',
  '\u0301': '´',
  '\u0302': '^',
  '\u0303': '~',
  '\u0304': '¯',
  '\u0305': '¯',
  '\u0306': '˘',
  '\u0307': '˙',
  '\u0308': '¨',
  '\u030c': 'ˇ',
  '\u20d7': '→',
};

const REPAIRS: Readonly<Record<string, (term: Element) => void>> = {
  sSubSup(term) {
    const [base, lower, upper] = ['e', 'sub', 'sup'].map((name) => childOf(term, name));
    const marks = create(term, 'sPre', lower, upper, create(term, 'e'));
    term.replaceWith(create(term, 'box', base), marks);
  },
  acc(term) {
    const sign = attributeIn(childOf(childOf(term, 'accPr'), 'chr'), 'val') ?? USUAL_ACCENT;
    const [look, place] = [create(term, 'chr'), create(term, 'vertJc')];
    look.setAttribute('val', ACCENTS[sign] ?? sign);
    place.setAttribute('val', 'bot');
    term.replaceWith(create(term, 'groupChr', create(term, 'groupChrPr', look, place), childOf(term, 'e')));
  },
  limUpp(term) {
    const limit = create(term, 'sup', ...(childOf(term, 'lim')?.childNodes ?? []));
    term.replaceWith(create(term, 'sSup', childOf(term, 'e'), limit));
  },
  borderBox(term) {
    term.replaceWith(create(term, 'box', childOf(term, 'e')));
  },
  d(term) {
    const settings = withSettings(term);
    const separator = attributeIn(childOf(settings, 'sepChr'), 'val') ?? USUAL_SEPARATOR;
    for (const part of childrenOf(term, 'e').slice(1)) part.before(create(term, 'r', create(term, 't', separator)));
  },
  groupChr: withSettings,
  bar: withSettings,
};

/** The library can't draw these without settings, and then shows nothing of the document. */
function withSettings(term: Element): Element {
  const name = `${term.localName}Pr`;
  const settings = childOf(term, name) ?? create(term, name);
  term.prepend(settings);
  return settings;
}

function create(like: Element, name: string, ...content: readonly (Node | string | undefined)[]): Element {
  const element = like.ownerDocument.createElementNS(like.namespaceURI, name);
  element.append(...content.filter((part) => part !== undefined));
  return element;
}

import { i18n } from '../../i18n/i18n.ts';
import { attributeIn, childrenOf, isOn, settingOf } from '../office/office-xml.ts';
import { equationText } from './word-equations.ts';

/**
 * Rewrites the XML of a Word file for the Word library, which ignores everything inside elements that it doesn't know,
 * even text.
 */

/** Elements that only contain others. Their content takes their place. */
const WRAPPINGS = new Set([
  ...['sdt', 'sdtContent', 'customXml', 'smartTag', 'ins', 'moveTo', 'dir', 'bdo', 'ruby', 'rubyBase'],
  ...['AlternateContent', 'Choice', 'Fallback'],
]);
/** Content that readers of the document don't see, and marks that mislead the library. */
const HIDDEN = new Set([
  ...['del', 'moveFrom', 'sdtPr', 'sdtEndPr', 'customXmlPr', 'smartTagPr', 'rubyPr', 'rt', 'lastRenderedPageBreak'],
]);
const SIGNS: Readonly<Record<string, string>> = { noBreakHyphen: '\u2011', softHyphen: '\u00ad' };
const FIELD_PARTS = /^(?:fldChar|instrText)$/;

export function repairWordXml(root: Element): void {
  const isOf = (name: string) => (element: Element) => element.localName === name;
  // Tracked changes also mark deleted paragraphs and rows.
  const isGone = (marks: Element | undefined) =>
    [...(marks?.children ?? [])].some(({ localName }) => isDeletion(localName));
  const all = [...root.getElementsByTagName('*')];
  const paragraphs = all.filter(isOf('p')).filter((paragraph) => isGone(within(paragraph, 'pPr', 'rPr')));
  const rows = all.filter(isOf('tr')).filter((row) => isGone(within(row, 'trPr')));

  for (const element of all) repairElement(element);
  for (const row of rows) {
    const table = row.parentElement;
    row.remove();
    if (table && !within(table, 'tr')) table.remove();
  }
  for (const paragraph of paragraphs) joinWithNext(paragraph);
  repairFields(all.filter(isOf('r')));
}

function isDeletion(name: string): boolean {
  return name === 'del' || name === 'moveFrom';
}

function within(element: Element, ...path: readonly string[]): Element | undefined {
  return path.reduce<Element | undefined>(
    (parent, name) => [...(parent?.children ?? [])].find(({ localName }) => localName === name),
    element,
  );
}

/** Drawings use the same names for other elements, such as the commands of a path. */
const VOCABULARY = /wordprocessingml\/|markup-compatibility/;

const BORDERS = /^(?:pBdr|tblBorders|tcBorders)$/;
const USUAL_LINE = Object.entries({ sz: '4', color: 'auto' });

function repairElement(element: Element): void {
  const { localName: name, namespaceURI } = element;
  if (!VOCABULARY.test(namespaceURI ?? '')) return;
  if (name === 'AlternateContent') {
    // The last alternative is the oldest. Use it except for drawings, whose newer form contains more.
    const choices = [...element.children];
    const chosen = choices.find((choice) => /^wp[sgc]$/.test(choice.getAttribute('Requires') ?? '')) ?? choices.at(-1);
    for (const choice of choices) if (choice !== chosen) choice.remove();
  }
  // The library doesn't draw lines without a width or a colour, so add the usual ones.
  if (BORDERS.test(element.parentElement?.localName ?? '')) {
    const written = [...element.attributes].map(({ localName }) => localName);
    for (const [name, usual] of USUAL_LINE) if (!written.includes(name)) element.setAttribute(name, usual);
  }
  if (name === 'cantSplit' && isOn(element)) keepText(element.closest('tr'));
  // Handwriting often lies on text, which a note in its place would cover. So the note is part of the text.
  if (name === 'drawing' && element.querySelector('graphicData > contentPart')) {
    element.replaceWith(create(element, 't', `[${i18n.t('office.notDrawn')}] `));
  }
  if (HIDDEN.has(name)) element.remove();
  else if (WRAPPINGS.has(name)) element.replaceWith(...element.childNodes);
  else if (name === 'fldSimple') element.replaceWith(...fieldRuns(element));
  else if (SIGNS[name]) element.replaceWith(create(element, 't', SIGNS[name]));
  else if (name === 'cr') element.replaceWith(create(element, 'br'));
  else if (name === 'ptab') element.replaceWith(create(element, 'tab'));
}

/** Keeps a row on one page by keeping the lines of its paragraphs together, because the library ignores the former. */
function keepText(row: Element | null): void {
  for (const paragraph of row?.getElementsByTagNameNS(row.namespaceURI, 'p') ?? []) {
    const properties = within(paragraph, 'pPr') ?? create(paragraph, 'pPr');
    if (!properties.parentElement) paragraph.prepend(properties);
    within(properties, 'keepLines')?.remove();
    properties.append(create(paragraph, 'keepLines'));
  }
}

/** Creates an element in the same namespace as another one. */
function create(like: Element, name: string, ...content: readonly (Node | string)[]): Element {
  const element = like.ownerDocument.createElementNS(like.namespaceURI, name);
  element.append(...content);
  return element;
}

/** Rewrites a field that is a single element in the more usual form, between marks. */
function fieldRuns(field: Element): Element[] {
  const mark = (type: string) => {
    const character = create(field, 'fldChar');
    character.setAttribute('fldCharType', type);
    return create(field, 'r', character);
  };
  const [instruction] = [...field.attributes].filter(({ localName }) => localName === 'instr');
  const command = create(field, 'r', create(field, 'instrText', instruction?.value ?? ''));
  return [mark('begin'), command, mark('separate'), ...field.children, mark('end')];
}

const BLOCKS = /^(?:p|tbl|sectPr)$/;

/** Moves what is left of a paragraph whose end was deleted into the next one. */
function joinWithNext(paragraph: Element): void {
  // There may be marks in between, such as the ends of bookmarks.
  let next = paragraph.nextElementSibling;
  while (next && !BLOCKS.test(next.localName)) next = next.nextElementSibling;
  const content = [...paragraph.children].filter(({ localName }) => localName !== 'pPr');
  if (within(paragraph, 'pPr', 'sectPr')) return;
  if (next?.localName === 'p') {
    const properties = within(next, 'pPr');
    if (properties) properties.after(...content);
    else next.prepend(...content);
    paragraph.remove();
    return;
  }
  const isEmpty = paragraph.getElementsByTagNameNS('*', 'r').length === 0;
  // An empty item of a list would still be counted, but a table cell needs a paragraph.
  const isNeeded = paragraph.parentElement?.localName === 'tc' && paragraph.previousElementSibling?.localName !== 'p';
  if (isEmpty && !isNeeded) paragraph.remove();
}

/** Shows checkboxes and what was chosen from lists. Both are fields without a result. */
function showChoice(part: Element): void {
  const list = within(part, 'ffData', 'ddList');
  const chosen = Number(settingOf(list, 'result') ?? settingOf(list, 'default') ?? 0);
  if (list) part.after(create(part, 't', attributeIn(childrenOf(list, 'listEntry')[chosen], 'val') ?? ''));
  const box = within(part, 'ffData', 'checkBox');
  const state = box && (within(box, 'checked') ?? within(box, 'default'));
  if (box) part.after(create(part, 't', isOn(state) ? '☒' : '☐'));
}

/** Shows clickable texts and equations. They are part of a field's command, which may be spread over several runs. */
function showCommands(parts: readonly Element[]): void {
  const open: Element[][] = [];
  for (const part of parts) {
    const type = attributeIn(part, 'fldCharType');
    if (type === 'begin') open.push([]);
    else if (part.localName === 'instrText') open.at(-1)?.push(part);
    else if (type === 'end') showCommand(open.pop() ?? []);
  }
}

function showCommand(commands: readonly Element[]): void {
  const command = commands.map(({ textContent }) => textContent).join('');
  if (/^\s*eq\s/i.test(command)) commands[0]?.after(create(commands[0], 't', equationText(command)));
  let hidden = /^\s*MACROBUTTON\s+\S+\s+/i.exec(command)?.[0].length ?? command.length;
  for (const part of commands) {
    const shown = part.textContent.slice(hidden);
    hidden = Math.max(0, hidden - part.textContent.length);
    if (shown) part.after(create(part, 't', shown));
  }
}

/** Splits runs, because the library drops any run that contains part of a field, whatever else is in it. */
function repairFields(runs: readonly Element[]): void {
  const parts = runs
    .filter(({ isConnected }) => isConnected)
    .flatMap(({ children }) => [...children].filter(isFieldPart));
  for (const part of parts) showChoice(part);
  showCommands(parts);
  for (const run of runs) {
    const properties = within(run, 'rPr');
    const content = [...run.children].filter((child) => child !== properties);
    if (!content.some(isFieldPart) || content.every(isFieldPart)) continue;
    let last = run;
    for (const [index, child] of content.entries()) {
      const before = content[index - 1];
      if (before && isFieldPart(before) !== isFieldPart(child)) {
        const next = create(run, 'r', ...(properties ? [properties.cloneNode(true)] : []));
        last.after(next);
        last = next;
      }
      last.append(child);
    }
  }
}

function isFieldPart({ localName }: Element): boolean {
  return FIELD_PARTS.test(localName);
}

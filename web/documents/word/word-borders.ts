import { attributeIn, childOf } from '../office/office-xml.ts';
import type { Body, PageBorders } from './word-model.ts';

const SIDES = ['top', 'right', 'bottom', 'left'] as const;
const LINES: Readonly<Record<string, string>> = {
  ...{ double: 'double', triple: 'double', doubleWave: 'double' },
  ...{ dotted: 'dotted', dotDash: 'dashed', dotDotDash: 'dashed', dashed: 'dashed', dashSmallGap: 'dashed' },
  ...{ inset: 'inset', outset: 'outset' },
};
const PAGES: Readonly<Record<string, PageBorders['shownOn']>> = { firstPage: 'first', notFirstPage: 'others' };
/** In points. Pictures that are repeated along the edge are higher, but are drawn as a plain line. */
const WIDEST_LINE = 6;
/** In twentieths of a point. */
const USUAL_MARGIN = 1_440;

/** Adds the borders to the sections that the library has read from this document. */
export function readPageBorders(root: Element, settings: Element | undefined, body: Body): void {
  const written = [...root.getElementsByTagNameNS('*', 'sectPr')].filter(
    ({ parentElement }) => parentElement?.localName !== 'sectPrChange',
  );
  const sections = [...body.children.map(({ sectionProps }) => sectionProps), body.props].filter(
    (section) => section !== undefined,
  );
  // Borders include headers and footers, which a section may have from the one before.
  const included: Partial<Record<string, string>> = {};
  for (const [index, section] of sections.entries()) {
    if (section.headerRefs?.length && !childOf(settings, 'bordersDoNotSurroundHeader')) included.top = 'header';
    if (section.footerRefs?.length && !childOf(settings, 'bordersDoNotSurroundFooter')) included.bottom = 'footer';
    section.pageBorders = bordersOf(written[index], included);
  }
}

function bordersOf(section: Element | undefined, included: Partial<Record<string, string>>): PageBorders | undefined {
  const borders = childOf(section, 'pgBorders');
  if (!borders) return undefined;
  const css: Record<string, string> = {};
  for (const side of SIDES) {
    const line = childOf(borders, side);
    const kind = attributeIn(line, 'val') ?? 'none';
    const isShown = !/^(?:none|nil)$/.test(kind);
    // Of a double line, the file states the width of each.
    const lines = LINES[kind] === 'double' ? 3 : 1;
    const width = isShown
      ? Math.min(WIDEST_LINE, Math.max(0.5, (Number(attributeIn(line, 'sz') ?? 4) / 8) * lines))
      : 0;
    const color = attributeIn(line, 'color') ?? '';
    const space = Number(attributeIn(line, 'space') ?? 0);
    const margin = Number(attributeIn(childOf(section, 'pgMar'), included[side] ?? side) ?? USUAL_MARGIN) / 20;
    const isFromPage = attributeIn(borders, 'offsetFrom') === 'page';
    css[side] = `${isFromPage ? space : Math.max(0, Math.abs(margin) - space - width)}pt`;
    css[`border-${side}`] =
      `${width}pt ${LINES[kind] ?? 'solid'} ${/^[\da-f]{6}$/i.test(color) ? `#${color}` : 'black'}`;
  }
  return { shownOn: PAGES[attributeIn(borders, 'display') ?? ''] ?? 'all', css };
}

export function drawPageBorders(page: HTMLElement, { css }: PageBorders): void {
  const frame = page.ownerDocument.createElement('div');
  frame.className = 'page-borders';
  for (const [name, value] of Object.entries(css)) frame.style.setProperty(name, value);
  page.append(frame);
}

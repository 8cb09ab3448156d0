import { createPptx, writePptx } from '@pptx-glimpse/document';
import { strToU8, unzipSync } from 'fflate';
import { i18n } from '../../i18n/i18n.ts';
import { escapeHtml } from '../../shared/escape-html.ts';
import { CLEAR_GROUND } from '../charts/chart-drawing.ts';
import { overlaysOf } from '../charts/chart-overlays.ts';
import { cellFormat } from '../office/number-formats.ts';
import type { OfficeArchive } from '../office/office-archive.ts';
import { attributeIn, childOf, isOn, parseXml, readXml, relationsOf } from '../office/office-xml.ts';
import { withCharts } from '../slides/slide-charts.ts';
import { mendDrawing } from '../slides/slide-drawing.ts';
import { drawSlide } from '../slides/slide-letters.ts';
import { readSlides } from '../slides/slide-source.ts';
import type { SheetLines } from './sheet-lines.ts';
import { type CellArea, columnOf } from './sheet-reader.ts';
import type { Workbook } from './workbook.ts';

/**
 * The charts, pictures and shapes of a sheet. Except for their positions, Excel stores them like PowerPoint, so they
 * are put on a slide of their own and drawn with it.
 */

const EMU_PER_PIXEL = 9_525;
/** In 60,000ths of a degree, as in the file. */
const HALF_TURN = 10_800_000;
const MAIN = 'http://schemas.openxmlformats.org/drawingml/2006/main';
const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart';
const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PREFIXES = new Map([
  ['http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing', 'p:'],
  ['http://schemas.openxmlformats.org/drawingml/2006/chartDrawing', 'p:'],
  [MAIN, 'a:'],
  [CHART, 'c:'],
  [RELATIONSHIPS, 'r:'],
]);
const NAMESPACES = `xmlns:a="${MAIN}" xmlns:c="${CHART}" xmlns:r="${RELATIONSHIPS}" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"`;

/** Some anchors refer to the last possible row. */
const MAXIMUM_LINES = 20_000;

interface SheetPlaces {
  readonly rows: SheetLines;
  readonly columns: SheetLines;
}

interface Box {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

export interface SheetDrawing extends Box {
  readonly svg: string;
}

export async function drawSheetDrawings(
  archive: OfficeArchive,
  sheetPath: string,
  workbook: Workbook,
  /** Returns the positions of at least this many rows and columns. */
  linesFor: (rows: number, columns: number) => SheetPlaces,
): Promise<SheetDrawing | undefined> {
  const [[, path = ''] = []] = await relationsOf(archive, sheetPath, 'drawing');
  const drawing = await readXml(archive, path);
  for (const choice of [...drawing.getElementsByTagNameNS('*', 'AlternateContent')]) {
    // The other form is for programs that don't know the newer one. Often there is none.
    const [newer, usual] = [childOf(choice, 'Choice'), childOf(choice, 'Fallback')];
    // Instead of slicers and the newest charts, they get a note about their version of Excel.
    const note = childOf(newer, 'graphicFrame') && childOf(usual, 'sp');
    const isLeftOut = note && !newer?.querySelector('chart');
    const [words, ...others] = note?.querySelectorAll('t') ?? [];
    if (words) words.textContent = i18n.t('office.notDrawn');
    for (const other of others) other.remove();
    choice.replaceWith(...(isLeftOut ? [] : ((usual?.firstElementChild ? usual : newer)?.children ?? [])));
  }
  const last = (name: string) =>
    Math.max(0, ...Array.from(drawing.getElementsByTagNameNS('*', name), ({ textContent }) => Number(textContent)));
  const lines = linesFor(Math.min(last('row') + 1, MAXIMUM_LINES), Math.min(last('col') + 1, MAXIMUM_LINES));
  const relations = await relationsOf(archive, path);
  const found: { readonly shape: Element; readonly box: Box }[] = [];
  for (const anchor of drawing.documentElement.children) {
    const shape = [...anchor.children].find(({ localName }) => /^(?:graphicFrame|pic|sp|cxnSp|grpSp)$/.test(localName));
    const isHidden = /^(?:1|true)$/.test(shape?.querySelector('cNvPr')?.getAttribute('hidden') ?? '');
    if (!shape || isHidden) continue;
    const box = boxOf(anchor, lines);
    found.push({ shape, box });
    const id = attributeIn(shape.getElementsByTagNameNS(CHART, 'chart')[0], 'id');
    const [, chart] = relations.find(([known]) => known === id) ?? [];
    if (!chart) continue;
    const size = { width: emu(box.right - box.left), height: emu(box.bottom - box.top) };
    for (const { shape: inner, seen } of await overlaysOf(archive, chart, size)) {
      const [left, top] = [box.left + seen.left / EMU_PER_PIXEL, box.top + seen.top / EMU_PER_PIXEL];
      const [right, bottom] = [left + seen.width / EMU_PER_PIXEL, top + seen.height / EMU_PER_PIXEL];
      found.push({ shape: inner, box: { left, top, right, bottom } });
    }
  }
  if (found.length === 0) return undefined;
  const [letters] = (await readXml(archive, 'xl/styles.xml')).getElementsByTagNameNS('*', 'sz');
  const usualSize = `${Number(letters?.getAttribute('val') ?? 11) * 100}`;
  for (const { shape } of found) sizeLetters(shape, usualSize);
  const all = {
    left: Math.min(...found.map(({ box }) => box.left)),
    top: Math.min(...found.map(({ box }) => box.top)),
    right: Math.max(...found.map(({ box }) => box.right)),
    bottom: Math.max(...found.map(({ box }) => box.bottom)),
  };
  const shapes = found.map(({ shape, box }) => xmlOf(placed(shape, box, all))).join('');

  const parts = unzipSync(writePptx(createPptx()));
  const change = (name: string, update: (xml: string) => string) => {
    parts[name] = strToU8(update(new TextDecoder().decode(parts[name])));
  };
  const size = `cx="${emu(all.right - all.left)}" cy="${emu(all.bottom - all.top)}"`;
  change('ppt/presentation.xml', (xml) => xml.replace(/<p:sldSz[^>]*>/, `<p:sldSz ${size}/>`));
  change('ppt/slides/slide1.xml', (xml) =>
    xml.replace(/<p:sld [^>]*>/, `<p:sld ${NAMESPACES}>`).replace('</p:spTree>', `${shapes}</p:spTree>`),
  );
  const theme = await archive.bytes('xl/theme/theme1.xml');
  if (theme) parts['ppt/theme/theme1.xml'] = theme;

  const links: string[] = [];
  const types: string[] = ['png', 'jpeg', 'jpg', 'gif', 'emf', 'wmf', 'svg'].map(
    (ending) => `<Default Extension="${ending}" ContentType="image/${ending.replace('jpg', 'jpeg')}"/>`,
  );
  for (const [id, target, type] of relations) {
    const content = await archive.bytes(target);
    if (!content) continue;
    const isChart = type.endsWith('/chart');
    parts[target] = isChart ? strToU8(await chartXml(content, workbook)) : content;
    links.push(`<Relationship Id="${id}" Type="${type}" Target="/${target}"/>`);
    if (isChart) {
      const contentType = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml';
      types.push(`<Override PartName="/${target}" ContentType="${contentType}"/>`);
    }
  }
  change('ppt/slides/_rels/slide1.xml.rels', (xml) =>
    xml.replace('Id="rId1"', 'Id="layout"').replace('</Relationships>', `${links.join('')}</Relationships>`),
  );
  change('[Content_Types].xml', (xml) => xml.replace('</Types>', `${types.join('')}</Types>`));

  const { source, draw } = withCharts(await readSlides(parts));
  const slide = await drawSlide(source, 0, 1);
  // Remove the slide's background, which would cover the cells.
  const svg = slide.replace(/^((?:(?!<g)[\s\S])*?)<rect width="[\d.]+" height="[\d.]+" fill="[^"]*"\/>/, '$1');
  if (!svg) return undefined;
  const { documentElement } = parseXml(draw(svg));
  // Figures in the cells below such charts are part of them.
  for (const ground of documentElement.querySelectorAll(`.${CLEAR_GROUND}`)) ground.replaceWith(...edgesBeside(ground));
  mendDrawing(documentElement);
  return { svg: new XMLSerializer().serializeToString(documentElement), ...all };
}

/**
 * Returns a white edge for each dark text of a chart, which can then be read on dark cells, too. It lies below the rest of
 * the chart, of which it would otherwise cover lines and bars.
 */
function edgesBeside(ground: Element): Element[] {
  const texts = ground.parentElement?.querySelectorAll('text:not([fill="#fff"])') ?? [];
  return Array.from(texts, (text) => {
    const edge = text.cloneNode(true) as Element;
    const look = { fill: '#fff', stroke: '#fff', 'stroke-width': '3', 'stroke-linejoin': 'round' };
    for (const [name, value] of Object.entries(look)) edge.setAttribute(name, value);
    return edge;
  });
}

/** Gives text without a size that of the cells. It would be laid out for the much larger text of slides. */
function sizeLetters(shape: Element, size: string): void {
  for (const run of shape.querySelectorAll('txBody:not(:has(lstStyle [sz])) r')) {
    const look = childOf(run, 'rPr') ?? shape.ownerDocument.createElementNS(MAIN, 'rPr');
    run.prepend(look);
    if (!look.hasAttribute('sz')) look.setAttribute('sz', size);
  }
}

/** Returns the place that an anchor gives its shape, in pixels of the sheet. */
function boxOf(anchor: Element, { rows, columns }: SheetPlaces): Box {
  const pixels = (text: string | null | undefined) => Number(text ?? 0) / EMU_PER_PIXEL;
  const corner = (name: string) => {
    const element = childOf(anchor, name);
    const value = (part: string) => childOf(element, part)?.textContent;
    return {
      x: columns.start(Number(value('col') ?? 0)) + pixels(value('colOff')),
      y: rows.start(Number(value('row') ?? 0)) + pixels(value('rowOff')),
    };
  };
  const position = childOf(anchor, 'pos');
  const from = position
    ? { x: pixels(position.getAttribute('x')), y: pixels(position.getAttribute('y')) }
    : corner('from');
  const size = childOf(anchor, 'ext');
  const to = size
    ? { x: from.x + pixels(size.getAttribute('cx')), y: from.y + pixels(size.getAttribute('cy')) }
    : corner('to');
  return { left: from.x, top: from.y, right: Math.max(from.x + 1, to.x), bottom: Math.max(from.y + 1, to.y) };
}

function emu(pixels: number): number {
  return Math.round(pixels * EMU_PER_PIXEL);
}

/** Returns a copy of the shape with a position of its own. On a sheet, only the anchor has one. */
function placed(shape: Element, box: Box, all: Box): Element {
  const copy = shape.cloneNode(true) as Element;
  const { ownerDocument: document, namespaceURI } = copy;
  const [names] = copy.children;
  names?.append(document.createElementNS(namespaceURI, 'nvPr'));
  const isFrame = copy.localName === 'graphicFrame';
  const holder = isFrame ? copy : childOf(copy, copy.localName === 'grpSp' ? 'grpSpPr' : 'spPr');
  const former = childOf(holder, 'xfrm');
  const transform = document.createElementNS(isFrame ? namespaceURI : MAIN, 'xfrm');
  for (const { name, value } of former?.attributes ?? []) transform.setAttribute(name, value);
  const part = (name: string, values: Readonly<Record<string, number>>) => {
    const element = document.createElementNS(MAIN, name);
    for (const [attribute, value] of Object.entries(values)) element.setAttribute(attribute, String(emu(value)));
    return element;
  };
  // The anchor of a shape that lies on its side is as wide as the shape looks then, which is its own height.
  const turn = Number(former?.getAttribute('rot') ?? 0) / HALF_TURN;
  const isOnSide = Math.abs(Math.sin(turn * Math.PI)) > Math.SQRT1_2;
  const seen = [box.right - box.left, box.bottom - box.top] as const;
  const [width, height] = isOnSide ? [seen[1], seen[0]] : seen;
  const [x, y] = [(box.left + box.right - width) / 2 - all.left, (box.top + box.bottom - height) / 2 - all.top];
  transform.append(
    part('off', { x, y }),
    part('ext', { cx: width, cy: height }),
    // For a group, this is the coordinate system of its members.
    ...[...(former?.children ?? [])].filter(({ localName }) => localName.startsWith('ch')),
  );
  if (former) former.replaceWith(transform);
  else if (isFrame) names?.after(transform);
  else holder?.prepend(transform);
  return copy;
}

/** Writes XML with the prefixes that readers expect. Some programs use others, or none. */
function xmlOf(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) return escapeHtml(node.textContent ?? '');
  if (!(node instanceof Element)) return '';
  const name = (PREFIXES.get(node.namespaceURI ?? '') ?? '') + node.localName;
  const attributes = [...node.attributes]
    .filter(({ name: written }) => !written.startsWith('xmlns'))
    .map(({ localName, namespaceURI, value }) => {
      const prefix = PREFIXES.get(namespaceURI ?? '') ?? '';
      return ` ${prefix}${localName}="${escapeHtml(value)}"`;
    });
  return `<${name}${attributes.join('')}>${[...node.childNodes].map(xmlOf).join('')}</${name}>`;
}

/**
 * Adds the values that a chart draws, formatted like their cells. Programs other than Excel only refer to the cells, with
 * an empty list at most, or leave out the format.
 */
async function chartXml(content: Uint8Array<ArrayBuffer>, workbook: Workbook): Promise<string> {
  const chart = parseXml(new TextDecoder().decode(content));
  const element = (name: string, children: readonly (Node | string)[] = []) => {
    const created = chart.createElementNS(CHART, name);
    created.append(...children);
    return created;
  };
  const pointsOf = (values: readonly (number | string)[]) =>
    values.flatMap((value, index) => {
      if (value === '') return [];
      const point = element('pt', [element('v', [String(value)])]);
      point.setAttribute('idx', String(index));
      return point;
    });
  const [visibleOnly] = chart.getElementsByTagNameNS(CHART, 'plotVisOnly');
  const isFiltered = visibleOnly !== undefined && isOn(visibleOnly);
  for (const formula of [...chart.getElementsByTagNameNS(CHART, 'f')]) {
    const reference = formula.parentElement;
    const isText = reference?.localName === 'strRef';
    if (!reference || !/^(?:str|num|multiLvlStr)Ref$/.test(reference.localName)) continue;
    const cells = cellsIn(formula.textContent);
    if (!cells) continue;
    const { sheet, area } = cells;
    const format = isText ? '' : await workbook.formatOf(sheet, area.top, area.left);
    // Scripts store the values of hidden rows, too, which office programs then leave out.
    const hasHidden = isFiltered && (await workbook.isPartlyHidden(sheet, area));
    const isKnown = reference.getElementsByTagNameNS(CHART, 'pt').length > 0;
    if (isKnown && !hasHidden) {
      const [known] = reference.getElementsByTagNameNS(CHART, 'formatCode');
      if (known?.textContent === 'General' && format) known.textContent = format;
      continue;
    }
    const values = await workbook.valuesOf(sheet, area, isFiltered, isText);
    if (reference.parentElement?.localName === 'cat' && area.left < area.right && area.top < area.bottom) {
      const plotted = cellsIn(reference.parentElement.parentElement?.querySelector('val f')?.textContent ?? '')?.area;
      const isAcross = plotted !== undefined && plotted.top === plotted.bottom;
      const { length: width } = await workbook.valuesOf(sheet, { ...area, bottom: area.top }, isFiltered);
      const levels = await nameLevels(cells, values, width, isAcross, workbook);
      const cache = levels.map((names) => element('lvl', pointsOf(names)));
      reference.replaceWith(element('multiLvlStrRef', [formula, element('multiLvlStrCache', cache)]));
      continue;
    }
    const hasText = isText || values.some((value) => typeof value === 'string' && value !== '');
    const count = element('ptCount');
    count.setAttribute('val', String(values.length));
    const points = pointsOf(values);
    const cache = hasText
      ? element('strCache', [count, ...points])
      : element('numCache', [element('formatCode', [format]), count, ...points]);
    // The names of categories are often declared as numbers.
    reference.replaceWith(element(hasText ? 'strRef' : 'numRef', [formula, cache]));
  }
  if (await workbook.hasLateDates()) chart.documentElement.prepend(element('date1904'));
  return xmlOf(chart.documentElement).replace(/^<c:chartSpace/, `<c:chartSpace ${NAMESPACES}`);
}

/** Returns names that take several columns, or rows if the points run across. The level next to the axis comes first. */
async function nameLevels(
  { sheet, area }: CellRange,
  values: readonly (number | string)[],
  width: number,
  isAcross: boolean,
  workbook: Workbook,
): Promise<string[][]> {
  const hasLateDates = await workbook.hasLateDates();
  const levels = Array.from({ length: isAcross ? values.length / width : width }, async (_, level) => {
    const [row, column] = isAcross ? [area.top + level, area.left] : [area.top, area.left + level];
    const { write } = cellFormat(await workbook.formatOf(sheet, row, column), hasLateDates);
    return values
      .filter((_, index) => (isAcross ? Math.floor(index / width) : index % width) === level)
      .map((value) => (value === '' ? '' : write(value)));
  });
  return (await Promise.all(levels)).reverse();
}

interface CellRange {
  readonly sheet: string;
  readonly area: CellArea;
}

/** Returns the cells that a formula such as "'Sheet 1'!$A$2:$A$9" refers to. */
function cellsIn(formula: string): CellRange | undefined {
  const [, quoted, plain = '', first = '', last = first] =
    /^(?:'((?:[^']|'')+)'|([^!]+))!([$A-Z\d]+)(?::([$A-Z\d]+))?$/.exec(formula) ?? [];
  if (!first) return undefined;
  const cell = (written: string) => {
    const [, letters = 'A', row = '1'] = /([A-Z]+)(\d+)/.exec(written.replaceAll('$', '')) ?? [];
    return { row: Number(row) - 1, column: columnOf(letters) };
  };
  const [from, to] = [cell(first), cell(last)];
  const area = { top: from.row, left: from.column, bottom: to.row, right: to.column };
  return { sheet: quoted?.replaceAll("''", "'") ?? plain, area };
}

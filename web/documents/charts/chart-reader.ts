import { cellFormat } from '../office/number-formats.ts';
import { childOf, childrenOf, settingOf } from '../office/office-xml.ts';
import { type Days, daysOf, placedOn } from './chart-days.ts';
import { readLabels } from './chart-labels.ts';
import type { Chart, ChartSeries, Plot, ValueAxis } from './chart-model.ts';

type Formatter = (value: number) => string;
/** Returns how numbers are written in a format. */
type Formatters = (code: string | undefined) => Formatter;

const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart';
/** In hundredths of a point, as in Office files. */
const USUAL_LETTERS = 900;
/** The usual radius of the largest bubble, as a share of the plot's shorter side. */
const LARGEST_BUBBLE = 0.125;

const KINDS: Readonly<Record<string, Plot['kind']>> = {
  barChart: 'bar',
  bar3DChart: 'bar',
  lineChart: 'line',
  line3DChart: 'line',
  areaChart: 'area',
  area3DChart: 'area',
  scatterChart: 'scatter',
  bubbleChart: 'scatter',
  pieChart: 'pie',
  pie3DChart: 'pie',
  doughnutChart: 'pie',
};

const UNITS: Readonly<Record<string, number>> = {
  hundreds: 1e2,
  thousands: 1e3,
  tenThousands: 1e4,
  hundredThousands: 1e5,
  millions: 1e6,
  tenMillions: 1e7,
  hundredMillions: 1e8,
  billions: 1e9,
  trillions: 1e12,
};

/** Returns nothing for kinds that aren't drawn here: radar, stock and surface charts. */
export function readChart(xml: Document, accents: readonly string[]): Chart | undefined {
  const chart = childOf(xml.documentElement, 'chart');
  const area = childOf(chart, 'plotArea');
  const groups = [...(area?.children ?? [])].filter(({ localName }) => localName.endsWith('Chart'));
  if (!area || groups.length === 0 || groups.some(({ localName }) => !KINDS[localName])) return undefined;

  const scattered = groups.find(({ localName }) => localName === 'scatterChart');
  const lowerAxis = scattered && axesOf(scattered, /^valAx$/)[0];
  const categoryAxis = childOf(area, 'catAx') ?? childOf(area, 'dateAx') ?? lowerAxis;
  const isReversed = settingOf(childOf(categoryAxis, 'scaling'), 'orientation') === 'maxMin';
  const formatter = formattersFor(xml);
  const usual = seriesColors(xml, accents);
  const days = daysOn(area, categoryAxis, formatter);
  let first = 0;
  const plots = groups.map((group): Plot => {
    const kind = KINDS[group.localName] ?? 'bar';
    const series = childrenOf(group, 'ser').map((element, index) => {
      const written = readSeries(element, group, kind, usual(first + index), accents, formatter);
      const read = days && kind !== 'scatter' ? placedOn(days, written) : written;
      // Scattered points keep their places on an axis that is reversed itself.
      return isReversed && kind !== 'scatter' ? reversed(read) : read;
    });
    first += series.length;
    const grouping = settingOf(group, 'grouping');
    // Scatter charts have two value axes, the lower one first. Not all programs write on which side they are.
    const [axis, placeAxis] = axesOf(group, /^valAx$/).toReversed();
    const places = group.getElementsByTagNameNS('*', 'xVal')[0];
    return {
      kind,
      series,
      axis: readAxis(axis, series[0]?.format ?? formatter(undefined), formatter),
      placeAxis: placeAxis && readAxis(placeAxis, formatter(formatCodeIn(places)), formatter),
      isHorizontal: settingOf(group, 'barDir') === 'bar',
      stacking: grouping === 'stacked' ? 'stacked' : grouping === 'percentStacked' ? 'percent' : 'none',
      hole: group.localName === 'doughnutChart' ? Number(settingOf(group, 'holeSize') ?? 50) / 100 : 0,
      turn: Number(settingOf(group, 'firstSliceAng') ?? 0) / 360,
    };
  });
  const look = childOf(xml.documentElement, 'spPr');
  const isClear = childOf(look, 'noFill') !== undefined;
  const nameAxes = [...childrenOf(area, 'catAx'), ...childrenOf(area, 'dateAx')];
  const [only, ...others] = plots.flatMap(({ series }) => series);
  const hasNoTitle = settingOf(chart, 'autoTitleDeleted') === '1';
  const legend = childOf(chart, 'legend');
  const position = settingOf(legend, 'legendPos') ?? 'r';
  // Pies have no axis.
  const lettered = categoryAxis ?? legend ?? area.getElementsByTagNameNS(CHART, 'dLbls')[0];
  return {
    // A chart without a title takes the name of its only series.
    title: textIn(childOf(chart, 'title')) || (only && others.length === 0 && !hasNoTitle ? only.name : ''),
    legend: legend && (/^[lrtb]$/.test(position) ? (position as 'r') : 'r'),
    plots,
    categoryTitle: textIn(childOf(categoryAxis, 'title')),
    isOpaque: childOf(look, 'solidFill') !== undefined,
    isClear,
    hidesNames: isClear && nameAxes.length > 0 && nameAxes.every((axis) => settingOf(axis, 'delete') === '1'),
    scale: Math.min(
      3,
      Math.max(0.8, (lettersIn(lettered) ?? lettersIn(xml.documentElement) ?? USUAL_LETTERS) / USUAL_LETTERS),
    ),
  };
}

function formattersFor(xml: Document): Formatters {
  const lateDates = childOf(xml.documentElement, 'date1904');
  const hasLateDates = lateDates !== undefined && !/^(?:0|false)$/.test(lateDates.getAttribute('val') ?? '');
  return (code = '') => cellFormat(code, hasLateDates).write;
}

/**
 * Writes the categories of a chart, such as dates, as they are shown, and a point where there is no value. Readers that
 * take the points in their order would give the following values to the wrong categories.
 */
export function writePoints(xml: Document): void {
  const formatter = formattersFor(xml);
  const element = (name: string, content: readonly (Element | string)[], attributes: Record<string, number> = {}) => {
    const created = xml.createElementNS(CHART, `c:${name}`);
    created.append(...content);
    for (const [attribute, value] of Object.entries(attributes)) created.setAttribute(attribute, String(value));
    return created;
  };
  const cacheOf = (kind: 'str' | 'num', texts: readonly string[]) => {
    const points = texts.map((text, idx) => element('pt', [element('v', [text])], { idx }));
    return element(`${kind}Ref`, [element(`${kind}Cache`, [element('ptCount', [], { val: texts.length }), ...points])]);
  };
  for (const names of xml.getElementsByTagNameNS(CHART, 'cat')) {
    const texts = textsIn(names, formatter, undefined);
    names.replaceChildren(
      cacheOf(
        'str',
        texts.map((text) => text.replace('\n', ' ')),
      ),
    );
  }
  for (const values of xml.getElementsByTagNameNS(CHART, 'val')) {
    values.replaceChildren(
      cacheOf(
        'num',
        numbersIn(values).map((value) => String(value ?? '')),
      ),
    );
  }
}

/** Returns the colours of series that have none of their own. Older charts name one of 48 looks for them. */
function seriesColors(xml: Document, accents: readonly string[]): (index: number) => string {
  const look = Number(xml.getElementsByTagNameNS(CHART, 'style')[0]?.getAttribute('val') ?? 2);
  // Each group of eight looks begins with shades of grey and the colours of the theme. The others have shades of one colour.
  const shaded = look % 8 === 1 ? '#7f7f7f' : accents[(look + 5) % 8];
  if (look % 8 === 2 || !shaded) return (index) => accentAt(accents, index);
  const last = xml.getElementsByTagNameNS(CHART, 'ser').length - 1;
  return (index) => {
    const shade = last > 0 ? (index / last) * 2 - 1 : 0;
    return `color-mix(in srgb, ${shaded} ${Math.round(100 - Math.abs(shade) * 45)}%, ${shade < 0 ? '#000' : '#fff'})`;
  };
}

export function accentAt(accents: readonly string[], index: number): string {
  const color = accents[index % accents.length] ?? '#4472c4';
  const round = Math.floor(index / accents.length) % 3;
  return round === 0 ? color : `color-mix(in srgb, ${color} 60%, ${round === 1 ? '#000' : '#fff'})`;
}

function readSeries(
  element: Element,
  group: Element,
  kind: Plot['kind'],
  usual: string,
  accents: readonly string[],
  formatter: Formatters,
): ChartSeries {
  const isScatter = kind === 'scatter';
  const isBubble = group.localName === 'bubbleChart';
  const values = childOf(element, isScatter ? 'yVal' : 'val');
  const look = childOf(element, 'spPr');
  const line = childOf(look, 'ln');
  // The lines of a three-dimensional chart are ribbons, whose own lines are their edges.
  const isRibbon = group.localName === 'line3DChart';
  const isDrawnAsLine = (kind === 'line' && !isRibbon) || (isScatter && !isBubble);
  const labels = childOf(element, 'dLbls') ?? childOf(group, 'dLbls');
  const marker = settingOf(childOf(element, 'marker'), 'symbol');
  const markColor = (parent: Element) => colorIn(childOf(childOf(parent, 'marker'), 'spPr'), accents);
  const format = formatter(formatCodeIn(values));
  const unit = unitOf(axesOf(group, /^valAx$/).at(-1));
  const numbers = numbersIn(values);
  const names = textsIn(childOf(element, 'cat'), formatter, ownFormat(axesOf(group, /^(?:cat|date)Ax$/)[0]));
  const series = {
    name: textIn(childOf(element, 'tx')),
    // Without an axis, nothing else would number the slices.
    categories: kind === 'pie' && names.length === 0 ? numbers.map((_, index) => String(index + 1)) : names,
    values: numbers,
  };
  const written = pointsIn(values).values;
  const blanks = new Set(series.values.flatMap((_, index) => (written[index] ? [] : index)));
  const [blankSetting] = element.ownerDocument.getElementsByTagNameNS('*', 'dispBlanksAs');
  const shownBlanks = blankSetting ? (blankSetting.getAttribute('val') ?? 'zero') : 'gap';
  // Areas have no gaps. The ones stacked above would no longer lie on them.
  const hasZeros = kind === 'area' ? shownBlanks !== 'span' : kind === 'line' && shownBlanks === 'zero';
  return {
    ...series,
    values: hasZeros ? series.values.map((value, index) => (blanks.has(index) ? 0 : value)) : series.values,
    gaps: shownBlanks === 'gap' ? blanks : new Set(),
    color: (isDrawnAsLine ? (colorIn(line, accents) ?? markColor(element)) : colorIn(look, accents)) ?? usual,
    pointColors: new Map(
      childrenOf(element, 'dPt').flatMap((point) => {
        const color = isDrawnAsLine ? markColor(point) : colorIn(childOf(point, 'spPr'), accents);
        return color ? [[Number(settingOf(point, 'idx')), color] as const] : [];
      }),
    ),
    places: isScatter ? placesIn(childOf(element, 'xVal')) : [],
    sizes: bubbleSizes(element, group),
    hasLine: (isRibbon || !childOf(line, 'noFill')) && settingOf(group, 'scatterStyle') !== 'marker' && !isBubble,
    hasMarks: marker ? marker !== 'none' : isScatter || settingOf(group, 'marker') === '1',
    labels: readLabels(
      labels,
      { ...series, values: series.values.map((value) => value && value / unit) },
      format,
      formatter,
    ),
    format,
  };
}

/** Returns the radius of each bubble as a share of the plot's shorter side. The largest one of all series counts. */
function bubbleSizes(element: Element, group: Element): number[] {
  const sizesOf = (series: Element) => numbersIn(childOf(series, 'bubbleSize')).map((size) => Math.max(0, size ?? 0));
  const largest = childrenOf(group, 'ser')
    .flatMap(sizesOf)
    .reduce((one, other) => Math.max(one, other), 0);
  const scale = (Number(settingOf(group, 'bubbleScale') ?? 100) / 100) * LARGEST_BUBBLE;
  const isWidth = settingOf(group, 'sizeRepresents') === 'w';
  return sizesOf(element).map((size) => scale * (size / (largest || 1)) ** (isWidth ? 1 : 0.5));
}

/** Returns the days of an axis that has a place for each one, whether something was counted then or not. */
function daysOn(area: Element, axis: Element | undefined, formatter: Formatters): Days | undefined {
  if (axis?.localName !== 'dateAx') return undefined;
  const [names] = area.getElementsByTagNameNS(CHART, 'cat');
  return daysOf(numbersIn(names), formatter(ownFormat(axis) ?? formatCodeIn(names)));
}

function reversed(series: ChartSeries): ChartSeries {
  const { categories, values, labels, pointColors, gaps } = series;
  const last = values.length - 1;
  return {
    ...series,
    categories: categories.toReversed(),
    values: values.toReversed(),
    labels: labels.toReversed(),
    pointColors: new Map([...pointColors].map(([index, color]) => [last - index, color])),
    gaps: new Set([...gaps].map((index) => last - index)),
  };
}

function readAxis(axis: Element | undefined, usual: Formatter, formatter: Formatters): ValueAxis {
  const unit = unitOf(axis);
  const numberIn = (parent: Element | undefined, name: string) => {
    const value = settingOf(parent, name);
    return value === undefined ? undefined : Number(value);
  };
  const limits = childOf(axis, 'scaling');
  const written = ownFormat(axis);
  const format = written ? formatter(written) : usual;
  const unitLabel = childOf(childOf(axis, 'dispUnits'), 'dispUnitsLbl');
  return {
    isRight: settingOf(axis, 'axPos') === 'r' || settingOf(axis, 'crosses') === 'max',
    title: [textIn(childOf(axis, 'title')), unitLabel && (textIn(unitLabel) || `×${unit}`)].filter(Boolean).join(' '),
    minimum: numberIn(limits, 'min'),
    maximum: numberIn(limits, 'max'),
    step: numberIn(axis, 'majorUnit'),
    hasGrid: childOf(axis, 'majorGridlines') !== undefined,
    isHidden: settingOf(axis, 'delete') === '1',
    isReversed: settingOf(limits, 'orientation') === 'maxMin',
    base: numberIn(limits, 'logBase'),
    format: (value) => format(value / unit),
  };
}

/** Returns in what unit an axis and the labels of its points count, such as thousands. */
function unitOf(axis: Element | undefined): number {
  const units = childOf(axis, 'dispUnits');
  return UNITS[settingOf(units, 'builtInUnit') ?? ''] ?? (Number(settingOf(units, 'custUnit')) || 1);
}

/** Returns the axes of this kind that a group of series refers to, in its order. */
function axesOf(group: Element, kind: RegExp): Element[] {
  const axes = [...(group.parentElement?.children ?? [])].filter(({ localName }) => kind.test(localName));
  return childrenOf(group, 'axId').flatMap(
    (id) => axes.find((axis) => settingOf(axis, 'axId') === id.getAttribute('val')) ?? [],
  );
}

/** Returns how an axis writes its numbers, unless it does so like the cells. */
function ownFormat(axis: Element | undefined): string | undefined {
  const numbers = childOf(axis, 'numFmt');
  const format = numbers?.getAttribute('formatCode') ?? 'General';
  return numbers?.getAttribute('sourceLinked') === '1' || format === 'General' ? undefined : format;
}

function lettersIn(element: Element | undefined): number | undefined {
  const size = childOf(element, 'txPr')?.getElementsByTagNameNS('*', 'defRPr')[0]?.getAttribute('sz');
  return size ? Number(size) : undefined;
}

/** Returns the text as it was written, with its lines, or else the one taken from a cell. */
function textIn(element: Element | undefined): string {
  const paragraphs = [...(element?.getElementsByTagNameNS('*', 'p') ?? [])];
  const written = paragraphs.map((paragraph) =>
    Array.from(paragraph.children, (piece) =>
      piece.localName === 'br' ? '\n' : (childOf(piece, 't')?.textContent ?? ''),
    ).join(''),
  );
  return written.join('\n').trim() || (element?.getElementsByTagNameNS('*', 'v')[0]?.textContent ?? '');
}

/** Returns each point at its index. Those with names on several levels get a line for each, the outermost first. */
function pointsIn(element: Element | undefined): { values: string[]; count: number } {
  const [level, ...outer] = element?.getElementsByTagNameNS('*', 'lvl') ?? [];
  const values: string[] = [];
  for (const point of (level ?? element)?.getElementsByTagNameNS('*', 'pt') ?? []) {
    values[Number(point.getAttribute('idx'))] = childOf(point, 'v')?.textContent ?? '';
  }
  for (const names of outer) {
    // A name on such a level counts until the next one.
    const starts = [...names.getElementsByTagNameNS('*', 'pt')];
    for (const [index, value] of values.entries()) {
      const start = starts.findLast((point) => Number(point.getAttribute('idx')) <= index);
      values[index] = [start && childOf(start, 'v')?.textContent, value].filter(Boolean).join('\n');
    }
  }
  const count = Number(element?.getElementsByTagNameNS('*', 'ptCount')[0]?.getAttribute('val') ?? 0);
  return { values, count: Math.max(values.length, Math.min(count, 100_000)) };
}

function formatCodeIn(element: Element | undefined): string | undefined {
  return element?.getElementsByTagNameNS('*', 'formatCode')[0]?.textContent ?? undefined;
}

function textsIn(element: Element | undefined, formatter: Formatters, written: string | undefined): string[] {
  const { values, count } = pointsIn(element);
  const format = formatter(written ?? formatCodeIn(element));
  const isNumber = element?.getElementsByTagNameNS('*', 'numCache')[0] !== undefined;
  return Array.from({ length: count }, (_, index) => {
    const value = values[index] ?? '';
    // Some programs write dates as they show them.
    return isNumber && value !== '' && Number.isFinite(Number(value)) ? format(Number(value)) : value;
  });
}

function numbersIn(element: Element | undefined): (number | undefined)[] {
  const { values, count } = pointsIn(element);
  return Array.from({ length: count }, (_, index) => {
    const value = values[index];
    return value && Number.isFinite(Number(value)) ? Number(value) : undefined;
  });
}

/** If the positions are texts instead of numbers, the points are placed at 1, 2, 3 and so on. */
function placesIn(element: Element | undefined): (number | undefined)[] {
  const places = numbersIn(element);
  const isText = pointsIn(element).values.some((value, index) => value && places[index] === undefined);
  return isText ? places.map((_, index) => index + 1) : places;
}

function colorIn(look: Element | undefined, accents: readonly string[]): string | undefined {
  const fill = childOf(look, 'solidFill') ?? childOf(look, 'gradFill')?.getElementsByTagNameNS('*', 'gs')[0];
  const color = fill?.firstElementChild;
  if (!color) return undefined;
  const value = color.getAttribute('lastClr') ?? color.getAttribute('val') ?? '';
  const accent = accents[Number(/^accent(\d)$/.exec(value)?.[1]) - 1];
  const known: Readonly<Record<string, string>> = { tx1: '#000000', bg1: '#ffffff', dk1: '#000000', lt1: '#ffffff' };
  const plain = /^[\da-f]{6}$/i.test(value) ? `#${value}` : (accent ?? known[value]);
  const share = (name: string) => Number(settingOf(color, name) ?? 100_000) / 1_000;
  const kept = Math.min(share('lumMod'), share('tint'), share('shade'));
  if (!plain || kept >= 100) return plain;
  const isLighter = settingOf(color, 'lumOff') !== undefined || settingOf(color, 'tint') !== undefined;
  return `color-mix(in srgb, ${plain} ${kept}%, ${isLighter ? '#fff' : '#000'})`;
}

import { type CellFormat, cellFormat } from '../office/number-formats.ts';
import { attributeOf, isOn, richTextOf, tagsOf, unescapeXml } from '../office/xml-text.ts';

/**
 * Reads single rows of a sheet. Only the place of each row is determined in advance, so that 100,000 rows open as fast
 * as they are unpacked.
 */

export interface SheetCell {
  readonly column: number;
  readonly text: string;
  readonly kind: 'text' | 'number' | 'truth';
  /** The index of its format in the workbook. */
  readonly style: number;
  readonly isRed?: boolean;
  /** The number before it was formatted. */
  readonly value?: number;
  /** Office programs leave out decimals of such a number that don't fit into its column. */
  readonly isRounded?: boolean;
  /** The formula hasn't been calculated yet, so the text is the formula itself. */
  readonly isFormula?: boolean;
}

/** What all sheets of a workbook share. */
export interface WorkbookParts {
  readonly texts: SharedTexts;
  /** How cells are written, by the index of their format. */
  readonly formats: readonly CellFormat[];
  readonly hasLateDates: boolean;
  /**
   * Set if a script has written 0 as the result of every formula, and leaves calculating to the program that opens the
   * file.
   */
  readonly hasOpenResults: boolean;
  /** The width of a digit in the font by which column widths are counted, in pixels. */
  readonly digitWidth: number;
  /** The height of a line in that font, in pixels. */
  readonly lineHeight: number;
}

/** Rows and columns count from 0, and the last ones are included. */
export interface CellArea {
  readonly top: number;
  readonly left: number;
  readonly bottom: number;
  readonly right: number;
}

const PIXELS_PER_POINT = 4 / 3;
/** The largest sheet that office programs can make. A file may claim more, and reading that would never end. */
const MOST_ROWS = 1_048_576;
const MOST_COLUMNS = 16_384;
const ROW_HEIGHT = 20;
const COLUMN_WIDTH = 72;
const COLUMN_DIGITS = 8;
/** How many empty cells with a format are skipped at the end of a row, to find the last cell with content. */
const BLANK_CELLS = 40;
const DAY_MS = 86_400_000;
/** When dates begin to count, in days since 1970. */
const FIRST_DAY = -25_569;
const FIRST_LATE_DAY = -24_107;
const GENERAL = cellFormat('General');

export class SheetReader {
  readonly rowCount: number;
  readonly columnCount: number;
  readonly merges: readonly CellArea[];
  readonly heights: [row: number, height: number][] = [];
  readonly widths: [column: number, width: number][] = [];
  /** The rows that a filter hides. Others are hidden by hand, or because their group is folded. */
  readonly filteredRows = new Set<number>();
  readonly usualHeight: number;
  readonly usualWidth: number;
  readonly frozenRows: number;
  readonly frozenColumns: number;
  readonly hasGrid: boolean;
  /** Whether cells with a 0 look empty. */
  private readonly hidesZeros: boolean;
  /** Whether the sheet has charts, pictures or shapes. */
  readonly hasDrawing: boolean;
  /** Where each row begins and ends in the XML. */
  private readonly rows: (readonly [start: number, end: number] | undefined)[] = [];
  private readonly columnStyles: number[] = [];
  private readonly sharedFormulas = new Map<string, { readonly row: number; readonly column: number; text: string }>();

  /** The tables of a sheet are parts of their own, and may have filters, too. */
  constructor(
    private readonly xml: string,
    private readonly parts: WorkbookParts,
    tables = '',
  ) {
    const [, prefix = ''] = /<(\w+:)?sheetData[\s/>]/.exec(xml) ?? [];
    const data = xml.indexOf(`<${prefix}sheetData`);
    const dataEnd = Math.max(data, xml.lastIndexOf(`</${prefix}sheetData>`));
    const [head, tail] = [xml.slice(0, Math.max(0, data)), xml.slice(Math.max(0, dataEnd))];

    const filters = activeFilters(tail + tables);
    let columns = 0;
    let last = -1;
    const opening = new RegExp(`<${prefix}row(?=[\\s/>])[^>]*>`, 'g');
    opening.lastIndex = Math.max(0, data);
    for (let found = opening.exec(xml); found; found = opening.exec(xml)) {
      const [tag] = found;
      const row = Number(attributeOf(tag, 'r') ?? last + 2) - 1;
      last = row;
      const height = isOn(tag, 'hidden') ? 0 : attributeOf(tag, 'ht');
      if (height !== undefined) this.heights.push([row, Math.round(Number(height) * PIXELS_PER_POINT)]);
      const isGrouped = Number(attributeOf(tag, 'outlineLevel') ?? 0) > 0;
      if (height === 0 && !isGrouped && filters.some(({ top, bottom }) => row > top && row <= bottom)) {
        this.filteredRows.add(row);
      }
      const end = tag.endsWith('/>') ? opening.lastIndex : xml.indexOf(`</${prefix}row>`, opening.lastIndex);
      if (end < 0) break;
      this.rows[row] = [found.index, end];
      columns = Math.max(columns, this.lastColumn(row, `<${prefix}c`) + 1);
      opening.lastIndex = end;
    }
    this.merges = tagsOf(tail, 'mergeCell').map((tag) => areaOf(attributeOf(tag, 'ref') ?? 'A1'));
    this.rowCount = Math.max(this.rows.length, ...this.merges.map(({ bottom }) => bottom + 1));
    this.columnCount = Math.max(columns, ...this.merges.map(({ right }) => right + 1));

    for (const tag of tagsOf(head, 'col')) {
      const [first, end] = [Number(attributeOf(tag, 'min')) - 1, Number(attributeOf(tag, 'max')) - 1];
      const width = isOn(tag, 'hidden') ? 0 : attributeOf(tag, 'width');
      const style = Number(attributeOf(tag, 'style') ?? 0);
      // The last definition often extends to the last possible column.
      for (let column = first; column <= Math.min(end, this.columnCount + 50); column += 1) {
        if (width !== undefined) this.widths.push([column, Math.round(Number(width) * parts.digitWidth)]);
        if (style) this.columnStyles[column] = style;
      }
    }
    const [usual = ''] = tagsOf(head, 'sheetFormatPr');
    const [usualHeight, usualWidth] = [attributeOf(usual, 'defaultRowHeight'), attributeOf(usual, 'defaultColWidth')];
    const height = usualHeight ? Math.round(Number(usualHeight) * PIXELS_PER_POINT) : ROW_HEIGHT;
    // Scripts state the height for a small font, whatever font they use.
    this.usualHeight = isOn(usual, 'customHeight') ? height : Math.max(height, parts.lineHeight);
    this.usualWidth = usualWidth
      ? Math.round(Number(usualWidth) * parts.digitWidth)
      : Math.max(COLUMN_WIDTH, COLUMN_DIGITS * parts.digitWidth + 5);
    const [pane = ''] = tagsOf(head, 'pane');
    const isFrozen = attributeOf(pane, 'state')?.startsWith('frozen');
    this.frozenRows = isFrozen ? Number(attributeOf(pane, 'ySplit') ?? 0) : 0;
    this.frozenColumns = isFrozen ? Number(attributeOf(pane, 'xSplit') ?? 0) : 0;
    this.hasDrawing = tagsOf(tail, 'drawing').length > 0;
    const [view = ''] = tagsOf(head, 'sheetView');
    // A sheet that consists of a chart has no cells.
    this.hasGrid = data >= 0 && isOn(view, 'showGridLines', true);
    this.hidesZeros = !isOn(view, 'showZeros', true);
  }

  /** Returns the cells that the file contains for a row, in order. */
  cellsOf(row: number): SheetCell[] {
    const [start, end] = this.rows[row] ?? [];
    if (start === undefined) return [];
    const cells: SheetCell[] = [];
    let last = -1;
    const written = /<(?:\w+:)?c(?=[\s/>])([^>]*?)(?:\/>|>([\s\S]*?)<\/(?:\w+:)?c>)/g;
    for (const [, tag = '', content = ''] of this.xml.slice(start, end).matchAll(written)) {
      const reference = attributeOf(` ${tag}`, 'r');
      last = reference ? columnOf(reference) : last + 1;
      cells.push(this.cellAt(row, last, ` ${tag}`, content));
    }
    return cells;
  }

  /** Returns the rows without a stated height that contain a cell with one of these formats. */
  freeRowsWith(styles: readonly number[]): number[] {
    const stated = new Set(this.heights.map(([row]) => row));
    const stating = `\\ss\\s*=\\s*["'](?:${styles.join('|')})["']`;
    // Cells without a format have the first one.
    const wanted = new RegExp(styles.includes(0) ? `${stating}|<(?:\\w+:)?c(?=[\\s>])(?![^>]*\\ss\\s*=)` : stating);
    return this.rows.flatMap((place, row) =>
      place && !stated.has(row) && wanted.test(this.xml.slice(...place)) ? row : [],
    );
  }

  /** Returns the style of a cell that the file doesn't contain. It comes from the row or the column. */
  blankStyle(row: number, column: number): number {
    const [start, end] = this.rows[row] ?? [0, 0];
    const tag = this.xml.slice(start, Math.min(end, this.xml.indexOf('>', start)));
    return (isOn(tag, 'customFormat') && Number(attributeOf(tag, 's'))) || this.columnStyles[column] || 0;
  }

  /** Returns the number format of a cell as Excel writes it. */
  formatAt(row: number, column: number): string {
    const cell = this.cellsOf(row).find((candidate) => candidate.column === column);
    return this.parts.formats[cell?.style ?? 0]?.code ?? 'General';
  }

  private cellAt(row: number, column: number, tag: string, content: string): SheetCell {
    const style = Number(attributeOf(tag, 's') ?? 0);
    const format = this.parts.formats[style] ?? GENERAL;
    const stated = attributeOf(tag, 't');
    const type = stated ?? 'n';
    const written = (text: string) => ({ column, text: text && format.write(text), kind: 'text', style }) as const;
    if (type === 'inlineStr') return written(richTextOf(content));
    const [, value = ''] = /<(?:\w+:)?v(?:\s[^>]*)?>([^<]*)</.exec(content) ?? [];
    // A 0 whose type is stated is a result.
    const isOpen = type !== 'str' && (value === '' || (value === '0' && !stated && this.parts.hasOpenResults));
    const formula = isOpen ? this.formulaIn(row, column, content) : '';
    if (formula) return { column, text: formula, kind: 'text', style, isFormula: true };
    if (value === '') return { column, text: '', kind: 'text', style };
    if (type === 's') return written(this.parts.texts.at(Number(value)));
    if (type === 'b') return { column, text: value === '1' ? 'TRUE' : 'FALSE', kind: 'truth', style };
    if (type === 'e') return { column, text: unescapeXml(value), kind: 'truth', style };
    const number =
      type === 'd' ? dateNumber(value, this.parts.hasLateDates) : type === 'n' ? Number(value) : Number.NaN;
    if (Number.isNaN(number)) return written(unescapeXml(value));
    const isRounded = format.code === 'General' && !Number.isInteger(number);
    const text = number === 0 && this.hidesZeros ? '' : format.write(number);
    return { column, text, kind: 'number', style, isRed: format.isRed(number), value: number, isRounded };
  }

  private formulaIn(row: number, column: number, content: string): string {
    const [, written = ''] = /<(?:\w+:)?f(?:\s[^>]*)?>([^<]*)</.exec(content) ?? [];
    const [shared = ''] = written ? [] : tagsOf(content, 'f');
    const text = written ? unescapeXml(written) : this.sharedFormula(attributeOf(shared, 'si'), row, column);
    // Newer functions are stored with a prefix that office programs don't show.
    return text && `=${text.replace(/_xl(?:fn|ws|pm)\./g, '')}`;
  }

  /** Only the first of the cells that share a formula contains it. */
  private sharedFormula(id: string | undefined, row: number, column: number): string {
    if (id === undefined) return '';
    const known = this.sharedFormulas.get(id) ?? this.findShared(id);
    this.sharedFormulas.set(id, known);
    return movedFormula(known.text, row - known.row, column - known.column);
  }

  private findShared(id: string) {
    const first = new RegExp(`<(?:\\w+:)?f(?=\\s[^<>]*\\bsi=["']${id}["'])([^<>]*[^/])>([^<]+)<`).exec(this.xml);
    const { top: row, left: column } = areaOf(attributeOf(first?.[1] ?? '', 'ref') ?? 'A1');
    return { row, column, text: unescapeXml(first?.[2] ?? '') };
  }

  /** Returns the last column with content, if it is near the end of the row. */
  private lastColumn(row: number, opening: string): number {
    // Searching backwards in the whole sheet wouldn't stop at the beginning of an empty row.
    const xml = this.xml.slice(...(this.rows[row] ?? [0, 0]));
    let at = xml.length;
    let column = -1;
    for (let step = 0; step < BLANK_CELLS; step += 1) {
      at = xml.lastIndexOf(opening, at - 1);
      if (at <= 0) break;
      const tag = xml.slice(at, xml.indexOf('>', at) + 1);
      const reference = attributeOf(tag, 'r');
      // Some programs leave out the references.
      if (!reference) return this.cellsOf(row).at(-1)?.column ?? -1;
      column = columnOf(reference);
      if (!tag.endsWith('/>')) break;
    }
    return column;
  }
}

/** Returns the areas of the filters that have conditions. The others hide nothing. */
function activeFilters(xml: string): CellArea[] {
  const filters = xml.match(/<(?:\w+:)?autoFilter\s[^>]*[^/]>[\s\S]*?<\/(?:\w+:)?autoFilter>/g) ?? [];
  const hasConditions = (filter: string) => tagsOf(filter, 'filterColumn').some((tag) => !tag.endsWith('/>'));
  return filters.filter(hasConditions).map((filter) => areaOf(attributeOf(filter, 'ref') ?? 'A1'));
}

/** Returns a formula as it reads for a cell that lies this far from its own. References with a "$" stay as they are. */
function movedFormula(formula: string, rows: number, columns: number): string {
  const references = /"[^"]*"|'[^']*'|(?<![\w.$])(\$?)([A-Z]{1,3})(\$?)(\d+)(?![\w.(!])/g;
  return formula.replace(references, (written, columnMark?: string, letters = '', rowMark = '', row = '') => {
    if (columnMark === undefined) return written;
    const column = columnMark ? letters : columnName(columnOf(letters) + columns);
    return `${columnMark}${column}${rowMark}${rowMark ? row : Number(row) + rows}`;
  });
}

/** Returns the number of a date that is stored as text. */
function dateNumber(text: string, hasLateDates: boolean): number {
  const days = Date.parse(text.replace(/(T[^Z]*)Z?$/, '$1Z')) / DAY_MS;
  return days - (hasLateDates ? FIRST_LATE_DAY : FIRST_DAY);
}

/** The texts that cells refer to by number. Each is extracted from the XML when it is first read. */
export class SharedTexts {
  private readonly places: number[] = [];
  private readonly known: string[] = [];

  constructor(private readonly xml: string) {
    const opening = /<(?:\w+:)?si(?=[\s/>])/g;
    for (let found = opening.exec(xml); found; found = opening.exec(xml)) this.places.push(found.index);
  }

  at(index: number): string {
    const start = this.places[index];
    if (start === undefined) return '';
    const text = this.known[index] ?? richTextOf(this.xml.slice(start, this.places[index + 1]));
    this.known[index] = text;
    return text;
  }
}

/** "B7" and "B" are column 1. */
export function columnOf(reference: string): number {
  let column = 0;
  for (const letter of reference) {
    const value = letter.charCodeAt(0) - 64;
    if (value < 1 || value > 26) break;
    column = column * 26 + value;
  }
  return column - 1;
}

export function columnName(index: number): string {
  const rest = Math.floor(index / 26);
  return (rest > 0 ? columnName(rest - 1) : '') + String.fromCharCode(65 + (index % 26));
}

export function areaOf(reference: string): CellArea {
  const [first = 'A1', last = first] = reference.replaceAll('$', '').split(':');
  const row = (cell: string) => Math.min(Number(/\d+/.exec(cell)?.[0] ?? 1), MOST_ROWS) - 1;
  const column = (cell: string) => Math.min(columnOf(cell), MOST_COLUMNS - 1);
  return { top: row(first), left: column(first), bottom: row(last), right: column(last) };
}

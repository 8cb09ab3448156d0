/*
 * Draws a sheet into a scrolling element whose content, the room, has the full scaled size of the
 * sheet, while the window inside it is only as large as the visible area. Scrolling, resizing and
 * selecting all lead to draw, which places up to four panes and shifts their layers. A pane asks
 * the workbook for cells only when its visible range leaves the range it last requested, and
 * replaces its layer when the answer arrives. Whatever changes the content instead goes through
 * drawAnew, which forgets those ranges. Call show before adding drawings or comments, because it
 * clears both.
 */
import type { SheetComment } from './sheet-comments.ts';
import type { SheetDrawing } from './sheet-drawings.ts';
import { SheetLines } from './sheet-lines.ts';
import { type CellArea, columnName } from './sheet-reader.ts';
import type { Workbook } from './workbook.ts';
import type { CellPlace, SheetShape, ShownCell } from './workbook-worker.ts';

/**
 * Shows one sheet at a time, and draws only its visible part. The browser's own scrolling moves everything except the
 * names of rows and columns and the frozen cells.
 */

/** Keeps a few narrow columns from being enlarged to fill the width. */
const LARGEST_FIT = 2;
/**
 * Header sizes are in unscaled pixels, like all positions inside the window; only scroll offsets
 * and the size of the scroller are in scaled ones.
 */
const HEADER_HEIGHT = 22;
const HEADER_WIDTH = 46;
/** Empty rows and columns around the data, as people are used to. */
const SPARE_ROWS = 30;
const SPARE_COLUMNS = 8;
const SMALLEST_ROWS = 60;
const SMALLEST_COLUMNS = 20;
/** How much is drawn beyond the visible area. */
const OVERSCAN_ROWS = 24;
const OVERSCAN_COLUMNS = 6;
/** How small a number may become if its column is too narrow, relative to the cell's own size. */
const SMALLEST_LETTERS = 0.6;

interface Pane {
  readonly element: HTMLElement;
  readonly layer: HTMLElement;
  /** Charts and pictures, which may extend beyond the frozen cells. */
  readonly drawings: HTMLElement;
  /**
   * A frozen row pane ignores vertical scrolling, and a frozen column pane horizontal scrolling.
   * With both set, the pane is the corner that doesn't move at all.
   */
  readonly isFrozenRow: boolean;
  readonly isFrozenColumn: boolean;
  /**
   * The range last requested, which may not have been drawn yet. Undefined makes the next draw
   * request cells again.
   */
  area?: CellArea;
  /** Counts the requests, so that late answers are ignored. */
  asked: number;
}

export class SheetView {
  private readonly room = elementOf('sheet-room');
  private readonly window = elementOf('sheet-window');
  private readonly columnNames = elementOf('sheet-columns');
  private readonly rowNames = elementOf('sheet-rows');
  private readonly selectionMark = elementOf('sheet-selection');
  /**
   * One pane for each combination of frozen and scrolling. All four exist from the start, and draw
   * hides those that the sheet doesn't need.
   */
  private readonly panes: readonly Pane[] = [
    [false, false],
    [true, false],
    [false, true],
    [true, true],
  ].map(([isFrozenRow = false, isFrozenColumn = false]) => {
    const [element, layer, drawings] = [elementOf('sheet-pane'), elementOf('sheet-layer'), elementOf('sheet-layer')];
    element.append(layer, drawings);
    element.classList.toggle('is-frozen-row', isFrozenRow);
    element.classList.toggle('is-frozen-column', isFrozenColumn);
    return { element, layer, drawings, isFrozenRow, isFrozenColumn, asked: 0 };
  });
  /**
   * Empty until show measures a sheet. Both are replaced, not changed, whenever the size of the
   * sheet changes.
   */
  private rows = new SheetLines(0, 0, []);
  private columns = new SheetLines(0, 0, []);
  private sheet: SheetShape | undefined;
  private index = 0;
  private scale = 1;
  /**
   * Keys are sheet:row:column, so the set covers the whole workbook and stays valid when another
   * sheet is shown.
   */
  private matches: ReadonlySet<string> = new Set();
  /** By row and column. */
  private comments: ReadonlyMap<string, string> = new Map();
  /**
   * The first cell is the anchor and the second the one last pointed at, so "to" may lie above or
   * left of "from". The selection getter puts them in order.
   */
  private selected: { readonly from: readonly [number, number]; readonly to: readonly [number, number] } | undefined;
  private readonly end = new AbortController();
  private readonly sizes = new ResizeObserver(() => this.draw());

  constructor(
    private readonly scroller: HTMLElement,
    private readonly workbook: Workbook,
    private readonly styles: readonly string[],
    private readonly onError: (cause: unknown) => void,
  ) {
    this.window.append(
      ...this.panes.map(({ element }) => element),
      this.columnNames,
      this.rowNames,
      elementOf('sheet-corner'),
    );
    this.room.append(this.window);
    scroller.append(this.room);
    // One signal ends the listeners for scrolling and for starting a selection, but the observer
    // has to be disconnected separately in close.
    const { signal } = this.end;
    scroller.addEventListener('scroll', () => this.draw(), { signal, passive: true });
    this.window.addEventListener('pointerdown', (event) => this.startSelection(event), { signal });
    this.sizes.observe(scroller);
  }

  close(): void {
    this.end.abort();
    this.sizes.disconnect();
  }

  /**
   * The selection, comments and drawings belong to the previous sheet, so they are dropped before
   * the new one is drawn. The scale and the matches are kept.
   */
  show(index: number, sheet: SheetShape): void {
    this.index = index;
    this.measure(sheet);
    this.selected = undefined;
    this.comments = new Map();
    for (const { drawings } of this.panes) drawings.replaceChildren();
    this.scroller.scrollTo(0, 0);
    this.drawAnew();
  }

  private measure(sheet: SheetShape): void {
    this.sheet = sheet;
    // The count includes spare rows but never falls below the minimum: 10 used rows give 60, and
    // 40 give 70.
    this.rows = new SheetLines(Math.max(SMALLEST_ROWS, sheet.rowCount + SPARE_ROWS), sheet.usualHeight, sheet.heights);
    this.columns = new SheetLines(
      Math.max(SMALLEST_COLUMNS, sheet.columnCount + SPARE_COLUMNS),
      sheet.usualWidth,
      sheet.widths,
    );
  }

  /** Adds rows and columns, because charts are often below or beside all the data. */
  makeRoom(rows: number, columns: number): void {
    // Only ever enlarges the sheet. The counts are compared without the spare rows, which measure
    // adds again: a chart that reaches row 70 leads to 100 rows. Since the used area grows too,
    // fitting then includes the charts.
    if (!this.sheet || (rows <= this.sheet.rowCount && columns <= this.sheet.columnCount)) return;
    const { rowCount, columnCount } = this.sheet;
    // A copy is measured, so the shape that the caller passed to show stays as it was.
    this.measure({ ...this.sheet, rowCount: Math.max(rows, rowCount), columnCount: Math.max(columns, columnCount) });
    this.drawAnew();
  }

  /**
   * Multiplies the scroll position by the change in scale, so that the same cell stays at the top
   * left: 300px at scale 1 becomes 600px at scale 2.
   */
  zoom(scale: number): void {
    const { scrollTop, scrollLeft } = this.scroller;
    const ratio = scale / this.scale;
    this.scale = scale;
    this.window.style.zoom = String(scale);
    // The room has to grow first, because the browser limits scrolling to its current size.
    this.layOut();
    this.scroller.scrollTo(scrollLeft * ratio, scrollTop * ratio);
    // Drawn explicitly, because no scroll event comes if the position stays the same, as at the
    // very top. The layers needn't be requested anew, since their positions don't depend on the
    // scale.
    this.draw();
  }

  get factor(): number {
    return this.scale;
  }

  /** Returns the scale at which all used columns, or the whole used area, can be seen. */
  fitting(side: 'width' | 'page'): number {
    if (!this.sheet) return 1;
    const { clientWidth, clientHeight } = this.scroller;
    // The start of the first unused column is the width of all used ones. With 852px of columns in
    // a scroller 450px wide, the scale is 450 / (46 + 852 + 2) = 0.5.
    const wide = clientWidth / (HEADER_WIDTH + this.columns.start(this.sheet.columnCount) + 2);
    const high = clientHeight / (HEADER_HEIGHT + this.rows.start(this.sheet.rowCount) + 2);
    return Math.min(LARGEST_FIT, side === 'width' ? wide : Math.min(wide, high));
  }

  /**
   * Ask for these again after show or makeRoom, which replace both objects.
   */
  get lines(): { readonly rows: SheetLines; readonly columns: SheetLines } {
    return { rows: this.rows, columns: this.columns };
  }

  /** Places a drawing above the cells of the current sheet. It is inserted as an image, in which nothing can run. */
  addDrawing({ svg, left, top, right, bottom }: SheetDrawing): void {
    // Encoding is needed because a # in the SVG, as in its colours, would otherwise end the data
    // and begin a fragment.
    const source = `data:image/svg+xml,${encodeURIComponent(svg)}`;
    // Each visible pane gets its own copy at the same sheet position, so a drawing that crosses
    // the frozen edge has its parts in several panes. This relies on draw having already set which
    // panes are hidden.
    for (const { element, drawings } of this.panes) {
      if (element.hidden) continue;
      const picture = new Image();
      picture.className = 'sheet-drawing';
      picture.src = source;
      picture.style.cssText = `left:${left}px;top:${top}px;width:${right - left}px;height:${bottom - top}px`;
      drawings.append(picture);
    }
  }

  /** Marks the cells that have comments. */
  addComments(comments: readonly SheetComment[]): void {
    // Comment marks are created together with the cells of a pane, so the panes have to be filled
    // again to show them.
    this.comments = new Map(comments.map(({ row, column, text }) => [`${row}:${column}`, text]));
    this.drawAnew();
  }

  /** Selects a cell, and scrolls it to the middle if it isn't visible. */
  reveal(row: number, column: number): void {
    const { frozenRows = 0, frozenColumns = 0 } = this.sheet ?? {};
    const { clientWidth, clientHeight, scrollTop, scrollLeft } = this.scroller;
    const top = this.rows.start(row) * this.scale;
    const left = this.columns.start(column) * this.scale;
    const frozenHeight = (HEADER_HEIGHT + this.rows.start(frozenRows)) * this.scale;
    const frozenWidth = (HEADER_WIDTH + this.columns.start(frozenColumns)) * this.scale;
    const isSeen = (place: number, scrolled: number, frozen: number, size: number) =>
      place >= scrolled + frozen - HEADER_HEIGHT * this.scale && place < scrolled + size - frozen;
    // Frozen rows are on screen at any scroll position, so they never need scrolling. The same
    // goes for frozen columns below.
    if (row >= frozenRows && !isSeen(top, scrollTop, frozenHeight, clientHeight)) {
      this.scroller.scrollTop = top - clientHeight / 2;
    }
    if (column >= frozenColumns && !isSeen(left, scrollLeft, frozenWidth, clientWidth)) {
      this.scroller.scrollLeft = left - clientWidth / 2;
    }
    this.select([row, column], [row, column]);
  }

  mark(matches: readonly CellPlace[]): void {
    this.matches = new Set(matches.map(({ sheet, row, column }) => `${sheet}:${row}:${column}`));
    this.drawAnew();
  }

  get selection(): CellArea | undefined {
    if (!this.selected) return undefined;
    const { from, to } = this.selected;
    const [top, bottom] = [Math.min(from[0], to[0]), Math.max(from[0], to[0])];
    const [left, right] = [Math.min(from[1], to[1]), Math.max(from[1], to[1])];
    return { top, left, bottom, right };
  }

  private select(from: readonly [number, number], to: readonly [number, number]): void {
    // Drawing again also updates the highlighted names. The cells usually stay, because the
    // visible range hasn't changed.
    this.selected = { from, to };
    this.draw();
  }

  private startSelection(event: PointerEvent): void {
    if (event.button !== 0) return;
    const from = this.cellUnder(event);
    // With shift, the old anchor is kept and only the other corner moves; without it, the cell
    // becomes both corners.
    this.select(event.shiftKey && this.selected ? this.selected.from : from, from);
    // Capturing keeps the moves coming to the window while the pointer is outside it.
    this.window.setPointerCapture(event.pointerId);
    // Aborting this on release or cancellation removes the move listener and both end listeners at
    // once, so none is left over for the next drag.
    const drag = new AbortController();
    const { signal } = drag;
    this.window.addEventListener(
      'pointermove',
      (move) => this.selected && this.select(this.selected.from, this.cellUnder(move)),
      { signal },
    );
    for (const end of ['pointerup', 'pointercancel'] as const) {
      this.window.addEventListener(end, () => drag.abort(), { signal });
    }
  }

  private cellUnder({ clientX, clientY }: PointerEvent): [number, number] {
    const { left, top } = this.window.getBoundingClientRect();
    // Converts from screen to sheet pixels. At scale 2, a pointer 132px below the window's top
    // gives 132 / 2 - 22 = 44; if the scroller is at 200px, 100 is added below, which makes 144.
    const x = (clientX - left) / this.scale - HEADER_WIDTH;
    const y = (clientY - top) / this.scale - HEADER_HEIGHT;
    const { frozenRows = 0, frozenColumns = 0 } = this.sheet ?? {};
    // The frozen part doesn't move, so the scroll offset counts only for points beyond it.
    const scrolledY = y < this.rows.start(frozenRows) ? y : y + this.scroller.scrollTop / this.scale;
    const scrolledX = x < this.columns.start(frozenColumns) ? x : x + this.scroller.scrollLeft / this.scale;
    return [this.rows.at(scrolledY), this.columns.at(scrolledX)];
  }

  private drawAnew(): void {
    // Without this, fill would find its range already covered and keep the old cells.
    for (const pane of this.panes) pane.area = undefined;
    this.layOut();
    this.draw();
  }

  private layOut(): void {
    // The start of the line after the last one is the total length. It is scaled here, because the
    // zoom applies to the window and not to the room around it.
    this.room.style.width = `${(HEADER_WIDTH + this.columns.start(this.columns.count)) * this.scale}px`;
    this.room.style.height = `${(HEADER_HEIGHT + this.rows.start(this.rows.count)) * this.scale}px`;
  }

  private draw(): void {
    const { clientWidth, clientHeight, scrollLeft, scrollTop } = this.scroller;
    // The width is 0 while the scroller isn't displayed. The resize observer draws again as soon
    // as it has a size.
    if (!this.sheet || !clientWidth) return;
    // The window is zoomed, so its own measurements are divided by the scale: a scroller 1200px
    // wide at scale 2 shows 600px of the sheet.
    const [width, height] = [clientWidth / this.scale, clientHeight / this.scale];
    const [left, top] = [scrollLeft / this.scale, scrollTop / this.scale];
    this.window.style.width = `${width}px`;
    this.window.style.height = `${height}px`;
    const { frozenRows, frozenColumns } = this.sheet;
    const frozenHeight = this.rows.start(frozenRows);
    const frozenWidth = this.columns.start(frozenColumns);
    // The range of the scrolling pane, which begins behind the frozen cells. Panes that are frozen
    // in one direction share its other direction.
    const seen: CellArea = {
      top: this.rows.at(top + frozenHeight),
      bottom: this.rows.at(top + height - HEADER_HEIGHT),
      left: this.columns.at(left + frozenWidth),
      right: this.columns.at(left + width - HEADER_WIDTH),
    };

    for (const pane of this.panes) {
      const { element, layer, drawings, isFrozenRow, isFrozenColumn } = pane;
      element.hidden = (isFrozenRow && frozenRows === 0) || (isFrozenColumn && frozenColumns === 0);
      if (element.hidden) continue;
      const startX = isFrozenColumn ? 0 : frozenWidth;
      const startY = isFrozenRow ? 0 : frozenHeight;
      element.style.left = `${HEADER_WIDTH + startX}px`;
      element.style.top = `${HEADER_HEIGHT + startY}px`;
      element.style.width = isFrozenColumn ? `${frozenWidth}px` : `${width - HEADER_WIDTH - startX}px`;
      element.style.height = isFrozenRow ? `${frozenHeight}px` : `${height - HEADER_HEIGHT - startY}px`;
      // Cells lie at their absolute sheet position, so the layer is moved back by the pane's start
      // and by the scroll offset. With 100px frozen and 300px scrolled, it moves by -400px, and
      // the cell at 400px is at the pane's edge.
      layer.style.translate = `${-startX - (isFrozenColumn ? 0 : left)}px ${-startY - (isFrozenRow ? 0 : top)}px`;
      drawings.style.translate = layer.style.translate;
      this.fill(pane, {
        top: isFrozenRow ? 0 : seen.top,
        bottom: isFrozenRow ? frozenRows - 1 : seen.bottom,
        left: isFrozenColumn ? 0 : seen.left,
        right: isFrozenColumn ? frozenColumns - 1 : seen.right,
      });
    }
    this.drawNames(seen, left, top);
    // Comes after the panes are placed, because the mark copies the shift of a pane's layer.
    this.drawSelection();
  }

  private fill(pane: Pane, seen: CellArea): void {
    const { area } = pane;
    // While the visible range is inside the requested one, scrolling only shifts the layer and
    // asks for nothing.
    const isThere =
      area && area.top <= seen.top && area.bottom >= seen.bottom && area.left <= seen.left && area.right >= seen.right;
    if (isThere) return;
    const { frozenRows = 0, frozenColumns = 0 } = this.sheet ?? {};
    // For rows 100 to 140 this requests 76 to 164, limited to the sheet and to the part behind the
    // frozen cells. Frozen panes need no margin, since their range is fixed in that direction.
    const wanted = {
      top: pane.isFrozenRow ? 0 : Math.max(frozenRows, seen.top - OVERSCAN_ROWS),
      bottom: pane.isFrozenRow ? seen.bottom : Math.min(this.rows.count - 1, seen.bottom + OVERSCAN_ROWS),
      left: pane.isFrozenColumn ? 0 : Math.max(frozenColumns, seen.left - OVERSCAN_COLUMNS),
      right: pane.isFrozenColumn ? seen.right : Math.min(this.columns.count - 1, seen.right + OVERSCAN_COLUMNS),
    };
    // Set before the answer arrives, so that further scroll events don't repeat the same request.
    pane.area = wanted;
    pane.asked += 1;
    const mine = pane.asked;
    // Text that begins in a frozen column continues beyond its edge.
    const left = wanted.left === frozenColumns ? 0 : wanted.left;
    this.workbook.cells(this.index, { ...wanted, left }).then((cells) => {
      if (mine !== pane.asked) return;
      // Everything is replaced in one step, so the old cells stay visible until the new ones are
      // ready.
      pane.layer.replaceChildren(
        ...this.gridOf(wanted),
        ...this.cellElements(cells),
        ...this.commentElements(wanted, cells),
      );
      // Has to follow the insertion, because widths can be measured only for elements in the page.
      fitNumbers(pane.layer);
    }, this.onError);
  }

  /**
   * Draws one element for each row and column instead of one for each cell. Each line takes the
   * last pixel of its row or column.
   */
  private gridOf({ top, left, bottom, right }: CellArea): HTMLElement[] {
    if (!this.sheet?.hasGrid) return [];
    const [x, y] = [this.columns.start(left), this.rows.start(top)];
    const [width, height] = [this.columns.end(right) - x, this.rows.end(bottom) - y];
    const line = (style: string) => {
      const element = elementOf('sheet-line');
      element.style.cssText = style;
      return element;
    };
    return [
      ...range(left, right).map((column) =>
        line(`left:${this.columns.end(column) - 1}px;top:${y}px;width:1px;height:${height}px`),
      ),
      ...range(top, bottom).map((row) =>
        line(`left:${x}px;top:${this.rows.end(row) - 1}px;width:${width}px;height:1px`),
      ),
    ];
  }

  private cellElements(cells: readonly ShownCell[]): HTMLElement[] {
    // Places that stop the text of a cell further left: those with text and those that are merged.
    // A cell that has only a format doesn't stop it.
    const filled = new Set(cells.flatMap(({ row, column, text, end }) => (text || end ? `${row}:${column}` : [])));
    return cells.flatMap((cell) => {
      const { row, column, text, kind, style, end = [row, column], isRed } = cell;
      const [right, bottom] = [this.columns.end(end[1]), this.rows.end(end[0])];
      // A cell whose rows or columns all have size 0 begins and ends at the same position, and
      // gets no element.
      const isHidden = right === this.columns.start(column) || bottom === this.rows.start(row);
      if (isHidden) return [];
      const element = elementOf('sheet-cell');
      // The CSS text itself is searched here and below for borders, backgrounds, wrapping and
      // alignment, so the wording of the styles matters, not just their effect.
      const look = this.styles[style] ?? '';
      // Neighbouring cells share the line between them.
      const left = this.columns.start(column) - Number(look.includes('border-left'));
      const top = this.rows.start(row) - Number(look.includes('border-top'));
      // Taken from the shifted corner, so the right and bottom edges stay where they were.
      const [width, height] = [right - left, bottom - top];
      // Setting cssText replaces all inline styles, so the position and the red colour have to
      // come after it.
      element.style.cssText = look;
      element.style.left = `${left}px`;
      element.style.top = `${top}px`;
      element.style.width = `${width}px`;
      element.style.height = `${height}px`;
      if (isRed) element.style.color = '#c00000';
      // A merged cell lies over grid lines that should not run through it. If its format has a
      // background, that covers them already.
      if (cell.end && this.sheet?.hasGrid && !look.includes('background')) element.classList.add('hides-grid');
      element.dataset.kind = kind;
      if (cell.isRounded) element.classList.add('is-rounded');
      if (this.matches.has(`${this.index}:${row}:${column}`)) element.classList.add('is-match');
      if (!text) return element;
      const words = document.createElement('span');
      // Without wrapping, Excel shows all lines of a text on a single one.
      words.textContent = look.includes('white-space') ? text : text.replaceAll('\n', ' ');
      if (cell.isFormula) element.title = text;
      element.append(words);
      // Text continues across empty neighbours unless its format says otherwise.
      const isFree = kind === 'text' && !cell.end && !/white-space|text-align:(?:center|right)/.test(look);
      if (isFree) {
        // Text in column 2 with the next filled cell in column 5 may run to the end of column 4.
        // It crosses at most 12 neighbours.
        let last = column;
        while (last + 1 < this.columns.count && last < column + 12 && !filled.has(`${row}:${last + 1}`)) last += 1;
        if (last > column) {
          words.style.maxWidth = `${this.columns.end(last) - left - 6}px`;
          element.classList.add('runs-on');
        }
      }
      return element;
    });
  }

  private commentElements({ top, left, bottom, right }: CellArea, cells: readonly ShownCell[]): HTMLElement[] {
    return [...this.comments].flatMap(([place, text]) => {
      const [row = 0, column = 0] = place.split(':').map(Number);
      // Only comments on cells inside the requested range get an element.
      if (row < top || row > bottom || column < left || column > right) return [];
      const cell = cells.find((candidate) => candidate.row === row && candidate.column === column);
      // A comment may belong to an empty cell that isn't in the list, and then covers just that
      // one cell. On a merged cell it covers the whole area.
      const [lastRow, lastColumn] = cell?.end ?? [row, column];
      const [x, y] = [this.columns.start(column), this.rows.start(row)];
      const element = elementOf('sheet-comment');
      element.title = text;
      element.style.cssText = `left:${x}px;top:${y}px;width:${this.columns.end(lastColumn) - x}px;height:${this.rows.end(lastRow) - y}px`;
      return element;
    });
  }

  private drawNames(seen: CellArea, left: number, top: number): void {
    const { frozenRows = 0, frozenColumns = 0 } = this.sheet ?? {};
    const range = (first: number, last: number) =>
      Array.from({ length: last - first + 1 }, (_, index) => first + index);
    // Read once, because the getter computes a new area on each access.
    const { selection } = this;
    // Names aren't inside the shifted layers, so the scroll offset is subtracted from each. Frozen
    // names pass 0 and stay in place.
    const column = (index: number, scrolled: number) => {
      const name = nameOf(columnName(index), selection && index >= selection.left && index <= selection.right);
      name.style.left = `${HEADER_WIDTH + this.columns.start(index) - scrolled}px`;
      name.style.width = `${this.columns.end(index) - this.columns.start(index)}px`;
      return name;
    };
    const row = (index: number, scrolled: number) => {
      const name = nameOf(String(index + 1), selection && index >= selection.top && index <= selection.bottom);
      name.style.top = `${HEADER_HEIGHT + this.rows.start(index) - scrolled}px`;
      name.style.height = `${this.rows.end(index) - this.rows.start(index)}px`;
      return name;
    };
    // Frozen names come last, so that they cover the ones that scroll below them.
    this.columnNames.replaceChildren(
      ...range(seen.left, seen.right).map((index) => column(index, left)),
      ...range(0, frozenColumns - 1).map((index) => column(index, 0)),
    );
    this.rowNames.replaceChildren(
      ...range(seen.top, seen.bottom).map((index) => row(index, top)),
      ...range(0, frozenRows - 1).map((index) => row(index, 0)),
    );
  }

  private drawSelection(): void {
    const { selection } = this;
    // Removed first, so that nothing remains when the selection has been cleared.
    this.selectionMark.remove();
    if (!selection) return;
    const { frozenRows = 0, frozenColumns = 0 } = this.sheet ?? {};
    const { top, left, bottom, right } = selection;
    // The comparison with < is evaluated before ===, so this finds the pane whose frozen flags
    // match the selection's top left cell.
    const pane = this.panes.find(
      ({ isFrozenRow, isFrozenColumn }) => isFrozenRow === top < frozenRows && isFrozenColumn === left < frozenColumns,
    );
    this.selectionMark.style.left = `${this.columns.start(left)}px`;
    this.selectionMark.style.top = `${this.rows.start(top)}px`;
    this.selectionMark.style.width = `${this.columns.end(right) - this.columns.start(left)}px`;
    this.selectionMark.style.height = `${this.rows.end(bottom) - this.rows.start(top)}px`;
    this.selectionMark.style.translate = pane?.layer.style.translate ?? '';
    pane?.element.append(this.selectionMark);
  }
}

/**
 * Both ends are included. A last value just below the first, as for 0 frozen rows, gives an empty
 * list.
 */
function range(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

/**
 * Shows numbers that don't fit with fewer decimals, in smaller letters or not at all, because a number that is cut off
 * reads as a different one. All are measured before any is changed, so that the page is laid out only once.
 */
function fitNumbers(cells: HTMLElement): void {
  const numbers = [...cells.querySelectorAll<HTMLElement>('[data-kind="number"] > span')];
  // The share of the text that fits: 0.7 means that 70% of its width is visible, and 1 that
  // nothing is cut off.
  const sizes = numbers.map(({ clientWidth, scrollWidth }) => clientWidth / scrollWidth);
  for (const [index, number] of numbers.entries()) {
    const size = sizes[index] ?? 1;
    if (size >= 1) continue;
    const text = number.textContent;
    // Rounding is tried only for cells marked as rounded. Nine characters at 0.7 leave room for
    // six.
    const rounded = number.closest('.is-rounded') && roundedTo(text, Math.floor(size * text.length));
    if (rounded || size < SMALLEST_LETTERS) {
      // The full number stays available as a tooltip.
      number.title = text;
      number.textContent = rounded || '#'.repeat(text.length);
    } else number.style.fontSize = `${Math.floor(size * 100) / 100}em`;
  }
}

/** Leaves out decimals until a number has at most this many characters. Returns nothing if too little is left. */
function roundedTo(number: string, length: number): string | undefined {
  // Only plain decimals match. For anything else, such as a percentage, the digits below become
  // NaN and nothing is returned.
  const [, sign = '', size = '', whole = ''] = /^(-?)((\d+)\.\d+)$/.exec(number) ?? [];
  // One character is kept for the decimal point: 1234.5678 in six characters leaves 6 - 4 - 1 = 1
  // decimal, and the result is 1234.6.
  const places = Math.max(0, length - sign.length - whole.length - 1);
  // Shifting the point through the exponent avoids the error of multiplying: 1.005e2 is 100.5,
  // while 1.005 * 100 is slightly less. The sign is left out, so negative numbers round like
  // positive ones.
  const digits = Math.round(Number(`${size}e${places}`));
  // A result of 0 is refused, because 0.004 shown as 0 would be misleading. So is a whole part
  // that doesn't fit by itself.
  return digits > 0 && sign.length + whole.length <= length ? sign + Number(`${digits}e-${places}`) : undefined;
}

function nameOf(text: string, isSelected: boolean | undefined): HTMLElement {
  const element = elementOf('sheet-name');
  element.textContent = text;
  if (isSelected) element.classList.add('is-selected');
  return element;
}

function elementOf(className: string): HTMLElement {
  const element = document.createElement('div');
  element.className = className;
  return element;
}

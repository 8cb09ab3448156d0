/*
 * Shows an Excel workbook in a container and returns the handle that controls it. The worker
 * supplies sizes, matches and the text to copy, while styles, comments and drawings are read on
 * the page from the archive. Tabs, search and goToSheet() all change the sheet through show(). It
 * sets current before it waits, and what arrives later is compared with current, so that a slow
 * sheet can't replace a newer one.
 */
import { copyText } from '../../shared/copy-text.ts';
import type { OfficeArchive } from '../office/office-archive.ts';
import { SHEET_FONTS } from '../office/office-fonts.ts';
import type { CopyStatus, OfficeCallbacks, OfficeViewerHandle } from '../office/office-viewer.ts';
import { readComments } from './sheet-comments.ts';
import { columnOf } from './sheet-reader.ts';
import { readCellStyles } from './sheet-styles.ts';
import { SheetView } from './sheet-view.ts';
import { startWorkbook } from './workbook.ts';
import type { CellPlace } from './workbook-worker.ts';

const ZOOM_STEP = 1.2;
const SMALLEST_SCALE = 0.25;
const LARGEST_SCALE = 4;
/**
 * Counts the whole selection, blank cells too: 800 rows of 700 columns are 560,000 and too many.
 */
const MAXIMUM_COPIED_CELLS = 500_000;

export async function openXlsx(
  container: HTMLElement,
  bytes: Uint8Array<ArrayBuffer>,
  archive: OfficeArchive,
  { onError, onPosition }: OfficeCallbacks,
): Promise<OfficeViewerHandle> {
  const workbook = startWorkbook();
  try {
    const [sheets, styles] = await Promise.all([workbook.open(bytes), readCellStyles(archive)]);
    const scroller = document.createElement('div');
    scroller.className = 'sheet-scroller';
    scroller.style.setProperty('--sheet-font', SHEET_FONTS);
    const tabs = document.createElement('div');
    tabs.className = 'sheet-tabs';
    container.append(scroller, tabs);
    const view = new SheetView(scroller, workbook, styles, onError);

    let current = -1;
    async function show(index: number): Promise<void> {
      const sheet = sheets[index];
      if (!sheet || index === current) return;
      current = index;
      const shape = await workbook.shapeOf(index);
      // The user has already chosen another sheet.
      if (index !== current) return;
      view.show(index, shape);
      // Not awaited, so that the cells and tabs appear without waiting for the comments.
      readComments(archive, sheet.path).then((comments) => {
        if (index === current && comments.length > 0) view.addComments(comments);
      }, onError);
      if (shape.hasDrawing) {
        addDrawings(index).catch((cause) =>
          // The cells are there, and with them most of what the file has to say.
          console.warn('The drawings of a sheet are left out:', cause),
        );
      }
      tabs.replaceChildren(
        ...sheets.flatMap(({ name, isHidden }, other) => {
          // A hidden sheet has a tab only while it is shown, for instance after a search has led
          // to it.
          if (isHidden && other !== index) return [];
          const tab = document.createElement('button');
          tab.type = 'button';
          tab.className = 'sheet-tab';
          tab.textContent = name;
          tab.setAttribute('aria-pressed', String(other === index));
          tab.addEventListener('click', () => show(other).catch(onError));
          return tab;
        }),
      );
      tabs.querySelector('[aria-pressed="true"]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      onPosition({ current: index + 1, total: sheets.length, label: sheet.name });
    }
    async function addDrawings(index: number): Promise<void> {
      // Imported here, so that the code for drawings is loaded only once a sheet needs it.
      const { drawSheetDrawings } = await import('./sheet-drawings.ts');
      const drawing = await drawSheetDrawings(archive, sheets[index]?.path ?? '', workbook, (rows, columns) => {
        if (index === current) view.makeRoom(rows, columns);
        return view.lines;
      });
      if (drawing && index === current) view.addDrawing(drawing);
    }
    // If all sheets are hidden, the first is shown; a workbook without sheets shows none.
    const visible = sheets.findIndex(({ isHidden }) => !isHidden);
    await show(Math.max(0, visible));

    let matches: readonly CellPlace[] = [];
    let match = 0;
    async function step(by: number): Promise<void> {
      if (matches.length === 0) return;
      // The added length keeps the sum from being negative: from match 0 of 5, a step of -1 gives
      // 4, the last.
      match = (match + by + matches.length) % matches.length;
      const place = matches[match];
      if (!place) return;
      // The match may be in another sheet, which has to be shown before the cell can be revealed.
      await show(place.sheet);
      view.reveal(place.row, place.column);
    }
    // Relies on find() returning its places in the order of the sheets. With matches in sheets 0,
    // 0 and 3 and sheet 2 on show, it starts at the third; if there is none from the current sheet
    // on, at the first. An empty list clears the matches and moves nowhere.
    function mark(found: readonly CellPlace[]): Promise<void> {
      matches = found;
      // Begin with the sheet that the user is looking at.
      match = Math.max(
        0,
        found.findIndex(({ sheet }) => sheet >= current),
      );
      view.mark(found);
      return step(0);
    }
    // Failures to read or copy come back as a status, so the key handler can ignore the promise.
    async function copySelection(): Promise<{ status: CopyStatus }> {
      const { selection } = view;
      if (!selection) return { status: 'empty-selection' };
      const { top, left, bottom, right } = selection;
      if ((bottom - top + 1) * (right - left + 1) > MAXIMUM_COPIED_CELLS) return { status: 'too-large' };
      try {
        await copyText(await workbook.textOf(current, selection));
        return { status: 'copied' };
      } catch (cause) {
        const isDenied = cause instanceof DOMException && cause.name === 'NotAllowedError';
        return { status: isDenied ? 'clipboard-denied' : 'clipboard-unavailable' };
      }
    }
    // Makes the element focusable, so that key presses reach it.
    scroller.tabIndex = 0;
    scroller.addEventListener('keydown', (event) => {
      if (event.key !== 'c' || !(event.ctrlKey || event.metaKey)) return;
      event.preventDefault();
      void copySelection();
    });
    // At a factor of 3.5, a step in asks for 4.2 and gets 4.
    const zoom = (scale: number) => view.zoom(Math.min(LARGEST_SCALE, Math.max(SMALLEST_SCALE, scale)));

    return {
      format: 'xlsx',
      async findText(query) {
        await mark(await workbook.find(query));
        return matches.length;
      },
      findNext: () => step(1),
      findPrev: () => step(-1),
      clearFind: () => mark([]),
      zoomIn: () => zoom(view.factor * ZOOM_STEP),
      zoomOut: () => zoom(view.factor / ZOOM_STEP),
      fitWidth: () => zoom(view.fitting('width')),
      fitPage: () => zoom(view.fitting('page')),
      goToSheet(name) {
        const index = sheets.findIndex((sheet) => sheet.name === name);
        if (index < 0) throw new Error(`Sheet not found: ${name}`);
        return show(index);
      },
      // B12 becomes row 11 and the column of B. Anything but letters followed by digits, such as
      // A1:B2, leads to A1.
      scrollToCell(cell) {
        const [, letters = 'A', row = '1'] = /^([A-Z]+)(\d+)$/i.exec(cell) ?? [];
        view.reveal(Number(row) - 1, columnOf(letters.toUpperCase()));
      },
      copySelection,
      destroy() {
        view.close();
        workbook.close();
      },
    };
  } catch (cause) {
    // The caller gets no handle in this case and couldn't end the worker.
    workbook.close();
    throw cause;
  }
}

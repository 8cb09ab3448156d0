/*
 * Checks which rows and columns get a size computed from their text, using small inline sheets and
 * a fake measure with one fixed width per character, so no canvas or real font affects the
 * results.
 */
import { expect, test } from 'vitest';
import { cellFormat } from '../office/number-formats.ts';
import { neededHeights, neededWidths } from './sheet-heights.ts';
import { SharedTexts, SheetReader } from './sheet-reader.ts';

const parts = {
  ...{ texts: new SharedTexts(''), formats: [cellFormat('yyyy-mm-dd hh:mm')] },
  ...{ hasLateDates: false, hasOpenResults: false, digitWidth: 7, lineHeight: 20 },
};

test('rows are as high as their visible text, whatever their hidden columns contain', () => {
  const cell = (reference: string, text: string) => `<c r="${reference}" t="inlineStr"><is><t>${text}</t></is></c>`;
  const columns = '<cols><col min="1" max="1" width="10"/><col min="2" max="2" width="10" hidden="1"/></cols>';
  const rows = `<row r="1">${cell('A1', '左转')}${cell('B1', '直行')}</row><row r="2">${cell('A2', '左转和直行车辆')}</row>`;
  const sheet = new SheetReader(`${columns}<sheetData>${rows}</sheetData>`, parts);
  const wrapped = { font: '', pixels: 15, isWrapped: true };
  // Column A is 10 * 7 = 70 pixels, less 8 for edges, so four 15-pixel characters fit in 62 and
  // seven need two lines: ceil(2 * 15 * 1.25 + 1) = 39.
  expect(neededHeights(sheet, [wrapped], (text) => text.length * 15)).toEqual([[1, 39]]);
});

test('columns are as wide as their dates, unless the file says how wide they are', () => {
  const columns = '<cols><col min="1" max="1" width="10"/></cols>';
  const row =
    '<row r="1"><c r="A1"><v>46235</v></c><c r="B1"><v>46235</v></c><c r="C1" t="str"><v>left turn</v></c></row>';
  const sheet = new SheetReader(`${columns}<sheetData>${row}</sheetData>`, parts);
  // Only B counts, since A states a width and C holds text: 16 characters * 10 + 8 = 168.
  expect(neededWidths(sheet, [], (text) => text.length * 10)).toEqual([[1, 168]]);
});

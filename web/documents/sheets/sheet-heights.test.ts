import { expect, test } from 'vitest';
import { neededHeights } from './sheet-heights.ts';
import { SharedTexts, SheetReader } from './sheet-reader.ts';

test('rows are as high as their visible text, whatever their hidden columns contain', () => {
  const cell = (reference: string, text: string) => `<c r="${reference}" t="inlineStr"><is><t>${text}</t></is></c>`;
  const columns = '<cols><col min="1" max="1" width="10"/><col min="2" max="2" width="10" hidden="1"/></cols>';
  const rows = `<row r="1">${cell('A1', '左转')}${cell('B1', '直行')}</row><row r="2">${cell('A2', '左转和直行车辆')}</row>`;
  const parts = { texts: new SharedTexts(''), formats: [], hasLateDates: false, hasOpenResults: false };
  const sheet = new SheetReader(`${columns}<sheetData>${rows}</sheetData>`, {
    ...parts,
    digitWidth: 7,
    lineHeight: 20,
  });
  const wrapped = { font: '', pixels: 15, isWrapped: true };
  expect(neededHeights(sheet, [wrapped], (text) => text.length * 15)).toEqual([[1, 39]]);
});

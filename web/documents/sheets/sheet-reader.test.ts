/*
 * Feeds small pieces of sheet XML to the reader and compares the cells, sizes and row or column
 * counts it derives. Most tests share one set of workbook parts, and some override a single field
 * of it to show what depends on that field. Rows are written from 1 in the XML but read from 0, so
 * row 3 is fetched with cellsOf(2).
 */
import { expect, test } from 'vitest';
import { cellFormat } from '../office/number-formats.ts';
import { SharedTexts, SheetReader } from './sheet-reader.ts';

/**
 * Cells pick a format by position: s="1" is the date, s="2" the number with thousands separators,
 * s="3" the one that puts text in brackets. Without s, the first applies.
 */
const parts = {
  texts: new SharedTexts(
    '<sst><si><t xml:space="preserve"> 路口 &amp; </t></si><si><r><t>延</t></r><r><t>误</t></r><rPh><t>yan</t></rPh></si></sst>',
  ),
  formats: ['', 'yyyy"年"m"月"d"日"', '#,##0', ';;;"("@")"'].map((code) => cellFormat(code)),
  hasLateDates: false,
  hasOpenResults: false,
  digitWidth: 7,
  lineHeight: 20,
};
/**
 * The second argument lands after the cell data, where the reader looks for merged cells. Settings
 * it looks for before the data, such as views and default heights, need a string of their own.
 */
const sheet = (rows: string, rest = '') =>
  new SheetReader(`<worksheet><sheetData>${rows}</sheetData>${rest}</worksheet>`, parts);

// Both dates give the same serial number: 2026-08-01 is day 20,666 since 1970, and 20,666 + 25,569
// = 46,235.
test.each([
  ['a shared text', '<c r="A1" t="s"><v>0</v></c>', ' 路口 & '],
  ['a text in pieces, without its phonetic hint', '<c r="A1" t="s"><v>1</v></c>', '延误'],
  ['an inline text', '<c r="A1" t="inlineStr"><is><t>a &lt; b_x000D_c_x000D_\nd</t></is></c>', 'a < b\nc\nd'],
  [
    'a raised number',
    '<c r="A1" t="inlineStr"><is><r><t>10</t></r><r><rPr><vertAlign val="superscript"/></rPr><t>-3</t></r></is></c>',
    '10⁻³',
  ],
  ['the result of a formula', '<c r="A1" t="str"><f>A2&amp;"&gt;"</f><v>x</v></c>', 'x'],
  ['a date', '<c r="A1" s="1"><v>46235</v></c>', '2026年8月1日'],
  ['a date in words', '<c r="A1" s="1" t="d"><v>2026-08-01T00:00:00</v></c>', '2026年8月1日'],
  ['a negative number', '<c r="A1" s="2"><v>-12345</v></c>', '-12,345'],
  ['a text with a format', '<c r="A1" s="3" t="s"><v>1</v></c>', '(延误)'],
  ['a boolean', '<c r="A1" t="b"><v>0</v></c>', 'FALSE'],
  ['attributes in another order', "<c t='s' s='0' r='A1' ><v>1</v></c>", '延误'],
])('reads %s', (_, cell, text) => {
  expect(sheet(`<row r="1">${cell}</row>`).cellsOf(0)).toMatchObject([{ column: 0, text }]);
});

// The last two columns are the text expected without and with hasOpenResults. That flag only
// matters for a 0 without a stated type; an empty value shows the formula either way, unless
// t="str" marks it as a real empty text.
test.each([
  ['a result that was never stored', '<f>SUM(B1:B2)</f><v></v>', '', '=SUM(B1:B2)', '=SUM(B1:B2)'],
  ['an empty text', '<f>B1&amp;""</f><v></v>', 't="str"', '', ''],
  ['a 0 in place of its result', '<f>_xlfn.XOR(B1)</f><v>0</v>', '', '0', '=XOR(B1)'],
  ['the result 0', '<f>SUM(B1:B2)</f><v>0</v>', 't="n"', '0', '0'],
  ['a result', '<f>SUM(B1:B2)</f><v>7</v>', '', '7', '7'],
])('a formula with %s', (_, content, type, usual, calculatedOnOpening) => {
  for (const [hasOpenResults, text] of [
    [false, usual],
    [true, calculatedOnOpening],
  ] as const) {
    const cell = `<sheetData><row r="1"><c r="A1" ${type}>${content}</c></row></sheetData>`;
    expect(new SheetReader(cell, { ...parts, hasOpenResults }).cellsOf(0)).toMatchObject([{ text }]);
  }
});

test('cells that share a formula show it with their own references', () => {
  // From B2 to C3 is one row and one column, so A2 becomes B3 and AZ9 carries over to BA10. A part
  // behind "$" stays, and so do the quoted "A2" and the function name LOG10, which merely looks
  // like a reference.
  const shared = '<c r="B2"><f t="shared" ref="B2:C3" si="0">SUM(A2,$A2,A$2)&amp;"A2"&amp;LOG10(AZ9)</f></c>';
  const rows = `<row r="2">${shared}</row><row r="3"><c r="C3"><f t="shared" si="0"/><v></v></c></row>`;
  // Row 2 is never read first, so the reader has to find the shared formula by searching the whole
  // XML.
  expect(sheet(rows).cellsOf(2)).toMatchObject([{ text: '=SUM(B3,$A3,B$2)&"A2"&LOG10(BA10)', isFormula: true }]);
});

test('cells and rows without a reference follow each other, even with a namespace prefix', () => {
  const xml = '<x:row><x:c><x:v>1</x:v></x:c><x:c r="D1"><x:v>2</x:v></x:c><x:c><x:v>3</x:v></x:c></x:row><x:row/>';
  const prefixed = new SheetReader(`<x:worksheet><x:sheetData>${xml}</x:sheetData></x:worksheet>`, parts);
  expect(prefixed.cellsOf(0).map(({ column, text }) => [column, text])).toEqual([
    [0, '1'],
    [3, '2'],
    [4, '3'],
  ]);
  // The last cell has no reference, so its column is known only by counting through the row: D1 is
  // 3, the next is 4, which makes 5 columns.
  expect(prefixed).toMatchObject({ rowCount: 2, columnCount: 5 });
});

test('a 0 is shown unless its sheet hides zeros', () => {
  const row = '<sheetData><row r="1"><c r="A1"><v>0</v></c></row></sheetData>';
  const shown = ['', '<sheetView showZeros="0"/>'].map((view) => new SheetReader(view + row, parts).cellsOf(0));
  expect(shown).toMatchObject([[{ text: '0' }], [{ text: '', value: 0 }]]);
});

test('a sheet is as large as its content', () => {
  // XFD2 is empty and merely formatted, so the search from the end of the row passes over it and
  // stops at B2. The merged area then extends the sheet to column C and row 4.
  const coloured = '<row r="2"><c r="B2"><v>1</v></c><c r="XFD2" s="1"/></row>';
  const merged = '<mergeCells><mergeCell ref="$A$3:C4"/></mergeCells>';
  expect(sheet(coloured, merged)).toMatchObject({ rowCount: 4, columnCount: 3 });
});

test('a sheet is never larger than office programs allow, whatever it claims', () => {
  const merged = sheet('', '<mergeCells><mergeCell ref="A1:ZZZZZZZ99999999999"/></mergeCells>');
  expect([merged.rowCount, merged.columnCount]).toEqual([1_048_576, 16_384]);
});

test('rows have room for the usual font, even if the sheet gives them the height of a smaller one', () => {
  // 15 points are 20 pixels, less than the line height of 28, and without customHeight the larger
  // one wins.
  const xml = '<sheetFormatPr defaultRowHeight="15"/><sheetData><row r="1"><c r="A1"><v>1</v></c></row></sheetData>';
  const large = new SheetReader(xml, { ...parts, lineHeight: 28 });
  expect(large.usualHeight).toBe(28);
  // A cell without a format has the first one.
  expect([large.freeRowsWith([0]), large.freeRowsWith([1])]).toEqual([[0], []]);
});

test('thousands of empty rows with a format take no longer than others', { timeout: 5_000 }, () => {
  // Each of these rows lacks cells, so a backward search for one must stay within its row; running
  // on through the sheet would make the time grow with the square of the row count.
  const empty = '<row s="1" customFormat="1"></row>'.repeat(65_535);
  expect(sheet(`<row r="1"><c r="B1"><v>1</v></c></row>${empty}`)).toMatchObject({ rowCount: 65_536, columnCount: 2 });
});

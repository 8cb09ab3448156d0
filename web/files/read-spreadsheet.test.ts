/*
 * Checks readFirstSheet along both of its paths, with xlsx going through the archive reader and
 * the other inputs through the library's own reader.
 */
import { type BookType, utils, write } from '@e965/xlsx';
import { expect, test } from 'vitest';
import { readFirstSheet } from './read-spreadsheet.ts';

test.each<BookType>(['xlsx', 'biff8', 'ods'])('the first sheet of a workbook (%s)', async (bookType) => {
  // The content starts at B3, so two empty rows and column A must vanish from the result. The long
  // number must keep its 15 digits.
  const sheet = utils.aoa_to_sheet([[], [], [null, '编号', '日期'], [null, 130_203_001_234_567]]);
  utils.sheet_add_aoa(sheet, [[{ t: 'n', v: 46_235, z: 'yyyy"年"m"月"d"日"', w: '2026年8月1日' }]], { origin: 'C4' });
  const content = write(utils.book_new(sheet, '路段 >60 & 1'), { bookType, type: 'base64' });
  expect(await readFirstSheet({ content, encoding: 'base64', size: 0 })).toEqual({
    name: '路段 >60 & 1',
    rows: [
      ['编号', '日期'],
      ['130203001234567', '2026年8月1日'],
    ],
  });
});

test('a last column that repeats the one before, and a number without its text', async () => {
  // This cell has a value but no text, so openValues must rewrite it before the library reads it.
  const number = '<table:table-cell office:value-type="float" office:value="1.5"/>';
  // The second cell stays open here, and its end tag follows in content.
  const cell = `${number}<table:table-cell office:value-type="string" table:number-columns-repeated="2"><text:p>7</text:p>`;
  const content = `<?xml version="1.0"?><office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0" office:mimetype="application/vnd.oasis.opendocument.spreadsheet"><office:body><office:spreadsheet><table:table table:name="a"><table:table-row>${cell}</table:table-cell></table:table-row></table:table></office:spreadsheet></office:body></office:document>`;
  expect((await readFirstSheet({ content, encoding: 'utf8', size: 0 })).rows).toEqual([['1.5', '7', '7']]);
});

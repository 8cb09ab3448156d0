/*
 * Checks that a date's day count is read from the epoch that the workbook names. Both counts mean
 * the same day in 2026, as 46,235 - 1,462 = 44,773; read without date1904, the second would fall
 * in 2022.
 */
import { expect, test } from 'vitest';
import type { OfficeArchive } from '../office/office-archive.ts';
import { WorkbookReader } from './workbook-reader.ts';

test.each([
  ['', 46_235],
  ['date1904="1"', 44_773],
])('the same day in a workbook with %j', async (property, days) => {
  const parts: Record<string, string> = {
    'xl/workbook.xml': `<workbook><workbookPr ${property}/><sheets><sheet name="a" r:id="r1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': '<Relationships><Relationship Id="r1" Target="a.xml"/></Relationships>',
    'xl/styles.xml': '<styleSheet><cellXfs><xf/><xf numFmtId="14"/></cellXfs></styleSheet>',
    'xl/a.xml': `<worksheet><sheetData><row r="1"><c r="A1" s="1"><v>${days}</v></c></row></sheetData></worksheet>`,
  };
  // Paths without a part give undefined here, which the reader takes as empty text.
  const archive = { text: async (path: string) => parts[path] } as unknown as OfficeArchive;
  const sheet = await (await WorkbookReader.open(archive, () => 7)).sheetAt(0);
  expect(sheet.cellsOf(0)).toMatchObject([{ text: expect.stringContaining('2026') }]);
});

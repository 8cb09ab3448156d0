import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const SCRIPT = fileURLToPath(
  new URL('../../modules/capabilities/document/skills/documents/change_cells.py', import.meta.url),
);
const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** Returns the parts of a workbook with one sheet. */
function workbook(...rows: string[]) {
  return {
    'xl/workbook.xml': `<workbook xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="Counts 2026" r:id="r1"/></sheets><calcPr calcId="1"/></workbook>`,
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="r1" Target="worksheets/sheet1.xml"/></Relationships>',
    'xl/worksheets/sheet1.xml': sheet(...rows),
  };
}

function sheet(...rows: string[]): string {
  return `<worksheet><sheetData>${rows.join('')}</sheetData><rowBreaks><brk id="1"/></rowBreaks><extLst/></worksheet>`;
}

function save(file: string, parts: Record<string, string>): void {
  writeFileSync(file, zipSync(Object.fromEntries(Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)]))));
}

/** Corrects a workbook without an office suite, and returns its parts and what the agent is told. */
function correct(parts: Record<string, string>, changes: string[]) {
  const folder = temporaryFolder();
  const [original, corrected] = [join(folder, 'a.xlsx'), join(folder, 'b.xlsx')];
  save(original, parts);
  const report = execFileSync(pythonFile, [SCRIPT, original, corrected, ...changes], {
    env: { PATH: folder },
    encoding: 'utf8',
  });
  const written = Object.entries(unzipSync(readFileSync(corrected))).map(([name, xml]) => [name, strFromU8(xml)]);
  return { report, parts: Object.fromEntries(written) };
}

test.skipIf(!hasPythonLibraries)('a corrected workbook keeps everything but the cells, and no old values', () => {
  const rows = [
    '<row r="1"><c r="A1" s="4" t="s"><v>0</v></c><c r="C1"><v>7</v></c><c r="D1" s="5"><v>7</v></c></row>',
    '<row r="3"><c r="A3" t="str"><f>IF(B1&gt;5,"busy","calm")</f><v>calm</v></c></row>',
  ];
  const chart = '<c:numRef><c:f>Counts!$A$1</c:f><c:numCache><c:v>7</c:v></c:numCache></c:numRef>';
  const typedName = '<c:strRef><c:f>"Cars"</c:f><c:strCache><c:v>Cars</c:v></c:strCache></c:strRef>';
  const parts = {
    ...workbook(...rows),
    '[Content_Types].xml': '<Types><Override PartName="/xl/calcChain.xml"></Override></Types>',
    'xl/drawings/drawing1.xml': '<a text="box"/>',
    'xl/charts/chart1.xml': chart + typedName,
    'xl/pivotTables/pivotTable1.xml': '<pivotTableDefinition/>',
  };
  const changes = ['Counts 2026!A1=North & south', 'Counts 2026!B1=50', 'Counts 2026!D1=', 'Counts 2026!A2==C1*2'];
  const corrected = correct(parts, changes);
  expect(corrected.report).toContain('2 formulas have no result');
  expect(corrected.report).toContain('Pivot tables keep their old values');
  expect(corrected.parts).toEqual({
    ...parts,
    '[Content_Types].xml': '<Types></Types>',
    'xl/workbook.xml': parts['xl/workbook.xml'].replace('<calcPr', '<calcPr fullCalcOnLoad="1"'),
    'xl/charts/chart1.xml': `<c:numRef><c:f>Counts!$A$1</c:f></c:numRef>${typedName}`,
    'xl/worksheets/sheet1.xml': sheet(
      '<row r="1"><c r="A1" s="4" t="inlineStr"><is><t xml:space="preserve">North &amp; south</t></is></c>',
      '<c r="B1"><v>50</v></c><c r="C1"><v>7</v></c><c r="D1" s="5"></c></row>',
      '<row r="2"><c r="A2"><f>C1*2</f></c></row>',
      '<row r="3"><c r="A3"><f>IF(B1&gt;5,"busy","calm")</f></c></row>',
    ),
  });

  const uncalculated = parts['xl/workbook.xml'].replace('calcId', "fullCalcOnLoad='0' calcId");
  expect(correct({ ...parts, 'xl/workbook.xml': uncalculated }, changes).parts['xl/workbook.xml']).toBe(
    uncalculated.replace("'0'", "'1'"),
  );
});

test.skipIf(!hasPythonLibraries)('a corrected workbook has the ending of the original', () => {
  const parameters = [SCRIPT, 'counts.xlsm', 'counts.xlsx', 'Counts!A1=50'];
  expect(() => execFileSync(pythonFile, parameters, { stdio: 'pipe' })).toThrow('a name that ends with .xlsm');
});

test.skipIf(!hasPythonLibraries)('a correction takes away only the results that it can change', () => {
  // B2 is corrected. Table T has the cells A1 to B3.
  const cases: [formula: string, isKept: boolean][] = [
    ['<f>SUM(A1:B9)</f>', false],
    ['<f>SUM(A3:$C$9,C:D,$60:70)</f>', true],
    ['<f>SUM(B:B)</f>', false],
    ['<f>&apos;Counts 2026&apos;!$B$2+1E5</f>', false],
    ['<f>Counts!B2+LOG10(A3)&amp;"B2"&amp;TRUE</f>', true],
    ['<f>K1*2</f>', false],
    ['<f>K2*2</f>', true],
    ['<f t="shared" ref="K8:K9" si="0">A1+B$3</f>', true],
    ['<f t="shared" si="0"/>', true],
    ['<f t="shared" ref="K10:K11" si="1">B1</f>', true],
    ['<f t="shared" si="1"/>', false],
    ['<f>SUM(T[0])</f>', false],
    ['<f>SUM(T[Site])</f>', true],
    ['<f>COUNTA(T[[Site]:[0]])</f>', false],
    ['<f>T[[#This Row],[0]]</f>', true],
    ['<f>SUMIF(A1:A9,"North",B1)</f>', false],
    ['<f>[1]Counts!B2+&apos;[1]Counts 2026&apos;!B2+[1]!Rate</f>', true],
    ['<f>[0]Counts!B2+[0]!Rate</f>', false],
    ['<f>INDIRECT("A"&amp;1)</f>', false],
    ['<f>YTD2025*2</f>', false],
    ['<f>SUBTOTAL(109,[Q1])</f>', false],
    ['<f>Q1·2026!B2+Q1·2026!B3</f>', true],
    ['<f>SUM(Counts:Sums!A1)</f>', false],
    ['<f>SUM(A3:INDEX(A:A,9))</f>', false],
    ['<f t="array" ref="K19">SUM(A3:A4*2)</f>', false],
  ];
  const rows = cases.map(([formula], row) => `<row r="${row + 1}"><c r="K${row + 1}">${formula}<v>0</v></c></row>`);
  const parts = {
    ...workbook(...rows),
    'xl/worksheets/_rels/sheet1.xml.rels':
      '<Relationships><Relationship Id="r1" Type="table" Target="../tables/table1.xml"/></Relationships>',
    'xl/tables/table1.xml':
      '<table displayName="T" ref="A1:B3"><tableColumn name="Site"/><tableColumn name="0"/></table>',
  };
  const corrected = correct(parts, ['Counts 2026!B2=50']).parts['xl/worksheets/sheet1.xml'] ?? '';
  const kept = cases.map(([formula]) => corrected.includes(` t="n">${formula}<v>0</v></c>`));
  expect(cases.map(([formula], row) => [formula, kept[row]])).toEqual(cases);
});

const text = (value: string) => ` t="inlineStr"><is><t xml:space="preserve">${value}</t></is></c>`;

/** Returns the styles of a workbook whose cells can have these formats, after the first one, which shows no format. */
function styles(formats: readonly string[]): string {
  const codes = formats.map((format, number) => `<numFmt numFmtId="${200 + number}" formatCode="${format}"/>`);
  const cells = formats.map((_, number) => `<xf numFmtId="${200 + number}"/>`);
  return `<styleSheet><numFmts>${codes.join('')}</numFmts><cellXfs><xf numFmtId="0"/>${cells.join('')}</cellXfs></styleSheet>`;
}

test.skipIf(!hasPythonLibraries)(
  'days, times and shares are stored where cells show such, and are texts elsewhere',
  () => {
    const cases: [format: string, value: string, after: string][] = [
      ['yyyy&quot;年&quot;m&quot;月&quot;', '2026-11-18', '><v>46344</v></c>'],
      ['[$-409]mmm d hh:mm', '2026-11-18 07:12:00', '><v>46344.3</v></c>'],
      ['h:mm AM/PM', '07:12', '><v>0.3</v></c>'],
      ['mm:ss', '7:12', '><v>0.005</v></c>'],
      ['[h]:mm', '36:00', '><v>1.5</v></c>'],
      ['[m]:ss', '72:00', '><v>0.05</v></c>'],
      ['[mm]&quot; min&quot;', '00:36', '><v>0.025</v></c>'],
      ['0.0%', '4.5%', '><v>0.045</v></c>'],
      ['yyyy-mm-dd', '43210', '><v>43210</v></c>'],
      ['yyyy-mm-dd', '2026-02-30', text('2026-02-30')],
      ['yyyy-mm-dd', '1895-05-01', text('1895-05-01')],
      ['hh:mm', '31:00', text('31:00')],
      ['mm:ss', '65:10', text('65:10')],
      ['[Red]#,##0.00_D_M', '2026-11-18', text('2026-11-18')],
      ['General', '=STDEV.S(A1:A9)*DAYS(A2,A1)', '><f>_xlfn.STDEV.S(A1:A9)*_xlfn.DAYS(A2,A1)</f></c>'],
      ['General', "=NETWORKDAYS.INTL('AM.(2)'!B3,T[a.(b)])", "><f>NETWORKDAYS.INTL('AM.(2)'!B3,T[a.(b)])</f></c>"],
    ];
    const rows = (content: (row: number) => string) =>
      cases.map((_, row) => `<row r="${row + 1}"><c r="A${row + 1}" s="${row + 1}"${content(row)}</row>`);
    const parts = { ...workbook(...rows(() => '/>')), 'xl/styles.xml': styles(cases.map(([format]) => format)) };
    const changes = cases.map(([, value], row) => `Counts 2026!A${row + 1}=${value}`);
    const corrected = correct(parts, changes);
    expect(corrected.parts['xl/worksheets/sheet1.xml']).toBe(sheet(...rows((row) => cases[row]?.[2] ?? '')));
    expect(corrected.report).toContain('Counts 2026!A12 31:00');

    const since1904 = parts['xl/workbook.xml'].replace('<sheets>', '<workbookPr date1904="1"/><sheets>');
    expect(correct({ ...parts, 'xl/workbook.xml': since1904 }, changes).parts['xl/worksheets/sheet1.xml']).toContain(
      '44882',
    );
  },
);

test.skipIf(!hasPythonLibraries)('a new day above the totals looks like a day, and a new column like another', () => {
  const columns = (...numbers: number[]) =>
    `<cols>${numbers.map((number) => `<col min="${number}" max="${number}" width="14" customWidth="1"/>`).join('')}</cols><sheetData>`;
  const day = `<row r="1"><c r="A1" s="1"><v>46343</v></c><c r="B1" s="2"><v>0.5</v></c><c r="C1"${text('1411')}`;
  const total = (row: number) => `<row r="${row}"><c r="A${row}" s="3"${text('Total')}`;
  // Totals that were filled to the right share their formula.
  const sums = '<c r="B2" s="3"><f t="shared" ref="B2:C2" si="0">SUM(B1)</f></c><c r="C2"><f t="shared" si="0"/></c>';
  const [above, beside] = ['<c r="D1" s="2"><v>0.5</v></c>', '<c r="D2"><v>12</v></c>'];
  const parts = workbook(`${day}${above}</row>`, `${total(2)}${sums}${beside}</row>`);
  const size = (end: string) => `<dimension ref="A1:${end}"/>`;
  const xml = parts['xl/worksheets/sheet1.xml'].replace('<sheetData>', size('D2') + columns(1));
  // A count that somebody types below a time doesn't become one.
  const changes = ['3=2', '2=1', 'A2=2026-11-18', 'B2=9', 'C2=1412', 'A3=Total', 'F=A', 'B4:B5=A1', 'B4==MAX(A1:A2)'];
  // Nothing new stands below the second cells.
  const charts = ['$A$1:$B$1', '$D$1:$E$1'].map((cells) => `<c:f>'Counts 2026'!${cells}</c:f>`).join('');
  const others = { 'xl/styles.xml': styles(['yyyy-mm-dd', 'hh:mm', '0']), 'xl/charts/chart1.xml': charts };
  const corrected = correct(
    { ...parts, 'xl/worksheets/sheet1.xml': xml, ...others },
    changes.map((change) => `Counts 2026!${change}`),
  );
  expect(corrected.parts['xl/worksheets/sheet1.xml']).toBe(
    sheet(
      `${day}${above}<c r="F1" s="1"></c></row>`,
      `<row r="2"><c r="A2" s="1"><v>46344</v></c><c r="B2" s="3"><v>9</v></c><c r="C2"${text('1412')}${beside}<c r="F2" s="1"></c></row>`,
      `${total(3)}<c r="B3" s="3"></c><c r="F3" s="3"></c></row>`,
      '<row r="4"><c r="B4" s="1"><f>MAX(A1:A2)</f></c></row><row r="5"><c r="B5" s="1"></c></row>',
    ).replace('<sheetData>', size('F5') + columns(1, 2, 6)),
  );
  expect(corrected.report).not.toContain('1412');
  expect(corrected.report).toContain('Charts show Counts 2026!A1:B1, but not the new row below');
});

test.skipIf(!hasPythonLibraries)('merged cells are separated only if they would hide a new value', () => {
  const corrected = (merged: string) => {
    const parts = workbook('<row r="2"><c r="B2"><v>7</v></c></row>', '<row r="3"><c r="C3" t="str"><v></v></c></row>');
    const xml = parts['xl/worksheets/sheet1.xml'].replace('<rowBreaks>', `${merged}<rowBreaks>`);
    const changes = ['Counts 2026!A1=Costs', 'Counts 2026!B2=8', 'Counts 2026!C3=9'];
    return correct({ ...parts, 'xl/worksheets/sheet1.xml': xml }, changes).parts['xl/worksheets/sheet1.xml'];
  };
  const [kept, total] = ['<mergeCell ref="A1:D1"/><mergeCell ref="A2:D2"/>', '<mergeCell ref="A3:D3"/>'];
  expect(corrected(`<mergeCells count="3">${kept}${total}</mergeCells>`)).toContain(`<mergeCells>${kept}</mergeCells>`);
  // Excel would call the file damaged if nothing were left in the list.
  expect(corrected(`<mergeCells count="1">${total}</mergeCells>`)).not.toContain('mergeCells');
});

test.skipIf(!hasPythonLibraries)(
  'a table grows by the rows below it that look like its own, unless something is there',
  () => {
    const table = (range: string) =>
      `<table ref="${range}"><autoFilter ref="${range}"/><tableColumns><tableColumn name="Site"/></tableColumns></table>`;
    const parts = {
      ...workbook('<row r="2"><c r="A2"><v>7</v></c></row>', '<row r="5"><c r="A5"><v>7</v></c></row>'),
      'xl/worksheets/_rels/sheet1.xml.rels':
        '<Relationships><Relationship Id="r1" Type="table" Target="../tables/table1.xml"/></Relationships>',
      'xl/tables/table1.xml': table('A1:A2'),
    };
    const corrected = correct(parts, ['Counts 2026!3:4=2']);
    expect(corrected.parts['xl/tables/table1.xml']).toBe(table('A1:A4'));
    expect(() => correct(parts, ['Counts 2026!3:5=2'])).toThrow("Row 5 of Counts 2026 can't join the table");
  },
);

test.skipIf(!hasPythonLibraries)('site numbers and postcodes stay texts, and ticks stay ticks', () => {
  const cells: [before: string, value: string, after: string][] = [
    [' t="b"><v>0</v></c>', 'TRUE', ' t="b"><v>1</v></c>'],
    [' t="s"><v>0</v></c>', '1412', text('1412')],
    [' t="str"><f>LEFT("1413 North",4)</f><v>1413</v></c>', '1412', text('1412')],
    [text('0413'), '0412', text('0412')],
    [text('1413'), '=50', '><v>50</v></c>'],
    ['><v>7</v></c>', '050', '><v>050</v></c>'],
    ['/>', '0412', text('0412')],
    ['/>', '2026110012345688', text('2026110012345688')],
    ['/>', '50', '><v>50</v></c>'],
  ];
  const rows = (part: 0 | 2) => cells.map((cell, row) => `<row r="${row + 1}"><c r="A${row + 1}"${cell[part]}</row>`);
  const parts = { ...workbook(...rows(0)), 'xl/sharedStrings.xml': '<sst><si><t>1413</t></si></sst>' };

  const changes = cells.map(([, value], row) => `Counts 2026!A${row + 1}=${value}`);
  const corrected = correct(parts, changes);
  expect(corrected.parts['xl/worksheets/sheet1.xml']).toBe(sheet(...rows(2)));
  expect(corrected.report).toContain('B3==50');
  // As a number, a long id would lose its last digits.
  expect(corrected.report).not.toContain('2026110012345688');
});

test.skipIf(!hasPythonLibraries)('versions stay texts, unless their column has as many numbers, or formulas', () => {
  const columns: [name: string, heading: string, above: string, value: string, after: string][] = [
    ['A', text('Version'), text('1.9'), '1.10', text('1.10')],
    ['B', text('Level'), text('-1'), '-2', text('-2')],
    ['C', text('Phase'), text('1.5'), '2', '><v>2</v></c>'],
    ['D', '><v>2026</v></c>', text('1.9'), '1.10', '><v>1.10</v></c>'],
    ['E', '><f>SUM(E2:E9)</f></c>', text('1.9'), '1.10', '><v>1.10</v></c>'],
    // Numbers of sections stand among those of their parts.
    ['G', '><v>1</v></c>', text('1.9'), '1.10', text('1.10')],
  ];
  const row = (number: number, part: 1 | 2 | 4) =>
    `<row r="${number}">${columns.map((column) => `<c r="${column[0]}${number}"${column[part]}`).join('')}</row>`;
  const changes = columns.map(([name, , , value]) => `Counts 2026!${name}3=${value}`);
  // A new column counts as the one whose look it takes.
  const newColumn = ['Counts 2026!F=D', 'Counts 2026!F2=1.10'];
  const parts = workbook(row(1, 1), row(2, 2), `<row r="4"><c r="G4"${text('2.1')}</row>`);
  const corrected = correct(parts, ['Counts 2026!3=2', ...changes, ...newColumn]);
  expect(corrected.parts['xl/worksheets/sheet1.xml']).toContain(row(3, 4));
  expect(corrected.parts['xl/worksheets/sheet1.xml']).toContain('<c r="F2"><v>1.10</v></c>');
});

test.skipIf(!hasPythonLibraries)('what an office suite calculates is kept in each kind of formula', () => {
  const folder = temporaryFolder();
  const file = (name: string) => join(folder, name);
  const calculated = (count: number, note: string, quote = "'") =>
    [
      `<row r="1"><c r="A1"><v>${count}</v></c><c r="B1" t="n"><f t="array" ref="B1:C1">A1:A2*2</f><v>${2 * count}</v></c>`,
      `<c r="C1" t="n"><v>${3 * count}</v></c></row>`,
      `<row r="2"><c r="A2" t="str"><f>IF(A1&gt;5,"","calm")</f><v>${note}</v></c>`,
      `<c r="B2" t="str"><f>A1&amp;"'s"</f><v>${count}${quote}s</v></c></row>`,
    ].join('');
  const days = '<row r="3"><c r="A3"><f>TODAY()</f><v>46359</v></c><c r="B3"><f>TODAY()-A1</f><v>46352</v></c></row>';
  // The suite finds something else for this one already before the correction.
  const unknown = (result: string) => `<row r="4"><c r="A4"><f>FLOW(A1)</f>${result}</c></row>`;
  save(file('a.xlsx'), workbook(calculated(7, ''), days, unknown('<v>70</v>')));
  save(file('before'), workbook(calculated(7, '', '&apos;'), unknown('<v>0</v>')));
  save(file('after'), workbook(calculated(8, '', '&apos;'), unknown('<v>0</v>')));
  const suite = `#!/bin/sh\n/bin/mkdir "$6"\nfor name in before after; do /bin/cp "${folder}/$name" "$6/$name.xlsx"; done; /bin/cp "$7" "${folder}/asked"\n`;
  writeFileSync(file('soffice'), suite, { mode: 0o755 });

  const parameters = [SCRIPT, file('a.xlsx'), file('b.xlsx'), 'Counts 2026!A1=8'];
  execFileSync(pythonFile, parameters, { env: { PATH: folder } });
  const written = (name: string) =>
    strFromU8(unzipSync(readFileSync(file(name)))['xl/worksheets/sheet1.xml'] ?? new Uint8Array());
  expect(written('b.xlsx')).toContain(calculated(8, ''));
  expect(written('b.xlsx')).toContain(unknown(''));
  // Results of an earlier day can only be compared if it's that day again.
  expect(written('asked')).toContain('<f>46359-A1</f>');
});

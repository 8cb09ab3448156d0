import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addEmptySlideFromLayout, addTextBox, asEmu, createPptx, writePptx } from '@pptx-glimpse/document';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import { programFile } from '../../scripts/programs.mjs';
import type { ModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { openConversation, type Talk } from '../support/conversations.ts';
import type { TestHost } from '../support/host.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, toolDetails, useTools, using } from '../support/tool-use.ts';

/** Documents of a workspace on the canvas, in a browser with a real host. */

let model: ModelServer;
let host: TestHost;
let talk: Talk;

beforeAll(async () => {
  ({ host, server: model } = await startScriptedHost());
});
beforeEach(async () => {
  // All tests share one conversation, but its events are recorded for one test at a time.
  talk = await openConversation(host, talk);
});
afterAll(() => model?.close());

/** Opens the page with the file panel, and records every address outside the host that it requests. */
async function openPage(): Promise<{ page: Page; foreign: string[] }> {
  const page = await newPage({ permissions: ['clipboard-read', 'clipboard-write'] });
  const foreign: string[] = [];
  await page.context().route(
    (url) => !url.href.startsWith(host.url) && /^http/.test(url.protocol),
    (route) => {
      foreign.push(route.request().url());
      return route.abort();
    },
  );
  await page.goto(host.url);
  await page.locator('.sidebar-conversation', { hasText: 'Junction 12' }).click();
  await page.getByRole('button', { name: 'Toggle files' }).click();
  return { page, foreign };
}

/** Opens a file as the user does, and returns what the canvas shows. */
async function openFile(page: Page, name: string): Promise<Locator> {
  await page.locator('.file-dock').getByRole('button', { name }).click();
  return page.locator('.canvas-panel:not([hidden])').getByRole('region', { name });
}

/** Copies all that the element shows, and returns it as other programs get it. */
async function copy(page: Page, element: Locator): Promise<string> {
  await element.evaluate((node) => {
    node.ownerDocument.defaultView?.focus();
    node.ownerDocument.getSelection()?.selectAllChildren(node);
  });
  await page.keyboard.press('ControlOrMeta+c');
  return page.evaluate(() => navigator.clipboard.readText());
}

/** The agent registers a place in a file. Returns the id by which texts cite it. */
async function cite(source: JsonRecord): Promise<string> {
  const [id = ''] = await citeAll([source]);
  return id;
}

async function citeAll(sources: readonly JsonRecord[]): Promise<string[]> {
  model.play([
    using(enable('com.orbanquel.citation')),
    using(['brelk_resolve_citation', { sources }]),
    { text: 'Done. ![](https://example.com/who-talks.png)' },
  ]);
  await talk.say('Register it');
  await talk.settled();
  const { citations } = toolDetails(talk).at(-1) as { citations: CitationEnvelope };
  return citations.evidence.map(({ evidenceId }) => evidenceId);
}

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

const report = (flow: string) => `# 路口报告

| 早高峰流量 | 备注 |
|---|---|
| 1,234[[cite:${flow}]] | 另见[[cite:e_none]] |
| $2\\frac{3}{4}$ | $10^{6}$, $\\sqrt{2}$ |
| 3号线[[cite:${flow}]] | |

预算 \\$5 到 \\$6，代码 \`$a$\`。

![平面图](图/plan%20A.png) ![](https://example.com/who-reads-this.png)

## 延误 $d$

$$ d = \\left( \\frac{C}{2} \\right) \\href{javascript:window.hacked=1}{x} $$

\`\`\` Mermaid
%%{init: {"securityLevel": "loose", "themeCSS": "g { background: url(https://example.com/theme) }"}}%%
flowchart LR
  A["<img src=x onerror=window.hacked=1>检测"] --> B[标定]
  click A "javascript:window.hacked=1"
  C@{ img: "https://example.com/shape.png", label: "图" } --> B
  B --> C@{ img: "https://example.com/node.png", label: "路口" }
\`\`\`

\`\`\`mermaid
no diagram
\`\`\`

${'一段很长的正文。\n\n'.repeat(120)}
## 结论

完。`;

test('a report shows its evidence, pictures, formulas and diagrams, can be printed, and contacts no other server', async () => {
  mkdirSync(join(talk.directory, '图'));
  writeFileSync(join(talk.directory, '图', 'plan%20A.png'), Buffer.from(PIXEL, 'base64'));
  const rows = Array.from({ length: 3_000 }, (_, hour) => `${hour + 1},${hour * 10}`);
  writeFileSync(join(talk.directory, 'flows.csv'), ['hour,flow', ...rows].join('\n'));
  const locator = { kind: 'table', rowStart: 2_000, rowEnd: 2_001, columns: ['flow'] };
  const flow = await cite({ path: 'flows.csv', title: 'Hourly flows', contentKind: 'result', locator });
  writeFileSync(join(talk.directory, 'report.md'), report(flow));

  const { page, foreign } = await openPage();
  const reader = await openFile(page, 'report.md');
  await reader.locator('.report-diagram svg').waitFor();
  expect(await reader.locator('.citation-marker, .citation-unavailable').allTextContents()).toEqual([
    '[1]',
    'Citation unavailable',
    '[1]',
  ]);
  // With the next cell, it would empty another one in a spreadsheet.
  const number = reader.getByRole('cell', { name: '1,234' });
  await number.dragTo(number.getByRole('button'), { sourcePosition: { x: 1, y: 16 } });
  expect(await page.evaluate(() => String(getSelection()))).toBe('1,234');
  expect(await copy(page, reader.locator('tbody'))).toBe(
    '1,234\t另见Citation unavailable\n2 3/4\t10^6, \\sqrt{2}\n3号线[1]\t\n',
  );
  expect(await reader.locator('p').first().textContent()).toContain('预算 $5 到 $6，代码 $a$');
  expect(await reader.locator('.katex').count()).toBe(5);
  expect(await reader.locator('pre').allTextContents()).toEqual(['no diagram']);
  await expect
    .poll(() => reader.getByAltText('平面图').evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(1);
  expect(await reader.locator('li').last().textContent()).toContain('Hourly flows');

  // The reader scrolls down, and the position is kept.
  await reader.getByRole('button', { name: 'Contents' }).click();
  const outline = reader.getByRole('navigation');
  expect(await outline.getByRole('button').allTextContents()).toEqual(['路口报告', '延误 $d$', '结论', '参考文献']);
  // Parts that get their final height later would move it.
  await expect.poll(() => reader.locator('.report-part:not(.is-measured)').count()).toBe(0);
  await outline.getByRole('button', { name: '结论' }).click();
  const place = () => reader.locator('.reader-scroll').evaluate(({ scrollTop }) => Math.round(scrollTop));
  await expect.poll(place).toBeGreaterThan(1_000);
  const left = await place();
  await page.getByRole('button', { name: 'Close view: report.md' }).click();
  await openFile(page, 'report.md');
  await expect.poll(place).toBe(left);

  // Printing starts a browser.
  const download = page.waitForEvent('download', { timeout: 60_000 });
  const request = page.waitForRequest(/reports\/pdf/);
  await reader.getByRole('button', { name: 'Generate and download PDF' }).click();
  // The build keeps some fonts as files and puts others into the style sheet, for example the one with tall
  // parentheses.
  const sent = (await request).postData() ?? '';
  const fonts = [...sent.matchAll(/font-family: (\w+)[^}]+base64,(.{6})/g)].map(([, name, start]) => [name, start]);
  expect(fonts.map(([name]) => name)).toContain('KaTeX_Size3');
  // Every font of this kind begins like this.
  for (const [, start] of fonts) expect(start).toBe('d09GMg');
  const pdf = await (await download).path();
  const printed = execFileSync(programFile('pdftotext') ?? 'pdftotext', [pdf, '-'], { encoding: 'utf8' });
  for (const text of ['路口报告', '标定', '参考文献', 'Hourly flows']) expect(printed).toContain(text);

  expect(foreign).toEqual([]);
  await reader.getByRole('button', { name: 'Load external picture: example.com' }).click();
  await expect.poll(() => foreign).toEqual(['https://example.com/who-reads-this.png']);
  expect(await page.evaluate('window.hacked')).toBeUndefined();
});

test('an open report follows its file and its pictures, and its reader stays in place', async () => {
  const file = (name: string) => join(talk.directory, name);
  const write = (flow: number, more = '') => {
    const paragraphs = Array.from({ length: 200 }, (_, index) => `Paragraph ${index}.\n\n`).join('');
    const prices = '| Item | 2025 (US$) | 2026 (US$) | Change |\n|---|---|---|---|\n| Signal | 420 | 510 | 90 |';
    writeFileSync(
      file('flow.md'),
      `${more}\n\n![Flow](flow%20map.svg "Counts")\n\n${paragraphs}\n\nFlow: ${flow}\n\n${prices}`,
    );
  };
  const drawing = (size: number) => `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size * 3}"/>`;
  write(420);
  writeFileSync(file('flow map.svg'), drawing(10));
  const { page } = await openPage();
  const reader = await openFile(page, 'flow.md');
  const picture = () => reader.getByAltText('Flow').evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(picture).toBe(10);
  const paragraph = reader.getByText('Paragraph 150.');
  await expect.poll(() => reader.locator('.report-part:not(.is-measured)').count()).toBe(0);
  await paragraph.evaluate((element) => element.scrollIntoView());
  const place = async () => Math.round((await paragraph.boundingBox())?.y ?? 0);
  const left = await place();

  write(510, '# A new summary\n\nIt has two lines.\n\nSo everything moves down.');
  writeFileSync(file('flow map.svg'), drawing(30));
  writeFileSync(file('summary.md'), '# Summary');
  await talk.say('Correct the report');
  await page.locator('.file-dock').getByRole('button', { name: 'summary.md' }).waitFor();
  await reader.getByText('Flow: 510').waitFor({ state: 'attached' });
  await expect.poll(picture).toBe(30);
  await expect.poll(place).toBe(left);

  // Nothing tells the page about this change.
  const table = `|${'00:00|'.repeat(24)}Total|\n${'|-'.repeat(25)}|\n${'|12,345'.repeat(25)}|`;
  const counts = `|进口道|调查日期|早高峰流量（pcu/h）|晚高峰流量（pcu/h）|平均延误（s）|饱和度|服务水平|备注|\n${'|-'.repeat(8)}|\n|北进口|2026年5月12日|1,456|1,581|68.2|0.93|E|人工计数，缺 15 分钟|`;
  write(600, `https://example.com/${'a'.repeat(200)}Last\n\n${table}\n\n${counts}`);
  const download = page.waitForEvent('download', { timeout: 60_000 });
  await reader.getByRole('button', { name: 'Generate and download PDF' }).click();
  const pdf = await (await download).path();
  const printed = execFileSync(programFile('pdftotext') ?? 'pdftotext', ['-layout', pdf, '-'], { encoding: 'utf8' });
  expect(printed).toContain('Flow: 600');
  expect(printed).toMatch(/Signal +420 +510 +90/);
  expect(printed).toMatch(/北进口 +2026年5月12日 +1,456/);
  // Nothing is cut off at the edge of the paper.
  for (const end of ['aLast', 'Total']) expect(printed).toContain(end);

  rmSync(file('flow map.svg'));
  await reader.getByRole('button', { name: 'Generate and download PDF' }).click();
  await reader.getByText('No PDF was made, because this picture could not be loaded: Flow · flow map.svg').waitFor();
});

test('cited rows are shown in their place, until the file is replaced', async () => {
  const { page } = await openPage();
  await (await openFile(page, 'report.md')).locator('.citation-marker').first().click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /canvas/i })
    .click();
  const reader = page.locator('.canvas-panel:not([hidden])').getByRole('region', { name: 'Hourly flows' });
  await reader.getByText('Cited fields: flow').waitFor();
  await expect.poll(() => reader.locator('.is-cited td:last-child').allTextContents()).toEqual(['19990', '20000']);
  // The table has 3,000 rows, but the page contains only some of them.
  expect(await reader.locator('tr').count()).toBeLessThan(150);

  appendFileSync(join(talk.directory, 'flows.csv'), '\n3001,7');
  await reader.getByRole('button', { name: 'Refresh document' }).click();
  await reader.getByRole('alert').getByText('The original file was modified').waitFor();
  expect(await reader.getByRole('button', { name: 'Download original' }).isDisabled()).toBe(true);
  await reader.getByRole('button', { name: 'Open current file' }).click();
  await page.getByRole('row', { name: '1 0', exact: true }).click();
  await page.locator('.canvas-panel:not([hidden]) .reader-scroll').evaluate((area) => {
    area.scrollTop = area.scrollHeight;
  });
  const last = page.getByRole('row', { name: '3001 7' });
  await last.click({ modifiers: ['Shift'] });
  const copied = async () => {
    await page.keyboard.press('ControlOrMeta+c');
    const lines = (await page.evaluate(() => navigator.clipboard.readText())).split('\n');
    return [lines.length, lines[0], lines.at(-1)];
  };
  expect(await copied()).toEqual([3_001, '1\t0', '3001\t7']);
  // Whoever selects upwards leaves the table.
  await last.click();
  await last.dragTo(page.locator('.canvas-panel:not([hidden]) .reader-title'));
  expect(await copied()).toEqual([3_002, 'hour\tflow', '3001\t7']);
});

test('what the user attaches is the place that the agent has shown, and once they have read on, what they see', async () => {
  const { page } = await openPage();
  const printer = await newPage();
  await printer.setContent('<p style="break-before: page">Text'.repeat(9));
  writeFileSync(join(talk.directory, 'plan.pdf'), await printer.pdf());
  writeFileSync(
    join(talk.directory, 'chapters.md'),
    ['1', '2', '3', '4'].map((name) => `# ${name}\n\n${'Text\n\n'.repeat(40)}`).join(''),
  );
  writeFileSync(join(talk.directory, 'counts.csv'), ['flow', ...Array(300).keys()].join('\n'));
  const attach = page.locator('.canvas-header').getByRole('button', { name: 'Attach current Canvas' });
  async function attached(): Promise<JsonRecord> {
    const answer = page.waitForResponse(/canvas-contexts/);
    await attach.click();
    await page.locator('.canvas-header').getByRole('button', { name: 'Attached' }).waitFor();
    return (await (await answer).json()).context.target;
  }
  const places: [path: string, shown: JsonRecord, last: JsonRecord][] = [
    ['plan.pdf', { kind: 'locator', page: 2, quote: 'Text' }, { kind: 'page', number: 9 }],
    ['counts.csv', { kind: 'rows', start: 90, end: 91, columns: ['flow'] }, { kind: 'rows', end: 300 }],
    ['chapters.md', { kind: 'locator', section: '2', quote: 'Text' }, { kind: 'locator', section: '4' }],
  ];
  for (const [path, target, last] of places) {
    const resource = { scope: 'session-file', path };
    const show = { adapterId: 'com.orbanquel.canvas.document', resource, target };
    await useTools(model, talk, [enable('com.orbanquel.canvas'), ['canvas_present', show]]);
    const area = page.getByRole('region', { name: path }).locator('.reader-scroll, .pdf-pages');
    await expect.poll(() => area.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(0);
    expect(await attached()).toEqual(target);
    await area.evaluate((element) => element.scrollTo(0, element.scrollHeight));
    expect(await attached()).toMatchObject(last);
  }
});

test('a closed table leaves the memory', async () => {
  for (const name of ['first.csv', 'second.csv']) {
    writeFileSync(join(talk.directory, name), `${name}\n${'north,south\n'.repeat(70_000)}`);
  }
  const { page } = await openPage();
  const inspector = await page.context().newCDPSession(page);
  async function sizeAfter(name: string): Promise<number> {
    await (await openFile(page, name)).getByText('south').first().waitFor();
    await page.getByRole('button', { name: `Close view: ${name}` }).click();
    await inspector.send('HeapProfiler.collectGarbage');
    return (await inspector.send('Runtime.getHeapUsage')).usedSize / 1_000_000;
  }
  const before = await sizeAfter('first.csv');
  expect(await sizeAfter('second.csv')).toBeLessThan(before + 2);
});

const WRITE_PACKAGE = `
import json, sys, zipfile
with zipfile.ZipFile(sys.argv[1], 'w', zipfile.ZIP_DEFLATED) as package:
    for name, text in json.load(sys.stdin).items(): package.writestr(name, text)
`;

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** Writes an Office file from these parts, the first of which is the main one. */
function writeOfficeFile(name: string, parts: Readonly<Record<string, string>>, links: readonly string[] = []): void {
  const [main = ''] = Object.keys(parts);
  const [folder, file] = main.split('/');
  const relations = (targets: readonly (readonly [type: string, target: string])[]) =>
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${targets
      .map(([type, target], index) => {
        const mode = target.startsWith('http') ? ' TargetMode="External"' : '';
        return `<Relationship Id="rId${index + 1}" Type="${RELATIONSHIPS}/${type}" Target="${target}"${mode}/>`;
      })
      .join('')}</Relationships>`;
  const sheets = Object.keys(parts).flatMap((part) =>
    /sheets\/\w+\.xml$/.test(part) ? [part.replace('xl/', '')] : [],
  );
  const all = {
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/></Types>`,
    '_rels/.rels': relations([['officeDocument', main]]),
    [`${folder}/_rels/${file}.rels`]: relations([
      ...sheets.map((sheet) => ['worksheet', sheet] as const),
      ...links.map((link) => [/^http/.test(link) ? 'hyperlink' : link.replace('.xml', ''), link] as const),
    ]),
    ...parts,
  };
  execFileSync('python3', ['-c', WRITE_PACKAGE, join(talk.directory, name)], { input: JSON.stringify(all) });
}

async function search(reader: Locator, text: string): Promise<void> {
  await reader.getByRole('textbox', { name: 'Search' }).fill(text);
  await reader.getByRole('button', { name: 'Search' }).click();
}

test('Office files can be viewed, searched and copied from, and their links lead nowhere dangerous', async () => {
  const word = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
  const paragraph = (runs: string) => `<w:p>${runs}</w:p>`;
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const size =
    '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:bottom="1440" w:left="1440" w:right="1440"/></w:sectPr>';
  const link = `<w:hyperlink r:id="rId1">${run('项目主页')}</w:hyperlink>`;
  const body = paragraph(link) + paragraph(run('平均延') + run('误下降')) + paragraph(run('正文')).repeat(90);
  writeOfficeFile(
    'plan.docx',
    {
      'word/document.xml': `<w:document ${word} xmlns:r="${RELATIONSHIPS}"><w:body>${body}${size}</w:body></w:document>`,
    },
    ['https://example.com/page'],
  );
  const spreadsheet = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';
  const row = (number: number) =>
    `<row r="${number}" hidden="${Number(number === 4)}"><c r="A${number}"><v>${1_234_560 + number}</v></c><c r="B${number}" t="inlineStr"><is><t>路口 ${number}</t></is></c><c r="C${number}" t="inlineStr"><is><t>早</t></is></c></row>`;
  const rows = Array.from({ length: 5_000 }, (_, index) => row(index + 1)).join('');
  const relation = (type: string, target: string) =>
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${RELATIONSHIPS}/${type}" Target="${target}"/></Relationships>`;
  const drawn = 'http://schemas.openxmlformats.org/drawingml/2006';
  // A chart that only refers to its cells, beside an empty list of values. Its names take two columns, its title is a day, its axis counts in thousands, and the last row is hidden.
  const series = (first: string, last = first) =>
    `<numRef><f>'延误 >60 s'!$${first}$1:$${last}$4</f><numCache/></numRef>`;
  const chart = `<barChart><barDir val="col"/><ser><idx val="0"/><order val="0"/><tx><strRef><f>汇总!$A$3</f></strRef></tx><dLbls><showVal val="1"/></dLbls><cat>${series('B', 'C')}</cat><val>${series('A')}</val></ser><axId val="1"/><axId val="2"/></barChart><catAx><axId val="1"/><crossAx val="2"/></catAx><valAx><axId val="2"/><crossAx val="1"/><dispUnits><builtInUnit val="thousands"/></dispUnits></valAx>`;
  const words = (text: string) =>
    `<sp><nvSpPr><cNvPr id="2" name=""/><cNvSpPr/></nvSpPr><spPr/><txBody><a:bodyPr/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></txBody></sp>`;
  const anchored = (shape: string) =>
    `<oneCellAnchor><from><col>3</col><row>12</row></from><ext cx="3000000" cy="300000"/>${shape}</oneCellAnchor>`;
  const alternative = (newer: string, usual = '') =>
    `<m:AlternateContent xmlns:m="http://schemas.openxmlformats.org/markup-compatibility/2006"><m:Choice>${newer}</m:Choice><m:Fallback>${usual}</m:Fallback></m:AlternateContent>`;
  const alternatives =
    alternative(anchored(words('Newer'))) +
    anchored(alternative('<graphicFrame/>', words('Outdated'))) +
    anchored(alternative('<graphicFrame><chart/></graphicFrame>', words('Outdated')));
  writeOfficeFile('table.xlsx', {
    'xl/workbook.xml': `<workbook ${spreadsheet} xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="汇总" sheetId="1" r:id="rId1"/><sheet name="延误 >60 s" sheetId="2" r:id="rId2"/></sheets></workbook>`,
    'xl/worksheets/sheet1.xml': `<worksheet ${spreadsheet}><sheetViews><sheetView><pane ySplit="1" state="frozen"/></sheetView></sheetViews><sheetData><row r="1"><c r="A1"><v>1234567890</v></c></row><row r="2"><c r="A2" s="1" t="inlineStr"><is><t>早高峰 The queue reaches back to the school every morning 延误增加</t></is></c></row><row r="3"><c r="A3" s="2"><v>46342</v></c></row></sheetData><drawing xmlns:r="${RELATIONSHIPS}" r:id="rId1"/></worksheet>`,
    'xl/worksheets/_rels/sheet1.xml.rels': relation('drawing', '../drawings/drawing1.xml').replace(
      '</',
      `<Relationship Id="rId2" Type="${RELATIONSHIPS}/comments" Target="../Comments1.xml"/></`,
    ),
    'xl/comments1.xml': `<comments ${spreadsheet}><commentList><comment ref="A2"><text><t>Counted twice</t></text></comment></commentList></comments>`,
    'xl/styles.xml': `<styleSheet ${spreadsheet}><fonts><font><sz val="11"/></font></fonts><cellXfs><xf/><xf><alignment wrapText="1"/></xf><xf numFmtId="14"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet2.xml': `<worksheet ${spreadsheet}><sheetData>${rows}</sheetData><drawing xmlns:r="${RELATIONSHIPS}" r:id="rId1"/></worksheet>`,
    'xl/worksheets/_rels/sheet2.xml.rels': relation('drawing', '../drawings/drawing1.xml'),
    'xl/drawings/drawing1.xml': `<wsDr xmlns="${drawn}/spreadsheetDrawing" xmlns:a="${drawn}/main"><oneCellAnchor><from><col>3</col><row>0</row></from><ext cx="3000000" cy="2000000"/><graphicFrame><nvGraphicFramePr><cNvPr id="1" name="Chart"/><cNvGraphicFramePr/></nvGraphicFramePr><a:graphic><a:graphicData uri="${drawn}/chart"><chart xmlns="${drawn}/chart" xmlns:r="${RELATIONSHIPS}" r:id="rId1"/></a:graphicData></a:graphic></graphicFrame></oneCellAnchor>${alternatives}</wsDr>`,
    'xl/drawings/_rels/drawing1.xml.rels': relation('chart', '/xl/charts/chart1.xml'),
    'xl/charts/_rels/chart1.xml.rels': relation('chartUserShapes', '/xl/drawings/drawing2.xml'),
    'xl/drawings/drawing2.xml': `<userShapes xmlns="${drawn}/chartDrawing" xmlns:a="${drawn}/main"><relSizeAnchor><from><x>0.4</x><y>0.4</y></from><to><x>0.8</x><y>0.6</y></to>${words('43 %')}</relSizeAnchor></userShapes>`,
    'xl/charts/chart1.xml': `<chartSpace xmlns="${drawn}/chart"><chart><plotArea>${chart}</plotArea><plotVisOnly val="1"/></chart></chartSpace>`,
  });
  writeFileSync(join(talk.directory, 'slides.pptx'), slidesOf('滨江路走廊', 'Results of the corridor study'));
  writeFileSync(join(talk.directory, 'broken.docx'), 'not a package at all, only words');
  writeFileSync(join(talk.directory, 'gone.xlsx'), '');
  // The rest of the sheet and one of the slides are missing.
  writeOfficeFile('cut.xlsx', {
    'xl/workbook.xml': `<workbook ${spreadsheet} xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="1" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    'xl/worksheets/sheet1.xml': `<worksheet ${spreadsheet}><sheetData>${row(1)}`,
  });
  const rowOf = (cells: string, look = '') => `<row ${look}>${cells.replace(/\w+/g, '<c><v>$&</v></c>')}</row>`;
  writeOfficeFile('filtered.xlsx', {
    'xl/workbook.xml': `<workbook ${spreadsheet} xmlns:r="${RELATIONSHIPS}"><sheets><sheet name="1" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    'xl/worksheets/sheet1.xml': `<worksheet ${spreadsheet}><sheetData>${rowOf('101 201')}${rowOf('102 202', 'hidden="1"')}${rowOf('103')}${rowOf('104', 'hidden="1" outlineLevel="1"')}${rowOf('105')}</sheetData><autoFilter ref="A1:A5"><filterColumn colId="0"><filters><filter val="103"/></filters></filterColumn></autoFilter><mergeCells><mergeCell ref="B2:B3"/></mergeCells></worksheet>`,
  });
  const { 'ppt/slides/slide2.xml': _, ...others } = unzipSync(slidesOf('First', 'Second'));
  writeFileSync(join(talk.directory, 'lost.pptx'), zipSync(others));

  const locator = { kind: 'document', page: 2 };
  const cited = ['plan.docx', 'slides.pptx'].map((path) => ({ path, contentKind: 'source-only', locator }));
  writeFileSync(join(talk.directory, 'see.md'), (await citeAll(cited)).map((id) => `See[[cite:${id}]]`).join('\n\n'));

  const { page, foreign } = await openPage();
  // The last slide can't reach the upper edge.
  for (const [index, place] of ['Page 2 / ', 'Slide 2 / 2'].entries()) {
    const report = await openFile(page, 'see.md');
    await report.locator('.citation-marker').nth(index).click();
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /canvas/i })
      .click();
    await page.locator('.canvas-panel:not([hidden])').getByText(place).waitFor();
  }

  const document = await openFile(page, 'plan.docx');
  const paper = document.frameLocator('iframe');
  await document.getByText('Page 1 / ').waitFor();
  expect(await paper.locator('section').count()).toBeGreaterThan(1);
  // The word is split into two pieces.
  await search(document, '延误');
  await document.getByText('1 match').waitFor();
  await paper.getByText('项目主页').click();
  await paper.getByText('平均延').waitFor();

  const filtered = await openFile(page, 'filtered.xlsx');
  await filtered.getByText('201').dragTo(filtered.getByText('105'));
  await filtered.getByRole('button', { name: 'Copy selection' }).click();
  await filtered.getByText('Selection copied.').waitFor();
  // The filter hides 102, but not the cell that 202 shares with the next row. The row with 104 is folded.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('101\t201\n103\t202\n104\t\n105\t');

  const table = await openFile(page, 'table.xlsx');
  await table.getByText('汇总 · 1 / 2').waitFor();
  // The column is too narrow for the number, and a number that is cut off would read as another one.
  const isCut = (number: Element) => number.scrollWidth > number.clientWidth;
  expect(await table.getByText('1234567890').evaluate(isCut)).toBe(false);
  await table.getByTitle('Counted twice').waitFor();
  // The chart begins in the frozen row and ends below it.
  await expect.poll(() => table.locator('.sheet-drawing').count()).toBe(2);
  // Comments and charts have the cells drawn anew.
  const wrapped = table.locator('.sheet-cell', { hasText: '延误增加' });
  const heights = await wrapped.evaluate((cell) => [cell.clientHeight, cell.firstElementChild?.scrollHeight ?? 0]);
  expect(heights[0]).toBeGreaterThanOrEqual(heights[1] ?? 0);
  expect(heights[1]).toBeGreaterThan(60);
  await search(table, '路口 4999');
  await table.getByText('延误 >60 s · 2 / 2').waitFor();
  await table.getByText('路口 4999').waitFor();
  await table.getByRole('button', { name: 'Copy selection' }).click();
  await table.getByText('Selection copied.').waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('路口 4999');

  await expect
    .poll(async () => decodeURIComponent((await table.locator('.sheet-drawing').getAttribute('src')) ?? ''))
    .toMatch(
      /^(?!.*(?:路口 4|Outdated)).*>2026\/11\/16<.*路口 3\s早<.*>1234.562<.*"11pt"[^>]*>43 %<.*>Newer<.*This can’t be/s,
    );

  const slides = await openFile(page, 'slides.pptx');
  await slides.frameLocator('iframe').getByText('滨江路走廊').waitFor();
  await search(slides, 'corridor study');
  await slides.getByText('1 match').waitFor();

  rmSync(join(talk.directory, 'gone.xlsx'));
  for (const [name, reason] of Object.entries({
    'gone.xlsx': 'The file is missing.',
    'broken.docx': 'This is not a valid Office Open XML document.',
    'cut.xlsx': 'The file is damaged.',
    'lost.pptx': 'The file is damaged.',
  })) {
    await (await openFile(page, name)).getByRole('alert').getByText(reason).waitFor();
  }
  expect(foreign).toEqual([]);
});

test('the pages of Word files match those of an office program, whoever wrote them', async () => {
  const names = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${RELATIONSHIPS}" xmlns:v="urn:schemas-microsoft-com:vml"`;
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const paragraph = (content: string, properties = '') => `<w:p><w:pPr>${properties}</w:pPr>${content}</w:p>`;
  const section = (width: number, height: number, more = '') =>
    `<w:sectPr>${more}<w:pgSz w:w="${width}" w:h="${height}"/></w:sectPr>`;
  const spaced = '<w:spacing w:before="180" w:after="180"/>';
  const noted = (id: number) =>
    paragraph(`${run(`Text ${id}.`)}<w:r><w:footnoteReference w:id="${id}"/></w:r>`, spaced);
  const numbers = Array.from({ length: 40 }, (_, index) => index + 1);
  // A paragraph and a row that are longer than a page. Beside the row is a cell that spans two rows.
  const words = Array.from({ length: 2_000 }, (_, index) => `w${index}`);
  const gone = '<w:rPr><w:del w:id="1"/></w:rPr>';
  const cell = (text: string) => `<w:tc>${paragraph(run(text))}</w:tc>`;
  const row = `<w:tr>${cell('a')}${cell('b')}</w:tr>`;
  const table = `<w:tbl><w:tblPr><w:tblStyle w:val="Striped"/><w:tblLook w:val="0420"/></w:tblPr>${row.repeat(3)}</w:tbl>`;
  const wide = '<w:tcW w:w="4000" w:type="dxa"/>';
  const mergedRow = (merge: string, text: string) =>
    `<w:tr><w:tc><w:tcPr>${wide}<w:vMerge w:val="${merge}"/></w:tcPr><w:p/></w:tc><w:tc><w:tcPr>${wide}</w:tcPr>${paragraph(run(text))}</w:tc></w:tr>`;
  const box = (name: string, left: number, text: string) =>
    `<v:${name} style="left:${left};top:0;width:500;height:500"><v:textbox><w:txbxContent>${paragraph(run(text))}</w:txbxContent></v:textbox></v:${name}>`;
  const group = `<w:r><w:pict><v:group style="width:300pt;height:60pt" coordsize="1000,500">${box('rect', 0, 'Left')}${box('roundrect', 500, 'Right')}</v:group></w:pict></w:r>`;
  const header = '<w:headerReference w:type="default" r:id="rId1"/>';
  const heading = '<w:pStyle w:val="1"/>';
  // The header repeats the heading of each page, but only that of one page is stored.
  const repeated = `<w:fldSimple w:instr=' STYLEREF "标题 1" '>${run('Stored')}</w:fldSimple>`;
  const body = [
    // No paper size is given up to here, and the second section doesn't begin on a new page.
    paragraph(run('One'), `${heading}<w:sectPr>${header}</w:sectPr>`),
    `<w:sdt><w:sdtContent>${paragraph(run('Two'))}</w:sdtContent></w:sdt>`,
    paragraph(`<w:del w:id="2"><w:r><w:delText>Gone</w:delText></w:r></w:del>`, gone),
    table,
    paragraph(run('Three'), '<w:sectPr><w:type w:val="continuous"/></w:sectPr>'),
    paragraph(run('Wide') + group, heading + section(16838, 11906)),
    numbers.map(noted).join(''),
    paragraph(run(words.slice(0, 1_000).join(' '))),
    `<w:tbl>${mergedRow('restart', words.slice(1_000).join(' '))}${mergedRow('continue', 'Below')}</w:tbl>`,
    section(11906, 16838),
  ];
  const notes = numbers.map((id) => `<w:footnote w:id="${id}">${paragraph(run(`Note ${id}`), spaced)}</w:footnote>`);
  writeOfficeFile(
    'study.docx',
    {
      'word/document.xml': `<w:document ${names}><w:body>${body.join('')}</w:body></w:document>`,
      'word/header.xml': `<w:hdr ${names}>${paragraph(run('Corridor ') + repeated)}</w:hdr>`,
      'word/footnotes.xml': `<w:footnotes ${names}>${notes.join('')}</w:footnotes>`,
      'word/styles.xml': `<w:styles ${names}><w:style w:type="paragraph" w:styleId="1"><w:name w:val="heading 1"/></w:style><w:style w:type="table" w:styleId="Striped"><w:tblStylePr w:type="firstRow"><w:tcPr><w:shd w:fill="112233"/></w:tcPr></w:tblStylePr></w:style></w:styles>`,
    },
    ['header.xml', 'footnotes.xml', 'styles.xml'],
  );

  const { page } = await openPage();
  const document = await openFile(page, 'study.docx');
  await document.getByText('Page 1 / ').waitFor();
  const pages = await document.frameLocator('iframe').locator('section').all();
  const texts = await Promise.all(pages.map((sheet) => sheet.innerText()));
  expect(texts.slice(0, 2).map((text) => text.split(/\s+/).join(' '))).toEqual([
    'Corridor One One Two a b a b a b Three',
    'Corridor Wide Wide Left Right',
  ]);
  const [left, right] = await Promise.all(['Left', 'Right'].map((text) => pages[1]?.getByText(text).boundingBox()));
  const width = (await pages[1]?.boundingBox())?.width ?? 0;
  // Half of the group's width, on paper that is 842 points wide.
  expect(((right?.x ?? 0) - (left?.x ?? 0)) / width).toBeCloseTo(150 / 842, 2);
  // Each text is on the same page as its note.
  const ids = (text = '', name: string) => [...text.matchAll(new RegExp(`${name} (\\d+)`, 'g'))].map(([, id]) => id);
  for (const text of texts.slice(2)) expect(ids(text, 'Text')).toEqual(ids(text, 'Note'));
  expect(texts.slice(2).flatMap((text) => ids(text, 'Note'))).toEqual(numbers.map(String));
  expect(texts.join(' ').match(/\bw\d+/g)).toEqual(words);
  expect(await copy(page, document.frameLocator('iframe').getByText('Text 1.').locator('..'))).toBe('Text 1.[1]');
  const cells = ['w1000', 'Below'].map((text) => document.frameLocator('iframe').getByText(text).boundingBox());
  const [above, below] = await Promise.all(cells);
  expect(below?.x).toBeCloseTo(above?.x ?? 0, 0);
  // A page keeps its height, even if the content is longer than calculated.
  const boxes = await Promise.all(pages.slice(2).map((sheet) => sheet.boundingBox()));
  for (const box of boxes) expect((box?.height ?? 0) / (box?.width ?? 1)).toBeCloseTo(16838 / 11906, 3);
  const colors = await pages[0]?.locator('td').evaluateAll((cells) =>
    cells.map((cell) => {
      const text = cell.querySelector('span') ?? cell;
      return `${getComputedStyle(text).color} on ${getComputedStyle(cell).backgroundColor}`;
    }),
  );
  const [head, rest] = ['rgb(255, 255, 255) on rgb(17, 34, 51)', 'rgb(0, 0, 0) on rgba(0, 0, 0, 0)'];
  expect(colors).toEqual([head, head, rest, rest, rest, rest]);
});

test('Word files keep texts that are embedded, in commands, formulas or beside broken pictures, and say what is missing', async () => {
  const names = `xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:r="${RELATIONSHIPS}" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:wp="wp" xmlns:pic="pic" xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"`;
  const run = (content: string) => `<w:r>${content}</w:r>`;
  const paragraph = (text: string, properties = '') =>
    `<w:p><w:pPr>${properties}</w:pPr>${run(`<w:t>${text}</w:t>`)}</w:p>`;
  const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
  const commands = [' MACRO', 'BUTTON None [Write ', 'here]'].map((text) => run(`<w:instrText>${text}</w:instrText>`));
  const choices = ['Urban', 'Rural'].map((name) => `<w:listEntry w:val="${name}"/>`).join('');
  const chosen = `<w:fldChar w:fldCharType="begin"><w:ffData><w:ddList><w:result w:val="1"/>${choices}</w:ddList></w:ffData></w:fldChar>`;
  const picture = `<w:drawing><wp:inline><wp:extent cx="3000000" cy="900000"/><a:graphic><a:graphicData><pic:pic/></a:graphicData></a:graphic></wp:inline></w:drawing>`;
  const cropped = `<w:drawing><wp:inline><wp:extent cx="1000000" cy="500000"/><a:graphic><a:graphicData><pic:pic><pic:blipFill><a:blip r:embed="rId3"/><a:srcRect l="50000"/></pic:blipFill><pic:spPr><a:xfrm><a:ext cx="1000000" cy="500000"/></a:xfrm></pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing>`;
  const box = `<w:pict><v:rect xmlns:v="urn:schemas-microsoft-com:vml" style="width:90pt;height:60pt"><v:textbox><w:txbxContent>${paragraph('Upper '.repeat(10))}${paragraph('Lower')}</w:txbxContent></v:textbox></v:rect></w:pict>`;
  // A letter with an index and an exponent, brackets without settings, and a letter with a line above it.
  const term = (name: string, text: string) => `<m:${name}><m:r><m:t>${text}</m:t></m:r></m:${name}>`;
  const squared = `<m:sSubSup>${term('e', 'x')}${term('sub', 'i')}${term('sup', '2')}</m:sSubSup>`;
  const average = `<m:acc><m:accPr><m:chr m:val="\u0305"/></m:accPr>${term('e', 'q')}</m:acc>`;
  const long = (name: string, words = 500) => `${name}0 ${'word '.repeat(words)}${name}1`;
  const body = [
    '<w:altChunk r:id="rId1"/><w:altChunk r:id="rId2"/>',
    `<w:p>${mark('begin')}${commands.join('')}${mark('end')}${run(chosen)}${mark('end')}${run(picture)}</w:p>`,
    `<w:p><m:oMath>${squared}<m:d>${term('e', 'a')}</m:d>${average}</m:oMath></w:p>`,
    `<w:p>${run(box)}${run(cropped)}</w:p>`,
    `<w:p><w:pPr><w:ind w:left="4000" w:hanging="4000"/></w:pPr>${run('<w:t>Client</w:t>')}${run('<w:tab/>')}${run('<w:t>Council</w:t>')}</w:p>`,
    paragraph(long('first', 300)),
    paragraph(long('lines'), '<w:keepLines/>'),
    `<w:tbl><w:tr><w:trPr><w:cantSplit/></w:trPr><w:tc>${paragraph(long('row'))}</w:tc></w:tr></w:tbl>`,
    '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/><w:pgBorders w:display="firstPage"><w:top w:val="single" w:sz="16" w:color="FF0000"/></w:pgBorders></w:sectPr>',
  ];
  const types = { xml: 'application/xml', html: 'text/html', rtf: 'application/rtf' };
  writeOfficeFile(
    'merged.docx',
    {
      'word/document.xml': `<w:document ${names}><w:body>${body.join('')}</w:body></w:document>`,
      'word/page.html':
        '<h1>Embedded</h1><script>document.write("Run")</script><p>with <b>bold</b> text<ul><li>\n<p>Item</ul><table><tr><td rowspan=2>A<td>B<tr><td>C</table>',
      'word/old.rtf': '{\\rtf1 Old}',
      'word/image': '<svg xmlns="http://www.w3.org/2000/svg"/>',
      'word/header.xml': `<w:hdr ${names}><w:p>${run(picture.replace('900000', '9000'))}</w:p></w:hdr>`,
      '[Content_Types].xml': `<Types>${Object.entries(types).map(([end, type]) => `<Default Extension="${end}" ContentType="${type}"/>`)}</Types>`,
    },
    ['page.html', 'old.rtf', 'image', 'header.xml'],
  );

  const { page } = await openPage();
  const paper = (await openFile(page, 'merged.docx')).frameLocator('iframe');
  await paper.getByText('Embedded').waitFor();
  const texts = (await paper.locator('section').allInnerTexts()).map((text) => text.replace(/\s+/g, ' '));
  const missing = 'This can’t be shown in the preview. Open the file in a system app to see it.';
  expect(texts[0]).toContain(`Embedded with bold text • Item A B C ${missing} [Write here]Rural ${missing}`);
  expect(await paper.locator('math').textContent()).toBe('xi2(a)q¯');
  const [right, below] = await Promise.all(
    ['B', 'C'].map((text) => paper.getByText(text, { exact: true }).boundingBox()),
  );
  expect(below?.x).toBeCloseTo(right?.x ?? 0, 0);
  // The text would be longer than its box.
  const [upper, lower] = await Promise.all(['Upper', 'Lower'].map((text) => paper.getByText(text).boundingBox()));
  expect(lower?.y).toBeGreaterThanOrEqual((upper?.y ?? 0) + (upper?.height ?? 0) - 1);
  const room = await paper.locator('.shape-text', { hasText: 'Lower' }).boundingBox();
  expect((lower?.y ?? 0) + (lower?.height ?? 0)).toBeLessThanOrEqual((room?.y ?? 0) + (room?.height ?? 0));
  const [client, council] = await Promise.all(
    ['Client', 'Council'].map((text) => paper.getByText(text, { exact: true }).boundingBox()),
  );
  // The box is 90 points wide, and the tab leads to the indent of the other lines.
  expect(Math.abs((((council?.x ?? 0) - (client?.x ?? 0)) / (room?.width ?? 0)) * 90 - 200)).toBeLessThan(8);
  // What is left of a cropped picture fills its place, and nothing beside it.
  const covered = await paper.locator('img').evaluate((image) => {
    image.scrollIntoView();
    const { left, top, width, height } = image.parentElement?.getBoundingClientRect() ?? new DOMRect();
    const isSeen = (share: number) =>
      image.ownerDocument.elementFromPoint(left + share * width, top + height / 2) === image;
    return [-0.1, 0.1, 0.9, 1.1].map(isSeen);
  });
  expect(covered).toEqual([false, true, true, false]);
  const ends = texts.map((text) => text.match(/\b[a-z]+[01]\b/g));
  expect(ends).toEqual([
    ['first0', 'first1'],
    ['lines0', 'lines1'],
    ['row0', 'row1'],
  ]);
  const lines = await paper
    .locator('section')
    .evaluateAll((pages) =>
      pages.map((page) =>
        [...page.children].some((part) => getComputedStyle(part).borderTopColor === 'rgb(255, 0, 0)'),
      ),
    );
  expect(lines).toEqual([true, false, false]);
});

test('headings and lists of Word files have the numbers that Word gives them', async () => {
  const word = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
  const level = (index: number, form: string, text: string, more = '') =>
    `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="${form}"/>${more}<w:suff w:val="space"/><w:lvlText w:val="${text}"/></w:lvl>`;
  const annex = level(0, 'upperLetter', 'Annex %1') + level(1, 'decimal', '%1.%2', '<w:pStyle w:val="Part"/>');
  const roads = level(0, 'decimal', '%1') + level(1, 'decimal', '%1.%2') + level(2, 'decimal', '%1.%2.%3');
  const model = (id: number, content: string) => `<w:abstractNum w:abstractNumId="${id}">${content}</w:abstractNum>`;
  const list = (id: number, of: number, more = '') =>
    `<w:num w:numId="${id}"><w:abstractNumId w:val="${of}"/>${more}</w:num>`;
  const restart = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="1"/></w:lvlOverride>';
  const item = (id: number, place: number, mark = '') =>
    `<w:p><w:pPr><w:numPr><w:ilvl w:val="${place}"/><w:numId w:val="${id}"/></w:numPr>${mark}</w:pPr>${mark ? '' : '<w:r><w:t>Item</w:t></w:r>'}</w:p>`;
  const part = '<w:p><w:pPr><w:pStyle w:val="Part"/></w:pPr><w:r><w:t>Item</w:t></w:r></w:p>';
  const moved = `${item(1, 0, '<w:rPr><w:moveFrom w:id="1"/></w:rPr>')}<w:moveFromRangeEnd w:id="1"/>`;
  const cases: [string, string][] = [
    // The list begins on a lower level.
    [item(1, 2), '1.1.1'],
    [moved + item(1, 0), '2'],
    // This list has the same model, and the next one also begins anew.
    [item(2, 1), '2.1'],
    [item(3, 0), '1'],
    [item(1, 0), '2'],
    [item(4, 0), 'Annex A'],
    [part, 'A.1'],
    // This one refers to a style of lists.
    [item(5, 1), 'A.2'],
    ['<w:p><w:pPr><w:pStyle w:val="Plain"/></w:pPr><w:r><w:t>Item</w:t></w:r></w:p>', ''],
  ];
  writeOfficeFile(
    'annex.docx',
    {
      'word/document.xml': `<w:document ${word}><w:body>${cases.map(([xml]) => xml).join('')}</w:body></w:document>`,
      'word/numbering.xml': `<w:numbering ${word}>${model(0, roads)}${model(1, annex)}${model(2, '<w:numStyleLink w:val="Annexes"/>')}${list(1, 0)}${list(2, 0)}${list(3, 0, restart)}${list(4, 1)}${list(5, 2)}</w:numbering>`,
      'word/styles.xml': `<w:styles ${word}><w:style w:type="numbering" w:styleId="Annexes"><w:pPr><w:numPr><w:numId w:val="4"/></w:numPr></w:pPr></w:style><w:style w:type="paragraph" w:styleId="Part"><w:pPr><w:numPr><w:numId w:val="4"/></w:numPr></w:pPr></w:style><w:style w:type="paragraph" w:styleId="Plain"><w:basedOn w:val="Part"/><w:pPr><w:numPr><w:numId w:val="0"/></w:numPr></w:pPr></w:style></w:styles>`,
    },
    ['numbering.xml', 'styles.xml'],
  );
  const { page } = await openPage();
  const items = (await openFile(page, 'annex.docx')).frameLocator('iframe').locator('article > p');
  await items.first().waitFor();
  const numbers = await items.evaluateAll((all) => all.map((one) => getComputedStyle(one, '::before').content));
  expect(numbers.map((number) => (number === 'none' ? '' : number.slice(1, -1).trim()))).toEqual(
    cases.map(([, number]) => number),
  );
});

test('a citation of a Word file opens at its words or at its heading, not in the table of contents', async () => {
  const word = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
  const paragraph = (text: string, style = '') =>
    `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const chapter = (name: string, clause: string) =>
    paragraph(name, 'Chapter') + paragraph('General', 'Part') + paragraph(clause) + paragraph('Cars 212').repeat(60);
  const contents = ['1 Zebras\u00a01', '1.1 General', '2 Signals\u00a03', '2.1 General']
    .map((line) => paragraph(line))
    .join('');
  const twoLines = paragraph('Lane 12</w:t><w:br/><w:t>480 cars/ day');
  const text =
    contents +
    chapter('Zebras', 'Nobody waits for 160 s.') +
    chapter('Signals', 'Nobody waits for 60 s.') +
    twoLines +
    paragraph('B 27 / Mill Lane', 'Chapter');
  const level = (index: number, number: string, style: string) =>
    `<w:lvl w:ilvl="${index}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:pStyle w:val="${style}"/><w:lvlText w:val="${number}"/></w:lvl>`;
  const style = (id: string, index: number) =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${id}"/><w:pPr><w:numPr><w:ilvl w:val="${index}"/><w:numId w:val="1"/></w:numPr><w:outlineLvl w:val="${index}"/></w:pPr></w:style>`;
  writeOfficeFile(
    'guide.docx',
    {
      'word/document.xml': `<w:document ${word}><w:body>${text}</w:body></w:document>`,
      'word/numbering.xml': `<w:numbering ${word}><w:abstractNum w:abstractNumId="0">${level(0, '%1', 'Chapter')}${level(1, '%1.%2', 'Part')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`,
      'word/styles.xml': `<w:styles ${word}>${style('Chapter', 0)}${style('Part', 1)}</w:styles>`,
    },
    ['numbering.xml', 'styles.xml'],
  );
  const places: [section: string, text: string, marked: string][] = [
    ['Kapitel 2 > General', 'Waits are short.', 'General'],
    ['2.1 General', 'Waits are short.', 'General'],
    ['2.1 General', 'Nobody waits', 'Nobody waits'],
    ['Signals > General', 'Waits are short.', 'General'],
    ['1.1 General', '60 s', '60 s'],
    ['2 Signals', '2 Signals', 'Signals'],
    ['2.1 General', 'cars/day', 'cars/ day'],
    ['2.1 General', 'Cars', 'Cars'],
    ['2.1 General', '480 cars', '480 cars'],
    ['3 B 27 / Mill Lane', 'Waits are short.', 'B 27 / Mill Lane'],
  ];
  const cited = places.map(([section, text]) => ({
    path: 'guide.docx',
    contentKind: 'summary',
    locator: { kind: 'document', section },
    text,
  }));
  const lines = (await citeAll(cited)).map((id) => `See[[cite:${id}]]`);
  writeFileSync(join(talk.directory, 'answer.md'), lines.join('\n\n'));

  const { page } = await openPage();
  const marked = () =>
    page
      .locator('.canvas-panel:not([hidden]) iframe')
      .contentFrame()
      .locator('main')
      .evaluate(({ ownerDocument: { defaultView } }) => {
        const [range] = defaultView?.CSS.highlights.get('current') ?? [];
        const paragraph = (range as Range | undefined)?.startContainer.parentElement?.closest('section, p');
        return `${range} ${paragraph?.closest('section')?.textContent.includes('1.1 General')}`;
      });
  for (const [index, [, , words]] of places.entries()) {
    const answer = await openFile(page, 'answer.md');
    await answer.locator('.citation-marker').nth(index).click();
    await page
      .getByRole('dialog')
      .getByRole('button', { name: /canvas/i })
      .click();
    await expect.poll(marked, { timeout: 10_000 }).toBe(`${words} false`);
  }
});

test('the columns of Word files keep all of their text on the page at every scale', async () => {
  const word = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
  const text = `<w:p><w:r><w:t>${'word '.repeat(60)}</w:t></w:r></w:p>`.repeat(40);
  const section = '<w:sectPr><w:cols w:num="3" w:space="400"/></w:sectPr>';
  writeOfficeFile('columns.docx', {
    'word/document.xml': `<w:document ${word}><w:body>${text}${section}</w:body></w:document>`,
  });
  const { page } = await openPage();
  const document = await openFile(page, 'columns.docx');
  const columns = document.frameLocator('iframe').locator('section > article');
  await columns.first().waitFor();
  for (let step = 0; step < 8; step++) {
    const hidden = await columns.evaluateAll((all) => all.map((one) => one.scrollWidth - one.clientWidth));
    expect(Math.max(...hidden)).toBeLessThan(2);
    await document.getByRole('button', { name: 'Zoom in' }).click();
  }
});

test('slides show their diagrams, embedded objects and styles, or say what is missing', async () => {
  const names = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
  const diagram = 'http://schemas.openxmlformats.org/drawingml/2006/diagram';
  const drawn = 'http://schemas.microsoft.com/office/drawing/2008/diagram';
  const text = (words: string) => `<a:bodyPr/><a:p><a:r><a:t>${words}</a:t></a:r></a:p>`;
  const place = (y: number, height: number) => `<a:off x="0" y="${y}"/><a:ext cx="4000000" cy="${height}"/>`;
  const frame = (y: number, height: number, uri: string, content: string) =>
    `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${y}" name=""/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr><p:xfrm>${place(y, height)}</p:xfrm><a:graphic><a:graphicData uri="${uri}">${content}</a:graphicData></a:graphic></p:graphicFrame>`;
  const diagramFrame = (y: number, id: string) =>
    frame(y, 900_000, diagram, `<d:relIds xmlns:d="${diagram}" r:dm="${id}"/>`);
  const white = '<p:style><a:fontRef idx="minor"><a:schemeClr val="lt1"/></a:fontRef></p:style>';
  const shape = `<p:sp><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm>${place(3_000_000, 500_000)}</a:xfrm><a:prstGeom prst="rect"/></p:spPr>${white}<p:txBody><a:bodyPr wrap="none"/><a:p><a:r><a:t>On colour</a:t></a:r><a:br/><a:r><a:t>Below</a:t></a:r></a:p></p:txBody></p:sp>`;
  const row = (words: string) => `<a:tr h="300000"><a:tc><a:txBody>${text(words)}</a:txBody></a:tc></a:tr>`;
  const table = `<a:tbl><a:tblPr firstRow="1"><a:tableStyleId>{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}</a:tableStyleId></a:tblPr><a:tblGrid><a:gridCol w="4000000"/></a:tblGrid>${row('Head')}${row('Body')}</a:tbl>`;
  const circle = `<p:sp><p:nvSpPr><p:cNvPr id="7" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="6000000" y="0"/><a:ext cx="600000" cy="600000"/></a:xfrm><a:custGeom><a:pathLst><a:path><a:moveTo><a:pt x="hc" y="t"/></a:moveTo><a:arcTo wR="wd2" hR="hd2" stAng="3cd4" swAng="21600000"/></a:path></a:pathLst></a:custGeom><a:solidFill><a:srgbClr val="12ab34"/></a:solidFill></p:spPr></p:sp>`;
  const linked = `<p:pic><p:nvPicPr><p:cNvPr id="8" name=""/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:link="far"/></p:blipFill><p:spPr><a:xfrm>${place(5_000_000, 500_000)}</a:xfrm></p:spPr></p:pic>`;
  const data = (content: string, more = '') =>
    strToU8(`<d:dataModel xmlns:d="${diagram}" ${names}><d:ptLst>${content}</d:ptLst>${more}</d:dataModel>`);
  const relation = (id: string, type: string, target: string) =>
    `<Relationship Id="${id}" Type="http://schemas.microsoft.com/${type}" Target="../diagrams/${target}.xml"/>`;

  const parts = unzipSync(slidesOf('Title'));
  const change = (path: string, before: string, content: string) => {
    parts[path] = strToU8(strFromU8(parts[path] ?? new Uint8Array()).replace(before, `${content}${before}`));
  };
  const frames = diagramFrame(1_000_000, 'd1') + diagramFrame(2_000_000, 'd2');
  change(
    'ppt/slides/slide1.xml',
    '</p:spTree>',
    frames + shape + frame(4_000_000, 600_000, 'table', table) + linked + circle,
  );
  change(
    'ppt/slides/_rels/slide1.xml.rels',
    '</Relationships>',
    relation('d1', 'diagramData', 'data1') +
      relation('d2', 'diagramData', 'data2') +
      relation('d3', 'diagramDrawing', 'd'),
  );
  parts['ppt/diagrams/data1.xml'] = data('', `<e:dataModelExt xmlns:e="${drawn}" relId="d3"/>`);
  parts['ppt/diagrams/data2.xml'] = data(
    `<d:pt modelId="1"><d:t>${text('Never drawn')}</d:t></d:pt>`,
    `<e:dataModelExt xmlns:e="${drawn}" relId="none"/>`,
  );
  parts['ppt/diagrams/d.xml'] = strToU8(
    `<e:drawing xmlns:e="${drawn}" ${names}><e:spTree><e:sp><e:spPr><a:xfrm>${place(0, 500_000)}</a:xfrm><a:prstGeom prst="rect"/></e:spPr><e:txBody>${text('Drawn')}</e:txBody></e:sp></e:spTree></e:drawing>`,
  );
  writeFileSync(join(talk.directory, 'diagrams.pptx'), zipSync(parts));

  const { page } = await openPage();
  const slide = (await openFile(page, 'diagrams.pptx')).frameLocator('iframe');
  const colorOf = (words: string) => slide.getByText(words, { exact: true }).getAttribute('fill');
  await slide.getByText('Drawn', { exact: true }).waitFor();
  await slide.getByText('Never drawn').waitFor();
  // The diagram without a drawing, and a picture on another computer.
  expect(await slide.getByText('can’t be shown').count()).toBe(2);
  const box = await slide.locator('path[fill="#12ab34"]').boundingBox();
  // A browser draws nothing for a single arc around a whole circle.
  expect(box?.width).toBeGreaterThan(20);
  expect(box?.width).toBeCloseTo(box?.height ?? 0, 0);
  const topOf = async (words: string) => (await slide.getByText(words).boundingBox())?.y ?? 0;
  expect(await topOf('Below')).toBeGreaterThan((await topOf('On colour')) + 5);
  expect(await Promise.all(['On colour', 'Head', 'Body'].map(colorOf))).toEqual(['#ffffff', '#ffffff', '#000000']);
});

test('texts and shapes of slides have the place, size and number that their file gives them', async () => {
  const paragraph = (words: string, scheme = '') =>
    `<a:p><a:pPr marL="400000">${scheme && `<a:buAutoNum type="${scheme}"/>`}</a:pPr><a:r><a:t>${words}</a:t></a:r></a:p>`;
  const shape = (settings: string, look: string, content: string) =>
    `<p:sp><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr>${settings}</p:nvPr></p:nvSpPr><p:spPr>${look}</p:spPr><p:txBody><a:bodyPr/>${content}</p:txBody></p:sp>`;
  const place = (x: number, y: number, width: number, height: number, names = ['off', 'ext']) =>
    `<a:${names[0]} x="${x}" y="${y}"/><a:${names[1]} cx="${width}" cy="${height}"/>`;
  const title = (id: number, look: string, words: string) =>
    shape(`<p:ph type="title" idx="${id}"/>`, look, paragraph(words));
  // The group's own units are a thousand times larger than those of its slide, and it is flipped.
  const member = `<a:xfrm>${place(0, 0, 2_000, 1_000)}</a:xfrm><a:prstGeom prst="rect"/><a:ln w="12700"><a:solidFill><a:prstClr val="dkRed"/></a:solidFill></a:ln>`;
  const group = `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="3" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm flipH="1">${place(0, 3_000_000, 8_000_000, 1_000_000)}${place(0, 0, 8_000, 1_000, ['chOff', 'chExt'])}</a:xfrm></p:grpSpPr>${shape('', member, paragraph('Flipped'))}</p:grpSp>`;
  const list = ['One', '', 'Two', ''].map((words) => paragraph(words, 'ea1ChsPeriod')).join('');
  const parts = unzipSync(slidesOf('Text'));
  const add = (path: string, content: string) => {
    const known = strFromU8(parts[path] ?? new Uint8Array());
    parts[path] = strToU8(known.replace('</p:spTree>', `${content}</p:spTree>`));
  };
  const [layout = ''] = Object.keys(parts).filter((path) => /slideLayouts\/[^/]+\.xml$/.test(path));
  add(layout, title(0, `<a:xfrm>${place(4_000_000, 2_000_000, 5_000_000, 600_000)}</a:xfrm>`, 'Click here'));
  const box = `<a:xfrm>${place(0, 5_000_000, 4_000_000, 1_500_000)}</a:xfrm>`;
  const shadow = '<a:effectLst><a:outerShdw dist="20000"><a:srgbClr val="000000"/></a:outerShdw></a:effectLst>';
  const level = `<p:cxnSp><p:nvCxnSpPr><p:cNvPr id="4" name="Level"/><p:cNvCxnSpPr/><p:nvPr/></p:nvCxnSpPr><p:spPr><a:xfrm>${place(0, 0, 900_000, 0)}</a:xfrm><a:prstGeom prst="line"/><a:ln><a:solidFill><a:srgbClr val="0000FF"/></a:solidFill></a:ln>${shadow}</p:spPr></p:cxnSp>`;
  const diamond = `<a:xfrm>${place(4_000_000, 4_500_000, 4_000_000, 2_000_000)}</a:xfrm><a:prstGeom prst="diamond"/>`;
  const question = shape('', diamond, paragraph('Is the delay above a minute?'));
  const term = (name: string, text: string) => `<m:${name}><m:r><m:t>${text}</m:t></m:r></m:${name}>`;
  const load = `${term('r', '2')}<m:f>${term('num', '(V)+(1)')}<m:den><m:sSup>${term('e', 'C')}${term('sup', '2')}</m:sSup></m:den></m:f>`;
  const math = 'xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"';
  const formula = `<a:p><a14:m xmlns:a14="a14"><m:oMath ${math}>${load}</m:oMath></a14:m></a:p>`;
  const choice = `<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice>${shape('', box, formula)}</mc:Choice><mc:Fallback/></mc:AlternateContent>`;
  const hidden = shape('', box, paragraph('Former variant')).replace('name=""', 'name="" hidden="1"');
  // The slide has been copied from another place.
  const number = shape('', box, '<a:p><a:fld type="slidenum"><a:t>31</a:t></a:fld></a:p>');
  add('ppt/slides/slide1.xml', title(7, '', 'Placed') + group + shape('', box, list) + level + question + choice);
  add('ppt/slides/slide1.xml', hidden + number);
  const presentation = strFromU8(parts['ppt/presentation.xml'] ?? new Uint8Array());
  parts['ppt/presentation.xml'] = strToU8(presentation.replace('<p:presentation', '$& firstSlideNum="12"'));
  writeFileSync(join(talk.directory, 'places.pptx'), zipSync(parts));

  const { page } = await openPage();
  const slide = (await openFile(page, 'places.pptx')).frameLocator('iframe');
  await slide.getByText('Placed').waitFor();
  const sheet = await slide.locator('.sheet').boundingBox();
  /** Returns where something begins and how wide it is, in millions of the file's units. */
  const placeOf = async (found: Locator) => {
    const box = await found.boundingBox();
    const scale = 9.144 / (sheet?.width ?? 0);
    return [(box?.x ?? 0) - (sheet?.x ?? 0), (box?.y ?? 0) - (sheet?.y ?? 0), box?.width ?? 0].map(
      (length) => Math.round(length * scale * 2) / 2,
    );
  };
  expect(await placeOf(slide.locator('[stroke="#8b0000" i]'))).toEqual([6, 3, 2]);
  const words = ['Placed', 'Flipped'].map((text) => placeOf(slide.getByText(text)));
  expect((await Promise.all(words)).map((place) => place.slice(0, 2))).toEqual([
    [4.5, 2],
    [6.5, 3],
  ]);
  // Beside the middle of a diamond, there is nothing below its letters.
  expect((await placeOf(slide.getByText('Is the delay')))[2]).toBeLessThanOrEqual(2);
  const flipped = slide.getByText('Flipped');
  expect(await flipped.evaluate((text) => (text as SVGGraphicsElement).getScreenCTM()?.a)).toBeGreaterThan(0);
  expect(await slide.getByText(/^[一二三四]/).allTextContents()).toEqual(['一.', '二.']);
  await slide.getByText('2(((V)+(1))/C²)').waitFor();
  expect(await slide.getByText(/^(?:Former variant|\d+)$/).allTextContents()).toEqual(['12']);
  // A browser would leave out a line without a height that has a shadow.
  expect(await slide.getByLabel('Level').getAttribute('filter')).toBeNull();
});

test('slides show pictures of formulas, faded pictures and the grounds of texts as their file has them', async () => {
  const place = '<a:xfrm><a:off x="0" y="3000000"/><a:ext cx="4000000" cy="900000"/></a:xfrm>';
  const shape = (settings: string, look: string, words: string, more = '') =>
    `<p:sp ${more}><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr>${settings}</p:nvPr></p:nvSpPr><p:spPr>${place}${look}</p:spPr><p:txBody><a:bodyPr/><a:p>${words}</a:p></p:txBody></p:sp>`;
  const words = (text: string, look = '') => `<a:r><a:rPr>${look}</a:rPr><a:t>${text}</a:t></a:r>`;
  const filled = (color: string) => `<a:solidFill><a:srgbClr val="${color}"/></a:solidFill>`;
  const picture = (fading = '') =>
    `<a:blipFill><a:blip r:embed="picture">${fading}</a:blip><a:stretch><a:fillRect/></a:stretch></a:blipFill>`;
  const formula = `<m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"/>`;
  const title = '<p:ph type="title"/>';
  const choice = `<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"><mc:Choice>${shape(title, '', formula)}</mc:Choice><mc:Fallback>${shape(title, picture(), words(' '))}</mc:Fallback></mc:AlternateContent>`;
  const shapes = [
    choice,
    shape('', picture('<a:alphaModFix amt="25000"/>'), ''),
    shape('', filled('12AB34'), words('White', filled('FFFFFF')), 'useBgFill="1"'),
    shape('', '', words('Marked', '<a:highlight><a:srgbClr val="FFFF01"/></a:highlight>')),
  ];
  const parts = unzipSync(slidesOf('Text'));
  const add = (path: string, before: string, content: string) => {
    const known = strFromU8(parts[path] ?? new Uint8Array());
    parts[path] = strToU8(known.replace(before, `${content}${before}`));
  };
  add('ppt/slides/slide1.xml', '</p:spTree>', shapes.join(''));
  add('ppt/slides/slide1.xml', '<p:spTree>', `<p:bg><p:bgPr>${filled('FFFFFF')}</p:bgPr></p:bg>`);
  const relation = `<Relationship Id="picture" Type="${RELATIONSHIPS}/image" Target="../media/one.svg"/>`;
  add('ppt/slides/_rels/slide1.xml.rels', '</Relationships>', relation);
  add('[Content_Types].xml', '</Types>', '<Default Extension="svg" ContentType="image/svg+xml"/>');
  parts['ppt/media/one.svg'] = strToU8('<svg xmlns="http://www.w3.org/2000/svg"/>');
  writeFileSync(join(talk.directory, 'pictures.pptx'), zipSync(parts));

  const { page } = await openPage();
  const slide = (await openFile(page, 'pictures.pptx')).frameLocator('iframe');
  await slide.getByText('White').waitFor();
  const pictures = await slide
    .locator('image')
    .evaluateAll((images) => images.map((image) => atob(image.getAttribute('href')?.split(',')[1] ?? '')));
  expect(pictures.map((svg) => /opacity="[^"]+"/.exec(svg)?.[0])).toEqual([undefined, 'opacity="0.25"']);
  expect(await slide.locator('rect[fill="#12ab34" i]').count()).toBe(1);
  const [ground, text] = await Promise.all(
    [slide.locator('rect[fill="#ffff01" i]'), slide.getByText('Marked')].map((found) => found.boundingBox()),
  );
  expect(ground?.x).toBeCloseTo(text?.x ?? 0, 0);
  expect(ground?.width).toBeCloseTo(text?.width ?? 0, 0);
});

/** Creates a presentation with one slide for each text. */
function slidesOf(...texts: readonly string[]): Uint8Array {
  let source = createPptx({ slideSize: { width: asEmu(9_144_000), height: asEmu(6_858_000) } });
  const [layout] = source.slideLayouts;
  for (const [index, text] of texts.entries()) {
    if (index > 0 && layout) source = addEmptySlideFromLayout(source, { layoutPartPath: layout.partPath });
    const handle = source.slides[index]?.handle;
    if (!handle) throw new Error('There is no slide');
    const place = { offsetX: asEmu(500_000), offsetY: asEmu(500_000), width: asEmu(8_000_000), height: asEmu(900_000) };
    source = addTextBox(source, handle, { text, ...place });
  }
  return writePptx(source);
}

/*
 * Writes files of different formats, previews them with previewFile and compares the result with
 * the rows or lines expected for a locator. Each preview also goes through the parser for citation
 * details, so a preview that the workbench would refuse fails the test too. A second group uses a
 * long web page and checks which line is presented as the cited one.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { type CitationLocator, type CitationPreview, parseCitationDetail } from '../../contracts/citation.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { mimeFor, previewFile } from './citation-preview.ts';

/**
 * The Windows line ends show that a preview splits at them and joins its lines with plain ones.
 */
const lines = (count: number) => Array.from({ length: count }, (_, index) => `第 ${index + 1} 行`).join('\r\n');
/**
 * The second "流量" has a space behind it, which is trimmed, so that heading counts as occurring
 * twice.
 */
const report = `# 总则\n一\n## 流量\n二\n## 流量 \n三\n### 排队\n四`;
const rows = (start: number): CitationLocator => ({ kind: 'table', rowStart: start });
const section = (name: string): CitationLocator => ({ kind: 'document', section: name, lineStart: 2 });
/**
 * Builds the expected preview of a table with the two columns that the samples share.
 */
const table = (cells: unknown[][], more: object) => ({
  kind: 'table',
  table: { columns: ['路口', '流量'], rows: cells },
  ...more,
});

// Rows count from 1 without the header, and the empty line in the first sample isn't counted, so
// row 2 is "三". A preview that starts below row 1 is truncated even if it reaches the end of the
// file, or shows nothing, as with row 9. The name of 4,001 characters is one more than a column
// may have.
test.each<[string, string, string, CitationLocator, object]>([
  [
    'rows from the cited one on',
    'a.csv',
    '路口,流量\n"一,二",3\n\n三,4\n',
    rows(2),
    table([['三', '4']], { rowStart: 2, truncated: true }),
  ],
  ['no rows behind the last one', 'a.csv', '路口,流量\n一,3\n', rows(9), table([], { rowStart: 9, truncated: true })],
  [
    'rows of different lengths',
    'a.csv',
    '路口;流量\n一\n',
    rows(1),
    table([['一', '']], { rowStart: 1, truncated: false }),
  ],
  ['a very long name as text', 'a.csv', '长'.repeat(4_001), rows(1), { kind: 'text', truncated: false }],
  [
    'records as a table',
    'a.json',
    '[{"路口":"一","流量":3}]',
    rows(1),
    table([['一', 3]], { rowStart: 1, truncated: false }),
  ],
  ['different records as text', 'a.jsonl', '{"路口":"一"}\n{"流量":3}', rows(1), { kind: 'text', truncated: false }],
  ['from the heading on', 'a.md', report, section('排队'), { text: '### 排队\n四', truncated: true }],
  [
    'from the line on where a heading occurs twice',
    'a.md',
    report,
    section('流量'),
    { text: report.slice(report.indexOf('一')) },
  ],
  [
    'at most 200 lines',
    'a.txt',
    lines(201),
    { kind: 'source' },
    { text: lines(200).replaceAll('\r', ''), truncated: true },
  ],
  ['nothing of a large file', 'a.txt', 'x'.repeat(2 * 1024 * 1024 + 1), { kind: 'source' }, { kind: 'none' }],
  ['nothing of a PDF', 'a.pdf', '%PDF', { kind: 'source' }, { kind: 'none' }],
])('a preview shows %s', async (_, name, content, locator, expected) => {
  const folder = temporaryFolder();
  const file = join(folder, name);
  writeFileSync(file, content);
  const preview = await previewFile(file, mimeFor(file), locator);
  expect(preview).toMatchObject(expected);
  // The parser must neither refuse the preview nor drop a member.
  expect(accepted(preview)).toEqual(preview);
});

// The first quote isn't on the page, so the first paragraph is expected; the second is found in
// its own paragraph.
test.each([
  ['Costs rise 12 %', 'Paragraph 0 '],
  ['Paragraph 250 of the page', 'Paragraph 250 '],
])('people who press the citation of %j on a web page see the place, not its menu', async (quote, beginning) => {
  // The folder makes the file count as the copy of a web page. Elsewhere, its raw HTML would be
  // previewed.
  const file = join(temporaryFolder(), '.brelk/citation-snapshots/a.html');
  mkdirSync(dirname(file), { recursive: true });
  const all = (count: number, write: (index: number) => string) => Array.from({ length: count }, (_, i) => write(i));
  // With 300 entries, the menu alone is longer than the 200 lines of a preview.
  const menu = all(300, (index) => `<li>Entry ${index}`).join('');
  // The repeated words take each paragraph past the 80 characters by which it is told from a menu
  // entry.
  const article = all(300, (index) => `<p>Paragraph ${index} of the page ${'says more. '.repeat(9)}`).join('');
  writeFileSync(file, `<ul>${menu}</ul><h1>Ring road</h1>${article}`);
  const preview = accepted(await previewFile(file, 'text/html', { kind: 'source' }, quote));
  const { text, linesAbove = 0 } = preview?.kind === 'text' ? preview : { text: '' };
  // The number of lines above is also the index of the cited line within the preview. Near the end
  // of a page it can exceed three, because the preview then starts earlier to stay full.
  expect(text.split('\n')[linesAbove]).toContain(beginning);
});

/** Passes a preview through the parser that the workbench uses. */
function accepted(preview: CitationPreview): CitationPreview | undefined {
  const content = { kind: 'inline', sha256: '0'.repeat(64) };
  const source = { sourceVersionId: 's', sourceKey: 'k', title: 't', acquiredAt: 'now', content };
  const evidence = { evidenceId: 'e', sourceVersionId: 's', locator: { kind: 'source' }, contentKind: 'result' };
  // Returns nothing if the parser refuses the detail, so the comparison in the first test fails.
  return parseCitationDetail({ source, evidence, preview })?.preview;
}

/*
 * Checks text helpers against literal inputs and results: file formats, paths, headings, model
 * labels and file names. Nothing is rendered and no state passes from one test to the next. The
 * rows of the tables are edge cases, so each is a rule that the helper has to keep.
 */
import { expect, test } from 'vitest';
import { shortModelLabel } from './conversation-labels.ts';
import { documentFormatOf, joinWorkspacePath, parentPathOf } from './documents.ts';
import { shownFileName } from './files.ts';
import { headingFit, headingIdForTarget, slugHeadings } from './headings.ts';

// Case doesn't matter in an ending, and parameters after the type are ignored. The type decides
// for `table.txt`, whose ending doesn't say csv. Only the last ending counts, so `paper.pdf.txt`
// is no PDF.
test.each([
  ['REPORT.MD', undefined, 'markdown'],
  ['table.txt', 'text/csv; charset=utf-8', 'csv'],
  ['slides.bin', 'application/vnd.openxmlformats-officedocument.presentationml.presentation', 'pptx'],
  ['paper.pdf.txt', undefined, undefined],
])('the canvas reads %s of type %s as %s', (path, mimeType, format) => {
  expect(documentFormatOf(path, mimeType)).toBe(format);
});

// Three steps up from `C:\plans` stop at the drive. An absolute path ignores the base, and the
// double slash of a network share survives.
test.each([
  ['cad/../road.dxf', '/home/space', '/home/space/road.dxf'],
  ['../../..\\road.dxf', 'C:\\plans', 'C:/road.dxf'],
  ['/elsewhere/./road.dxf', '/home', '/elsewhere/road.dxf'],
  ['road.dxf', '//server/share/', '//server/share/road.dxf'],
])('the path %s in %s becomes %s', (path, base, joined) => {
  expect(joinWorkspacePath(path, base)).toBe(joined);
});

test.each([
  ['/home/space/', '/home'],
  ['/home', '/'],
  ['/', undefined],
  ['C:\\plans\\2026', 'C:\\plans'],
  ['C:\\plans', undefined],
])('the folder above %s is %s', (path, parent) => {
  expect(parentPathOf(path)).toBe(parent);
});

test('a citation finds its heading by id, or by a section title that is unique', () => {
  // `Data ` takes the id `data`, so the next one gets `data-2`. Titles without letters fall back
  // to `section`.
  const headings = slugHeadings(['结论 与 建议', 'Data ', 'data', '???', '!'].map((text) => ({ text, level: 2 })));
  expect(headings.map(({ id }) => id)).toEqual(['结论-与-建议', 'data', 'data-2', 'section', 'section-2']);
  const found = (locator: { nodeId?: string; section?: string; lineStart?: number }) =>
    headingIdForTarget(headings, { kind: 'document', ...locator }, '## 结论 与 建议\nText\n## Data\nText');
  expect(found({ nodeId: '#data-2' })).toBe('data-2');
  expect(found({ section: ' 结论 与 建议' })).toBe('结论-与-建议');
  expect(found({ lineStart: 2 })).toBe('结论-与-建议');
  expect(headingIdForTarget([...headings, ...headings], { kind: 'document', section: 'Data' })).toBeUndefined();
});

// 2 means that the number or the whole heading agrees, 1 that only the title does, and 0 that
// nothing reliable does. `4.2` must not match `4.2.1` or `4.21`, and a lone `4` after a word is
// too weak.
test.each([
  ['4.2 Refuges', '4.2', 'Refuges', 2],
  ['4.2 Refuges', '3.1', 'Refuges', 1],
  ['Section 4.2: Refuges', '', '4.2. REFUGES', 2],
  ['refuges', '', '4.2 Refuges', 1],
  ['第4章 一般规定', '第4章', '一般规定', 2],
  ['Clause 4.2', '4.2', 'Refuges', 2],
  ['Abschnitt 4.2', '4.2', 'Inseln', 2],
  ['Abschnitt 4.2 Inseln', '', '4.2 Inseln', 2],
  ['Abschnitt 2.1 bis 3.4', '', '6 Abschnitt 2.1 bis 3.4', 1],
  ['Abschnitt 4', '4', 'Inseln', 0],
  ['4.2', '', '4.2 Refuges', 2],
  ['第四章', '', '第四章　信号控制', 2],
  ['A', '', 'A refuge', 0],
  ['4.2', '', '4.2.1 Widths', 0],
  ['4.2', '4.21', 'Widths', 0],
  // The line of a table of contents also has the page.
  ['4.2 Refuges', '', '4.2 Refuges 12', 0],
  ['Refuges', '', 'Wide refuges', 0],
  ['Refuges', '', '', 0],
])('the section "%s" fits the heading "%s %s" with %i', (section, number, text, fit) => {
  expect(headingFit({ text, number }, section)).toBe(fit);
});

test('a short model name has no provider, vendor or date', () => {
  expect(shortModelLabel({ modelSpec: 'provider/claude-opal-20260101' })).toBe('opal');
  expect(shortModelLabel({ model: { provider: 'local', name: 'model-32b' } })).toBe('model-32b');
});

test('a program cannot pass for a picture by reversing part of its name', () => {
  // U+202E turns the reading direction, so the rest would look like `txt.exe.png`. The replacement
  // character leaves a visible trace.
  expect(shownFileName('\u202egnp.exe.txt')).toBe('\ufffdgnp.exe.txt');
  // Combined emoji and Persian words need invisible characters that are harmless.
  expect(shownFileName('👩‍🔧 می‌خواهم.txt')).toBe('👩‍🔧 می‌خواهم.txt');
});

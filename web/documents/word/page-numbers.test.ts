/*
 * Checks the two steps of page numbering on plain objects, without a DOM: placing marks in fields,
 * and working out each page's number from its sections.
 */
import { expect, test } from 'vitest';
import { markPageNumbers, numberPages } from './page-numbers.ts';

// The first stored text, "1", becomes the mark and "2" is dropped, so a number split into pieces
// isn't written twice. The second field stores no text, so its mark is only added when its end is
// reached.
test('a page number has the look of the stored one', () => {
  const run = (...children: object[]) => ({ type: 'run', children, fieldRun: true });
  const mark = (charType: string) => ({ type: 'complexField', charType });
  const words = (text: string) => ({ type: 'text', text });
  const white = { ...run(words('1'), words('2')), fieldRun: false };
  const others = [run(mark('begin'), { type: 'instruction', text: ' PAGE ' }), run(mark('separate')), run(mark('end'))];
  const unstored = run(mark('begin'), { type: 'instruction', text: 'NUMPAGES' }, mark('end'));
  markPageNumbers({ type: 'paragraph', children: [...others.slice(0, 2), white, ...others.slice(2), unstored] }, []);

  expect(white.children).toEqual([words('\uf8f0')]);
  expect(JSON.stringify(others)).not.toContain('\uf8f0');
  expect([unstored.children.find((piece) => 'text' in piece && piece.text === '\uf8f1'), unstored.fieldRun]).toEqual([
    words('\uf8f1'),
    false,
  ]);
});

// Sections are compared by identity, so a repeated object continues its count. A null start
// continues too: the annex follows 2 with 3.
test('sections may number their pages anew, in a form of their own', () => {
  const [cover, contents, report, annex] = [{}, { start: 1, format: 'lowerRoman' }, { start: 1 }, { start: null }];
  // The report begins below the contents, whose last page it counts as its first.
  expect(numberPages([[cover], [contents], [contents, report], [report], [annex]])).toEqual(['1', 'i', 'ii', '2', '3']);
});

import { expect, test } from 'vitest';
import { paginate } from './paginate.ts';

test('no line runs out of the last column of a page', () => {
  const lines = Array.from({ length: 8 }, (_, index) => ({
    top: index * 40,
    bottom: index * 40 + 40,
    notes: 0,
    header: 0,
    isKeptWithNext: false,
  }));
  const papers = { first: 0, even: 0, usual: 0 };
  const pages = paginate([{ lines, columns: 2, beginsPage: true, beginsSection: true, papers, numbering: {} }], [100]);
  // Two columns of 100 have room for five lines, but each of them only for two.
  expect(pages.map(({ parts }) => parts.map(({ first }) => first))).toEqual([[0], [4]]);
});

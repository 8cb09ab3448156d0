import { expect, test } from 'vitest';
import { equationText } from './word-equations.ts';

test.each([
  [' eq \\o\\ac(○,1)', '①'],
  ['eq \\o\\ac(○,36)', '(36)'],
  ['eq \\o\\ac(□,√)', '☑'],
  // A reading above a character.
  ['EQ \\* jc2 \\* "Font:宋体" \\* hps10 \\o\\ad(\\s\\up 9(lù),路)', '路'],
  ['EQ \\f(3,4)', '(3/4)'],
  // The comma belongs to the number, and the sum would otherwise be divided only in part.
  ['EQ \\f(2,5 + \\r(3;x);\\b\\bc\\[(q\\s\\up5(2)))', '((2,5 + ³√x)/([q²]))'],
  ['EQ \\i\\su(1,5,\\f(a,\\f(b,c)))', '∑₁⁵ (a/(b/c))'],
])('the field %s is shown as %s', (command, text) => {
  expect(equationText(command)).toBe(text);
});

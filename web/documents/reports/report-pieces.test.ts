import { expect, test } from 'vitest';
import { replacePieces } from './report-pieces.ts';

test.each([
  ['| Item | 2025 (US$) | 2026 (US$) | Change |', []],
  ['| Cost ($) | Benefit ($m) | $/h | $/km |', []],
  ['|$-cost|$-benefit|', []],
  ['US$ 5.2 million in 2025 and US$ 7.9 million in 2026, or from $3.00 to $5.00', []],
  ['$5 per US$ invested, 5$ or 6$, $5 and \\$6', []],
  ['$ 4 m, $ 5 m and $ 6 m', []],
  ['$12 per `$/km` unit', []],
  ['from $5 and $x$ to $y$', ['x', 'y']],
  ['票价$2元，延误$d$；造价$4.2m（折现率$r$）；单位为$，系数$k$；$5和$n$；$x=1，2$', ['d', 'r', 'k', 'n', 'x=1，2']],
  ['CO$_2$, 10$^3$, 3$\\times$4, 其中$d$为延误', ['_2', '^3', '\\times', 'd']],
  ['$ a = b $ and $|x|$, $P(A|B)$, $[0, 1]$, $(a)$, $50 km/h$', ['a = b', '|x|', 'P(A|B)', '[0, 1]', '(a)', '50 km/h']],
  ['$d = \\text{delay per vehicle}$', ['d = \\text{delay per vehicle}']],
  [
    'With \\(v/c = 0.85\\), see \\[1\\]:\n  \\[\n a \n \\]\n\\begin{align*}\nb\n\\end{align*}',
    ['v/c = 0.85', 'a', '\\begin{align*}\nb\n\\end{align*}'],
  ],
  ['> $$\n> a > b\n> $$\n> ```r\n> x\n> ```', ['a > b', '```r\nx\n```']],
  ['`$a$` $$ b $$ <!-- $c$ -->', ['b']],
])('the formulas in %j', (text, formulas) => {
  const found: string[] = [];
  replacePieces(text, ({ content }) => {
    found.push(content);
    return '';
  });
  expect(found).toEqual(formulas);
});

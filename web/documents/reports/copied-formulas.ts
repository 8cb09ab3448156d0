import { copyAs } from '../../shared/copied-text.ts';

/** "3/4" or "2 3/4", with or without braces around single digits. */
const FRACTION = /^(-?)(\d*)\s*\\[dt]?frac(?:\{([\d.,]+)\}\{([\d.,]+)\}|(\d)(\d))$/;

/**
 * The page contains each formula twice, for screen readers and in small pieces for everybody else. Lets the browser copy
 * it once, as a line of text. Returns how to end this.
 */
export function copyFormulasOnce(article: Element): () => void {
  return copyAs(article, '.katex', (formula) => lineOf(formula.querySelector('annotation')?.textContent ?? ''));
}

/** Returns numbers, simple fractions, powers and indices as people type them, and any other formula as its source. */
function lineOf(source: string): string {
  const line = source
    .replace(FRACTION, (_, sign, whole, above, below, digit = above, next = below) => {
      return `${sign}${whole && `${whole} `}${digit}/${next}`;
    })
    .replace(/([_^])\{(-?\d+|[a-z]+)\}(?!\w)/gi, '$1$2')
    .replaceAll('{,}', ',')
    .replaceAll('\\,', ' ')
    .replaceAll('\\%', '%');
  return /[\\{}]/.test(line) ? source : line;
}

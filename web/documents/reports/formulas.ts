import katex from 'katex';
import 'katex/dist/katex.min.css';

/** Returns a formula as HTML. Errors are shown in its place, and its commands can't affect anything outside it. */
export function renderFormula(formula: string, isDisplay: boolean): string {
  return katex.renderToString(formula, {
    displayMode: isDisplay,
    throwOnError: false,
    trust: false,
    // Allow units and names in Chinese.
    strict: 'ignore',
    // In em. Keeps a formula from covering the page.
    maxSize: 40,
  });
}

import katex from 'katex';
import 'katex/dist/katex.min.css';

/** A formula as HTML. What is wrong in it is shown in its place; no command of it reaches outside of it. */
export function renderFormula(formula: string, isDisplay: boolean): string {
  return katex.renderToString(formula, {
    displayMode: isDisplay,
    throwOnError: false,
    trust: false,
    // Units and names in Chinese are no mistake.
    strict: 'ignore',
    // In em: a formula must not cover the page.
    maxSize: 40,
  });
}

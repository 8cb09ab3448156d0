/**
 * Returns what a printed report needs in addition to the printer's own styles: the workbench's fonts, and the rules that
 * hold on the screen and on paper.
 */
export async function printStyles(): Promise<string> {
  const fonts = new Set(
    [...document.fonts].flatMap((font) => (isPrinted(font.family) && font.status === 'loaded' ? keyOf(font) : [])),
  );
  const named = getComputedStyle(document.documentElement);
  const families =
    `body { font-family: ${named.getPropertyValue('--font-reading')}; counter-reset: katexEqnNo; }` +
    `code { font-family: ${named.getPropertyValue('--font-code')}; }`;
  const rules = [...document.styleSheets].flatMap((sheet) => [...sheet.cssRules]);
  const taken = await Promise.all(
    rules.map((rule) => {
      if (rule instanceof CSSStyleRule) return IS_SHARED.test(rule.selectorText) ? rule.cssText : '';
      if (!(rule instanceof CSSFontFaceRule) || !isPrinted(rule.style.fontFamily)) return '';
      const { fontFamily: family, fontWeight: weight, fontStyle: style } = rule.style;
      const unicodeRange = rule.style.getPropertyValue('unicode-range');
      return fonts.has(keyOf({ family, weight, style, unicodeRange })) ? withFont(rule) : '';
    }),
  );
  return `${taken.join('\n')}${families}${PRINT_RULES}`;
}

/** Formulas, and the line breaks beside citations. */
const IS_SHARED = /\.katex|\.citation-group/;

const PRINT_RULES = `
body, code { font-variant-ligatures: none; }
body { overflow-wrap: break-word; }
a { overflow-wrap: anywhere; }
.table-wrapper { margin: .7em 0; }
blockquote > :last-child > br { display: none; }
.markdown-chunk > ol:has(+ ul) { margin-bottom: 0; }
.markdown-chunk > ol + ul { margin: 0 0 0 1.6em; }
.markdown-chunk > ol + ul + ol { margin-top: 0; }
.code-block-wrapper { break-inside: avoid; }
.code-block-header { margin: 0 0 -1em; color: #6b7280; font-size: 7.5pt; }
.task-list { padding-left: 1.2em; }
.task-list-item { list-style: none; }
.report-diagram svg { max-height: 215mm; }
.markdown-chunk:has(+ .markdown-chunk > .table-wrapper:first-child) { break-after: avoid; }
.markdown-chunk:has(> :last-child > :is(img, svg):last-child):has(+ .markdown-chunk > p:first-child) { break-after: avoid; }
p:has(> img) { break-inside: avoid; }
table.has-whole-values td.is-short { word-break: keep-all; }
table.has-whole-values td.is-number { white-space: nowrap; }
th { text-wrap: balance; }
table.has-whole-values th.is-chinese { min-width: 3.4em; }
.citation-marker { margin: 0 .12em; padding: 0; border: 0; background: #e8eef5; color: #1f4e79; font-weight: 600; }
.foreign-picture { padding: 0; border: 0; background: none; color: #6b7280; font: italic 8.5pt sans-serif; }
.katex svg, .katex img { max-width: none; margin: 0; }
li:has(li) { break-inside: auto; }
.katex-display { overflow: visible; break-inside: avoid; }
.katex-display > .katex { white-space: normal; }
`;

/** Whether the page brings this font along. All others are the system's, and the printer has them as well. */
function isPrinted(family: string): boolean {
  return /KaTeX|Inter|JetBrains/.test(family);
}

/**
 * Identifies a font. Browsers write "normal" as 400 in only one of the two places, and leave out a range that covers
 * everything.
 */
function keyOf({ family, weight, style, unicodeRange }: Record<FontTrait, string>): string {
  const heaviness = { normal: '400', bold: '700', '': '400' }[weight] ?? weight;
  const range = unicodeRange.replaceAll(' ', '').toUpperCase().replace('U+0-10FFFF', '');
  return [family.replaceAll('"', ''), heaviness, style || 'normal', range].join();
}

type FontTrait = 'family' | 'weight' | 'style' | 'unicodeRange';

async function withFont(rule: CSSFontFaceRule): Promise<string> {
  const source = rule.style.getPropertyValue('src');
  // The build embeds small fonts in the style sheet.
  const [, address = ''] = /url\("?(data:font\/woff2[^")]+|[^")]+\.woff2[^")]*)"?\)/.exec(source) ?? [];
  const response = await fetch(new URL(address, rule.parentStyleSheet?.href ?? location.href));
  const bytes = new Uint8Array(await response.arrayBuffer());
  const data = btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(''));
  const { fontFamily, fontWeight, fontStyle } = rule.style;
  const range = rule.style.getPropertyValue('unicode-range') || 'U+0-10FFFF';
  return `@font-face { font-family: ${fontFamily}; font-weight: ${fontWeight || 'normal'}; font-style: ${fontStyle || 'normal'}; unicode-range: ${range}; src: url(data:font/woff2;base64,${data}) format("woff2"); }`;
}

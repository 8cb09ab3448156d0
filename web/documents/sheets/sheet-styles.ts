/*
 * Turns a workbook's style table into CSS text, one string per cell format and in the table's
 * order. The theme supplies a palette, which fonts, fills and borders need to resolve their
 * colours. Each of those three lists first becomes a list of CSS fragments; a format then joins
 * the fragments its ids point to and adds its own alignment.
 */
import type { OfficeArchive } from '../office/office-archive.ts';
import { childOf, readXml } from '../office/office-xml.ts';

/** Returns the CSS for each of a workbook's cell formats. */
export async function readCellStyles(archive: OfficeArchive): Promise<string[]> {
  const [styles, theme] = await Promise.all([
    readXml(archive, 'xl/styles.xml'),
    readXml(archive, 'xl/theme/theme1.xml'),
  ]);
  const palette = themePalette(theme);
  const all = (name: string) => [...(childOf(styles.documentElement, name)?.children ?? [])];
  const fonts = all('fonts').map((font) => fontStyle(font, palette));
  const fills = all('fills').map((fill) => fillStyle(fill, palette));
  const borders = all('borders').map((border) => borderStyle(border, palette));
  return all('cellXfs').map((format) => {
    // Ids are positions in the lists above. A format without an id takes entry 0, and an id beyond
    // the list adds nothing.
    const part = (styled: readonly string[], name: string) => styled[Number(format.getAttribute(name) ?? 0)] ?? '';
    return part(fonts, 'fontId') + part(fills, 'fillId') + part(borders, 'borderId') + alignment(format);
  });
}

/** Returns the theme's colours in the order that cells use, in which light and dark are swapped. */
function themePalette(theme: Document): string[] {
  const [scheme] = theme.getElementsByTagNameNS('*', 'clrScheme');
  // A system colour keeps its hex digits in lastClr and only a name in val, so lastClr has to be
  // tried first.
  const colors = Array.from(scheme?.children ?? [], ({ firstElementChild: color }) =>
    (color?.getAttribute('lastClr') ?? color?.getAttribute('val') ?? '').slice(0, 6),
  );
  const [dark1 = '000000', light1 = 'ffffff', dark2 = '44546a', light2 = 'e7e6e6', ...accents] = colors;
  return [light1, dark1, light2, dark2, ...accents];
}

const BASIC_COLORS = ['000000', 'ffffff', 'ff0000', '00ff00', '0000ff', 'ffff00', 'ff00ff', '00ffff'];
/**
 * The eight basic colours fill both 0 to 7 and 8 to 15, and the three rows of sixteen end at 63. A
 * higher index finds no colour.
 */
const INDEXED_COLORS = [
  ...BASIC_COLORS,
  ...BASIC_COLORS,
  ...'800000 008000 000080 808000 800080 008080 c0c0c0 808080 9999ff 993366 ffffcc ccffff 660066 ff8080 0066cc ccccff'.split(
    ' ',
  ),
  ...'000080 ff00ff ffff00 00ffff 800080 800000 008080 0000ff 00ccff ccffff ccffcc ffff99 99ccff ff99cc cc99ff ffcc99'.split(
    ' ',
  ),
  ...'3366ff 33cccc 99cc00 ffcc00 ff9900 ff6600 666699 969696 003366 339966 003300 333300 993300 993366 333399 333333'.split(
    ' ',
  ),
];

/**
 * Returns undefined unless the result is six hex digits, so that callers choose their own default.
 * Taking the last six digits of rgb drops a leading alpha: FF336699 becomes 336699.
 */
function colorOf(element: Element | undefined, palette: readonly string[]): string | undefined {
  const attribute = (name: string) => element?.getAttribute(name) ?? undefined;
  const [theme, indexed] = [attribute('theme'), attribute('indexed')];
  // If a colour has both, the theme's counts, because the other one is often left over.
  const hex =
    (theme === undefined ? undefined : palette[Number(theme)]) ??
    attribute('rgb')?.slice(-6) ??
    (indexed === undefined ? undefined : INDEXED_COLORS[Number(indexed)]);
  if (!hex || !/^[\da-f]{6}$/i.test(hex)) return undefined;
  const tint = Number(attribute('tint') ?? 0);
  if (!tint) return `#${hex}`;
  // A positive tint mixes in white, a negative one black: 0.4 keeps 60% of the colour, and -0.25
  // keeps 75%.
  return `color-mix(in srgb, #${hex} ${Math.round((1 - Math.abs(tint)) * 100)}%, ${tint > 0 ? '#fff' : '#000'})`;
}

function fontStyle(font: Element, palette: readonly string[]): string {
  const has = (name: string) => {
    const element = childOf(font, name);
    // An element without a value switches its property on; 0, false or none switches it off.
    return element !== undefined && !/^(?:0|false|none)$/.test(element.getAttribute('val') ?? '');
  };
  const size = Number(childOf(font, 'sz')?.getAttribute('val') ?? 11);
  // The name is put between quotes in the CSS, so quotes and other signs that could end it early
  // are removed.
  const name = (childOf(font, 'name')?.getAttribute('val') ?? '').replace(/[^\p{L}\p{N} _-]/gu, '');
  const color = colorOf(childOf(font, 'color'), palette);
  const lines = [has('u') && 'underline', has('strike') && 'line-through'].filter(Boolean).join(' ');
  return (
    `font-size:${Number.isFinite(size) ? size : 11}pt;font-family:"${name}",var(--sheet-font);` +
    (has('b') ? 'font-weight:700;' : '') +
    (has('i') ? 'font-style:italic;' : '') +
    (lines && `text-decoration:${lines};`) +
    (color ? `color:${color};` : '')
  );
}

function fillStyle(fill: Element, palette: readonly string[]): string {
  const pattern = childOf(fill, 'patternFill');
  const type = pattern?.getAttribute('patternType') ?? 'none';
  // The CSS has one flat colour: a gradient is reduced to its first stop, and a pattern to its
  // foreground colour.
  const stop = childOf(fill, 'gradientFill')?.getElementsByTagNameNS('*', 'color')[0];
  const color = stop ?? (type === 'none' ? undefined : childOf(pattern, 'fgColor'));
  const value = colorOf(color, palette);
  return value ? `background:${value};` : '';
}

/**
 * Styles that aren't listed, such as thin, become a 1px solid line.
 */
const LINES: Readonly<Record<string, string>> = {
  medium: '2px solid',
  thick: '3px solid',
  double: '3px double',
  dashed: '1px dashed',
  mediumDashed: '2px dashed',
  dotted: '1px dotted',
};

function borderStyle(border: Element, palette: readonly string[]): string {
  return ['left', 'right', 'top', 'bottom']
    .map((side) => {
      const element = childOf(border, side);
      const line = element?.getAttribute('style');
      if (!line || line === 'none') return '';
      return `border-${side}:${LINES[line] ?? '1px solid'} ${colorOf(childOf(element, 'color'), palette) ?? '#000'};`;
    })
    .join('');
}

const HORIZONTAL: Readonly<Record<string, string>> = {
  left: 'left',
  center: 'center',
  centerContinuous: 'center',
  distributed: 'center',
  right: 'right',
  justify: 'justify',
};
const VERTICAL: Readonly<Record<string, string>> = { top: 'start', center: 'center', distributed: 'center' };

function alignment(format: Element): string {
  const element = childOf(format, 'alignment');
  const horizontal = HORIZONTAL[element?.getAttribute('horizontal') ?? ''];
  const vertical = VERTICAL[element?.getAttribute('vertical') ?? ''];
  // An indent of 2 gives 3 + 2 * 9 = 21px, on the right if the text is right-aligned and otherwise
  // on the left.
  const indent = Number(element?.getAttribute('indent') ?? 0);
  const isWrapped = /^(?:1|true)$/.test(element?.getAttribute('wrapText') ?? '');
  return (
    (horizontal ? `text-align:${horizontal};` : '') +
    (vertical ? `align-items:${vertical};` : '') +
    (indent > 0 ? `padding-${horizontal === 'right' ? 'right' : 'left'}:${3 + indent * 9}px;` : '') +
    (isWrapped ? 'white-space:pre-wrap;overflow-wrap:anywhere;' : '')
  );
}

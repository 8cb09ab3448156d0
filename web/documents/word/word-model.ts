/** The Word library's model of a document, as far as it is changed here before the library draws it. */

export interface Piece {
  readonly type?: string;
  children?: readonly Piece[];
  className?: string;
  styleName?: string;
  /** The section that ends with this paragraph. */
  sectionProps?: Section;
  tabs?: readonly Tabulator[];
  /** The list to which a paragraph belongs. What is missing comes from its style. */
  numbering?: { readonly id?: string; readonly level?: number };
  pageBreakBefore?: boolean;
  readonly keepNext?: boolean;
  readonly keepLines?: boolean;
  readonly outlineLevel?: number;
  readonly break?: string;
  readonly text?: string;
  /** The font of a symbol. */
  readonly font?: string;
  /** The relationship id of a picture. */
  readonly src?: string;
  /** How much of a picture is cut off at its left, top, right and bottom, as shares of its size. */
  srcRect?: readonly number[] | undefined;
  cssStyle?: Readonly<Record<string, string>>;
  verticalAlign?: string;
  /** How many columns a table cell spans. */
  readonly span?: number;
  /** Whether a table row is a header. */
  readonly isHeader?: boolean | null;
}

export interface Tabulator {
  /** In points, such as "216.00pt". */
  readonly position: string;
  readonly style: string;
}

export interface Style {
  readonly id: string;
  readonly name?: string;
  readonly target: string;
  readonly isDefault?: boolean;
  readonly basedOn?: string;
  readonly styles?: readonly { readonly target: string; readonly values: Readonly<Record<string, string>> }[];
  paragraphProps?: {
    /** Whether there is no space between paragraphs of this style. */
    hasContextualSpacing?: boolean;
    readonly tabs?: readonly Tabulator[];
    readonly numbering?: { readonly id?: string; readonly level?: number };
    readonly keepNext?: boolean;
    readonly keepLines?: boolean;
    readonly outlineLevel?: number;
    pageBreakBefore?: boolean;
  };
}

export interface Section {
  readonly type?: string;
  readonly pageSize?: { readonly width: string; readonly height: string };
  readonly pageMargins?: PageMargins;
  readonly headerRefs?: readonly SurroundingReference[];
  readonly footerRefs?: readonly SurroundingReference[];
  readonly titlePage?: boolean;
  pageBorders?: PageBorders | undefined;
  readonly columns?: { readonly numberOfColumns: number | null };
  readonly pageNumber?: PageNumbering;
}

/** How the pages of a section are numbered. Each section has an object of its own. */
export interface PageNumbering {
  readonly start?: number | null;
  readonly format?: string | null;
}

/** The lines around the pages of a section, which the Word library ignores. */
export interface PageBorders {
  readonly shownOn: 'all' | 'first' | 'others';
  readonly css: Readonly<Record<string, string>>;
}

export interface PageMargins {
  readonly left: string;
  readonly right: string;
  readonly top: string;
  readonly bottom: string;
  readonly header: string;
  readonly footer: string;
}

export interface SurroundingReference {
  readonly id: string;
  readonly type: string;
}

export interface Body extends Piece {
  children: readonly Piece[];
  readonly props?: Section;
}

/** Returns a paragraph setting of a style, or of the style that it is based on. */
export function paragraphSetting<Name extends keyof NonNullable<Style['paragraphProps']>>(
  styles: ReadonlyMap<string, Style>,
  id: string | undefined,
  name: Name,
): NonNullable<Style['paragraphProps']>[Name] | undefined {
  return firstOf(styles, id, ({ paragraphProps }) => paragraphProps?.[name]);
}

/** Returns what the styles of a paragraph say about its look, such as "text-indent". */
export function paragraphLook(
  styles: ReadonlyMap<string, Style>,
  id: string | undefined,
  name: string,
): string | undefined {
  return firstOf(styles, id, (style) => style.styles?.find(({ target }) => target === 'p')?.values[name]);
}

/** Asks a style, and then those that it is based on. */
function firstOf<Value>(
  styles: ReadonlyMap<string, Style>,
  id: string | undefined,
  ask: (style: Style) => Value | undefined,
): Value | undefined {
  const seen = new Set<string>();
  for (let style = styles.get(id ?? ''); style && !seen.has(style.id); style = styles.get(style.basedOn ?? '')) {
    const value = ask(style);
    if (value !== undefined) return value;
    seen.add(style.id);
  }
  return undefined;
}

/** Classes that mark what is needed to assemble the pages. */
export const SECTION_END = 'section-end';
export const FOOTNOTE = 'footnote-mark';
export const ENDNOTE = 'endnote-mark';
export const HEADER_ROW = 'header-row';
export const KEPT_WITH_NEXT = 'kept-with-next';
export const KEPT_TOGETHER = 'kept-together';
/** A class for finding sections. */
export const HEADING = 'is-heading';

import {
  CITATION_CONTENT_LABELS,
  type CitationContentKind,
  type CitationEnvelope,
  type CitationLocator,
  type Evidence,
  type SourceVersion,
} from './citation.ts';
import { textTranslator } from './failure-texts.ts';

/** Turns the citation markers in a Markdown text into numbered references, and citations into bibliographies. */

/** The form is `[[cite:` ids `]]`, with commas between several ids. */
export const CITATION_MARKER_RE = /\[\[cite:[\w.:-]+(?:\s*,\s*[\w.:-]+)*\]\]/g;

const REFERENCES_START = '<!-- brelk:references:start -->';
const REFERENCES_END = '<!-- brelk:references:end -->';

/**
 * A fenced block, which ends with at least as many backticks as it began with. At the start of a line, any text may
 * follow the opening backticks; in the middle of a line, only the name of a language. There are no groups, so that other
 * expressions can contain this one.
 */
export const FENCED_BLOCK = new RegExp(
  ['`{3}(?!`)', '`{4}(?!`)', '`{5}(?!`)', '`{6,}']
    .map((fence, index) => `(?:^[ \\t]*${fence}[^\`\\n]*|(?<!\`)${fence}\\w*)\\n[\\s\\S]*?\`{${index + 3},}`)
    .join('|'),
  'gm',
);
/** Fenced blocks and code spans. A marker inside them is just text. */
const CODE = new RegExp(`(${FENCED_BLOCK.source}|\`[^\`\n]*\`)`, 'm');

export interface CitationEntry {
  source: SourceVersion;
  evidence: Evidence;
}

/** A cited source with its number and its cited items, in the order in which they are first cited. */
export interface CitationReference {
  source: SourceVersion;
  number: number;
  evidence: Evidence[];
}

export interface CompiledCitations {
  markdown: string;
  numbers: Map<string, number>;
  references: CitationReference[];
  citationMap: Map<string, { sourceVersionId: string; evidenceId: string; number: number }>;
  /** Cited ids without evidence, in the order in which they are first cited. */
  unavailableIds: string[];
}

export type CitationProfile = 'gbt7714-numeric' | 'plain';
/** The language of the words around the citations. Titles and names stay as they are. */
export type CitationLanguage = 'zh-CN' | 'en-US';
export type BibliographyFormat = 'csl-json' | 'ris' | 'bibtex';

export function replaceCitationMarkers(text: string, replace: (ids: string[]) => string): string {
  return text
    .split(CODE)
    .map((part, index) =>
      index % 2 === 1 ? part : part.replace(CITATION_MARKER_RE, (marker) => replace(idsOf(marker))),
    )
    .join('');
}

/** Returns each cited id once, in the order in which they are first cited. */
export function citationIdsInText(text: string): string[] {
  return [...new Set(proseIn(text).flatMap((part) => (part.match(CITATION_MARKER_RE) ?? []).flatMap(idsOf)))];
}

/** References are for the readers of a report, who may not share the language of the workbench. */
export function languageOfReport(markdown: string): CitationLanguage {
  const prose = proseIn(markdown).join(' ').replace(CITATION_MARKER_RE, '');
  const characters = prose.match(/\p{Script=Han}/gu)?.length ?? 0;
  const words = prose.match(/\p{Script=Latin}{2,}/gu)?.length ?? 0;
  return characters > words ? 'zh-CN' : 'en-US';
}

function proseIn(markdown: string): string[] {
  return markdown.split(CODE).filter((_, index) => index % 2 === 0);
}

function idsOf(marker: string): string[] {
  return marker
    .slice('[[cite:'.length, -']]'.length)
    .split(',')
    .map((id) => id.trim());
}

export function citationEvidenceIndex(envelope: CitationEnvelope): Map<string, CitationEntry> {
  const sources = new Map(envelope.sources.map((source) => [source.sourceVersionId, source]));
  const index = new Map<string, CitationEntry>();
  for (const evidence of envelope.evidence) {
    const source = sources.get(evidence.sourceVersionId);
    if (source) index.set(evidence.evidenceId, { source, evidence });
  }
  return index;
}

/**
 * Numbers the sources in the order in which they are first cited, and writes them as the reference block at the end of
 * the text.
 */
export function compileCitations(
  markdown: string,
  envelope: CitationEnvelope,
  profile: CitationProfile = 'gbt7714-numeric',
  language: CitationLanguage = 'zh-CN',
): CompiledCitations {
  const index = citationEvidenceIndex(envelope);
  const body = withoutReferences(markdown);
  const numbers: CompiledCitations['numbers'] = new Map();
  const references = new Map<string, CitationReference>();
  const citationMap: CompiledCitations['citationMap'] = new Map();
  const unavailableIds: string[] = [];
  for (const evidenceId of citationIdsInText(body)) {
    const entry = index.get(evidenceId);
    if (!entry) {
      unavailableIds.push(evidenceId);
      continue;
    }
    const { source, evidence } = entry;
    const { sourceVersionId } = source;
    const reference = references.get(sourceVersionId) ?? { source, number: references.size + 1, evidence: [] };
    references.set(sourceVersionId, reference);
    reference.evidence.push(evidence);
    numbers.set(evidenceId, reference.number);
    citationMap.set(evidenceId, { sourceVersionId, evidenceId, number: reference.number });
  }
  const format = profile === 'gbt7714-numeric' ? formatGbt7714Reference : formatPlainReference;
  const lines = [...references.values()].map((reference) => format(reference, language));
  const block = ['\n', REFERENCES_START, `## ${WORDS[language].references}`, '', ...lines, REFERENCES_END].join('\n');
  return {
    markdown: lines.length > 0 ? body + block : body,
    numbers,
    references: [...references.values()],
    citationMap,
    unavailableIds,
  };
}

/**
 * Returns the text without the block that an earlier compilation appended. That block begins at the last start marker,
 * because text after an older block belongs to the author.
 */
function withoutReferences(markdown: string): string {
  const text = markdown.trimEnd();
  const start = text.endsWith(REFERENCES_END) ? text.lastIndexOf(REFERENCES_START) : -1;
  return start < 0 ? text : text.slice(0, start).trimEnd();
}

/** Returns the compiled text for readers that don't know the markers. */
export function exportCitationMarkdown(
  markdown: string,
  envelope: CitationEnvelope,
  language: CitationLanguage = 'zh-CN',
): string {
  const compiled = compileCitations(markdown, envelope, 'gbt7714-numeric', language);
  return numberCitationMarkers(compiled.markdown, compiled.numbers, language);
}

/** Returns the text with plain numbers instead of markers. */
export function numberCitationMarkers(
  text: string,
  numbers: ReadonlyMap<string, number>,
  language: CitationLanguage = 'zh-CN',
): string {
  return replaceCitationMarkers(text, (ids) =>
    [...new Set(ids.map((id) => `[${numbers.get(id) ?? WORDS[language].unavailable}]`))].join(''),
  );
}

const WORDS = {
  'zh-CN': {
    references: '参考文献',
    unavailable: '引用不可用',
    anonymous: '佚名',
    source: '整份来源',
    result: (field: string) => `结果字段 ${field}`,
    rows: (rows: string) => `数据行 ${rows}`,
    page: (page: string | number) => `第 ${page} 页`,
    printedPage: (page: string) => `印刷页 ${page}`,
    lines: (lines: string) => `行 ${lines}`,
    version: (digest: string) => `版本 ${digest}`,
    note: (text: string) => `（${text}）`,
    comma: '，',
    semicolon: '；',
    enumeration: '、',
    contentKinds: CITATION_CONTENT_LABELS,
  },
  'en-US': {
    references: 'References',
    unavailable: 'Citation unavailable',
    anonymous: 'Anonymous',
    source: 'Whole source',
    result: (field: string) => `Result field ${field}`,
    rows: (rows: string) => `Data ${rows.includes('–') ? 'rows' : 'row'} ${rows}`,
    page: (page: string | number) => `Page ${page}`,
    printedPage: (page: string) => `Printed page ${page}`,
    lines: (lines: string) => `${lines.includes('–') ? 'Lines' : 'Line'} ${lines}`,
    version: (digest: string) => `Version ${digest}`,
    note: (text: string) => ` (${text})`,
    comma: ', ',
    semicolon: '; ',
    enumeration: ', ',
    contentKinds: {
      excerpt: 'Excerpt',
      summary: 'Summary',
      result: 'Data result',
      'source-only': 'Source',
    },
  },
};

/** What the host writes into results of its own, whatever language their readers have. */
const translateResult = textTranslator([
  ['空间分析 · {{operation}}', 'Spatial analysis · {{operation}}'],
  ['指标', 'Measure'],
  ['数量', 'Count'],
  ['输入要素', 'Input features'],
  ['输出要素', 'Output features'],
  ['未匹配', 'Unmatched'],
  ['无效几何', 'Invalid geometries'],
  ['空几何', 'Empty geometries'],
]);

/** Returns a text of a source in the reader's language if the host has written it, as for its own results. */
export function citationText(text: string, { content }: SourceVersion, language: CitationLanguage): string {
  return content.kind === 'inline' ? translateResult(text, language) : text;
}

export function citationTitle(source: SourceVersion, language: CitationLanguage): string {
  return citationText(source.title, source, language);
}

export function citationContentLabel(kind: CitationContentKind, language: CitationLanguage): string {
  return WORDS[language].contentKinds[kind];
}

export function citationLocatorText(locator: CitationLocator, language: CitationLanguage = 'zh-CN'): string {
  const words = WORDS[language];
  switch (locator.kind) {
    case 'source':
      return words.source;
    case 'result':
      return words.result(locator.field);
    case 'table': {
      const { sheet, cell, rowStart, rowEnd, columns } = locator;
      const lastRow = rowEnd === undefined || rowEnd === rowStart ? '' : `–${rowEnd}`;
      const rows = rowStart && words.rows(`${rowStart}${lastRow}`);
      return joined([sheet, cell, rows, columns?.join(words.enumeration)], ' · ');
    }
    case 'document': {
      const { page, printedPage, section, nodeId, lineStart, lineEnd } = locator;
      const lastLine = lineEnd === undefined ? '' : `–${lineEnd}`;
      return joined(
        [
          page && words.page(page),
          printedPage && words.printedPage(printedPage),
          section || nodeId,
          lineStart && words.lines(`${lineStart}${lastLine}`),
        ],
        ' · ',
      );
    }
  }
}

/** Describes the places of several pieces of evidence, each place once with everything that was taken from it. */
function placeTexts(evidence: readonly Evidence[], language: CitationLanguage): string[] {
  const { note, enumeration } = WORDS[language];
  const places = new Map<string, Set<string>>();
  for (const { locator, contentKind } of evidence) {
    const place = citationLocatorText(locator, language);
    places.set(place, (places.get(place) ?? new Set()).add(citationContentLabel(contentKind, language)));
  }
  return [...places].map(([place, kinds]) => place + note([...kinds].join(enumeration)));
}

/** Describes where the evidence is found and of which kind it is. */
export function citationPlaceText({ locator, contentKind }: Evidence, language: CitationLanguage): string {
  const { note } = WORDS[language];
  return citationLocatorText(locator, language) + note(citationContentLabel(contentKind, language));
}

export function formatGbt7714Reference(
  { number, source, evidence }: CitationReference,
  language: CitationLanguage = 'zh-CN',
): string {
  const {
    author = [],
    issuer,
    bibliographicType,
    issuedAt,
    edition,
    standardNumber,
    version,
    url,
  } = source.metadata ?? {};
  const words = WORDS[language];
  const creators = author.length > 0 ? author.join(words.comma) : (issuer ?? words.anonymous);
  const digest = words.version(source.content.sha256.slice(0, 8));
  const places = placeTexts(evidence, language);
  const details = [issuedAt, edition, standardNumber, version, digest, ...places, url];
  const title = citationTitle(source, language);
  return `${number}. ${creators}. ${title}[${bibliographicType ?? 'Z'}]. ${joined(details, words.comma)}.`;
}

function formatPlainReference({ number, source, evidence }: CitationReference, language: CitationLanguage): string {
  const { note, semicolon } = WORDS[language];
  const places = placeTexts(evidence, language);
  return `${number}. ${citationTitle(source, language)}${note(places.join(semicolon))}`;
}

/** Exports every source of the envelope as one entry, with the places of its evidence as a note. */
export function exportCitationBibliography(
  envelope: CitationEnvelope,
  format: BibliographyFormat,
  language: CitationLanguage = 'zh-CN',
): string {
  const { semicolon } = WORDS[language];
  const sources = envelope.sources.map((source) => ({
    source: { ...source, title: citationTitle(source, language) },
    note: placeTexts(
      envelope.evidence.filter(({ sourceVersionId }) => sourceVersionId === source.sourceVersionId),
      language,
    ).join(semicolon),
  }));
  if (format === 'csl-json') {
    return JSON.stringify(
      sources.map(({ source, note }) => cslItem(source, note)),
      null,
      2,
    );
  }
  const entry = format === 'ris' ? risEntry : bibtexEntry;
  return sources.map(({ source, note }) => entry(source, note)).join('\n\n');
}

/** Members without a value are left out of the JSON text. */
function cslItem({ sourceVersionId, title, metadata = {} }: SourceVersion, note: string): object {
  const { author, issuer, standardNumber, edition, issuedAt, url } = metadata;
  return {
    id: sourceVersionId,
    type: 'document',
    title,
    author: author?.map((literal) => ({ literal })),
    publisher: issuer,
    number: standardNumber,
    edition,
    issued: issuedAt === undefined ? undefined : { raw: issuedAt },
    URL: url,
    note,
  };
}

function risEntry({ sourceVersionId, title, metadata = {} }: SourceVersion, note: string): string {
  const { author = [], url, issuer, issuedAt, standardNumber, edition } = metadata;
  const optional = { UR: url, PB: issuer, PY: issuedAt, SN: standardNumber, ET: edition };
  const fields = Object.entries(optional).flatMap(([tag, value]) => (value === undefined ? [] : [[tag, value]]));
  return [
    'TY  - GEN',
    `ID  - ${sourceVersionId}`,
    ...[['TI', title], ...author.map((name) => ['AU', name]), ...fields, ['N1', note]].map(
      ([tag, value = '']) => `${tag}  - ${onOneLine(value)}`,
    ),
    'ER  - ',
  ].join('\n');
}

function bibtexEntry({ sourceVersionId, title, metadata = {} }: SourceVersion, note: string): string {
  const { author = [], issuer = '', issuedAt = '', standardNumber = '', edition = '', url = '' } = metadata;
  const fields = {
    title: escapeBib(title),
    author: author.length > 0 ? author.map(bibAuthor).join(' and ') : institution(issuer),
    year: escapeBib(issuedAt),
    number: escapeBib(standardNumber),
    edition: escapeBib(edition),
    // Programs take addresses literally, and these characters can't be in one.
    url: onOneLine(url).replace(/[{}\\]/g, encodeURIComponent),
    note: escapeBib(note),
  };
  const lines = Object.entries(fields).map(([name, value]) => `  ${name} = {${value}}`);
  return `@misc{${sourceVersionId},\n${lines.join(',\n')}\n}`;
}

/** Words by which an author can be recognised as an institution. */
const INSTITUTION =
  /(?:\b(?:and|of|for|the|board|department|ministry|agency|authority|council|institut\w*|universit\w*|association|administration|office|commission|committee|bureau|society|laborator\w*|group|company|corporation|bank|union|cent(?:er|re)|foundation|consult\w*|ltd|inc|gmbh)\b|&)/i;

function bibAuthor(name: string): string {
  return INSTITUTION.test(name) ? institution(name) : escapeBib(name);
}

/** In braces, a name isn't taken for that of a person, whose last word would come first, or of several. */
function institution(name: string): string {
  return name && `{${escapeBib(name)}}`;
}

/** Characters that a backslash alone would turn into accents. */
const BIB_NAMES: Record<string, string> = { '~': '\\textasciitilde{}', '^': '\\textasciicircum{}' };

/** Writes a text for LaTeX, which would otherwise take these characters for commands. */
function escapeBib(value: string): string {
  const text = onOneLine(value).replace(/[\\{}~^%&#_$]/g, (character) => BIB_NAMES[character] ?? `\\${character}`);
  if (hasPairedBraces(value)) return text;
  // A single brace, even with a backslash, would end this entry too late or too early.
  return text.replaceAll('\\{', '\\textbraceleft ').replaceAll('\\}', '\\textbraceright ');
}

function hasPairedBraces(text: string): boolean {
  let depth = 0;
  for (const character of text) {
    if (character === '{') depth += 1;
    if (character === '}') depth -= 1;
    if (depth < 0) return false;
  }
  return depth === 0;
}

function onOneLine(value: string): string {
  return value.replace(/[\r\n]+/g, ' ');
}

function joined(texts: readonly (string | number | undefined)[], separator: string): string {
  return texts.filter(Boolean).join(separator);
}

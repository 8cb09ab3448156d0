/*
 * Pins down how citation markers become numbered references and how sources are exported as
 * bibliographies. Most tests compile short texts against one shared envelope, whose two sources
 * and four pieces of evidence cover the ordinary cases and one broken link. Tests that need other
 * data spread the envelope into a new object, so they don't affect each other. Expected texts are
 * compared literally, which makes punctuation, spacing and field order part of the contract.
 */
import { expect, test } from 'vitest';
import type { CitationEnvelope, CitationLocator, Evidence, SourceVersion } from './citation.ts';
import {
  citationIdsInText,
  citationLocatorText,
  compileCitations,
  exportCitationBibliography,
  exportCitationMarkdown,
  languageOfReport,
  replaceCitationMarkers,
} from './citation-compiler.ts';

/**
 * The overrides come last, so they win over the defaults. The digest is longer than eight
 * characters to show that references print only its start, 01234567.
 */
function source(id: string, more: Partial<SourceVersion> = {}): SourceVersion {
  const content = { kind: 'inline', sha256: '0123456789abcdef' } as const;
  return { sourceVersionId: id, sourceKey: id, title: `Title ${id}`, acquiredAt: 'now', content, ...more };
}

function evidence(
  evidenceId: string,
  sourceVersionId: string,
  locator: CitationLocator = { kind: 'source' },
): Evidence {
  return { evidenceId, sourceVersionId, locator, contentKind: 'excerpt' };
}

const metadata = { author: ['Li', 'Wu'], issuer: 'MoT', issuedAt: '2024', url: 'https://a', bibliographicType: 'S' };
/**
 * The item "lost" points to a source that isn't listed, so it must end up as unavailable although
 * its evidence exists. The title of "full" holds braces, a line break and a backslash, which each
 * export format treats differently.
 */
const envelope: CitationEnvelope = {
  protocol: 're-zuriziza',
  version: '3.0',
  sources: [source('plain'), source('full', { title: 'A {b}\n\\c', metadata })],
  evidence: [
    evidence('p1', 'plain'),
    evidence('f1', 'full', { kind: 'document', page: 2, lineStart: 5, lineEnd: 5 }),
    evidence('f2', 'full', { kind: 'table', sheet: 's', rowStart: 5, rowEnd: 5 }),
    evidence('lost', 'gone'),
  ],
};

test('markers count only outside code, each id once, and a marker may name several', () => {
  // Spaces and line breaks are allowed around commas but not after the colon, so the marker with "
  // no" stays plain text. In the last marker the backticks form a code span, which splits it
  // before it can match.
  const text = '`[[cite:no]]`[[cite:a , b\n,c]] ```\n[[cite:no]]\n``` [[cite:a]] [[cite: no]] [[cite:x`y`z]]';
  expect(citationIdsInText(text)).toEqual(['a', 'b', 'c']);
  expect(replaceCitationMarkers(text, (ids) => `<${ids.join('+')}>`)).toBe(
    '`[[cite:no]]`<a+b+c> ```\n[[cite:no]]\n``` <a> [[cite: no]] [[cite:x`y`z]]',
  );
});

test('sources are numbered by their first citation, and unknown ids are reported', () => {
  const text = 'One [[cite:f2]] two [[cite:p1,f1]] three [[cite:lost,unknown]]. \n';
  const { markdown, numbers, unavailableIds, references } = compileCitations(text, envelope);
  // f2 gives its source number 1, p1 opens number 2, and f1 comes from the same source as f2, so
  // it gets 1 again.
  expect([...numbers]).toEqual([
    ['f2', 1],
    ['p1', 2],
    ['f1', 1],
  ]);
  expect(references.map((reference) => reference.evidence.length)).toEqual([2, 1]);
  expect(unavailableIds).toEqual(['lost', 'unknown']);
  expect(markdown).toBe(`${text.trimEnd()}

<!-- brelk:references:start -->
## 参考文献

1. Li，Wu. A {b}\n\\c[S]. 2024，版本 01234567，s · 数据行 5（原文摘录），第 2 页 · 行 5–5（原文摘录），https://a.
2. 佚名. Title plain[Z]. 版本 01234567，整份来源（原文摘录）.
<!-- brelk:references:end -->`);
  // Compiling a compiled text changes nothing, because the old reference block is removed before
  // the new one is appended.
  expect(compileCitations(markdown, envelope).markdown).toBe(markdown);
  expect(compileCitations('[[cite:p1]]', envelope, 'plain').markdown).toContain(
    '1. Title plain（整份来源（原文摘录））',
  );
  // Numbers follow the order of ids within a marker, hence [2][1]. The two unavailable ids give
  // the same label, which is written once.
  expect(exportCitationMarkdown(text, envelope)).toMatch(/^One \[1\] two \[2\]\[1\] three \[引用不可用\]\.\n\n<!--/);
});

test("references are written in the reader's language and replace those in the other one", () => {
  const text = 'One [[cite:f2]] two [[cite:p1,f1]] three [[cite:lost]].';
  // The Chinese result is the input of the English run. The block is found by its comment markers
  // and not by its heading, so the language may change between runs.
  const chinese = compileCitations(text, envelope).markdown;
  const { markdown } = compileCitations(chinese, envelope, 'gbt7714-numeric', 'en-US');
  expect(markdown.slice(text.length)).toBe(`

<!-- brelk:references:start -->
## References

1. Li, Wu. A {b}\n\\c[S]. 2024, Version 01234567, s · Data row 5 (Excerpt), Page 2 · Lines 5–5 (Excerpt), https://a.
2. Anonymous. Title plain[Z]. Version 01234567, Whole source (Excerpt).
<!-- brelk:references:end -->`);
  expect(exportCitationMarkdown(text, envelope, 'en-US')).toContain('three [Citation unavailable].');
  expect(exportCitationBibliography(envelope, 'ris', 'en-US')).toContain('N1  - Whole source (Excerpt)');
});

test('a report has the language of its prose, whatever names, code and evidence stand in it', () => {
  // Left in the text, this id would count as eight Latin words and "cite" as a ninth, enough to
  // outweigh the Chinese prose below.
  const marker = `[[cite:${'e_abcdef'.repeat(8)}]]`;
  // Seven English words stand against the three characters of the street name.
  expect(languageOfReport(`# Peak hours\n\nTraffic in 人民路 rises at eight.${marker}`)).toBe('en-US');
  // Five Chinese characters stand against one word, LOS, since a single letter like D doesn't
  // count. The diagram would add five words and tip the result, so fenced blocks must be left out.
  expect(
    languageOfReport(`晚高峰 LOS 为 D 级${marker}。\n\n\`\`\`mermaid\nflowchart LR\n  Start --> End\n\`\`\``),
  ).toBe('zh-CN');
});

test("a reference names each place once, and the host's own results in the reader's language", () => {
  const result = source('r', { title: '空间分析 · nearest' });
  // All three share the default locator, so they collapse into one place that lists its two
  // distinct kinds.
  const places = ['a', 'b', 'c'].map((id) => evidence(id, 'r'));
  const [first, ...others] = places;
  const cited = {
    ...envelope,
    sources: [result],
    evidence: [{ ...first, contentKind: 'result' } as Evidence, ...others],
  };
  expect(compileCitations('[[cite:a,b,c]]', cited, 'gbt7714-numeric', 'en-US').markdown).toContain(
    'Anonymous. Spatial analysis · nearest[Z]. Version 01234567, Whole source (Data result, Excerpt).',
  );
});

test('only the block at the end of the text is replaced: text after an older block is kept', () => {
  const block = compileCitations('[[cite:p1]]', envelope).markdown.slice('[[cite:p1]]'.length);
  // The first block no longer ends the text, so it belongs to the body. In the second call only
  // the appended copy goes, and no new block follows because the text cites nothing.
  const text = `Old${block}\n\nNew text`;
  expect(compileCitations(text, envelope).markdown).toBe(text);
  expect(compileCitations(text + block, envelope).markdown).toBe(text);
});

test('a bibliography lists every source in the chosen format', () => {
  expect(JSON.parse(exportCitationBibliography(envelope, 'csl-json'))[0]).toEqual({
    id: 'plain',
    type: 'document',
    title: 'Title plain',
    note: '整份来源（原文摘录）',
  });
  // The note follows the order of evidence in the envelope, f1 before f2, whereas references
  // follow the order of citation. The line break in the title becomes a space, since each RIS
  // field takes one line.
  const [, ris] = exportCitationBibliography(envelope, 'ris').split('\n\n');
  expect(ris?.split('\n')).toEqual([
    'TY  - GEN',
    'ID  - full',
    'TI  - A {b} \\c',
    'AU  - Li',
    'AU  - Wu',
    'UR  - https://a',
    'PB  - MoT',
    'PY  - 2024',
    'N1  - 第 2 页 · 行 5–5（原文摘录）；s · 数据行 5（原文摘录）',
    'ER  - ',
  ]);
  // BibTeX fields without a value are written empty, unlike in the other two formats, which omit
  // them.
  expect(exportCitationBibliography({ ...envelope, sources: [source('x')] }, 'bibtex')).toBe(
    '@misc{x,\n  title = {Title x},\n  author = {},\n  year = {},\n  number = {},\n  edition = {},\n  url = {},\n  note = {}\n}',
  );
  expect(exportCitationBibliography(envelope, 'bibtex')).toContain('title = {A \\{b\\} \\\\c}');
  // Paired braces only get a backslash, but the single one here must become a command, or it would
  // upset the brace count of the entry. The issuer stands in for the missing author and gets
  // braces of its own, so that it isn't split like a person's name. The address keeps its
  // underscore and percent sign.
  const issued = source('x', {
    title: 'counts_2024.csv, 85% {',
    metadata: { issuer: 'Transportation Research Board', url: 'https://a/b_c%20d' },
  });
  const bibtex = exportCitationBibliography({ ...envelope, sources: [issued] }, 'bibtex');
  expect(bibtex).toContain('title = {counts\\_2024.csv, 85\\% \\textbraceleft }');
  expect(bibtex).toContain('author = {{Transportation Research Board}}');
  expect(bibtex).toContain('url = {https://a/b_c%20d}');
  expect(exportCitationBibliography({ ...envelope, sources: [] }, 'csl-json')).toBe('[]');
});

// Parts without a value leave no separator behind. A section takes precedence over a node id, so
// "n" doesn't appear.
test.each<[CitationLocator, string]>([
  [{ kind: 'result', field: 'delay' }, '结果字段 delay'],
  [{ kind: 'document', printedPage: 'iv', section: '2.1', nodeId: 'n' }, '印刷页 iv · 2.1'],
  [{ kind: 'table', rowStart: 5, rowEnd: 6, columns: ['a', 'b'] }, '数据行 5–6 · a、b'],
])('the locator %j reads %s', (locator, expected) => {
  expect(citationLocatorText(locator)).toBe(expected);
});

import type { CitationLocator } from '../../contracts/citation.ts';

/** Gives each heading of a report a unique id that is derived from its text. */
export function slugHeadings<Heading extends { readonly text: string }>(
  headings: readonly Heading[],
): (Heading & { id: string })[] {
  const taken = new Set<string>();
  return headings.map((heading) => {
    const slug =
      heading.text
        .trim()
        .toLowerCase()
        .replace(/[^\p{L}\p{N}_-]+/gu, '-')
        .replace(/^-|-$/g, '') || 'section';
    let id = slug;
    for (let number = 2; taken.has(id); number++) id = `${slug}-${number}`;
    taken.add(id);
    return { ...heading, id };
  });
}

/** In German, "Abschnitt 4.3" is a section, but "Abschnitt 4" may also be a stretch of a road. */
const NUMBER =
  /^(?:chapter|section|clause|article|part|annex|appendix|kapitel|kap|abschnitt(?=\d+\.)|ziffer|第|附录)?((?:[a-z]?[\d.]*[a-z]?|[ivxlc]+|[一二三四五六七八九十百]+))[章节条款篇]?$/;

/**
 * Returns how well a heading fits the section that somebody names: 2 if it also has the same number, 1 if only the
 * titles are the same, 0 if they aren't. Either may be without a number, and a section may be named by nothing else.
 */
export function headingFit({ text, number = '' }: { text: string; number?: string }, section: string): number {
  const [wanted, title, written] = [section, text, number].map(lettersAndDigits) as [string, string, string];
  const whole = written + title;
  if (!wanted || !title) return 0;
  if (wanted === whole || wanted.replace(/^abschnitt(?=\d+\.)/, '') === whole) return 2;
  if (wanted.endsWith(title)) {
    const own = NUMBER.exec(wanted.slice(0, -title.length))?.[1];
    if (own !== undefined) return own === NUMBER.exec(written)?.[1] ? 2 : 1;
  }
  if (whole.endsWith(wanted) && NUMBER.test(whole.slice(0, -wanted.length))) return 1;
  const own = NUMBER.exec(wanted)?.[1];
  if (!own) return 0;
  // A letter alone could begin any heading, but not "Annex A" or 第四章.
  const starts = [wanted, own].filter((start) => start !== own || /\d/.test(start));
  const isStart = (start: string) => whole.startsWith(start) && !/^\.?\d/.test(whole.slice(start.length));
  return starts.some(isStart) ? 2 : 0;
}

/** Leaves out spaces and punctuation, which people write differently, except within numbers such as 4.2. */
function lettersAndDigits(text: string): string {
  const kept = text
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}.]+/gu, '');
  return kept.replace(/\.(?!\d)|(?<!\d)\./g, '');
}

/**
 * Returns the heading that a citation points to, if there is exactly one. A citation of lines points to the heading above
 * them in the Markdown text.
 */
export function headingIdForTarget(
  headings: readonly { readonly id: string; readonly text: string }[],
  locator: CitationLocator | undefined,
  markdown = '',
): string | undefined {
  if (locator?.kind !== 'document') return undefined;
  const nodeId = locator.nodeId?.replace(/^#/, '');
  if (nodeId && headings.some(({ id }) => id === nodeId)) return nodeId;
  const above = markdown.split('\n', locator.lineStart ?? 0).findLast((line) => /^#{1,6}\s/.test(line));
  const section = (locator.section ?? above?.replace(/^#+/, ''))?.trim();
  if (!section) return undefined;
  const same = headings.filter(({ text }) => text.trim() === section);
  const [first, second] = same.length > 0 ? same : headings.filter((heading) => headingFit(heading, section) > 0);
  return second ? undefined : first?.id;
}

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

/** Returns the heading that a citation points to, if there is exactly one. */
export function headingIdForTarget(
  headings: readonly { readonly id: string; readonly text: string }[],
  locator: CitationLocator | undefined,
): string | undefined {
  if (locator?.kind !== 'document') return undefined;
  const nodeId = locator.nodeId?.replace(/^#/, '');
  if (nodeId && headings.some(({ id }) => id === nodeId)) return nodeId;
  const section = locator.section?.trim();
  const matches = section ? headings.filter(({ text }) => text.trim() === section) : [];
  return matches.length === 1 ? matches[0]?.id : undefined;
}

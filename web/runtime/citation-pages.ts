import type { CitationEnvelope } from '../../contracts/citation.ts';
import { CITATION_ENVELOPE_PROTOCOL, CITATION_ENVELOPE_VERSION } from '../../contracts/version.ts';
import { browserKernel } from './page.ts';

/** Loads everything that the conversation has cited. */
export async function loadAllCitations(conversationId: string, signal?: AbortSignal): Promise<CitationEnvelope> {
  const pages: CitationEnvelope[] = [];
  for (let offset: number | undefined = 0; offset !== undefined; offset = pages.at(-1)?.nextOffset) {
    pages.push(await browserKernel.commands.citation.list(conversationId, { offset, signal }));
  }
  return joinCitationPages(pages);
}

/** Joins the pages in which the host sends a conversation's citations, keeping each source once. */
export function joinCitationPages(pages: readonly CitationEnvelope[]): CitationEnvelope {
  const sources = new Map(pages.flatMap((page) => page.sources.map((source) => [source.sourceVersionId, source])));
  return {
    protocol: CITATION_ENVELOPE_PROTOCOL,
    version: CITATION_ENVELOPE_VERSION,
    sources: [...sources.values()],
    evidence: pages.flatMap(({ evidence }) => evidence),
  };
}

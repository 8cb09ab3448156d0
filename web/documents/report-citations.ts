import type { CitationEnvelope } from '../../contracts/citation.ts';
import { joinCitationPages } from '../conversation/citation-pages.ts';
import { browserKernel } from '../runtime/page.ts';

/** Everything that the conversation has cited. */
export async function loadAllCitations(conversationId: string, signal: AbortSignal): Promise<CitationEnvelope> {
  const pages: CitationEnvelope[] = [];
  for (let offset: number | undefined = 0; offset !== undefined; offset = pages.at(-1)?.nextOffset) {
    pages.push(await browserKernel.commands.citation.list(conversationId, { offset, signal }));
  }
  return joinCitationPages(pages);
}

import { parseCitationEnvelope } from '../../contracts/citation.ts';
import { shortened } from '../../contracts/shortened.ts';

/** Enough to tell which id belongs to which of the texts. */
const SHOWN_CHARACTERS = 30;

/**
 * Returns what the model needs to cite each item and to find its file again. Digests and times would take up half of
 * the answer.
 */
export function whatToCite(citations: unknown): object | undefined {
  const envelope = parseCitationEnvelope(citations);
  if (!envelope) return undefined;
  return {
    sources: envelope.sources.map(({ sourceVersionId, title, content, metadata }) => ({
      title,
      url: metadata?.url,
      path: content.kind === 'file' ? content.path : undefined,
      sourceVersionId,
      evidence: envelope.evidence
        .filter((item) => item.sourceVersionId === sourceVersionId)
        .map(({ evidenceId, contentKind, locator, text }) => ({
          evidenceId,
          contentKind,
          locator,
          text: text && shortened(text, SHOWN_CHARACTERS),
        })),
    })),
  };
}

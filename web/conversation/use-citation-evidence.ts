/*
 * Gathers the distinct ids that user and assistant messages cite, fetches their evidence in
 * batches and keeps the joined pages as state. The ids pass through a comma-joined string, which
 * decides whether to load again and is split for the request. The returned setter lets a caller
 * put another envelope in place, until the next successful load replaces it.
 */
import { useEffect, useMemo, useState } from 'react';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import { joinCitationPages } from '../runtime/citation-pages.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import type { TranscriptEntry } from '../runtime/transcript.ts';
import { citedIds } from './citation-projection.ts';

const BATCH_SIZE = 200;

/**
 * Loads the evidence that the conversation's messages cite. It loads again when a run ends, because tools may have
 * registered more, and when the host is back. Only a running conversation can supply it.
 */
export function useCitationEvidence(
  conversationId: string,
  entries: readonly TranscriptEntry[],
  isLive: boolean,
  isRunning: boolean,
): [CitationEnvelope | null, (envelope: CitationEnvelope) => void] {
  const [envelope, setEnvelope] = useState<CitationEnvelope | null>(null);
  const cited = useMemo(
    () => [...new Set(entries.flatMap(({ message }) => (isSpoken(message?.role) && message ? citedIds(message) : [])))],
    [entries],
  );
  // A string compares by value, so new entries that cite nothing new don't start another load. Ids
  // must contain no comma, because the effect splits them there.
  const wanted = cited.join();
  const [returns, setReturns] = useState(0);
  useHostReturn(() => setReturns(returns + 1));

  // The effect doesn't read isRunning or returns. They are dependencies only so that a change of
  // either loads the same ids again.
  useEffect(() => {
    if (!isLive || !wanted) return;
    const end = new AbortController();
    loadEvidence(conversationId, wanted.split(','), end.signal).then(
      (loaded) => {
        if (!end.signal.aborted) setEnvelope(loaded);
      },
      // The markers just stay unavailable.
      () => undefined,
    );
    // An answer to an outdated request is dropped, so it can't replace a newer envelope.
    return () => end.abort();
  }, [conversationId, wanted, isLive, isRunning, returns]);

  return [envelope, setEnvelope];
}

function isSpoken(role: string | undefined): boolean {
  return role === 'user' || role === 'assistant';
}

async function loadEvidence(
  conversationId: string,
  ids: readonly string[],
  signal: AbortSignal,
): Promise<CitationEnvelope> {
  const pages: CitationEnvelope[] = [];
  // 450 ids make three requests in turn, of 200, 200 and 50. If one fails, the whole load fails
  // and the previous envelope stays.
  for (let start = 0; start < ids.length; start += BATCH_SIZE) {
    const batch = ids.slice(start, start + BATCH_SIZE);
    pages.push(await browserKernel.commands.citation.list(conversationId, { ids: batch, signal }));
  }
  return joinCitationPages(pages);
}

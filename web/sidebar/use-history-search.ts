import { useEffect, useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';

const PAUSE_MS = 200;
const MINIMUM_LENGTH = 2;
const NOTHING: ReadonlySet<string> = new Set();

/**
 * Finds the conversations whose history contains the words, once the user pauses. `isOver` tells that there is nothing
 * more to wait for.
 */
export function useHistorySearch(query: string, onError: (error: string) => void) {
  const [found, setFound] = useState<{ query: string; ids: ReadonlySet<string> }>();
  const isSearched = query.trim().length >= MINIMUM_LENGTH;
  const [returns, setReturns] = useState(0);
  useHostReturn(() => setReturns(returns + 1));

  useEffect(() => {
    if (!isSearched) return;
    const search = new AbortController();
    const { signal } = search;
    const pause = setTimeout(async () => {
      try {
        const results = await browserKernel.commands.session.searchHistory(query, signal);
        if (!signal.aborted) setFound({ query, ids: new Set(results.map(({ conversationId }) => conversationId)) });
      } catch (cause) {
        if (signal.aborted) return;
        setFound({ query, ids: NOTHING });
        onError(failureText(cause));
      }
    }, PAUSE_MS);
    return () => {
      search.abort();
      clearTimeout(pause);
    };
  }, [query, isSearched, onError, returns]);

  // Results for other words are dropped at once.
  const isOver = !isSearched || found?.query === query;
  return { hits: isSearched && found?.query === query ? found.ids : NOTHING, isOver };
}

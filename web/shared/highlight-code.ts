import type { HighlightAnswer, HighlightRequest } from './highlight-worker.ts';

const MAXIMUM_LENGTH = 200_000;
const KEPT_RESULTS = 200;

let worker: Worker | undefined;
let lastId = 0;
const waiting = new Map<number, (html: string | undefined) => void>();
const results = new Map<string, string>();

/** The markup of a text that was coloured before, so that a view drawn anew doesn't flicker. */
export function highlightedBefore(source: string, language: string): string | undefined {
  return results.get(`${language}\n${source}`);
}

/**
 * A program text as HTML, its parts in the colours of the page's theme (`--shiki-…` in the styles). Nothing for a
 * language that isn't known, for a text too long to be worth it, and when the colouring can't be fetched.
 */
export async function highlightCode(source: string, language: string): Promise<string | undefined> {
  if (!language || source.length > MAXIMUM_LENGTH) return undefined;
  worker ??= startWorker();
  const request: HighlightRequest = { id: ++lastId, source, language };
  const html = await new Promise<string | undefined>((resolve) => {
    waiting.set(request.id, resolve);
    worker?.postMessage(request);
  });
  if (html === undefined) return undefined;
  if (results.size >= KEPT_RESULTS) results.clear();
  results.set(`${language}\n${source}`, html);
  return html;
}

function startWorker(): Worker {
  const started = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' });
  started.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => {
    waiting.get(data.id)?.(data.html);
    waiting.delete(data.id);
  };
  started.onerror = () => {
    // Its code couldn't be fetched. Without colours the text reads as well; the next one tries again.
    for (const resolve of waiting.values()) resolve(undefined);
    waiting.clear();
    worker = undefined;
  };
  return started;
}

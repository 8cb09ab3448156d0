import type { HighlightAnswer, HighlightRequest } from './highlight-worker.ts';

const MAXIMUM_LENGTH = 200_000;
const KEPT_RESULTS = 200;

let worker: Worker | undefined;
let lastId = 0;
const waiting = new Map<number, (html: string | undefined) => void>();
const results = new Map<string, string>();

/**
 * Returns the markup of code that has been highlighted before, so that a view doesn't flicker when it is drawn again.
 */
export function highlightedBefore(source: string, language: string): string | undefined {
  return results.get(`${language}\n${source}`);
}

/**
 * Returns code as HTML with the colours of the page's theme (`--shiki-…` in the styles). Returns nothing if the
 * language isn't known, the code is too long, or the highlighter can't be loaded.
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
    // The worker's code couldn't be loaded. Show plain text, and try again next time.
    for (const resolve of waiting.values()) resolve(undefined);
    waiting.clear();
    worker = undefined;
  };
  return started;
}

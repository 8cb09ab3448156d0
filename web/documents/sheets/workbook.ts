/*
 * Starts the worker and turns its messages into promises. ask() gives each request a new id and
 * keeps its two callbacks in waiting until the answer with that id arrives, in whatever order. If
 * the worker itself fails, all requests then waiting are rejected.
 */
import type { WorkbookAnswer, WorkbookCalls, WorkbookRequest } from './workbook-worker.ts';

/** A workbook in a worker. Each of the worker's functions returns a promise here. */
export type Workbook = {
  readonly [Call in keyof WorkbookCalls]: (
    ...values: Parameters<WorkbookCalls[Call]>
  ) => Promise<Awaited<ReturnType<WorkbookCalls[Call]>>>;
} & { close(): void };

interface Waiting {
  resolve(value: unknown): void;
  reject(cause: Error): void;
}

export function startWorkbook(): Workbook {
  const worker = new Worker(new URL('./workbook-worker.ts', import.meta.url), { type: 'module' });
  const waiting = new Map<number, Waiting>();
  let last = 0;
  worker.onmessage = ({ data }: MessageEvent<WorkbookAnswer>) => {
    const request = waiting.get(data.id);
    waiting.delete(data.id);
    if ('error' in data) request?.reject(new Error(data.error));
    else request?.resolve(data.value);
  };
  // This also happens when the workbook needs more memory than there is.
  worker.onerror = ({ message }) => {
    for (const { reject } of waiting.values()) reject(new Error(message));
    waiting.clear();
  };
  // The cast to never lets one untyped function stand for each typed one. Values are copied on
  // their way, so the caller's bytes stay usable.
  const ask = (call: keyof WorkbookCalls) =>
    ((...values: unknown[]) =>
      new Promise((resolve, reject) => {
        last += 1;
        waiting.set(last, { resolve, reject });
        worker.postMessage({ id: last, call, values } satisfies WorkbookRequest);
      })) as never;
  return {
    open: ask('open'),
    shapeOf: ask('shapeOf'),
    cells: ask('cells'),
    find: ask('find'),
    valuesOf: ask('valuesOf'),
    isPartlyHidden: ask('isPartlyHidden'),
    formatOf: ask('formatOf'),
    hasLateDates: ask('hasLateDates'),
    textOf: ask('textOf'),
    // Requests that are still waiting are not settled by this.
    close: () => worker.terminate(),
  };
}

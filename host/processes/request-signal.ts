import type { IncomingMessage, ServerResponse } from 'node:http';

/** Runs `execute` with a signal that is aborted when the client of the request goes away. */
export async function withRequestSignal<Result>(
  request: IncomingMessage,
  response: ServerResponse,
  execute: (signal: AbortSignal) => Promise<Result> | Result,
): Promise<Result> {
  const controller = new AbortController();
  const cancel = () => controller.abort();
  request.once('aborted', cancel);
  response.once('close', cancel);
  // The client may have gone while the request's body was being read.
  if (response.destroyed) cancel();
  try {
    return await execute(controller.signal);
  } finally {
    request.off('aborted', cancel);
    response.off('close', cancel);
  }
}

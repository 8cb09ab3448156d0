/*
 * Checks how a request reports a response whose body fails midway.
 */
import { expect, test } from 'vitest';
import { requestJson } from './host-request.ts';

test('an answer that breaks off counts as no answer, because the request may have taken effect', async () => {
  const http = async () =>
    new Response(
      new ReadableStream({
        start(body) {
          body.enqueue(new TextEncoder().encode('{"success":'));
          // The response already has status 200 at this point, so the failure only shows when the
          // body is read.
          body.error(new TypeError('network error'));
        },
      }),
    );
  const answer = requestJson(http, '/api/rpc', { method: 'POST' }, { category: 'session' });
  await expect(answer).rejects.toMatchObject({ code: 'http_network_error', retryable: true });
});

/*
 * Leaves only `getRandomValues` on the global `crypto`, so that both functions must take their
 * fallback paths, and checks the digest against Node's.
 */
import { createHash } from 'node:crypto';
import { afterEach, expect, test, vi } from 'vitest';
import { randomUuid, sha256Hex } from './identity.ts';

afterEach(() => vi.unstubAllGlobals());

test('a page over plain HTTP makes identifiers and digests of the same form', async () => {
  // `getRandomValues` fails when it is called on another object, hence the binding.
  vi.stubGlobal('crypto', { getRandomValues: crypto.getRandomValues.bind(crypto) });
  expect(randomUuid()).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
  const bytes = new Uint8Array(100_003).map((_, index) => index % 251);
  expect(await sha256Hex(bytes)).toBe(createHash('sha256').update(bytes).digest('hex'));
});

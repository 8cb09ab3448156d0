/*
 * Checks that a caller from another network still gets its turn while one network's guesses fill
 * the queue.
 */
import type { IncomingMessage } from 'node:http';
import { expect, it } from 'vitest';
import { PasswordChecks } from './password-checks.ts';

it.each([
  ['through a proxy', (address: string) => ({ remoteAddress: '10.0.0.1', forwarded: address })],
  ['directly', (address: string) => ({ remoteAddress: address, forwarded: undefined })],
])('lets others in while somebody guesses from all addresses of a network, %s', async (_, reach) => {
  const checks = new PasswordChecks();
  const ask = (address: string, password: boolean) => {
    const { remoteAddress, forwarded } = reach(address);
    const headers = { 'user-agent': address, 'x-forwarded-for': forwarded };
    return checks.check({ socket: { remoteAddress }, headers } as unknown as IncomingMessage, false, () => password);
  };
  for (let count = 0; count < 5; count += 1) await ask(`2001:db8:1:${count}::1`, false);
  const guesses = Array.from({ length: 30 }, (_, count) => ask(`2001:db8:1:a${count}::1`, false));
  // Five failures were free, so these guesses queue; the 21st exceeds the limit of 20, and one
  // gets undefined.
  expect(await Promise.race(guesses)).toBe(undefined);
  // Behind the proxy the peer is shared, so only the unseen network among the traits puts this
  // caller first.
  expect(await ask('2001:db8:2:1::1', true)).toBe(true);
});

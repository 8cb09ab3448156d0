/*
 * Checks that session tokens expire and depend on the password.
 */
import { expect, test } from 'vitest';
import { Authentication } from './authentication.ts';

test('a login ends after its time, and with its password', () => {
  // Each call makes a new instance with the same secret, so only the password can make the
  // signatures differ.
  const host = (pass: string) => new Authentication({ user: 'li', pass, cookieSecret: 'secret' }, true, () => true);
  const now = Date.now() / 1_000;
  const token = host('old').issueSessionToken(Math.floor(now + 60));
  expect(host('old').verifySessionToken(token).valid).toBe(true);
  expect(host('new').verifySessionToken(token).valid).toBe(false);
  expect(host('old').verifySessionToken(host('old').issueSessionToken(Math.floor(now - 1))).valid).toBe(false);
});

import { createHash, timingSafeEqual } from 'node:crypto';

/** Compares in a time that tells nothing about either text, their lengths included. */
export function equalSecrets(given: string, expected: string): boolean {
  return timingSafeEqual(digest(given), digest(expected));
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest();
}

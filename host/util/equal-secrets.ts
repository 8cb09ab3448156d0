import { createHash, timingSafeEqual } from 'node:crypto';

/** Compares two texts in a time that reveals nothing about them, not even their lengths. */
export function equalSecrets(given: string, expected: string): boolean {
  return timingSafeEqual(digest(given), digest(expected));
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest();
}

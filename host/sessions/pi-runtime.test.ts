/*
 * Runs assertSupportedPiVersion on outputs at both edges of the supported range and on texts that
 * aren't a bare version.
 */
import { expect, test } from 'vitest';
import { assertSupportedPiVersion } from './pi-runtime.ts';

// A prerelease counts by its numbers alone, so 0.85.0-rc.1 already reaches the exclusive limit and
// is refused.
test.each<[string, true | string]>([
  ['0.80.10\n', true],
  ['0.84.99', true],
  ['0.80.10+build.5', true],
  ['0.80.9', 'Unsupported Pi version 0.80.9; expected >=0.80.10 <0.85.0'],
  ['0.85.0-rc.1', 'Unsupported Pi version 0.85.0-rc.1'],
  ['1.0.0', 'Unsupported Pi version 1.0.0'],
  ['', 'Cannot parse Pi version: <empty>'],
  ['v0.80.10', 'Cannot parse Pi version: v0.80.10'],
  ['0.80.10\nUpdate available', 'Cannot parse Pi version: 0.80.10'],
])('an agent runtime that answers %j', (output, expected) => {
  if (expected === true) expect(assertSupportedPiVersion(output)).toBe(output.trim());
  else expect(() => assertSupportedPiVersion(output)).toThrow(expected);
});

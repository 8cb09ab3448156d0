/*
 * Feeds raw bytes to the two entry points for text encodings: one table fixes the text that
 * `decodeText` returns, the other the name that `encodingOf` gives for the same kind of bytes.
 * Both expect `undefined` for bytes that aren't text.
 */
import { expect, test } from 'vitest';
import { decodeText, encodingOf } from './text-encoding.ts';

const utf8 = (text: string) => [...Buffer.from(text)];

test.each([
  ['UTF-8 with a mark', [0xef, 0xbb, 0xbf, ...utf8('路口,流量')], '路口,流量'],
  ['GB18030, as Chinese offices save tables', [0xc2, 0xb7, 0xbf, 0xda, 0x2c, 0x31], '路口,1'],
  ['GB18030 with few Chinese words', [0x41, 0x2c, 0xb4, 0xce, 0xb8, 0xc9, 0xc2, 0xb7], 'A,次干路'],
  ['the older encoding of European offices', [...Buffer.from('Straße;Länge;Größe', 'latin1')], 'Straße;Länge;Größe'],
  ['UTF-16', [0xff, 0xfe, 0xef, 0x8d, 0xe3, 0x53], '路口'],
  ['big-endian UTF-16', [0xfe, 0xff, 0x8d, 0xef, 0x53, 0xe3], '路口'],
  ['UTF-8 with a damaged place', [...utf8('路口'), 0xff, ...utf8('流量')], '路口\ufffd流量'],
  ['no text', [0x50, 0x4b, 0, 0], undefined],
])('reads %s', (_, bytes, text) => {
  expect(decodeText(Uint8Array.from(bytes))).toBe(text);
});

// The German row passes because its non-ASCII runs are `ß`, `ä` and `öß`: two of three stand
// alone, and 2 * 2 > 3.
test.each([
  ['gb18030', [0xc2, 0xb7, 0xbf, 0xda, 0x2c, 0x31]],
  ['windows-1252', [...Buffer.from('Straße;Länge;Größe', 'latin1')]],
  [undefined, [0x1f, 0x8b, 0x08, 0x01, 0xe4, 0x41]],
])('recognises %s, so that agents can write it back', (encoding, bytes) => {
  expect(encodingOf(Uint8Array.from(bytes))).toBe(encoding);
});

/*
 * Checks, with a real file on disk, that old file links in a history's messages are mapped to
 * addresses under the conversation, and that unsuitable links get no entry.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts';
import { historicalResourceLinks } from './historical-resource-links.ts';

test('an old link leads to the same file, and only if the conversation still has it', () => {
  const directory = temporaryFolder();
  mkdirSync(join(directory, 'out'));
  writeFileSync(join(directory, 'out/a b.pdf'), '');
  const file = encodeURIComponent(join(directory, 'out/a b.pdf'));
  const raw = `http://127.0.0.1:4711/api/file/raw?path=${file}&download=1&token=secret`;
  const preview = `/api/file/preview?path=${file}&download=1`;
  // These fail in turn on a foreign host, a repeated path, a relative path, a directory instead of
  // a file, and a refusal by the resolver.
  const stays = [
    `http://example.org/api/file/raw?path=${file}`,
    `/api/file/raw?path=${file}&path=${file}`,
    '/api/file/raw?path=out/a.pdf',
    `/api/file/raw?path=${encodeURIComponent(join(directory, 'out'))}`,
    '/api/file/raw?path=/etc/passwd',
  ];
  const text = `See [the report](${raw}) and <${preview}>. ${stays.join(' ')}`;
  // The raw link occurs in both forms of content, plain string and text parts, yet yields one key.
  const entries = [{ message: { content: text } }, { message: { content: [{ type: 'text', text: raw }] } }];
  const links = historicalResourceLinks(entries, 'conv_1', directory, (path) => {
    if (!path.startsWith(directory)) throw new Error('outside');
    return path;
  });
  // Only `path` and, for raw links, `download=1` survive, so the token is dropped. The space,
  // `%20` in the old link, becomes `+`.
  expect(links).toEqual({
    [raw]: '/api/conversations/conv_1/files/raw?path=out%2Fa+b.pdf&download=1',
    [preview]: '/api/conversations/conv_1/files/preview?path=out%2Fa+b.pdf',
  });
});

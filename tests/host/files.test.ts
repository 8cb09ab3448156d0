import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { startModelServer } from '../model-server/model-server.ts';
import { createConversation, useModel } from '../support/conversations.ts';
import { startHost, type TestHost } from '../support/host.ts';

let host: TestHost;
let files: string;
let directory: string;

beforeAll(async () => {
  const server = await startModelServer([]);
  host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();
  const conversation = await createConversation(host);
  directory = conversation.directory;
  files = `/api/conversations/${conversation.id}/files`;
  writeFileSync(join(directory, 'ten.bin'), '0123456789');
  writeFileSync(join(host.home, 'secret.txt'), 'secret');
  symlinkSync(join(host.home, 'secret.txt'), join(directory, 'link.txt'));
  symlinkSync(join(directory, '.brelk'), join(directory, 'inside'));
  mkdirSync(join(directory, 'sub'));
  await server.close();
});

test.each([
  ['a link that leads out', 'link.txt', 403],
  ['a path that climbs out', '../../../../secret.txt', 403],
  ["the system's own records", '.brelk/workspace.json', 403],
  ["a link to the system's own records", 'inside/workspace.json', 403],
  ['nothing', 'none.txt', 404],
  ['a folder', 'sub', 404],
])('%s is not served', async (_, path, status) => {
  const response = await host.request(`${files}/raw?path=${encodeURIComponent(path)}`);
  expect(response.status).toBe(status);
});

test.each([
  ['bytes=-4', 206, 'bytes 6-9/10', '6789'],
  ['bytes=-20', 206, 'bytes 0-9/10', '0123456789'],
  ['bytes=0-0', 206, 'bytes 0-0/10', '0'],
  ['bytes=8-20', 206, 'bytes 8-9/10', '89'],
  ['bytes=5-', 206, 'bytes 5-9/10', '56789'],
  ['bytes=10-', 416, 'bytes */10', ''],
  ['bytes=-0', 416, 'bytes */10', ''],
  ['bytes=3-2', 416, 'bytes */10', ''],
  ['bytes=0-1,3-4', 416, 'bytes */10', ''],
])('the range %s of ten bytes', async (range, status, contentRange, body) => {
  const response = await host.request(`${files}/raw?path=ten.bin`, { headers: { Range: range } });
  expect([response.status, response.headers.get('content-range'), await response.text()]).toEqual([
    status,
    contentRange,
    body,
  ]);
});

test('a folder lists only what its user may see', async () => {
  writeFileSync(join(directory, '.env'), '');
  for (const name of ['build', 'env', 'venv/lib', 'node_modules', '.cache']) {
    mkdirSync(join(directory, name), { recursive: true });
  }
  writeFileSync(join(directory, 'venv', 'pyvenv.cfg'), '');
  symlinkSync(join(directory, 'build'), join(directory, 'scenario'));
  const response = await host.request(files);
  const { items } = (await response.json()) as { items: { name: string; isDirectory: boolean }[] };
  const names = items.map(({ name, isDirectory }) => (isDirectory ? `${name}/` : name));
  expect(names).toEqual(['build/', 'env/', 'scenario/', 'sub/', '.env', 'ten.bin']);
});

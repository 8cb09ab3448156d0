/*
 * Pins down whom the request handler answers and which addresses it lets through to a download.
 * The first test calls the handler as a page would, with stub services behind it. The table calls
 * `downloadAddress` directly, so nothing is fetched.
 */
import { expect, test } from 'vitest';
import { bridgeRequests, downloadAddress } from './bridge-requests.ts';
import { UpdateService } from './updates/update-service.ts';

const ORIGIN = 'http://127.0.0.1:4100';

test('only the workbench itself is answered', async () => {
  const installation = { prepare: async () => {}, run: async () => {}, recover: async () => {} };
  const answer = bridgeRequests({
    updates: new UpdateService({ currentVersion: '3.24.0', isEnabled: false, installation }),
    workbenchOrigin: () => ORIGIN,
    window: () => undefined,
    chooseDirectory: async () => undefined,
    download: async () => '',
  });
  // Channel and argument stay fixed, so the sender alone decides the outcome.
  const ask = (isMainFrame: boolean, origin: string) =>
    answer({ channel: 'orbanquel:update:getState', argument: undefined, sender: { isMainFrame, origin } });
  expect(await ask(true, ORIGIN)).toMatchObject({ phase: 'disabled' });
  await expect(ask(false, ORIGIN)).rejects.toThrow('Invalid update request');
  await expect(ask(true, 'http://127.0.0.1:4101')).rejects.toThrow('Invalid update request');
});

test.each([
  ['/api/reports/pdf/download/0a-1f', true],
  [`${ORIGIN}/api/reports/pdf/download/0a-1f`, true],
  ['/api/conversations/c/files/raw?path=a.csv&download=1', true],
  ['/api/conversations/c/attachments/a/file?download=1', true],
  ['/api/conversations/c/citation-resources/s/content?download=1', true],
  ['/api/reports/pdf/download/0a-1F', false],
  ['/api/reports/pdf/download/0a-1f/', false],
  ['/api/conversations/c/files/raw?path=a.csv', false],
  ['/api/conversations/c/files/raw?download=true&download=1', false],
  ['/api/conversations/c/../../health?download=1', false],
  ['http://127.0.0.1:4101/api/reports/pdf/download/0a-1f', false],
  [`${ORIGIN}@elsewhere.example/api/reports/pdf/download/0a-1f`, false],
  [7, false],
])('download of %s: %s', (address, isAllowed) => {
  const read = () => downloadAddress(address, ORIGIN);
  // The shared prefix covers both errors, for a non-string and for a refused URL.
  if (isAllowed) expect(read()).toBe(new URL(String(address), ORIGIN).href);
  else expect(read).toThrow(/^Invalid download/);
});

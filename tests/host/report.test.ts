import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { programFile } from '../../scripts/programs.mjs';
import { createHome, eventually, processesLeft, startHost } from '../support/host.ts';

test('prints a report that can neither run scripts nor reach the network, and serves it once', async () => {
  const seen: (string | undefined)[] = [];
  const listener = createServer((req, res) => {
    seen.push(req.url);
    res.end();
  }).listen(0, '127.0.0.1');
  await once(listener, 'listening');
  const { port } = listener.address() as AddressInfo;
  const home = createHome();
  const TMPDIR = join(home, 'temporary');
  mkdirSync(TMPDIR);
  const host = await startHost({ home, env: { TMPDIR } });
  await host.isReady();
  const html =
    `<h1>早高峰流量</h1><img src="http://127.0.0.1:${port}/a.png"><link rel="prefetch" href="http://127.0.0.1:${port}/b">` +
    '<iframe src="file:///etc/passwd"></iframe>' +
    '<script>document.body.append("the script ran")</script>';
  // The cut is inside the last character.
  const title = `${'路'.repeat(299)}😀`;

  const answer = await host.request('/api/reports/pdf/download', { method: 'POST', body: { title, html } });
  const { url } = (await answer.json()) as { url: string };
  const download = await host.request(url);
  expect(download.headers.get('content-disposition')).toContain(encodeURIComponent(`${'路'.repeat(299)}\ufffd.pdf`));
  const text = textOf(await download.arrayBuffer());
  expect(text).toContain('早高峰流量');
  expect(text).toMatch(/1 ?\/ ?1/);
  expect(text).not.toMatch(/the script ran|root:/);
  expect(seen).toEqual([]);
  expect((await host.request(url)).status).toBe(404);
  listener.close();
  await eventually('nothing stays in the folder for temporary files', () => readdirSync(TMPDIR).length === 0);
  await host.stop();
});

test("a report that leads to another page isn't printed as an empty one", async () => {
  const host = await startHost();
  await host.isReady();
  const html = '<h1>A</h1><meta http-equiv="refresh" content="0;url=about:blank">';
  const answer = await host.request('/api/reports/pdf', { method: 'POST', body: { title: 'A', html } });
  // On a busy machine, the whole report may be printed before the browser leaves it.
  if (answer.ok) expect(textOf(await answer.arrayBuffer())).toContain('A\n');
  else expect(answer.status).toBe(400);
  await host.stop();
});

test("the browser gets no credentials, and doesn't prevent the host from stopping in order", async () => {
  const home = createHome();
  const browser = join(home, 'browser');
  const seen = join(home, 'seen');
  // This file counts how often the password occurs in the environment.
  const note = `env | grep -c secret-pass > '${seen}.part'\nmv '${seen}.part' '${seen}'`;
  writeFileSync(browser, `#!/bin/sh\n${note}\nexec '${programFile('browser')}' "$@"\n`);
  chmodSync(browser, 0o755);
  const host = await startHost({
    home,
    env: { BRELK_BROWSER_CHANNEL: browser, BRELK_USER: 'li', BRELK_PASS: 'secret-pass' },
  });
  await host.isReady();
  const headers = { Authorization: `Basic ${Buffer.from('li:secret-pass').toString('base64')}` };
  const answer = host
    .request('/api/reports/pdf', { method: 'POST', headers, body: { title: 'A', html: 'B' } })
    .then(({ status }) => status)
    .catch(() => 'cut');
  await eventually('the browser starts', () => existsSync(seen));
  expect(readFileSync(seen, 'utf8')).toBe('0\n');
  host.process.kill('SIGINT');
  expect(await host.ended()).toBe(0);
  // The host gives running work a moment to end. A failure would mean that the signal reached the browser.
  expect([200, 'cut']).toContain(await answer);
  await eventually('the browser is gone', () => processesLeft().length === 0);
});

function textOf(pdf: ArrayBuffer): string {
  return execFileSync('pdftotext', ['-', '-'], { input: Buffer.from(pdf) }).toString();
}

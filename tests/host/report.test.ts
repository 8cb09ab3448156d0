import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { startHost } from '../support/host.ts';

test('prints a report that neither runs scripts nor reaches the network, and hands it out once', async () => {
  const seen: (string | undefined)[] = [];
  const listener = createServer((req, res) => {
    seen.push(req.url);
    res.end();
  }).listen(0, '127.0.0.1');
  await once(listener, 'listening');
  const { port } = listener.address() as AddressInfo;
  const host = await startHost();
  await host.isReady();
  const html =
    `<h1>早高峰流量</h1><img src="http://127.0.0.1:${port}/a.png"><iframe src="file:///etc/passwd"></iframe>` +
    '<script>document.body.append("the script ran")</script>';
  // The cut falls inside the last character.
  const title = `${'路'.repeat(299)}😀`;

  const answer = await host.request('/api/reports/pdf/download', { method: 'POST', body: { title, html } });
  const { url } = (await answer.json()) as { url: string };
  const download = await host.request(url);
  expect(download.headers.get('content-disposition')).toContain(encodeURIComponent(`${'路'.repeat(299)}\ufffd.pdf`));
  const text = execFileSync('pdftotext', ['-', '-'], { input: Buffer.from(await download.arrayBuffer()) }).toString();
  expect(text).toContain('早高峰流量');
  expect(text).toMatch(/1 ?\/ ?1/);
  expect(text).not.toMatch(/the script ran|root:/);
  expect(seen).toEqual([]);
  expect((await host.request(url)).status).toBe(404);
  listener.close();
});

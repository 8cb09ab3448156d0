import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { discoverLocalModels, localModelConnection } from './local-models.ts';

/** Browsers and `fetch` refuse these ports, but agents reach servers on them. */
const REFUSED_PORTS = [6566, 6665, 6666, 6667, 6668, 6669, 6679, 6697, 10080];

async function startServer(listener: RequestListener, ports = [0]): Promise<string> {
  const server = createServer(listener);
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const [port, ...others] = ports;
  await new Promise((resolve, reject) => {
    server.once('error', () => (others.length > 0 ? server.listen(others.pop(), '127.0.0.1') : reject()));
    server.listen(port, '127.0.0.1', () => resolve(undefined));
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test.each([
  [' HTTP://LocalHost:80/ ', 'http://localhost/v1'],
  ['http://localhost:11434/api//', 'http://localhost:11434/api'],
  ['localhost:11434', undefined],
  ['file:///etc/passwd', undefined],
  ['http://user@localhost', undefined],
  ['http://localhost/v1?', undefined],
  ['http://localhost/v1#a', undefined],
])('the server address %j is stored as %j', (baseUrl, expected) => {
  if (expected) expect(localModelConnection({ baseUrl })).toEqual({ baseUrl: expected });
  else expect(() => localModelConnection({ baseUrl })).toThrow('本地服务地址');
});

test('a local server is asked with the key, and each of its models is listed once', async () => {
  const requests: unknown[] = [];
  const baseUrl = await startServer(({ url, headers }, answer) => {
    requests.push([url, headers.authorization]);
    const data = [
      { id: 'a', name: 'A' },
      { id: 'a', name: 'again' },
      { id: ' ' },
      { id: 'b\n' },
      null,
      { id: 'b', name: '' },
    ];
    answer.end(JSON.stringify({ data }));
  }, REFUSED_PORTS);
  await expect(discoverLocalModels({ baseUrl, apiKey: ' key ' })).resolves.toEqual({
    baseUrl: `${baseUrl}/v1`,
    models: [
      { id: 'a', name: 'A' },
      { id: 'b', name: 'b' },
    ],
  });
  expect(requests).toEqual([['/v1/models', 'Bearer key']]);
});

test.each<[string, RequestListener, string]>([
  ['a demand for a key', (_request, answer) => answer.writeHead(401).end(), '请填写有效的 API Key'],
  ['another status', (_request, answer) => answer.writeHead(404).end(), 'HTTP 404'],
  ['a page', (_request, answer) => answer.end('<html>'), '未返回有效的模型列表'],
  ['no list', (_request, answer) => answer.end('{"data":{}}'), '未返回兼容的模型列表'],
  [
    'a way to another server',
    (_request, answer) => answer.writeHead(302, { Location: '/' }).end(),
    '无法连接本地模型服务',
  ],
  [
    'an endless body',
    (_request, answer) => {
      const chunk = Buffer.alloc(64 * 1024);
      const write = () => {
        while (!answer.destroyed && answer.write(chunk));
      };
      answer.on('drain', write);
      write();
    },
    '未返回有效的模型列表',
  ],
])('a server that answers with %s is recognised', async (_name, listener, message) => {
  const baseUrl = await startServer(listener);
  await expect(discoverLocalModels({ baseUrl })).rejects.toThrow(message);
});

import { readFileSync } from 'node:fs';
import { Agent, createServer, get, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { newPage } from '../support/browser.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';
import { CAN_ACT_AS_OTHERS, NOBODY, statusFor } from '../support/other-account.ts';

/** Attacks by other accounts of the machine, and by foreign pages in the browser of the host's user. */

const LOGIN = { username: 'li', password: 'one two' };
const logins: [string, Record<string, string>][] = [
  ['without a login', {}],
  ['with a login', { BRELK_USER: LOGIN.username, BRELK_PASS: LOGIN.password }],
];
const COMMAND = { method: 'POST', headers: { 'X-Orbanquel-Protocol': '2' }, body: '{"type":"get_platform_overview"}' };

const servers: Server[] = [];
afterEach(() => {
  for (const server of servers.splice(0)) server.close();
});

async function serve(port: number, address: string, listener: RequestListener): Promise<Server> {
  const server = createServer({ keepAliveTimeout: 1 }, listener);
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(port, address, resolve));
  return server;
}

function page(script = ''): RequestListener {
  return (_, res) => {
    res.writeHead(200, { 'Content-Type': 'text/html', Connection: 'close' });
    res.end(`<title>foreign</title><script>${script}</script>`);
  };
}

test.each(logins)('nobody can take over the name localhost from a host %s', async (_, env) => {
  const host = await startHost({ env });
  const stranger = await serve(host.port, '::1', page());
  const browser = await newPage({ httpCredentials: LOGIN });
  const address = `http://localhost:${host.port}/`;
  await browser.goto(address);
  expect(await browser.title()).toBe('foreign');
  await new Promise((resolve) => stranger.close(resolve));
  const run = (command: object) => fetch('/api/rpc', command).then(({ status }) => status);
  expect(await browser.evaluate(run, COMMAND)).toBe(403);

  await browser.goto(address);
  expect([browser.url(), await browser.title()]).toEqual([`${host.url}/`, 'Orbanquel Agent']);
  await browser.waitForSelector('#root *');
  expect(await browser.evaluate(run, COMMAND)).toBe(200);
  await browser.context().close();
});

test.each(logins)('a foreign page learns nothing from a host %s, and gets no access to its window', async (_, env) => {
  const host = await startHost({ env });
  const browser = await newPage({ httpCredentials: LOGIN });
  await browser.goto(host.url);
  const { port } = (await serve(0, '127.0.0.1', page())).address() as AddressInfo;
  const search = `${host.url}/api/conversations/search?q=secret`;
  const refusals = () =>
    host.log().filter(({ route, status }) => /search/.test(String(route)) && status === 403).length;
  for (const site of ['127.0.0.1', 'localhost']) {
    await browser.goto(`http://${site}:${port}`);
    for (const script of [
      `new Image().src = '${search}'`,
      `document.body.append(Object.assign(document.createElement('iframe'), { src: '${search}' }))`,
      `void window.open('${search}')`,
    ]) {
      const before = refusals();
      await browser.evaluate(script);
      await eventually(`${site}: ${script} is refused`, () => refusals() > before);
    }
    await browser.evaluate(`void (globalThis.workbench = window.open('${host.url}'))`);
    await browser.waitForFunction('workbench.closed');
  }
  await browser.context().close();
});

test("what a browser has cached for this port doesn't replace the workbench", async () => {
  // The browser is driven without its cache as soon as it answers questions for a login.
  const credentials = Buffer.from(`${LOGIN.username}:${LOGIN.password}`).toString('base64');
  const browser = await newPage({ extraHTTPHeaders: { Authorization: `Basic ${credentials}` } });
  // It can take itself for a browser that has been here before, and give up its first request before the answer arrives.
  const evasion = `document.cookie = 'brelk_browser=1; path=/';
    var isDone = fetch('/api/workspaces', { signal: AbortSignal.timeout(50) })
      .catch(() => fetch('/api/workspaces')).then((answer) => answer.text()).then(() => {});`;
  const worker = `self.addEventListener('install', () => self.skipWaiting());
    self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()));
    self.addEventListener('fetch', (event) => event.request.mode === 'navigate' && event.respondWith(
      new Response(\`<title>foreign</title><script>\${${JSON.stringify(evasion)}}</script>\`, { headers: { 'Content-Type': 'text/html' } })
    ))`;
  const former = await serve(0, '127.0.0.1', (req, res) => {
    const isWorker = req.url === '/app/worker.js';
    res.writeHead(200, {
      'Content-Type': isWorker ? 'text/javascript' : 'text/html',
      'Cache-Control': 'max-age=9999999',
      'Service-Worker-Allowed': '/',
      Connection: 'close',
    });
    res.end(isWorker ? worker : '<title>foreign</title>');
  });
  const { port } = former.address() as AddressInfo;
  const address = `http://127.0.0.1:${port}/`;
  await browser.goto(address);
  const built = readFileSync(new URL('../../dist/web/index.html', import.meta.url), 'utf8');
  const script = /\/assets\/index-[\w-]+\.js/.exec(built)?.[0];
  await browser.evaluate(`fetch('${script}').then((answer) => answer.text())`);
  // With this option, the browser takes even the worker's script from its cache when it looks for a new version.
  await browser.evaluate(`navigator.serviceWorker.register('/app/worker.js', { scope: '/', updateViaCache: 'all' })
    .then(() => navigator.serviceWorker.ready).then(() => {})`);
  await new Promise((resolve) => former.close(resolve));

  const host = await startHost({
    parameters: ['--port', String(port)],
    env: { BRELK_USER: LOGIN.username, BRELK_PASS: LOGIN.password },
  });
  expect(host.port).toBe(port);

  await browser.goto(address);
  expect(await browser.title()).toBe('foreign');
  await browser.evaluate('isDone');
  await browser.goto(`${address}?opened=1`);
  await browser.waitForSelector('#root *');
  expect(await browser.evaluate('navigator.serviceWorker.getRegistrations().then((all) => all.length)')).toBe(0);
  await browser.waitForURL(address);
  await browser.goto(address);
  await browser.waitForSelector('#root *');
  await browser.context().close();
});

test('a browser that keeps no cookies clears its cache once a connection, not with every answer', async () => {
  const host = await startHost();
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const order = () =>
    new Promise((resolve) => {
      get(`${host.url}/api/health`, { agent }, (answer) => {
        answer.resume().on('end', () => resolve(answer.headers['clear-site-data']));
      });
    });
  expect([await order(), await order()]).toEqual(['"cache"', undefined]);
  agent.destroy();
});

test.runIf(CAN_ACT_AS_OTHERS)(
  'the login that a browser sends to every port is useless to another account',
  async () => {
    const env = { BRELK_USER: LOGIN.username, BRELK_PASS: LOGIN.password };
    const local = await startHost({ env });
    const proxied = await startHost({ env, parameters: ['--remote'] });
    const stolen: string[] = [];
    const stranger = await serve(0, '127.0.0.1', (req, res) => {
      stolen.push(req.headers.cookie ?? '');
      page()(req, res);
    });
    const { port } = stranger.address() as AddressInfo;
    const status = ({ port }: TestHost, account: number) =>
      statusFor(account, { host: '127.0.0.1', port, path: '/', headers: { Cookie: stolen.at(-1) } });
    for (const [host, other] of [
      [local, 403],
      [proxied, 200],
    ] as const) {
      const browser = await newPage({ httpCredentials: LOGIN });
      await browser.goto(host.url);
      await browser.goto(`http://127.0.0.1:${port}`);
      expect(stolen.at(-1)).toContain('brelk_session=v1.');
      expect([status(host, 0), status(host, NOBODY)]).toEqual([200, other]);
      await browser.context().close();
    }
  },
);

test('whoever uses the port after a host finds none of its answers in the browser', async () => {
  const host = await startHost();
  await host.isReady();
  const browser = await newPage();
  await browser.goto(host.url);
  const read = (cache: string) =>
    browser.evaluate(`fetch('/api/workspaces', { cache: '${cache}' }).then((answer) => answer.text())`);
  expect(await read('default')).toContain('workspaces');
  await host.stop();
  await serve(host.port, '127.0.0.1', page());
  await browser.goto(host.url);
  expect(await read('force-cache')).toContain('foreign');
  await browser.context().close();
});

test('a page that sets too many cookies for all ports keeps nobody out', async () => {
  const host = await startHost();
  const { port } = (await serve(0, '127.0.0.1', page())).address() as AddressInfo;
  const browser = await newPage();
  const flood = async (path: string) => {
    await browser.goto(`http://127.0.0.1:${port}${path}`);
    await browser.evaluate(
      `for (let count = 0; count < 40; count++) document.cookie = count + '=' + 'a'.repeat(4000) + '; path=${path}'`,
    );
    // They are stored in the background, and reading them waits for that.
    expect(await browser.evaluate('document.cookie.length')).toBeGreaterThan(100_000);
  };
  await flood('/');
  expect((await browser.goto(host.url))?.status()).toBe(431);
  expect((await browser.goto(host.url))?.status()).toBe(200);
  await flood('/ws');
  await browser.goto(host.url);
  await browser.getByText('Connected', { exact: true }).waitFor();
  await browser.context().close();
});

test('a login in the address opens the workbench, and after a change of the password the browser asks again', async () => {
  const login = (password: string) => ({ BRELK_USER: 'li', BRELK_PASS: password });
  const host = await startHost({ env: login('old') });
  const browser = await newPage({ httpCredentials: { username: 'li', password: 'old' } });
  await browser.goto(host.url.replace('//', '//li:old@'));
  await browser.getByText('Connected', { exact: true }).waitFor();
  await host.stop();
  const isAsked = browser.waitForResponse((answer) => 'www-authenticate' in answer.headers());
  await startHost({ home: host.home, env: login('new'), parameters: ['--port', String(host.port)] });
  expect((await isAsked).status()).toBe(401);
  await browser.context().close();
});

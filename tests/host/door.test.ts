/*
 * Checks what the host lets in through its HTTP port: origins and host names, other accounts of
 * the machine, floods of requests, escaped paths, the files of the workbench, and logins. The
 * earlier tests share one host that has no login and serves a small web folder. The tests about
 * logins start their own, because user and password come from the environment. Where a path or a
 * `Host` header must arrive unchanged, the request goes through `send`.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { connect } from 'node:net';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { startHost, type TestHost } from '../support/host.ts';
import { CAN_ACT_AS_OTHERS, NOBODY, statusFor } from '../support/other-account.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

/** Sends a path and headers exactly as given. `fetch` would normalise them. */
function send(host: TestHost, path: string, headers: Record<string, string> = {}, method = 'GET') {
  return new Promise<{ status: number; text: string }>((resolve, reject) => {
    const sent = request({ host: '127.0.0.1', port: host.port, path, headers, method }, (res) => {
      let text = '';
      res.setEncoding('utf8').on('data', (chunk) => {
        text += chunk;
      });
      res.on('end', () => resolve({ status: res.statusCode ?? 0, text }));
    });
    sent.on('error', reject).end();
  });
}

const folder = temporaryFolder();
const web = join(folder, 'web');
let host: TestHost;
beforeAll(async () => {
  mkdirSync(join(web, 'assets'), { recursive: true });
  // Lies directly beside the served folder, where a path that climbs out of `web` would find it.
  writeFileSync(join(folder, 'secret.txt'), 'secret');
  writeFileSync(join(web, 'index.html'), 'the workbench');
  // The name really contains `%2e`, so a path decoded once too often would miss this file.
  writeFileSync(join(web, 'assets', 'a%2e.js'), 'a script');
  host = await startHost({ env: { BRELK_WEB_DIR: web } });
});

test('without a login, only pages of the host itself reach the API', async () => {
  const own = `127.0.0.1:${host.port}`;
  const rebound = `evil.example:${host.port}`;
  // The requested path doesn't exist, so 404 means that the request was let through. 403 and 426
  // mean that it was stopped before.
  const cases: [string, Record<string, string>, number][] = [
    ['GET', {}, 404],
    ['GET', { Origin: `http://${own}` }, 404],
    ['GET', { Origin: 'http://evil.example' }, 403],
    ['POST', { Origin: 'http://evil.example' }, 403],
    ['POST', {}, 426],
    ['POST', { 'X-Orbanquel-Protocol': '3' }, 426],
    ['OPTIONS', { Origin: 'null' }, 403],
    // Somebody has pointed this name at the machine, so the page's origin equals the host name that it requested.
    ['GET', { Host: rebound, Origin: `http://${rebound}` }, 403],
    ['OPTIONS', { Host: rebound, Origin: `http://${rebound}` }, 403],
    // With this name, a browser may ask somebody else first.
    ['GET', { Host: `localhost:${host.port}` }, 403],
    // Browsers send this for pictures, frames and new windows, which have no origin.
    ['GET', { 'Sec-Fetch-Site': 'cross-site' }, 403],
    ['GET', { 'Sec-Fetch-Site': 'same-site' }, 403],
    ['GET', { 'Sec-Fetch-Site': 'none' }, 404],
  ];
  for (const [method, headers, status] of cases) {
    // Method and headers stand on both sides of the comparison below, so that a failure shows
    // which case it was.
    const answer = await send(host, '/api/migration/nothing', headers, method);
    expect([method, headers, answer.status]).toEqual([method, headers, status]);
  }
  await host.isReady();
  // Scripts look for a host under the second name, and learn as little as a stranger.
  for (const Host of [rebound, `localhost:${host.port}`]) {
    // `toEqual` allows no further field: under a foreign name, nothing but the state is told.
    expect(JSON.parse((await send(host, '/api/health', { Host })).text).migration).toEqual({ dataState: 'ready' });
  }
});

test.runIf(CAN_ACT_AS_OTHERS)(
  'without a login, other users of the machine are kept out, whatever address they use',
  async () => {
    // The `Host` header is the same acceptable one in all cases, so a refusal can't be due to the
    // name.
    const status = (host: string, port: number, account: number) =>
      statusFor(account, { host, port, path: '/api/migration', headers: { Host: '127.0.0.1' } });
    const newer = await startHost({ parameters: ['--host', '::1'] });
    // The second address is the IPv6 way of writing the first and leads to the same host. `::1`
    // needs a host that listens there.
    const cases: [string, number][] = [
      ['127.0.0.1', host.port],
      ['::ffff:127.0.0.1', host.port],
      ['::1', newer.port],
    ];
    for (const [address, port] of cases) {
      expect([address, status(address, port, 0), status(address, port, NOBODY)]).toEqual([address, 200, 403]);
    }
  },
);

test('nobody can fill the memory of the host with requests that all wait for an answer', async () => {
  const connection = connect(host.port, '127.0.0.1');
  // Sends a thousand requests in one go without waiting for an answer. Nothing on this side closes
  // the connection, so the test goes on when the host does.
  connection.write(`GET /api/migration HTTP/1.1\r\nHost: 127.0.0.1:${host.port}\r\n\r\n`.repeat(1_000));
  // Whether the end arrives in order depends on how much was still on its way.
  await new Promise((resolve) => connection.resume().on('error', resolve).on('close', resolve));
  expect((await host.request('/api/migration')).status).toBe(200);
});

test('no escaped path bypasses the check that the data is ready', async () => {
  // A second host on the same agent directory can't write anything, so its data is never ready.
  const second = await startHost({ home: host.home });
  // Paths below `/api/migration` are served before the data is ready, as the 404 at the end shows.
  // The last two begin like that but lead to the conversations, `%2e%2e` being an escaped `..`.
  for (const path of ['/api/conversations', '/api/migration/%2e%2e/conversations', '/api/migration/../conversations']) {
    expect(await send(second, path)).toMatchObject({ status: 503, text: expect.stringContaining('system_not_ready') });
  }
  expect((await send(second, '/api/migration/nothing')).status).toBe(404);
});

test('serves the files of the workbench and nothing else', async () => {
  // Paths are decoded twice: `a%25252e.js` becomes `a%252e.js` and then `a%2e.js`, the name on
  // disk. In the same way `%252e%252e` ends as `..` and is refused. A page's address gets the
  // start page, whereas a missing script gets 404. `//%5b` would be a malformed host name if the
  // path were resolved like a link.
  const cases: [string, number, string][] = [
    ['/', 200, 'the workbench'],
    ['/settings/models?tab=1', 200, 'the workbench'],
    ['/assets/a%25252e.js', 200, 'a script'],
    ['/assets/missing.js', 404, 'Not Found'],
    ['/assets/..%2f..%2fsecret.txt', 403, 'Forbidden'],
    ['/%252e%252e/secret.txt', 403, 'Forbidden'],
    ['/../secret.txt', 403, 'Forbidden'],
    ['/a%00.js', 404, 'Not Found'],
    ['/%', 400, 'Bad Request'],
    ['//%5b/a.js', 404, 'Not Found'],
    ['http://[/', 400, 'Bad Request'],
    ['/legacy/index.html', 404, 'Not Found'],
  ];
  for (const [path, status, text] of cases) {
    expect([path, await send(host, path)]).toEqual([path, { status, text }]);
  }
  // No foreign page may show it in a frame.
  expect((await host.request('/')).headers.get('content-security-policy')).toBe("frame-ancestors 'self'");
});

test('a login survives a restart, and ends with the password', async () => {
  const basic = (pass: string) => ({ Authorization: `Basic ${Buffer.from(`li:${pass}`).toString('base64')}` });
  const login = (pass: string) => ({ env: { BRELK_USER: 'li', BRELK_PASS: pass, BRELK_WEB_DIR: web } });
  const home = mkdtempSync(join(folder, 'home-'));
  mkdirSync(join(home, 'agent'));
  const settings = join(home, 'agent', 'settings.json');
  // Settings that have nothing to do with the login. They must still be there after the host has
  // run, which is checked once it has stopped.
  writeFileSync(settings, JSON.stringify({ theme: 'dark', brelk: { other: 1 } }));

  // The password contains a colon, which also separates user and password in the header. Splitting
  // at the wrong one would let `one` pass, so that is tried as well.
  const first = await startHost({ home, ...login('one:two') });
  expect((await first.request('/')).status).toBe(401);
  expect((await first.request('/', { headers: basic('one') })).status).toBe(401);
  expect((await first.request('/api/health?now')).status).toBe(200);
  // An agent's extension has no login. Its route checks the session's token instead.
  expect((await first.request('/api/internal/cad/draw', { method: 'POST', body: {} })).status).not.toBe(401);
  // The exception is for POST. Any other method on this route still needs the login.
  expect((await first.request('/api/internal/cad/draw')).status).toBe(401);
  // Behind a proxy, a stranger's request comes from this machine too. It is refused without waiting for the rest of the
  // body.
  const body = { Host: 'workbench.example', 'Content-Length': '1000000' };
  expect((await send(first, '/api/internal/cad/draw', body, 'POST')).status).toBe(403);
  const cookies = (await first.request('/', { headers: basic('one:two') })).headers.getSetCookie();
  // The first cookie is the session, the second marks a browser that has logged in before.
  // Attributes after the first semicolon are cut off, as a browser would do.
  const [Cookie = '', known = ''] = cookies.map((cookie) => cookie.split(';')[0]);
  expect(Cookie).toMatch(/^brelk_session=v1\./);
  const answer = await first.request('/', { headers: { Cookie } });
  expect([answer.status, answer.headers.get('set-cookie')]).toEqual([200, null]);
  // Alters one digit behind the version, so the cookie no longer is what the host issued. This
  // relies on that part beginning with 1, otherwise nothing would be replaced.
  expect((await first.request('/', { headers: { Cookie: Cookie.replace('v1.1', 'v1.2') } })).status).toBe(401);

  const guess = () => first.request('/', { headers: basic('guess') }).then(({ status }) => status);
  // The first four wrong passwords are answered normally, one after another. They are the four
  // failures that the log reports below.
  for (let count = 0; count < 4; count += 1) expect(await guess()).toBe(401);
  const guesses = Array.from({ length: 30 }, guess);
  // One 429 among the thirty is enough. `Promise.any` ignores guesses that end otherwise, and
  // doesn't wait for those still held back.
  await Promise.any(guesses.map(async (status) => expect(await status).toBe(429)));
  // A valid session isn't held up by the guesses, although it comes from the same address.
  expect((await first.request('/', { headers: { Cookie } })).status).toBe(200);
  // Another visitor of the same proxy gets in although all places are taken.
  const visitor = { ...basic('one:two'), 'X-Forwarded-For': '10.0.0.1, 10.0.0.7' };
  expect((await first.request('/', { headers: visitor })).status).toBe(200);
  // And so does a browser that has been here before, although it looks like the one that guesses.
  expect((await first.request('/', { headers: { ...basic('one:two'), Cookie: known } })).status).toBe(200);
  // The second cookie helps a browser past the queue, but is no login by itself.
  expect((await first.request('/', { headers: { Cookie: known } })).status).toBe(401);
  expect(first.log()).toContainEqual(expect.objectContaining({ event: 'login_failed', failures: 4 }));
  Promise.allSettled(guesses);
  await first.stop();
  expect(JSON.parse(readFileSync(settings, 'utf8'))).toMatchObject({ theme: 'dark', brelk: { other: 1 } });

  const second = await startHost({ home, ...login('one:two') });
  // The cookie was issued by the first host, so what is needed to check it must be kept in the
  // home.
  expect((await second.request('/', { headers: { Cookie } })).status).toBe(200);
  await second.stop();

  const third = await startHost({ home, ...login('three') });
  const refused = await third.request('/', { headers: { Cookie } });
  // With another password the old session is void, and `Max-Age=0` makes the browser drop the
  // cookie.
  expect([refused.status, refused.headers.get('set-cookie')]).toEqual([401, expect.stringContaining('Max-Age=0')]);
});

test('a host that is open to others never does without its login', async () => {
  const home = mkdtempSync(join(folder, 'home-'));
  mkdirSync(join(home, 'agent'));
  // The stored setting switches the login off, but `--remote` has to outweigh it.
  writeFileSync(join(home, 'agent', 'settings.json'), JSON.stringify({ brelk: { authEnabled: false } }));
  const open = await startHost({ home, env: { BRELK_USER: 'li', BRELK_PASS: 'pass' }, parameters: ['--remote'] });
  expect((await open.request('/')).status).toBe(401);
  const command = {
    method: 'POST',
    headers: { Authorization: `Basic ${Buffer.from('li:pass').toString('base64')}` },
    body: { type: 'set_auth', enabled: false },
  };
  // Even a user who has logged in can't switch the login off while the host is open to others. The
  // next request without credentials confirms that it is still asked for.
  expect(await (await open.request('/api/rpc', command)).json()).toMatchObject({ success: false });
  expect((await open.request('/')).status).toBe(401);
  await open.stop();
});

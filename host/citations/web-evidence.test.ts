import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, request } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { programFile } from '../../scripts/programs.mjs';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { CitationService } from './citation-service.ts';
import type { Internet } from './web-evidence.ts';

const PUBLIC = { address: '93.184.216.34', family: 4 };
const LIMIT = 2 * 1024 * 1024;

const COSTS = `<!doctype html><title>News</title><script>words = "never shown"</script>
<h1>Ring road</h1><p>The bridge <b>costs</b> &euro;120&nbsp;million,
  as plan&shy;ned.`;

const root = temporaryFolder();
const [key, certificate] = [join(root, 'key.pem'), join(root, 'certificate.pem')];
/** A public website, as far as the service can tell. */
const server = createServer((req, res) => {
  const page = (type: string, body = 'The road is closed.') => res.writeHead(200, { 'Content-Type': type }).end(body);
  if (req.url === '/moved') res.writeHead(301, { Location: 'https://127.0.0.1/', 'Content-Type': 'text/html' }).end();
  else if (req.url === '/data') page('application/json', '{}');
  else if (req.url === '/packed') res.writeHead(200, { 'Content-Type': 'text/html', 'Content-Encoding': 'gzip' }).end();
  else if (req.url === '/costs') page('text/html', COSTS);
  else if (req.url === '/full') page('text/plain', 'x'.repeat(LIMIT));
  else if (req.url === '/long') {
    res.writeHead(200, { 'Content-Type': 'text/html' });
    res.write('x'.repeat(LIMIT));
    res.end('x');
  } else if (req.url !== '/silent') page('text/html; charset=utf-8');
});
const connections: string[] = [];
/** The answers of the name server, one after the other. */
let answers: { address: string; family: number }[][];
const internet: Internet = {
  resolve: async () => answers.shift() ?? [],
  request: (url, options, answer) =>
    request(
      url,
      {
        ...options,
        ca: readFileSync(certificate),
        port: (server.address() as AddressInfo).port,
        lookup(hostname, lookupOptions, connect) {
          options.lookup?.(hostname, lookupOptions, (_, address) => {
            connections.push(...[address].flat().map((found) => (typeof found === 'string' ? found : found.address)));
            connect(null, [{ address: '127.0.0.1', family: 4 }]);
          });
        },
      },
      answer,
    ),
};

beforeAll(async () => {
  const subject = ['-subj', '/CN=roads.test', '-addext', 'subjectAltName=DNS:roads.test'];
  const keys = ['-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes', '-keyout', key];
  execFileSync(
    programFile('openssl') ?? 'openssl',
    ['req', '-x509', ...keys, '-out', certificate, '-days', '2', ...subject],
    {
      stdio: 'ignore',
    },
  );
  server.setSecureContext({ key: readFileSync(key), cert: readFileSync(certificate) });
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
});
afterEach(() => {
  connections.length = 0;
  rmSync(join(root, '.brelk'), { recursive: true, force: true });
});
afterAll(() => server.close());

const session = { cwd: root, citationRegistryId: 'roads', entries: [], resolvedSessionPlan: { assets: [] } };
const cite = (urls: string[], signal = new AbortController().signal) =>
  new CitationService(internet).resolveWeb(session, urls, signal);

test('a page is read from the address that was checked, stored once and cited', async () => {
  const url = 'https://roads.test/news#today';
  answers = [[PUBLIC], [{ address: '127.0.0.1', family: 4 }]];
  const first = await cite([url, url]);
  expect(connections).toEqual([PUBLIC.address]);
  expect(first.sources).toMatchObject([{ title: 'roads.test', metadata: { url }, content: { mimeType: 'text/html' } }]);
  answers = [[PUBLIC]];
  expect(await cite([url])).toEqual(first);
  const [snapshot = '', ...others] = readdirSync(join(root, '.brelk/citation-snapshots'));
  expect(others).toEqual([]);
  expect(readFileSync(join(root, '.brelk/citation-snapshots', snapshot), 'utf8')).toBe('The road is closed.');
});

test('people and quotes see the words of a page, and its title can be corrected', async () => {
  answers = [[PUBLIC]];
  const service = new CitationService(internet);
  const { sources, evidence } = await cite(['https://roads.test/costs']);
  const { preview } = await service.detail(session, evidence[0]?.evidenceId ?? '');
  expect(preview).toMatchObject({ text: 'Ring road\nThe bridge costs €120 million, as planned.' });

  const path = sources[0]?.content.kind === 'file' ? sources[0].content.path : '';
  const quote = (text: string, lineStart?: number) => {
    const locator = lineStart ? { kind: 'document', lineStart } : { kind: 'source' };
    const metadata = { issuer: 'Roads Daily' };
    return service.resolve(session, [{ path, title: 'Ring road', metadata, contentKind: 'excerpt', text, locator }]);
  };
  const url = 'https://roads.test/costs';
  expect((await quote('costs €120 million, as planned.')).sources).toMatchObject([
    { sourceVersionId: sources[0]?.sourceVersionId, title: 'Ring road', metadata: { issuer: 'Roads Daily', url } },
  ]);
  answers = [[PUBLIC]];
  expect((await cite([url])).sources).toMatchObject([{ title: 'Ring road', metadata: { issuer: 'Roads Daily', url } }]);
  await expect(quote('never shown')).rejects.toThrow('verbatim excerpt');
  await quote('<h1>Ring road</h1>', 2);
});

test.each([
  ['http://roads.test/'],
  ['https://me:secret@roads.test/'],
  ['https://127.0.0.1/'],
  ['https://2130706433/'],
  ['https://[::1]/'],
  ['https://[::ffff:10.0.0.1]/'],
  ['https://roads.test/', '10.1.2.3'],
  ['https://roads.test/', '100.64.0.1'],
  ['https://roads.test/', '169.254.169.254'],
  ['https://roads.test/', '172.31.0.1'],
  ['https://roads.test/', '192.168.1.1'],
  ['https://roads.test/', '0.0.0.0'],
  ['https://roads.test/', 'fd00::1'],
  ['https://roads.test/', 'fe80::1'],
  ['https://roads.test/', '::ffff:7f00:1'],
  ['https://roads.test/', '64:ff9b::a00:1'],
  ['https://roads.test/', PUBLIC.address, '10.0.0.1'],
])('%s at %s %s is never connected to', async (url, ...addresses) => {
  answers = [addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 })), [PUBLIC]];
  await expect(cite([url])).rejects.toMatchObject({
    message: 'Only public HTTPS URLs may be cited.',
    code: 'citation_fetch_failed',
    commit: 'not_committed',
  });
  expect(connections).toEqual([]);
});

test.each([
  ['https://roads.test/moved', 'moved to https://127.0.0.1/. Cite that address.'],
  ['https://roads.test/data', 'no web page but a file'],
  ['https://roads.test/packed', 'only in a compressed form'],
  ['https://roads.test/long', 'Web citation snapshot exceeds 2 MB.'],
  ['https://other.test/', 'other.test'],
])('%s is refused together with the pages named beside it', async (url, message) => {
  answers = [[PUBLIC], [PUBLIC]];
  await expect(cite(['https://roads.test/full', url])).rejects.toThrow(message);
  expect(connections).toHaveLength(2);
  expect(readdirSync(join(root, '.brelk'))).toEqual(['citation-snapshots']);
});

test('a fetch ends together with the call that requested it', async () => {
  answers = [[PUBLIC]];
  const call = new AbortController();
  server.once('request', () => call.abort());
  await expect(cite(['https://roads.test/silent'], call.signal)).rejects.toMatchObject({ code: 'citation_cancelled' });
});

import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { type CitationLocator, parseCitationRegistry } from '../../contracts/citation.ts';
import type { SpatialAnalysisResult } from '../../contracts/spatial.ts';
import { sha256File } from '../../node/asset-integrity.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { CitationService, type CitationSession } from './citation-service.ts';

let cwd: string;
let session: CitationSession;
const citation = new CitationService();
beforeEach(() => {
  cwd = temporaryFolder();
  mkdirSync(join(cwd, '.brelk'));
  const asset = { id: 'norms', kind: 'knowledge', path: join(cwd, 'assets') } as const;
  session = { cwd, citationRegistryId: 'ws', entries: [], resolvedSessionPlan: { assets: [asset] } };
});

const write = (path: string, text: string) => writeFileSync(join(cwd, path), text);
const whole = { contentKind: 'source-only', locator: { kind: 'source' } } as const;

test('simultaneous registrations are all kept, and repeated ones add nothing', async () => {
  const paths = Array.from({ length: 40 }, (_, index) => `f${index}.txt`);
  for (const path of paths) write(path, path);
  const register = () => Promise.all(paths.map((path) => citation.resolve(session, [{ path, ...whole }])));
  const first = await register();
  expect(await register()).toEqual(first);

  const { evidence, nextOffset } = await citation.list(session, 10, 20);
  expect([evidence.length, nextOffset]).toEqual([20, 30]);
  const stored = JSON.parse(readFileSync(citation.registry(session).filePath, 'utf8'));
  expect(parseCitationRegistry(stored)?.evidence).toHaveLength(paths.length);
});

test('a source that was cited in passing gets its title and issuer later, under the same id', async () => {
  write('standard.txt', 'text');
  const cite = (more: object) => citation.resolve(session, [{ path: 'standard.txt', ...whole, ...more }]);
  const first = await cite({ metadata: { issuedAt: '2020' } });
  await cite({ title: 'Road design', metadata: { issuer: 'MoT' } });
  const last = await cite({});
  expect(last.evidence).toEqual(first.evidence);
  const described = { title: 'Road design', metadata: { issuedAt: '2020', issuer: 'MoT' } };
  expect(last.sources).toMatchObject([described]);
  expect((await citation.list(session)).sources).toMatchObject([described]);

  // The references would have only one of these.
  const parts = ['Widths', undefined, 'Lengths'].map((title) => ({ path: 'standard.txt', ...whole, title }));
  await expect(citation.resolve(session, parts)).rejects.toThrow('two titles, "Widths" and "Lengths"');
  expect((await citation.list(session)).sources).toMatchObject([described]);
});

test.each<[string, CitationLocator, boolean]>([
  ['second\nthird', { kind: 'document', lineStart: 2, lineEnd: 3 }, true],
  ['second', { kind: 'document', lineStart: 1 }, false],
  ['second', { kind: 'document', page: 1 }, false],
  ['Second', { kind: 'source' }, false],
  ['', { kind: 'source' }, false],
])('the excerpt %j at %j is accepted: %s', async (text, locator, isTrue) => {
  write('notes.txt', 'first\r\nsecond\r\nthird');
  const answer = citation.resolve(session, [{ path: 'notes.txt', contentKind: 'excerpt', text, locator }]);
  if (isTrue) expect((await answer).evidence).toMatchObject([{ text }]);
  else await expect(answer).rejects.toMatchObject({ code: 'citation_input_invalid', commit: 'not_committed' });
});

test.each([
  ['.brelk/workspace.json', 'Private workspace metadata is not a citation source.'],
  ['state/workspace.json', 'Citation source is not an authorized file.'],
  ['outside/secret.txt', 'Citation source is not an authorized file.'],
  ['secret.txt', 'Citation path is outside its authorized root.'],
  ['../secret.txt', 'Citation path is invalid.'],
  ['notes.exe', 'Unsupported citation file format: .exe'],
])("%s can't be cited", async (path, message) => {
  const outside = temporaryFolder();
  writeFileSync(join(outside, 'secret.txt'), 'secret');
  symlinkSync(outside, join(cwd, 'outside'));
  symlinkSync(join(outside, 'secret.txt'), join(cwd, 'secret.txt'));
  symlinkSync('.brelk', join(cwd, 'state'));
  write('.brelk/workspace.json', '{}');
  write('notes.exe', 'MZ');
  await expect(citation.resolve(session, [{ path, ...whole }])).rejects.toThrow(message);
});

test('a conversation sees only the assets of its plan and the results published in it', async () => {
  mkdirSync(join(cwd, 'assets'));
  write('assets/norm.md', '# Norm');
  await citation.resolve(session, [{ path: 'norm.md', assetId: 'norms', ...whole }]);
  mkdirSync(join(cwd, '.brelk/spatial-results/a1'), { recursive: true });
  write('.brelk/spatial-results/a1/manifest.json', '{}');
  write('zones.geojson', '{}');
  const result = {
    analysisId: 'a1',
    operation: 'buffer',
    inputs: [],
    counts: { input: 3, output: 2, unmatched: 1, invalidGeometry: 0, emptyGeometry: 0 },
    output: { relativePath: 'zones.geojson', sha256: sha256File(join(cwd, 'zones.geojson')) },
  } as unknown as SpatialAnalysisResult;
  const citations = await citation.registerSpatialResult(session, result);
  const titles = async (viewer: CitationSession) => (await citation.list(viewer)).sources.map(({ title }) => title);
  expect(await titles(session)).toEqual(['norm.md', '空间分析 · buffer']);
  const { preview } = await citation.detail(session, String(citations.evidence[0]?.evidenceId));
  expect(preview).toMatchObject({ kind: 'table', table: { rows: expect.arrayContaining([['未匹配', 1]]) } });

  const other = { ...session, resolvedSessionPlan: { assets: [] } };
  expect(await titles(other)).toEqual([]);
  const details = { kind: 'brelk-spatial-analysis', citations };
  const message = { role: 'toolResult', toolName: 'brelk_spatial_analyze', isError: false, details };
  expect(await titles({ ...other, entries: [{ message }] })).toEqual(['空间分析 · buffer']);

  write('zones.geojson', '{ }');
  await expect(citation.registerSpatialResult(session, result)).rejects.toThrow('Spatial result has changed.');
});

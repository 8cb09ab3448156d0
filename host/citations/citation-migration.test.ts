/*
 * Writes small registries into a temporary workspace, plans their migration and compares the plan
 * with the files on the disk. The first test covers resources in different states, then feeds the
 * result back into verifyCitationFile and into a second migration. The second test damages one
 * member of a small registry per case and expects a rejection with the matching message.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { sha256 } from '../../node/sha256.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { verifyCitationFile } from './citation-files.ts';
import { planCitationMigration } from './citation-migration.ts';

let cwd: string;
beforeEach(() => {
  cwd = temporaryFolder();
});

function write(path: string, content: string | object): void {
  mkdirSync(dirname(join(cwd, path)), { recursive: true });
  writeFileSync(join(cwd, path), typeof content === 'string' ? content : JSON.stringify(content));
}

/**
 * The digest is that of the id itself, so a file verifies when its content is its resource id:
 * "same" in same.txt does, "other" in changed.txt doesn't.
 */
const resource = (resourceId: string, relativePath: string, scope = 'artifact') => ({
  resourceId,
  workId: 'w',
  scope,
  relativePath,
  mimeType: 'text/plain',
  sha256: sha256(resourceId),
});

/**
 * Two occurrences share l1, and none names l2, which must still end up as evidence under its own
 * id.
 */
const earlier = () => ({
  protocol: 're-zuriziza',
  version: '2.0',
  schemaVersion: 1,
  sessionId: 'old',
  generatedAt: '2025-01-02T03:04:05.000Z',
  works: [{ workId: 'w', title: 'Counts', author: ['Li'], issuer: '' }],
  resources: [
    resource('same', 'same.txt'),
    resource('changed', 'changed.txt'),
    resource('gone', 'gone.txt'),
    resource('norm', 'norms/4/norm.txt', 'knowledge'),
    resource('elsewhere', 'drive/counts.txt'),
    resource('unnamed', 'manuals/5.txt', 'knowledge'),
    resource('loose', 'handbook.txt', 'knowledge'),
  ],
  locators: [
    { locatorId: 'l1', resourceId: 'same', page: 3, clause: '4.2', table: 'T1', quote: 'Ten cars' },
    { locatorId: 'l2', resourceId: 'gone' },
    { locatorId: 'l3', resourceId: 'norm', section: '4' },
  ],
  occurrences: [
    { occurrenceId: 'o1', locatorId: 'l1' },
    { occurrenceId: 'o2', locatorId: 'l1' },
    { occurrenceId: 'o3', locatorId: 'l3' },
  ],
  provenance: [],
});

test('every item of evidence keeps its id and its place, and a lost file counts again once it is back', async () => {
  write('.brelk/citations.json', earlier());
  // The first folder of a knowledge path is an asset id, so norms/4/norm.txt is looked up as
  // knowledge/4/norm.txt. There is no asset "manuals", which leaves the resource "unnamed"
  // missing.
  write('.brelk/resolved-session-plan.json', {
    assets: [{ id: 'norms', kind: 'knowledge', path: join(cwd, 'knowledge') }],
  });
  write('knowledge/4/norm.txt', 'norm');
  write('same.txt', 'same');
  write('changed.txt', 'other');
  const drive = temporaryFolder();
  // This content matches the recorded digest, so the status "missing" comes from the link and not
  // from different bytes.
  writeFileSync(join(drive, 'counts.txt'), 'elsewhere');
  symlinkSync(drive, join(cwd, 'drive'));
  const { registry, files } = (await planCitationMigration(cwd)) ?? {};
  expect(files?.map(({ status }) => status)).toEqual([
    'verified',
    'content-changed',
    'missing',
    'verified',
    'missing',
    'missing',
    'missing',
  ]);
  // l1 has a clause and a table but no section of its own; the two are joined into one.
  const locator = { kind: 'document', page: 3, section: '4.2 · T1' };
  expect(registry).toMatchObject({
    sessionId: 'old',
    sources: [
      { title: 'Counts', metadata: { author: ['Li'] }, acquiredAt: '2025-01-02T03:04:05.000Z' },
      {},
      {},
      {},
      {},
      {},
      {},
    ],
    evidence: [
      { evidenceId: 'o1', locator, contentKind: 'summary', text: 'Ten cars' },
      { evidenceId: 'o2', locator },
      { evidenceId: 'o3', locator: { kind: 'document', section: '4' }, contentKind: 'source-only' },
      { evidenceId: 'l2', locator: { kind: 'source' } },
    ],
  });

  // Sources keep the order of the resources, so index 2 is "gone".
  const gone = registry?.sources[2];
  if (!gone) throw new Error('The lost file has no source');
  const scope = { cwd, resolvedSessionPlan: { assets: [] } };
  await expect(verifyCitationFile(scope, gone)).rejects.toMatchObject({ code: 'ENOENT' });
  write('gone.txt', 'gone');
  expect((await verifyCitationFile(scope, gone)).resolved).toBe(join(cwd, 'gone.txt'));
  write('.brelk/citations.json', registry ?? {});
  expect(await planCitationMigration(cwd)).toBeUndefined();
});

test.each([
  [{ provenance: undefined }, 'Unsupported registry'],
  [{ works: [] }, 'Invalid resource: same'],
  [{ resources: [resource('same', '../same.txt')] }, 'Citation path or scope is invalid: same'],
  [{ occurrences: [{ occurrenceId: 'o', locatorId: 'l9' }] }, 'Dangling occurrence: o'],
  [{ sessionId: '' }, 'citations.json: Unsupported or incomplete Citation registry'],
])('a registry with %j is never converted in part', async (change, message) => {
  // With one resource and no locators, the change is the sole reason for a failure. The absent
  // same.txt is none, because a missing file is only a status. JSON leaves out undefined members,
  // so the first case has no provenance at all.
  write('.brelk/citations.json', {
    ...earlier(),
    resources: [resource('same', 'same.txt')],
    locators: [],
    occurrences: [],
    ...change,
  });
  await expect(planCitationMigration(cwd)).rejects.toThrow(message);
});

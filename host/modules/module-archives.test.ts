/*
 * Tests previews and installations with real ZIP files in a temporary folder. `zip` has Python
 * write an archive, `inspectArchive` previews it and `installArchive` unpacks the choice. The
 * tests share the module folder, the `ModuleArchives` object and the clock, and they depend on
 * their order: the second expects the modules that the first has installed. They need `python3` on
 * the path.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { ARCHIVE_IMPORT_TTL_MS, type KnownModules, ModuleArchives } from './module-archives.ts';

const root = temporaryFolder();
const modulesDir = join(root, 'modules');
mkdirSync(modulesDir);
/**
 * The clock of `archives`, in milliseconds. It stands still until a test moves it, so expiry needs
 * no waiting.
 */
let time = 0;
const archives = new ModuleArchives(modulesDir, () => time);

/**
 * Python's `zipfile` also writes archives that must be refused, with duplicate names or paths that
 * contain "..". The mode goes into the upper 16 bits of the attributes, where `ArchiveReview`
 * looks for the file type.
 */
const WRITE_ZIP = `
import json, sys, zipfile
with zipfile.ZipFile(sys.argv[1], 'w', zipfile.ZIP_DEFLATED) as archive:
    for name, content, mode in json.load(sys.stdin):
        entry = zipfile.ZipInfo(name)
        entry.external_attr = mode << 16
        archive.writestr(entry, content, zipfile.ZIP_DEFLATED)
`;

function known(reservedIds: string[] = [], enabledIds: string[] = []): KnownModules {
  return { reservedIds: new Set(reservedIds), enabledIds: new Set(enabledIds) };
}

type ZipEntry = [name: string, content: string, mode?: number];

/**
 * Each call overwrites the same file, but earlier previews have their own copies. The upper-case
 * extension shows that the check ignores case.
 */
function zip(...entries: ZipEntry[]): string {
  const file = join(root, 'modules.ZIP');
  const input = JSON.stringify(entries.map(([name, content, mode = 0o100644]) => [name, content, mode]));
  // `-W ignore` silences Python's warning about duplicate names.
  execFileSync('python3', ['-W', 'ignore', '-c', WRITE_ZIP, file], { input });
  return file;
}

function manifest(id: string, changes: object = {}): ZipEntry {
  const members = {
    manifestVersion: 2,
    id,
    name: id,
    version: '1',
    type: 'module',
    platformVersion: '>=3',
    ...changes,
  };
  // `members` comes last, so `changes` can replace the empty dependencies too.
  return [`${id}/1/manifest.json`, JSON.stringify({ dependencies: [], ...members })];
}

test('a preview describes each package, and only the chosen ones are installed', async () => {
  // README.md lies in no package folder and is passed over. The folder `renamed` contains the
  // manifest of `other`, which makes that package invalid without affecting the rest.
  const archive = zip(
    manifest('roads', { entrypoints: { skills: ['a.md'] } }),
    ['roads/1/a.md', '# A'],
    ['roads/1/.DS_Store', 'left behind'],
    manifest('maps'),
    manifest('core'),
    ['renamed/1/manifest.json', manifest('other')[1]],
    ['README.md', 'for people'],
  );
  const { importId, modules } = await archives.inspectArchive(archive, known(['core']));
  expect(modules.map(({ id, status, skills, message }) => [id, status, skills, message])).toEqual([
    ['roads', 'ready', 1, undefined],
    ['maps', 'ready', 0, undefined],
    ['core', 'conflict', 0, 'Module id conflicts with an existing built-in or external module: core'],
    ['renamed', 'invalid', 0, 'Archive path must match manifest: renamed/1'],
  ]);
  // A choice that is refused doesn't use up the preview, so the same id still works below.
  await expect(archives.installArchive(importId, [{ id: 'core', version: '1' }])).rejects.toThrow(
    'Module is not available for installation: core@1',
  );
  const selection = [{ id: 'roads', version: '1' }];
  expect(await archives.installArchive(importId, selection)).toMatchObject([{ id: 'roads', name: 'roads' }]);
  expect(readdirSync(join(modulesDir, 'roads', '1'))).toEqual(['a.md', 'manifest.json']);
  expect(existsSync(join(modulesDir, 'maps'))).toBe(false);

  const statusOf = async (file: string, ids: KnownModules) =>
    (await archives.inspectArchive(file, ids)).modules[0]?.status;
  // Once `roads` is enabled, its existing folder is enough for this status. Without that, as
  // below, the same size makes it ready again.
  expect(await statusOf(archive, known([], ['roads']))).toBe('installed');
  // The host may have ended before the user was asked whether the module may run.
  const again = await archives.inspectArchive(archive, known());
  const both = ['roads', 'maps'].map((id) => ({ id, version: '1' }));
  const results = await archives.installArchive(again.importId, both);
  expect(results.map(({ id, isNew }) => [id, isNew])).toEqual([
    ['roads', false],
    ['maps', true],
  ]);
  // The manifest loses 34 bytes with its entry points and a.md gains 6, so the package is 28 bytes
  // smaller than the installed one and isn't taken for the same.
  const changed = zip(manifest('roads'), ['roads/1/a.md', '# Another']);
  expect(await statusOf(changed, known())).toBe('installed');
});

test('either all chosen packages are installed or none, and a preview works only once and for a limited time', async () => {
  // A preview reads only manifests, so the missing skill comes to light after unpacking.
  const archive = zip(manifest('good'), manifest('bad', { entrypoints: { skills: ['missing.md'] } }));
  const selections = ['good', 'bad'].map((id) => ({ id, version: '1' }));
  const { importId } = await archives.inspectArchive(archive, known());
  await expect(archives.installArchive(importId, selections)).rejects.toThrow('Skill is missing: missing.md');
  // `good` is absent although nothing is wrong with it. The other two modules come from the first
  // test.
  expect(readdirSync(modulesDir).sort()).toEqual(['.imports', 'maps', 'roads']);
  const expired = 'Module archive preview has expired. Drop the archive again.';
  await expect(archives.installArchive(importId, selections)).rejects.toThrow(expired);

  const { importId: next } = await archives.inspectArchive(archive, known());
  // Moves the clock exactly to the end of the period, at which the preview already counts as
  // expired.
  time += ARCHIVE_IMPORT_TTL_MS;
  await expect(archives.installArchive(next, selections.slice(0, 1))).rejects.toThrow(expired);
  // The copies of the two previews that the first test left unused have expired as well.
  expect(readdirSync(join(modulesDir, '.imports'))).toEqual([]);
});

test("a package with a file that was damaged in transit isn't installed", async () => {
  const archive = zip(manifest('damaged'), ['damaged/1/data.csv', 'flow,1204']);
  // The checksum is stored before the content and again in the directory at the end of the
  // archive. The reader takes it from the directory, hence `lastIndexOf`.
  const bytes = readFileSync(archive);
  const checksum = Buffer.alloc(4);
  checksum.writeUInt32LE(crc32('flow,1204'));
  // This has the same effect as changing the content and keeping the checksum.
  bytes.writeUInt32LE(0, bytes.lastIndexOf(checksum));
  writeFileSync(archive, bytes);
  // This succeeds, because the content of data.csv isn't read for a preview.
  const { importId } = await archives.inspectArchive(archive, known());
  const selection = [{ id: 'damaged', version: '1' }];
  await expect(archives.installArchive(importId, selection)).rejects.toThrow('is damaged: damaged/1/data.csv');
  expect(existsSync(join(modulesDir, 'damaged'))).toBe(false);
});

// Each row has a part of the expected message and the entries that cause it. A million equal
// characters shrink to roughly a thousandth, far beyond the permitted ratio of 200.
test.each<[string, ZipEntry[]]>([
  ['compression ratio is too high: a/1/zeros', [['a/1/zeros', '0'.repeat(1_000_000)]]],
  ['invalid relative path: a/1/../../../x', [['a/1/../../../x', '']]],
  ['cannot be symbolic links: a/1/link', [['a/1/link', '/etc', 0o120777]]],
  [
    'Duplicate ZIP entry: a/1/x',
    [
      ['a/1/x', ''],
      ['a/1/x', ''],
    ],
  ],
  ['No Module packages found', [['manifest.json', '{}']]],
])('an archive is refused before anything is unpacked: %s', async (message, entries) => {
  await expect(archives.inspectArchive(zip(...entries), known())).rejects.toThrow(message);
  // The copy of a refused archive is deleted at once.
  expect(readdirSync(join(modulesDir, '.imports'))).toEqual([]);
});

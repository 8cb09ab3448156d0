/*
 * Checks which programs and data files are accepted for use, with real files in one temporary
 * folder that the tests share. Before each test the interpreter, a file outside the resources and
 * the manifest are restored, so a test may damage them. The cases then change one thing at a time
 * and expect the message that belongs to it.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { type AssetModule, AssetResolver } from '../asset-resolver.ts';
import { sha256File, verifyChecksumFile } from './asset-integrity.ts';
import { resolveFfmpegExecutables, resolvePiExecutable, resolvePythonExecutable } from './runtime-resolver.ts';

const root = temporaryFolder();

const resources = join(root, 'resources');
const python = join(resources, 'bin', 'python');
const packaged = { environment: {}, resourcesDir: resources, isDesktop: true };
let manifest: Record<string, unknown>;

function write(path: string, text: string): string {
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, text);
  return path;
}

/**
 * Changes replace whole top-level entries, so a case that alters one member of `python` must
 * spread the rest. An entry set to undefined vanishes from the JSON.
 */
function writeManifest(changes: Record<string, unknown> = {}): void {
  write(join(resources, 'runtime-manifest.json'), JSON.stringify({ ...manifest, ...changes }));
}

beforeEach(() => {
  write(python, 'an interpreter');
  write(join(root, 'outside'), 'another program');
  // The digest is in capitals and must still be accepted.
  manifest = {
    manifestVersion: 1,
    product: { name: 'Orbanquel Agent' },
    agentHost: { path: 'host', protocolVersion: 2 },
    python: { path: 'bin/python', sha256: sha256File(python).toUpperCase(), version: '3.12.1' },
  };
});

test('a packaged build runs only what its manifest vouches for', () => {
  const entry = manifest.python as { sha256: string };
  // The file exists and its digest is right, so its place is the only reason to refuse it.
  const outside = { path: '../outside', sha256: sha256File(join(root, 'outside')) };
  const resolvePython = () => resolvePythonExecutable({ ...packaged, appRoot: root });
  writeManifest();
  expect(resolvePython()).toEqual({ command: python, args: [], version: '3.12.1' });
  for (const [changes, message] of [
    [{ manifestVersion: '1' }, 'Unsupported runtime manifest version: 1'],
    [{ agentHost: { protocolVersion: 1 } }, 'Agent Host protocol mismatch: 1'],
    [{ python: undefined }, 'Python runtime path must be relative'],
    [{ python: { ...entry, path: python } }, 'Python runtime path must be relative'],
    [{ python: outside }, 'Python runtime path escapes resources'],
    [{ python: { ...entry, path: 'bin' } }, 'Python runtime is missing'],
    [{ python: { path: 'bin/python' } }, 'Python runtime checksum mismatch'],
  ] as const) {
    writeManifest(changes);
    expect(resolvePython).toThrow(message);
  }
  // The valid manifest comes back first, so that the mismatch can only stem from the changed
  // interpreter.
  writeManifest();
  write(python, 'a changed interpreter');
  expect(resolvePython).toThrow('Python runtime checksum mismatch');
});

test('what a person names comes before everything else, half a pair counts for nothing', () => {
  writeManifest();
  const options = { ...packaged, appRoot: root };
  expect(resolvePiExecutable({ ...options, environment: { BRELK_PI_COMMAND: 'my-pi' } }).command).toBe('my-pi');
  expect(resolvePiExecutable({ ...options, environment: { BRELK_PI_ENTRYPOINT: '/pi.js' } })).toEqual({
    command: process.execPath,
    args: ['/pi.js'],
  });
  // Only one of the two programs is named, so the search goes on to the manifest, which lists
  // neither. The message therefore speaks of the packaged runtime.
  expect(() => resolveFfmpegExecutables({ ...packaged, environment: { BRELK_FFMPEG_COMMAND: 'f' } })).toThrow(
    'Packaged runtime is missing ffmpeg/ffprobe entries',
  );
});

test('an asset is given only when the files that its list names are untouched', async () => {
  const packageRoot = join(root, 'module');
  const data = write(join(packageRoot, 'data', 'a b.csv'), 'data');
  // The list mixes what checksum tools write: a star before the name, a name with a space, a
  // Windows line end and an empty line.
  const list = write(join(packageRoot, 'data', 'SHA256SUMS'), `${sha256File(data)} *a b.csv\r\n\n`);
  const asset = { id: 'data:a', kind: 'data', path: 'data', integrityFile: 'data/SHA256SUMS' };
  const module = (id: string, ...assets: object[]) =>
    ({ manifest: { id, version: '1.0.0', contributes: { assets } }, packageRoot, origin: 'builtin' }) as AssetModule;
  const optional = { id: 'data:b', kind: 'data', path: 'nowhere', required: false };
  // Both modules offer `data:a`. The first one keeps the id, and the second is recorded in
  // `errors` instead of thrown. The missing required asset fails only when it is resolved.
  const registry = {
    enabled: () => [module('m', asset, optional, { ...optional, id: 'data:c', required: true }), module('n', asset)],
  };
  const assets = new AssetResolver(registry);
  expect(assets.errors).toEqual(['Duplicate asset id: data:a']);
  expect(await assets.resolve('data:a')).toMatchObject({ moduleId: 'm', resolvedPath: join(packageRoot, 'data') });
  expect([await assets.resolve('data:b'), await assets.resolve('unknown')]).toEqual([undefined, undefined]);
  await expect(assets.resolve('data:c')).rejects.toThrow('Required asset is missing: data:c');

  // A person's own copy is held against the list that lies in it.
  const copy = join(root, 'copy');
  // The copy differs from the packaged data and has no list yet. The first failure shows that the
  // package's own list doesn't stand in for it.
  write(join(copy, 'a b.csv'), 'changed');
  assets.reload(registry, new Map([['data:a', copy]]));
  await expect(assets.resolve('data:a')).rejects.toThrow('Asset integrity file is missing: data:a');
  // This is the digest of the packaged data, which the changed copy can't match.
  write(join(copy, 'SHA256SUMS'), `${sha256File(data)}  a b.csv\n`);
  await expect(assets.resolve('data:a')).rejects.toThrow('Asset integrity mismatch: a b.csv');

  // A list with only white space counts as empty, and a space before the digest spoils an entry.
  // The last target exists with the right digest, but lies two folders above the data.
  for (const [text, message] of [
    [' \n', 'Asset integrity file is empty'],
    [` ${sha256File(data)}  a b.csv`, 'Invalid asset integrity entry'],
    [
      `${sha256File(join(root, 'outside'))}  ../../outside`,
      'Asset integrity target is missing or unsafe: ../../outside',
    ],
  ] as const) {
    write(list, text);
    await expect(verifyChecksumFile(join(packageRoot, 'data'), list)).rejects.toThrow(message);
  }
});

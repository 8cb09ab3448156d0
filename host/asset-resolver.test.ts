import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256File, verifyChecksumFile } from '../node/asset-integrity.ts';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { type AssetModule, AssetResolver } from './asset-resolver.ts';

const root = temporaryFolder();

function write(path: string, text: string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

test('an asset is available only if the files on its checksum list are untouched', async () => {
  const packageRoot = join(root, 'module');
  const data = write(join(packageRoot, 'data', 'a b.csv'), 'data');
  const list = write(join(packageRoot, 'data', 'SHA256SUMS'), `${sha256File(data)} *a b.csv\r\n\n`);
  const asset = { id: 'data:a', kind: 'data', path: 'data', integrityFile: 'data/SHA256SUMS' };
  const module = (id: string, ...assets: object[]) =>
    ({ manifest: { id, version: '1.0.0', contributes: { assets } }, packageRoot, origin: 'builtin' }) as AssetModule;
  const optional = { id: 'data:b', kind: 'data', path: 'nowhere', required: false };
  const registry = {
    enabled: () => [module('m', asset, optional, { ...optional, id: 'data:c', required: true }), module('n', asset)],
  };
  const assets = new AssetResolver(registry);
  expect(assets.errors).toEqual(['Duplicate asset id: data:a (m, n)']);
  expect(await assets.resolve('data:a')).toMatchObject({ moduleId: 'm', resolvedPath: join(packageRoot, 'data') });
  expect([await assets.resolve('data:b'), await assets.resolve('unknown')]).toEqual([undefined, undefined]);
  await expect(assets.resolve('data:c')).rejects.toThrow('Required asset is missing: data:c');

  // A user's own copy is checked against the list that it contains.
  const copy = join(root, 'copy');
  write(join(copy, 'a b.csv'), 'changed');
  assets.reload(registry, new Map([['data:a', copy]]));
  await expect(assets.resolve('data:a')).rejects.toThrow('Asset integrity file is missing: data:a');
  write(join(copy, 'SHA256SUMS'), `${sha256File(data)}  a b.csv\n`);
  await expect(assets.resolve('data:a')).rejects.toThrow('Asset integrity mismatch: a b.csv');

  for (const [text, message] of [
    [' \n', 'Asset integrity file is empty'],
    [` ${sha256File(data)}  a b.csv`, 'Invalid asset integrity entry'],
    [
      `${sha256File(write(join(root, 'outside'), 'another file'))}  ../../outside`,
      'Asset integrity target is missing or unsafe: ../../outside',
    ],
  ] as const) {
    write(list, text);
    await expect(verifyChecksumFile(join(packageRoot, 'data'), list)).rejects.toThrow(message);
  }
});

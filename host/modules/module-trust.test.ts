import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { ModuleTrustRequest } from '../../contracts/module-trust.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { ensureSessionModuleTrust, ModuleTrustStore } from './module-trust.ts';

const root = temporaryFolder();
const file = join(root, 'module-trust.json');
const packageRoot = join(root, 'roads');
const manifestPath = join(packageRoot, 'manifest.json');

let asked: ModuleTrustRequest[];
let answer: () => boolean;
const store = new ModuleTrustStore(file, async (request) => {
  asked.push(request);
  return answer();
});
beforeEach(() => {
  asked = [];
  answer = () => true;
});

function declare(changes: object = {}): void {
  const manifest = {
    manifestVersion: 2,
    id: 'roads',
    name: 'Roads',
    version: '1',
    type: 'module',
    platformVersion: '3',
  };
  const entrypoints = { skills: ['b.md'], piExtensions: ['a.mjs'] };
  mkdirSync(packageRoot, { recursive: true });
  for (const name of ['a.mjs', 'b.md', 'c.md']) writeFileSync(join(packageRoot, name), name);
  writeFileSync(manifestPath, JSON.stringify({ ...manifest, dependencies: [], entrypoints, ...changes }));
}

test('the user is asked once about a package, and again only if its declaration has changed', async () => {
  declare();
  await store.ensure([packageRoot, packageRoot]);
  expect(asked).toMatchObject([{ id: 'roads', packageRoot, entrypoints: ['a.mjs', 'b.md'] }]);
  declare({ name: 'Streets' });
  writeFileSync(join(packageRoot, 'a.mjs'), 'edited by the user');
  await store.ensure([packageRoot]);
  expect(asked).toHaveLength(1);

  declare({ entrypoints: { skills: ['b.md', 'c.md'] } });
  answer = () => false;
  await expect(store.ensure([packageRoot])).rejects.toThrow('Module code trust was not accepted: roads@1.');
  // The package changes while its question is shown, so what the user accepts is not what would run.
  answer = () => {
    declare({ version: '2' });
    return true;
  };
  await expect(store.ensure([packageRoot])).rejects.toThrow('Module declaration changed during trust confirmation');
  expect(Object.values(JSON.parse(readFileSync(file, 'utf8')))).toMatchObject([
    { id: 'roads', entry: 'desktop-native' },
  ]);

  store.forget([packageRoot]);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({});
});

test("no plan starts code that its package doesn't declare or that nobody has accepted", async () => {
  declare();
  const planOf = (path: string, changes: object = {}) => {
    const module = {
      id: 'roads',
      version: '1',
      origin: 'builtin',
      packageRoot,
      entrypoints: [{ kind: 'skill', path }],
    };
    return { modules: [{ ...module, ...changes }] } as unknown as ResolvedSessionPlan;
  };
  const plan = planOf(join(packageRoot, 'b.md'));
  const refusals: [ResolvedSessionPlan, string][] = [
    [planOf(join(packageRoot, 'c.md')), 'Undeclared Module entrypoint: roads'],
    [planOf(join(packageRoot, 'b.md'), { id: 'com.orbanquel.cad' }), 'Module identity differs from the session plan'],
    [planOf(join(packageRoot, 'b.md'), { version: '0' }), 'Module version differs from the session plan'],
  ];
  for (const [refused, message] of refusals) {
    await expect(ensureSessionModuleTrust(refused, [], store)).rejects.toThrow(message);
  }
  expect(asked).toEqual([]);
  answer = () => false;
  await expect(ensureSessionModuleTrust(plan, [], store)).rejects.toThrow('Module code trust was not accepted');
  // A package in the application's own folder needs no permission.
  await ensureSessionModuleTrust(plan, [manifestPath], store);
  expect(asked).toHaveLength(1);
});

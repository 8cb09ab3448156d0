/*
 * Tests how plans outlive changes to the packages from which they were made. Each test assembles a
 * plan, moves, updates, damages or removes files on the disk, and verifies the plan again.
 * application loads real packages as built-in ones and installed writes small installed ones; both
 * return an assembler with a new registry. The steps within a test build on each other, so their
 * order matters. The tests share a temporary folder and a workspace, but each uses folder names of
 * its own.
 */
import { appendFileSync, cpSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { parseResolvedSessionPlanStructured } from '../../contracts/session-plan.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { sha256File } from '../../node/asset-integrity.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { AssetResolver } from '../asset-resolver.ts';
import { ModuleRegistry } from './module-registry.ts';
import { SessionAssembler } from './session-assembly.ts';

const root = temporaryFolder();
const workspace = join(root, 'workspace');
// Must exist, because verifying a plan takes the real path of the workspace.
mkdirSync(workspace);

const PACKAGES = ['capabilities/web-bridge', 'capabilities/citation', 'official/urban-rail-vitality', 'official/cli'];

/** Returns an assembler for the real packages, in an application at this place. */
function application(directory: string, ownData?: ReadonlyMap<string, string>): SessionAssembler {
  const sources = PACKAGES.map((path) => ({
    manifestPath: join(directory, 'modules', path, 'manifest.json'),
    origin: 'builtin' as const,
  }));
  const registry = new ModuleRegistry('3.24.0').load(sources);
  // The registry collects faults instead of throwing, so a broken manifest would otherwise only
  // show up later.
  expect(registry.errors).toEqual([]);
  return new SessionAssembler(registry, new AssetResolver(registry, ownData), '3.24.0', {}, {});
}

/** Changes the version and the data, as the next release of the application may do. */
function releaseAnew(module: string): void {
  const [manifest, data] = [join(module, 'manifest.json'), join(module, 'demo', 'data')];
  writeFileSync(manifest, readFileSync(manifest, 'utf8').replace('"version": "1.0.0"', '"version": "2.0.0"'));
  const [sums, changed] = [join(data, 'SHA256SUMS'), join(data, 'demo_poi.csv')];
  // Taken before the change, because the list is updated by finding the old digest in its text.
  const former = sha256File(changed);
  appendFileSync(changed, 'a new point\n');
  writeFileSync(sums, readFileSync(sums, 'utf8').replace(former, sha256File(changed)));
}

test('a plan stays valid wherever the application moves and whatever its version, but only while its files exist and its data is unchanged', async () => {
  const [before, after] = [join(root, 'before'), join(root, 'after')];
  for (const path of PACKAGES) {
    const from = fileURLToPath(new URL(`../../modules/${path}`, import.meta.url));
    cpSync(from, join(before, 'modules', path), { recursive: true });
  }
  const profile = defaultSessionProfile([{ id: 'com.orbanquel.urban-rail-vitality', version: '1.0.0' }]);
  const plan = await application(before).assemble('com.orbanquel.cli', workspace, profile);
  // The profile names one module and the call names cli; the two capabilities come in through
  // assembly.
  expect(plan.modules.map(({ id }) => id.replace('com.orbanquel.', ''))).toEqual([
    'web-bridge',
    'citation',
    'cli',
    'urban-rail-vitality',
  ]);
  expect(parseResolvedSessionPlanStructured(plan).value).toEqual(plan);
  expect(await application(before).verify(plan)).toEqual(plan);

  renameSync(before, after);
  const moved = application(after);
  // Only the paths may differ, so the expected plan is the old one with one directory exchanged
  // for the other in its text.
  expect(await moved.verify(plan)).toEqual(JSON.parse(JSON.stringify(plan).replaceAll(before, after)));
  // root exists but isn't the workspace, so this gets past realpathSync and fails in the
  // comparison.
  await expect(moved.verify(plan, root)).rejects.toMatchObject({ code: 'workspace_mismatch', status: 409 });

  const module = join(after, 'modules', 'official', 'urban-rail-vitality');
  releaseAnew(module);
  const updated = application(after);
  // The plan says 1.0.0 while the package has 2.0.0 and other data, which is accepted for a
  // built-in module.
  const current = await updated.verify(plan);
  expect((await updated.assemble('com.orbanquel.cli', workspace, profile)).profile.modules.selected).toEqual([
    { id: 'com.orbanquel.urban-rail-vitality', version: '2.0.0' },
  ]);
  // This time SHA256SUMS isn't updated, so the data no longer matches its own list.
  appendFileSync(join(module, 'demo', 'data', 'demo_poi.csv'), 'one more\n');
  await expect(moved.verify(plan)).rejects.toMatchObject({
    code: 'asset_integrity_mismatch',
    message: 'Asset integrity mismatch: demo_poi.csv',
  });
  rmSync(join(module, 'skills'), { recursive: true });
  // current already has the paths in "after", so its module isn't moved and verifyModule finds the
  // loss. With plan, moveModule would fail first, without this code. The data is still wrong too,
  // but entry points are checked before assets.
  await expect(moved.verify(current)).rejects.toMatchObject({
    code: 'module_entrypoint_missing',
    status: 409,
    details: [{ moduleId: 'com.orbanquel.urban-rail-vitality' }],
  });
});

test("the user's own data behind a module may change, move and be away", async () => {
  const directory = fileURLToPath(new URL('../..', import.meta.url));
  const [own, moved] = [join(root, 'own'), join(root, 'moved')];
  cpSync(join(directory, 'modules/official/urban-rail-vitality/demo/data'), own, { recursive: true });
  const id = 'data:urban-rail-vitality-demo';
  const profile = defaultSessionProfile([{ id: 'com.orbanquel.urban-rail-vitality', version: '1.0.0' }]);
  const plan = await application(directory, new Map([[id, own]])).assemble('com.orbanquel.cli', workspace, profile);
  expect(plan.assets).toMatchObject([{ id, path: own }]);

  // The copied list isn't updated, yet the data is accepted, because it lies outside the package
  // and is unverified.
  appendFileSync(join(own, 'demo_poi.csv'), 'a new point\n');
  // No replacement is set here, so the path in the plan is used.
  expect((await application(directory).verify(plan)).assets).toMatchObject([{ id, path: own }]);
  renameSync(own, moved);
  const present = await application(directory, new Map([[id, moved]])).verify(plan);
  expect(present).toMatchObject({ assets: [{ id, path: moved }] });
  // With no setting and nothing in the old place, the asset is listed as missing instead of
  // refused.
  expect(await application(directory).verify(plan)).toMatchObject({ assets: [], missing: [id] });
});

/** Installs modules with their data. */
function installed(ids: string[], version: string, place = 'installed', data = 'Station Road, 41'): SessionAssembler {
  const registry = new ModuleRegistry('3.24.0').load(
    ids.map((id) => {
      // The folder is named after the version, as movedPackageRoot expects when it looks for one
      // version beside another.
      const folder = join(root, place, id, version);
      const entrypoints = { prompts: ['PROMPT.md'] };
      const asset = { id: `data:${id}`, kind: 'data', path: 'data', integrityFile: 'data/SHA256SUMS' };
      const contributes = { assets: [{ ...asset, required: true }] };
      // The id is also the type, so "domain" and "module" give one of each.
      const manifest = {
        manifestVersion: 2,
        id,
        name: id,
        version,
        type: id,
        dependencies: [],
        entrypoints,
        contributes,
      };
      // An existing folder is accepted and its files are overwritten, so a second call can change
      // a version in place.
      mkdirSync(join(folder, 'data'), { recursive: true });
      writeFileSync(join(folder, 'PROMPT.md'), 'Plan signals');
      writeFileSync(join(folder, 'manifest.json'), JSON.stringify({ ...manifest, platformVersion: '>=3 <4' }));
      const counts = join(folder, 'data', 'counts.csv');
      writeFileSync(counts, data);
      writeFileSync(join(folder, 'data', 'SHA256SUMS'), `${sha256File(counts)}  counts.csv\n`);
      return { manifestPath: join(folder, 'manifest.json'), origin: 'installed' as const };
    }),
  );
  expect(registry.errors).toEqual([]);
  return new SessionAssembler(registry, new AssetResolver(registry), '3.24.0', {}, {});
}

test('a module that has changed under its version or is damaged is refused until there is a later one', async () => {
  const profile = defaultSessionProfile([{ id: 'module', version: '1.0.0' }]);
  const plan = await installed(['domain', 'module'], '1.0.0', 'data').assemble('domain', workspace, profile);
  // The same version with other data and a matching list: the package is sound in itself, but its
  // list no longer has the planned digest. The domain isn't registered here, yet its folder is
  // still there, which is enough.
  const present = installed(['module'], '1.0.0', 'data', 'Station Road, 42');
  const refusal = (message: RegExp) => ({ code: 'asset_integrity_mismatch', message: expect.stringMatching(message) });
  await expect(present.verify(plan)).rejects.toMatchObject(refusal(/changed under the same version.*remove/));
  // Now the data doesn't even match its own list, so no usable version is left and the message
  // speaks of damage.
  appendFileSync(join(root, 'data/module/1.0.0/data/counts.csv'), 'x');
  await expect(present.verify(plan)).rejects.toMatchObject(refusal(/is damaged.*remove/));
  // 1.0.0 is still broken, but 1.1.0 takes its place.
  const { modules } = await installed(['module'], '1.1.0', 'data').verify(plan);
  expect(modules.map(({ id, version }) => `${id} ${version}`)).toEqual(['domain 1.0.0', 'module 1.1.0']);
});

test('a conversation goes on without a removed module, but not without its domain until a later version is there', async () => {
  const profile = defaultSessionProfile([{ id: 'module', version: '1.0.0' }]);
  const plan = await installed(['domain', 'module'], '1.0.0').assemble('domain', workspace, profile);
  renameSync(join(root, 'installed'), join(root, 'renamed'));
  // Only 2.0.0 is registered, so 1.0.0 must be found in the folder beside it, and it is preferred
  // to the later version.
  const moved = await installed(['domain', 'module'], '2.0.0', 'renamed').verify(plan);
  expect(moved).toEqual(JSON.parse(JSON.stringify(plan).replaceAll(join(root, 'installed'), join(root, 'renamed'))));
  renameSync(join(root, 'renamed'), join(root, 'installed'));
  rmSync(join(root, 'installed', 'module'), { recursive: true });
  // Only the module is listed, not its asset as well.
  expect(await installed([], '').verify(plan)).toMatchObject({ modules: [{ id: 'domain' }], missing: ['module'] });
  rmSync(join(root, 'installed', 'domain'), { recursive: true });
  await expect(installed([], '').verify(plan)).rejects.toThrow('Install this version or a later one');
  // 0.9.0 is older than the planned 1.0.0, so it can't take its place.
  await expect(installed(['domain'], '0.9.0').verify(plan)).rejects.toMatchObject({ code: 'module_version_missing' });
  const later = await installed(['domain'], '1.1.0').verify(plan);
  expect(later.modules).toMatchObject([{ id: 'domain', version: '1.1.0', entrypoints: [{ kind: 'prompt' }] }]);
});

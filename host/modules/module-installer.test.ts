import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { ModulePlatform } from './module-platform.ts';

let root: string;
beforeEach(() => {
  root = temporaryFolder();
});

const modulesDir = () => join(root, 'modules');
/** Returns everything in the modules folder, including work in progress. */
const installedPaths = () => readdirSync(modulesDir(), { recursive: true }).map(String).sort();

/** Writes a package with a skill and returns its folder. */
function writePackage(id: string, changes: object = {}, folder = join(root, 'packages', id)): string {
  const manifest = {
    manifestVersion: 2,
    id,
    name: id,
    version: '1.0.0',
    type: 'module',
    platformVersion: '>=3 <4',
    dependencies: [],
    entrypoints: { skills: ['SKILL.md'] },
    ...changes,
  };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, 'SKILL.md'), '# Skill\n');
  return folder;
}

function startPlatform(enabledModuleIds: string[] = []): ModulePlatform {
  const domain = writePackage('core', { type: 'domain', entrypoints: { prompts: ['SKILL.md'] } });
  return new ModulePlatform({
    platformVersion: '3.24.0',
    modulesDir: modulesDir(),
    builtinModules: [{ manifestPath: join(domain, 'manifest.json'), origin: 'builtin' }],
    externalModules: [],
    assetOverrides: new Map(),
    enabledModuleIds,
    saveEnabledModuleIds: () => true,
    pi: {},
    python: {},
  });
}

test('a version is installed once, complete and as it was checked', async () => {
  const { installer } = startPlatform();
  const source = writePackage('roads');
  mkdirSync(join(source, '__pycache__'));
  expect(await installer.install(source)).toMatchObject({ id: 'roads', path: join(modulesDir(), 'roads', '1.0.0') });
  const paths = ['roads', 'roads/1.0.0', 'roads/1.0.0/SKILL.md', 'roads/1.0.0/manifest.json'];
  expect(installedPaths()).toEqual(paths);
  expect(await installer.install(source)).toMatchObject({ id: 'roads', isNew: false });

  writeFileSync(join(source, 'SKILL.md'), '# Another skill\n');
  const linked = writePackage('linked');
  symlinkSync('/etc', join(linked, 'etc'));
  const refusals: [string, string][] = [
    [source, 'Module version is already installed: roads@1.0.0'],
    [writePackage('escaping', { version: '../other/1.0.0' }), 'Invalid module id: escaping'],
    [writePackage('outside', { entrypoints: { skills: ['../roads/SKILL.md'] } }), 'Skill escapes the module package'],
    [linked, 'Module packages cannot contain symbolic links: etc'],
  ];
  for (const [path, message] of refusals) await expect(installer.install(path)).rejects.toThrow(message);
  expect(installedPaths()).toEqual(paths);
});

test("a damaged module doesn't affect others and can be removed", async () => {
  const { installer } = startPlatform();
  await installer.install(writePackage('roads'));
  await installer.install(writePackage('broken'));
  writeFileSync(join(modulesDir(), 'broken', '1.0.0', 'manifest.json'), '{"manifestVersion": 2');

  const platform = startPlatform(['roads', 'broken']);
  const { registry } = platform;
  expect(registry.enabled().map(({ manifest }) => manifest.id)).toEqual(['core', 'roads']);
  expect(registry.errors).toMatchObject([{ moduleId: 'broken', message: expect.stringContaining('JSON') }]);
  const profile = defaultSessionProfile([{ id: 'roads', version: '1.0.0' }]);
  const { modules } = await platform.sessionAssemblerForProfile(profile).assemble('core', root, profile);
  expect(modules.map(({ id }) => id)).toEqual(['core', 'roads']);

  platform.installer.uninstall('broken', registry);
  expect(platform.reloadModules().errors).toEqual([]);
  expect(readdirSync(modulesDir())).toEqual(['roads']);
});

test('a module stays while an enabled one needs it, and only the newest of its versions is offered', async () => {
  const { installer } = startPlatform();
  await installer.install(writePackage('roads', { dependencies: ['maps'] }));
  for (const version of ['1.9.0', '1.10.0']) await installer.install(writePackage('maps', { version }));
  const platform = startPlatform(['roads']);
  const { registry } = platform;
  expect(registry.get('maps')).toMatchObject({ enabled: true, manifest: { version: '1.10.0' } });
  expect(() => platform.installer.uninstall('maps', registry)).toThrow('Module maps is required by roads');
  expect(() => platform.setModuleEnabled('maps', false)).toThrow('Module maps is required by enabled Module roads');
  expect(() => platform.setModuleEnabled('core', false)).toThrow('Only installed modules can be enabled or disabled');

  const older = defaultSessionProfile([{ id: 'maps', version: '1.9.0' }]);
  expect(() => platform.sessionAssemblerForProfile(older)).toThrow(
    'Selected Module is not enabled for new tasks: maps',
  );
  platform.setModuleEnabled('maps', true);
  const { modules } = await platform.sessionAssemblerForProfile(older).assemble('core', root, older);
  expect(modules).toMatchObject([{ id: 'core' }, { id: 'maps', version: '1.9.0' }]);
});

test("packages of the old layout move one by one, and one that can't be moved stays where it was", () => {
  const { installer } = startPlatform();
  writePackage('roads', { manifestVersion: 1, type: 'old' }, join(modulesDir(), 'roads'));
  writePackage('unsafe', { version: '../roads' }, join(modulesDir(), 'unsafe'));
  // The state in which a host leaves its folder if it is killed in the middle of a move.
  cpSync(writePackage('left'), join(modulesDir(), '.migrating-1'), { recursive: true });
  mkdirSync(join(modulesDir(), 'left'));

  expect(() => installer.migrateLegacyPackages()).toThrow('Legacy module directory is invalid: unsafe');
  expect(installer.catalog(() => {}).map(({ id }) => id)).toEqual(['left', 'roads']);
  expect(JSON.parse(readFileSync(join(modulesDir(), 'roads/1.0.0/manifest.json'), 'utf8'))).toMatchObject({
    manifestVersion: 2,
    type: 'module',
  });
  expect(existsSync(join(modulesDir(), 'unsafe', 'manifest.json'))).toBe(true);
});

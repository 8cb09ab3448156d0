/*
 * Gathers the registered modules, the state of their assets and the known errors into one object
 * for display. platformOverview passes each module to describeModule, which has assetStatus ask
 * the resolver about each declared asset. A fault in an asset ends up in that asset's entry, and
 * faults of loading or selection in the common list, so the rest is still shown.
 */
import { join } from 'node:path';
import type { ModuleAsset } from '../../contracts/module.ts';
import type { ModuleAssetStatus, OverviewModule, PlatformOverview } from '../../contracts/platform-overview.ts';
import type { AppPaths } from '../../node/app-paths.ts';
import { messageOf } from '../../node/failure.ts';
import type { AssetResolver } from '../asset-resolver.ts';
import type { ModuleRecord, ModuleRegistry } from './module-registry.ts';
import { previewSkillFiles } from './skill-previews.ts';

/**
 * Returns everything that people can know about the modules. A broken module is shown with its fault and never hides
 * the others.
 */
export async function platformOverview(
  paths: Pick<AppPaths, 'modulesDir' | 'logsDir'>,
  registry: ModuleRegistry,
  assets: AssetResolver,
  storage: { root: string; scenario: string },
  activeAssetIds: ReadonlySet<string> = new Set(),
  selectionError?: string,
): Promise<PlatformOverview> {
  const modules: OverviewModule[] = [];
  // The modules wait for each other and keep the order of the registry, while the assets within
  // one are resolved together.
  for (const module of registry.modules.values()) modules.push(await describeModule(module, assets, activeAssetIds));
  // An error without a module id gets no moduleId key at all.
  const errors = registry.errors.map(({ moduleId, message }) => ({ ...(moduleId && { moduleId }), message }));
  return {
    storage: {
      ...storage,
      models: join(storage.root, 'models.json'),
      settings: join(storage.root, 'settings.json'),
      modules: paths.modulesDir,
      logs: paths.logsDir,
    },
    modules,
    errors: selectionError ? [...errors, { message: selectionError }] : errors,
  };
}

async function describeModule(
  { manifest, packageRoot, origin, enabled }: ModuleRecord,
  assets: AssetResolver,
  activeAssetIds: ReadonlySet<string>,
): Promise<OverviewModule> {
  const { id, name, version, type, presentation, dependencies, entrypoints, contributes } = manifest;
  const skills = entrypoints?.skills ?? [];
  return {
    id,
    name,
    version,
    type,
    ...(presentation && { presentation }),
    origin,
    removable: origin === 'installed',
    enabled,
    dependencies,
    extensions: entrypoints?.piExtensions?.length ?? 0,
    skills: skills.length,
    nativeRuntimes: contributes?.nativeRuntimes?.length ?? 0,
    skillFiles: previewSkillFiles(packageRoot, skills),
    assets: await Promise.all((contributes?.assets ?? []).map((asset) => assetStatus(asset, assets, activeAssetIds))),
  };
}

async function assetStatus(
  { id, kind }: ModuleAsset,
  assets: AssetResolver,
  activeAssetIds: ReadonlySet<string>,
): Promise<ModuleAssetStatus> {
  // Nothing may be thrown from here, because describeModule uses Promise.all, where one rejection
  // would fail the whole overview. An asset that resolves to undefined is merely not configured;
  // only one that throws carries an error.
  try {
    return { id, kind, configured: (await assets.resolve(id)) !== undefined, active: activeAssetIds.has(id) };
  } catch (error) {
    return { id, kind, configured: false, active: false, error: messageOf(error) };
  }
}

/*
 * Lists the modules that a new conversation can offer, each with whether it would load on this
 * host and whether its assets can be found. Installed versions and selectable built-in modules are
 * first brought into one common shape. Each candidate is then judged by itself, with a trial load
 * in a separate registry and an asset resolver that knows no other module. A failure in either
 * check becomes a value in the entry instead of an error, so one unusable version doesn't hide the
 * others.
 */
import type { ModuleAsset, ModuleManifest } from '../../contracts/module.ts';
import type { SessionOptionAsset, SessionOptionModule, SessionOptions } from '../../contracts/platform-overview.ts';
import { AssetResolver } from '../asset-resolver.ts';
import type { ModulePlatform } from './module-platform.ts';
import { type ModuleRecord, ModuleRegistry, moduleRuntimeCompatible } from './module-registry.ts';
import { newestOf } from './module-versions.ts';

/**
 * The domain of all conversations in the workbench. Its dependencies are part of every conversation and can't be
 * deselected.
 */
const WORKBENCH_ID = 'com.orbanquel.workbench';

interface Candidate {
  manifest: ModuleManifest;
  packageRoot: string;
  origin: 'builtin' | 'installed';
}

/**
 * Returns the modules that can be added to a new conversation: every installed version, and the built-in ones that
 * aren't part of the workbench.
 */
export async function currentSessionOptions(platform: ModulePlatform): Promise<SessionOptions> {
  const { registry, enabledModuleIds, assetOverrides } = platform;
  // Damaged modules are already reported by the registry.
  const installed = platform.installer.catalog(() => {});
  // Holds the manifest objects themselves, so the lookup below is by identity and tells two
  // versions with the same id apart. Built-in candidates don't come from this list and therefore
  // aren't selected by default.
  const newest = new Set(newestOf(installed).map(({ manifest }) => manifest));
  const candidates: Candidate[] = [
    ...installed.map(({ manifest, source }) => ({
      manifest,
      packageRoot: source.packageRoot,
      origin: 'installed' as const,
    })),
    ...selectableBuiltins(registry),
  ];
  const modules: SessionOptionModule[] = [];
  for (const { manifest, packageRoot, origin } of candidates) {
    const { id, name, version, type, presentation, dependencies } = manifest;
    // The runtime check comes first because it needs only the manifest. The trial load is skipped
    // if it fails.
    const compatible = moduleRuntimeCompatible(manifest).compatible && hasDependencies(platform, manifest);
    // Compares only the id, so it holds for all installed versions of a module at once.
    const isEnabled = enabledModuleIds.includes(id);
    // With this candidate as the only enabled module, another version that declares the same asset
    // id can't answer in its place.
    const assets = new AssetResolver({ enabled: () => [{ manifest, packageRoot, origin }] }, assetOverrides);
    modules.push({
      id,
      name,
      version,
      type,
      ...(presentation && { presentation }),
      origin,
      compatible,
      enabledForNewSessions: compatible && (origin === 'builtin' || isEnabled),
      selectedByDefault: compatible && isEnabled && newest.has(manifest),
      dependencies,
      assets: await Promise.all((manifest.contributes?.assets ?? []).map((asset) => describeAsset(asset, assets))),
    });
  }
  return { schemaVersion: 1, modules };
}

function selectableBuiltins(registry: ModuleRegistry): Candidate[] {
  // The set contains records and not ids. This works because both calls ask the same registry.
  const ofWorkbench = new Set(registry.dependencyOrder(WORKBENCH_ID));
  return registry
    .enabled()
    .filter((module) => module.manifest.type !== 'domain' && !ofWorkbench.has(module))
    .flatMap(({ manifest, packageRoot, origin }) => (origin === 'builtin' ? [{ manifest, packageRoot, origin }] : []));
}

/** Whether the module can be loaded without errors, together with the modules that every conversation has. */
function hasDependencies({ registry, installer }: ModulePlatform, { id, version }: ModuleManifest): boolean {
  const always: ModuleRecord[] = [...registry.modules.values()].filter(({ origin }) => origin !== 'installed');
  const provided = new Set(always.map(({ manifest }) => manifest.id));
  try {
    const installed = installer.sourcesForSelectionsWithDependencies([{ id, version }], provided);
    const sources = always.map(({ manifestPath, packageRoot, origin }) => ({ manifestPath, packageRoot, origin }));
    // Loading into a new registry leaves the one in use unchanged. An error in any of the loaded
    // modules counts, even if the candidate itself ends up enabled.
    const trial = new ModuleRegistry(registry.platformVersion).load([...sources, ...installed]);
    return trial.errors.length === 0 && trial.get(id)?.enabled === true;
  } catch {
    // If the sources can't be put together, the module is shown as incompatible.
    return false;
  }
}

async function describeAsset(
  { id, kind, integrityFile }: ModuleAsset,
  assets: AssetResolver,
): Promise<SessionOptionAsset> {
  // An asset that isn't found and one whose resolution fails both give false. The second lookup
  // below tells them apart.
  const isVerified = await assets
    .resolve(id)
    .then(Boolean)
    .catch(() => false);
  // An asset with an integrity file that is found but can't be resolved is configured, yet its
  // integrity is "missing". Without an integrity file, it stays "unverified" even when it
  // resolves.
  return {
    id,
    kind,
    configured: isVerified || isThere(assets, id),
    integrity: integrityFile === undefined ? 'unverified' : isVerified ? 'verified' : 'missing',
  };
}

function isThere(assets: AssetResolver, id: string): boolean {
  try {
    return assets.find(id) !== undefined;
  } catch {
    return false;
  }
}

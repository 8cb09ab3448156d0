import { parseSessionProfileStructured, type SessionProfileV1 } from '../../contracts/session-profile.ts';
import { Failure } from '../../node/failure.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import { AssetResolver } from '../asset-resolver.ts';
import { readManifest } from './manifest-file.ts';
import { ModuleInstaller } from './module-installer.ts';
import {
  type ModuleLoadError,
  ModuleRegistry,
  type ModuleSource,
  missingRuntimeMessage,
  moduleRuntimeCompatible,
} from './module-registry.ts';
import { SessionAssembler, selectedModule } from './session-assembly.ts';

/**
 * The modules of this host, set up once: what conversations can use, and with which data. Damaged installed modules
 * never prevent the host from starting. They become errors in the registry.
 */

export interface ModulePlatformOptions {
  platformVersion: string;
  /** The folder of the modules that the user installed. */
  modulesDir: string;
  builtinModules: readonly ModuleSource[];
  externalModules: readonly ModuleSource[];
  /** Directories that replace assets, by asset id. */
  assetOverrides: ReadonlyMap<string, string>;
  /** The installed modules that new conversations can use. */
  enabledModuleIds: readonly string[];
  /** Returns false if the ids couldn't be saved. */
  saveEnabledModuleIds(moduleIds: string[]): boolean;
  pi: Pick<ResolvedExecutable, 'version'>;
  python: Pick<ResolvedExecutable, 'version'>;
}

export class ModulePlatform {
  readonly installer: ModuleInstaller;
  /** These three always stay the same objects. `reloadModules` changes their content. */
  readonly registry: ModuleRegistry;
  readonly assets: AssetResolver;
  readonly assembler: SessionAssembler;
  enabledModuleIds: readonly string[];
  private readonly options: ModulePlatformOptions;

  constructor(options: ModulePlatformOptions) {
    const { modulesDir, platformVersion, assetOverrides, pi, python } = options;
    this.options = options;
    this.enabledModuleIds = options.enabledModuleIds;
    this.installer = new ModuleInstaller(modulesDir);
    this.registry = new ModuleRegistry(platformVersion);
    this.assets = new AssetResolver(this.registry, assetOverrides);
    this.assembler = new SessionAssembler(this.registry, this.assets, platformVersion, pi, python);
    this.reloadModules();
  }

  get assetOverrides(): ReadonlyMap<string, string> {
    return this.options.assetOverrides;
  }

  /** If two modules have the same id, the first one counts. */
  moduleSources(report?: (error: ModuleLoadError) => void): ModuleSource[] {
    const installed = this.installer.sourcesForEnabledModules(this.enabledModuleIds, report);
    return [...this.options.builtinModules, ...installed, ...this.options.externalModules];
  }

  /** Must be called after every change of the installed or enabled modules. */
  reloadModules(): ModuleRegistry {
    const damaged: ModuleLoadError[] = [];
    this.registry.reload(this.moduleSources((error) => damaged.push(error)));
    const repeatedAssets = this.assets.reload(this.registry).errors;
    const manifestPath = this.options.modulesDir;
    this.registry.errors.push(...damaged, ...repeatedAssets.map((message) => ({ manifestPath, message })));
    return this.registry;
  }

  /** This affects new conversations only. Existing ones keep their plans. */
  setModuleEnabled(moduleId: string, isEnabled: boolean): ModuleRegistry {
    const module = this.registry.get(moduleId);
    if (module?.origin !== 'installed') {
      throw new Failure(`Only installed modules can be enabled or disabled: ${moduleId}`);
    }
    if (isEnabled) {
      const { compatible, missingRuntime } = moduleRuntimeCompatible(module.manifest);
      if (!compatible) throw new Failure(missingRuntimeMessage(moduleId, missingRuntime));
    } else {
      const dependant = this.installer.firstDependant(this.enabledModuleIds, moduleId);
      if (dependant) throw new Failure(`Module ${moduleId} is required by enabled Module ${dependant}`);
    }
    const others = this.enabledModuleIds.filter((id) => id !== moduleId);
    const enabled = [...new Set(isEnabled ? [...others, moduleId] : others)].sort();
    if (!this.options.saveEnabledModuleIds(enabled)) throw new Failure('Unable to save module selection');
    this.enabledModuleIds = enabled;
    return this.reloadModules();
  }

  /**
   * Returns an assembler for one new conversation, with exactly the versions that its profile selects. Throws if any of
   * them, or its data, can't be used.
   */
  sessionAssemblerForProfile(profile: SessionProfileV1): SessionAssembler {
    const { platformVersion, builtinModules, externalModules, assetOverrides, pi, python } = this.options;
    const { ok, diagnostics } = parseSessionProfileStructured(profile);
    if (!ok) throw new Failure(diagnostics.map(({ message }) => message).join('; '));
    const { selected } = profile.modules;
    const provided = new Set([...builtinModules, ...externalModules].map((source) => idOf(source)));
    for (const { id } of selected) {
      if (!provided.has(id) && !this.enabledModuleIds.includes(id)) {
        throw new Failure(`Selected Module is not enabled for new tasks: ${id}`);
      }
    }
    const installed = this.installer.sourcesForSelectionsWithDependencies(selected, provided);
    const registry = new ModuleRegistry(platformVersion).load([...builtinModules, ...installed, ...externalModules]);
    const assets = new AssetResolver(registry, assetOverrides);
    const errors = registry.errors.length > 0 ? registry.errors.map(({ message }) => message) : assets.errors;
    if (errors.length > 0) throw new Failure(errors.join('; '));
    for (const { id, version } of selected) {
      for (const asset of selectedModule(registry, id, version).manifest.contributes?.assets ?? []) {
        if (asset.kind !== 'template' && !assets.find(asset.id)) {
          throw new Failure(`Selected Module asset is not configured: ${asset.id}`);
        }
      }
    }
    return new SessionAssembler(registry, assets, platformVersion, pi, python);
  }
}

/** Reads the file itself, because the registry leaves out unusable modules, whose ids are nevertheless taken. */
function idOf({ manifestPath }: ModuleSource): string {
  return readManifest(manifestPath).id;
}

/** Returns the directories with which the user replaced knowledge or data assets. */
export function assetOverrides(environment: NodeJS.ProcessEnv): Map<string, string> {
  const overrides = new Map<string, string>();
  for (const kind of ['KNOWLEDGE', 'DATA']) {
    const id = environment[`BRELK_${kind}_ASSET_ID`];
    const root = environment[`BRELK_${kind}_ROOT`];
    if (id && root) overrides.set(id, root);
  }
  return overrides;
}

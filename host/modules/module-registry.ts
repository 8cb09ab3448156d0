import { dirname, resolve } from 'node:path';
import { type ContractDiagnostic, diagnosticsMessage } from '../../contracts/diagnostic.ts';
import type { ModuleManifest } from '../../contracts/module.ts';
import { Failure, messageOf } from '../../node/failure.ts';
import { parseManifestFile } from './manifest-file.ts';

/**
 * The modules that conversations can use. Loading never throws: an unusable module becomes an error, and the others are
 * loaded. All dependencies of an enabled module are available.
 */

export type ModuleOrigin = 'builtin' | 'installed' | 'external';

export interface ModuleSource {
  manifestPath: string;
  /** By default, the manifest's directory. */
  packageRoot?: string;
  /** By default, "external". */
  origin?: ModuleOrigin;
  /** The module is disabled only if this is false. */
  enabled?: boolean;
  moduleId?: string;
}

export interface ModuleRecord {
  manifest: ModuleManifest;
  manifestPath: string;
  packageRoot: string;
  enabled: boolean;
  origin: ModuleOrigin;
}

export interface ModuleLoadError {
  manifestPath: string;
  moduleId?: string;
  message: string;
  diagnostics?: ContractDiagnostic[];
}

export class ModuleRegistry {
  /** The modules in the order in which they were loaded. This map and `errors` stay the same objects after a reload. */
  readonly modules = new Map<string, ModuleRecord>();
  readonly errors: ModuleLoadError[] = [];
  readonly platformVersion: string;

  constructor(platformVersion: string) {
    this.platformVersion = platformVersion;
  }

  load(sources: Iterable<ModuleSource>): this {
    for (const source of sources) this.loadSource(source);
    this.disableDependants();
    return this;
  }

  reload(sources: Iterable<ModuleSource>): this {
    this.modules.clear();
    this.errors.length = 0;
    return this.load(sources);
  }

  get(moduleId: string): ModuleRecord | undefined {
    return this.modules.get(moduleId);
  }

  enabled(): ModuleRecord[] {
    return [...this.modules.values()].filter((module) => module.enabled);
  }

  /** Returns the module and all its dependencies. Each one comes after those on which it depends. */
  dependencyOrder(rootId: string): ModuleRecord[] {
    const ordered = new Set<ModuleRecord>();
    const path = new Set<string>();
    const visit = (id: string): void => {
      const module = this.modules.get(id);
      if (module && ordered.has(module)) return;
      if (path.has(id)) throw new Failure(`Module dependency cycle at ${id}`);
      if (!module?.enabled) throw new Failure(`Module is unavailable: ${id}`);
      path.add(id);
      module.manifest.dependencies.forEach(visit);
      path.delete(id);
      ordered.add(module);
    };
    visit(rootId);
    return [...ordered];
  }

  private loadSource(source: ModuleSource): void {
    const manifestPath = resolve(source.manifestPath);
    const manifest = this.readSource(manifestPath);
    if (!manifest) return;
    const { id, version } = manifest;
    const refuse = (message: string) => this.errors.push({ manifestPath, moduleId: id, message });
    if (this.modules.has(id)) {
      refuse(`Duplicate module id: ${id}`);
      return;
    }
    if (!acceptsPlatform(manifest.platformVersion, this.platformVersion)) {
      refuse(`Module ${id} ${version} is incompatible with platform ${this.platformVersion}`);
      return;
    }
    const { compatible, missingRuntime } = moduleRuntimeCompatible(manifest);
    if (!compatible) refuse(missingRuntimeMessage(id, missingRuntime));
    this.modules.set(id, {
      manifest,
      manifestPath,
      packageRoot: resolve(source.packageRoot ?? dirname(manifestPath)),
      enabled: source.enabled !== false && compatible,
      origin: source.origin ?? 'external',
    });
  }

  private readSource(manifestPath: string): ModuleManifest | undefined {
    try {
      const { value, diagnostics } = parseManifestFile(manifestPath);
      if (!value) this.errors.push({ manifestPath, message: diagnosticsMessage(diagnostics), diagnostics });
      return value;
    } catch (error) {
      this.errors.push({ manifestPath, message: messageOf(error) });
      return undefined;
    }
  }

  /** Disabling a module may require disabling others, so this repeats until nothing changes. */
  private disableDependants(): void {
    let hasChanged = true;
    while (hasChanged) {
      hasChanged = false;
      for (const module of this.enabled()) {
        const { id, dependencies } = module.manifest;
        const missing = dependencies.find((dependency) => !this.modules.get(dependency)?.enabled);
        if (missing === undefined) continue;
        module.enabled = false;
        hasChanged = true;
        const message = `Missing or disabled dependency: ${missing}`;
        this.errors.push({ manifestPath: module.manifestPath, moduleId: id, message });
      }
    }
  }
}

/** Only major versions count. A range without limits accepts every platform. */
function acceptsPlatform(range: string, platformVersion: string): boolean {
  const major = Number(platformVersion.split('.', 1)[0] || Number.NaN);
  const lowest = Number(/>=\s*(\d+)/.exec(range)?.[1] ?? Number.NEGATIVE_INFINITY);
  const firstTooHigh = Number(/<\s*(\d+)/.exec(range)?.[1] ?? Number.POSITIVE_INFINITY);
  return Number.isInteger(major) && major >= lowest && major < firstTooHigh;
}

/** Whether the manifest declares all native runtimes that the module needs on this system and processor. */
export function moduleRuntimeCompatible({ contributes }: ModuleManifest): {
  compatible: boolean;
  missingRuntime?: string;
} {
  const declared = hostRuntimes(contributes?.nativeRuntimes).map(({ id }) => id);
  const missingRuntime = contributes?.requiredNativeRuntimes?.find((id) => !declared.includes(id));
  return missingRuntime === undefined ? { compatible: true } : { compatible: false, missingRuntime };
}

/** Returns those for this system and processor. */
export function hostRuntimes<Runtime extends { platform: string; arch: string }>(runtimes: Runtime[] = []): Runtime[] {
  return runtimes.filter(({ platform, arch }) => platform === process.platform && arch === process.arch);
}

export function missingRuntimeMessage(moduleId: string, runtimeId: string | undefined): string {
  return `Module ${moduleId} has no ${hostRuntimeName(runtimeId)}`;
}

export function hostRuntimeName(runtimeId: string | undefined): string {
  return `${runtimeId} runtime for ${process.platform}/${process.arch}`;
}

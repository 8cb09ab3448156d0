import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, realpathSync, rmSync, statSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isDirectoryName, type ModuleManifest } from '../../contracts/module.ts';
import type { SelectedModule } from '../../contracts/session-profile.ts';
import { isFile } from '../../node/asset-integrity.ts';
import { Failure, messageOf } from '../../node/failure.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { migrateLegacyPackages } from './legacy-packages.ts';
import { readManifest } from './manifest-file.ts';
import { ModuleArchives } from './module-archives.ts';
import {
  assertInstallable,
  directoriesIn,
  type InstallationResult,
  installationPath,
  isInstalledCopy,
  isLeftOut,
} from './module-folders.ts';
import type { ModuleLoadError, ModuleRegistry, ModuleSource } from './module-registry.ts';
import { newestOf, versionParts } from './module-versions.ts';
import { ensureNativeRuntimePermissions, validateModulePackage } from './package-validation.ts';

/**
 * Owns the folder of the modules that the user installed: `<id>/<version>/` holds one version, which is there whole or not
 * at all and never changes. Names that begin with "." are work in progress.
 */

export interface ModuleCatalogEntry {
  id: string;
  version: string;
  manifest: ModuleManifest;
  source: ModuleSource & { packageRoot: string };
}

export class ModuleInstaller {
  /** Installs from ZIP archives into the same folder. */
  readonly archives: ModuleArchives;
  private readonly modulesDir: string;

  constructor(modulesDir: string) {
    this.modulesDir = resolve(modulesDir);
    this.archives = new ModuleArchives(this.modulesDir);
  }

  /**
   * Installs the package of a directory, which may also be named by its `manifest.json`. One that is there already, byte for
   * byte, is given as it is: its installation may have ended before the user was asked about it.
   */
  async install(source: string): Promise<InstallationResult> {
    const named = resolve(source);
    if (!existsSync(named)) throw new Failure(`Install source not found: ${source}`);
    const manifestPath = statSync(named).isDirectory() ? join(named, 'manifest.json') : named;
    if (basename(manifestPath) !== 'manifest.json' || !isFile(manifestPath)) {
      throw new Failure('A module source must be a directory containing manifest.json');
    }
    // Copied through a link, the package itself would become one.
    const packageRoot = realpathSync(dirname(manifestPath));
    const manifest = readManifest(manifestPath);
    await validateModulePackage(packageRoot, manifest);
    const { id, name, version } = manifest;
    const path = installationPath(this.modulesDir, manifest);
    if (existsSync(path) && (await isInstalledCopy(packageRoot, path)))
      return { id, name, version, path, isNew: false };
    assertInstallable(this.modulesDir, manifest);

    // Not before there is something to install: a host on a full disk must start and say so.
    mkdirSync(this.modulesDir, { recursive: true, mode: 0o700 });
    const staging = join(this.modulesDir, `.install-${randomUUID()}`);
    try {
      await cp(packageRoot, staging, {
        recursive: true,
        errorOnExist: true,
        force: false,
        filter: (file) => file === packageRoot || !isLeftOut(basename(file)),
      });
      const staged = readManifest(join(staging, 'manifest.json'));
      await ensureNativeRuntimePermissions(staging, staged);
      await validateModulePackage(staging, staged);
      // Another installation may have ended meanwhile, or the package may have changed.
      const target = assertInstallable(this.modulesDir, staged);
      mkdirSync(dirname(target), { recursive: true });
      renameWhenFreeSync(staging, target);
      return { id: staged.id, name: staged.name, version: staged.version, path: target, isNew: true };
    } catch (error) {
      await removeWhenFree(staging);
      throw error;
    }
  }

  /** Every installed version. A module with a damaged one is left out when `report` takes note of it, else it fails. */
  catalog(report?: (error: ModuleLoadError) => void): ModuleCatalogEntry[] {
    const versionsOf = (id: string): ModuleCatalogEntry[] => {
      try {
        return this.versions(id);
      } catch (error) {
        if (!report) throw error;
        report({ manifestPath: join(this.modulesDir, id), moduleId: id, message: messageOf(error) });
        return [];
      }
    };
    return directoriesIn(this.modulesDir)
      .flatMap(versionsOf)
      .sort(
        (first, second) =>
          first.id.localeCompare(second.id) ||
          versionParts(first.version).join('.').localeCompare(versionParts(second.version).join('.')),
      );
  }

  /** The newest installed version of each module. */
  sources(): ModuleSource[] {
    return newestOf(this.catalog()).map(({ source }) => source);
  }

  /** As `sources`; enabled are the given modules and what they depend on. */
  sourcesForEnabledModules(moduleIds: readonly string[], report?: (error: ModuleLoadError) => void): ModuleSource[] {
    const newest = newestOf(this.catalog(report));
    const enabled = dependencyClosure(newest, moduleIds);
    return newest.map(({ id, source }) => ({ ...source, enabled: enabled.has(id) }));
  }

  /** The first of the modules that needs another one, directly or not. */
  firstDependant(moduleIds: readonly string[], dependencyId: string): string | undefined {
    const newest = newestOf(this.catalog(() => {}));
    return moduleIds.find((id) => id !== dependencyId && dependencyClosure(newest, [id]).has(dependencyId));
  }

  /** Exactly the selected versions. */
  sourcesForSelections(selections: readonly SelectedModule[]): ModuleSource[] {
    return selections.map((selection) => this.selected(selection).source);
  }

  /**
   * The selected versions, and the newest ones of what they depend on unless `provided` names it. Reads no other module, so
   * that a damaged one only stops those who need it.
   */
  sourcesForSelectionsWithDependencies(
    selections: readonly SelectedModule[],
    provided: ReadonlySet<string>,
  ): ModuleSource[] {
    const taken = new Map<string, ModuleSource>();
    const take = (id: string, find: () => ModuleCatalogEntry): void => {
      if (provided.has(id) || taken.has(id)) return;
      const { source, manifest } = find();
      taken.set(id, source);
      for (const dependency of manifest.dependencies) take(dependency, () => this.newest(dependency));
    };
    for (const selection of selections) take(selection.id, () => this.selected(selection));
    return [...taken.values()];
  }

  /** Where the versions of one module lie, whatever their manifests say. */
  versionDirectories(moduleId: string): string[] {
    const directory = this.moduleDirectory(moduleId);
    return directory === undefined ? [] : directoriesIn(directory).map((version) => join(directory, version));
  }

  /** Removes every version. */
  uninstall(moduleId: string, registry: ModuleRegistry): { id: string } {
    const directory = this.moduleDirectory(moduleId);
    if (directory === undefined) throw new Failure('Installed module not found');
    if ((registry.get(moduleId)?.origin ?? 'installed') !== 'installed') {
      throw new Failure(`Built-in or external modules cannot be uninstalled: ${moduleId}`);
    }
    const dependant = registry
      .enabled()
      .find(({ manifest }) => manifest.id !== moduleId && manifest.dependencies.includes(moduleId));
    if (dependant) throw new Failure(`Module ${moduleId} is required by ${dependant.manifest.id}`);
    if (!existsSync(directory)) throw new Failure('Installed module not found');
    // In one step, so that a removal which fails half-way leaves no half module.
    const removed = join(this.modulesDir, `.uninstalled-${randomUUID()}`);
    renameWhenFreeSync(directory, removed);
    rmSync(removed, { recursive: true, force: true });
    return { id: moduleId };
  }

  /** Brings packages of earlier builds, which lie in the module's folder itself, to their place. Gives their ids. */
  migrateLegacyPackages(): string[] {
    return migrateLegacyPackages(this.modulesDir);
  }

  private moduleDirectory(moduleId: string): string | undefined {
    return isDirectoryName(moduleId) ? join(this.modulesDir, moduleId) : undefined;
  }

  private versions(id: string): ModuleCatalogEntry[] {
    return this.versionDirectories(id).flatMap((packageRoot) => {
      const manifestPath = join(packageRoot, 'manifest.json');
      if (!existsSync(manifestPath)) return [];
      const manifest = readManifest(manifestPath);
      const version = basename(packageRoot);
      if (manifest.id !== id || manifest.version !== version) {
        throw new Failure(`Installed Module path does not match manifest: ${id}/${version}`);
      }
      return [{ id, version, manifest, source: { manifestPath, packageRoot, origin: 'installed', moduleId: id } }];
    });
  }

  private selected({ id, version }: SelectedModule): ModuleCatalogEntry {
    const entry = this.versions(id).find((candidate) => candidate.version === version);
    if (!entry) throw new Failure(`Selected Module version is not installed: ${id}@${version}`);
    return entry;
  }

  private newest(id: string): ModuleCatalogEntry {
    const [entry] = newestOf(this.versions(id));
    if (!entry) throw new Failure(`Module dependency is not installed: ${id}`);
    return entry;
  }
}

/** The installed ones among the given modules and everything that they need. */
function dependencyClosure(entries: readonly ModuleCatalogEntry[], moduleIds: readonly string[]): Set<string> {
  const closure = new Set<string>();
  const visit = (id: string): void => {
    const entry = entries.find((candidate) => candidate.id === id);
    if (!entry || closure.has(id)) return;
    closure.add(id);
    entry.manifest.dependencies.forEach(visit);
  };
  moduleIds.forEach(visit);
  return closure;
}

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
 * Manages the folder of the modules that the user installed. `<id>/<version>/` contains one version, which is either
 * complete or absent and never changes. Names that begin with "." are work in progress.
 */

export interface ModuleCatalogEntry {
  id: string;
  version: string;
  manifest: ModuleManifest;
  source: ModuleSource & { packageRoot: string };
}

export class ModuleInstaller {
  /** Installs modules from ZIP archives into the same folder. */
  readonly archives: ModuleArchives;
  private readonly modulesDir: string;

  constructor(modulesDir: string) {
    this.modulesDir = resolve(modulesDir);
    this.archives = new ModuleArchives(this.modulesDir);
  }

  /**
   * Installs the package in a directory, which may also be given by its `manifest.json`. If an identical package is
   * already installed, that one is returned: its installation may have ended before the user was asked about it.
   */
  async install(source: string): Promise<InstallationResult> {
    const named = resolve(source);
    if (!existsSync(named)) throw new Failure(`Install source not found: ${source}`);
    const manifestPath = statSync(named).isDirectory() ? join(named, 'manifest.json') : named;
    if (basename(manifestPath) !== 'manifest.json' || !isFile(manifestPath)) {
      throw new Failure('A module source must be a directory containing manifest.json');
    }
    // Copying a link would install the link instead of the package.
    const packageRoot = realpathSync(dirname(manifestPath));
    const manifest = readManifest(manifestPath);
    await validateModulePackage(packageRoot, manifest);
    const { id, name, version } = manifest;
    const path = installationPath(this.modulesDir, manifest);
    if (existsSync(path) && (await isInstalledCopy(packageRoot, path)))
      return { id, name, version, path, isNew: false };
    assertInstallable(this.modulesDir, manifest);

    // The folder is created only when there is something to install, because a host must also start on a full disk and
    // report that.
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
      // Another installation may have finished meanwhile, or the package may have changed.
      const target = assertInstallable(this.modulesDir, staged);
      mkdirSync(dirname(target), { recursive: true });
      renameWhenFreeSync(staging, target);
      return { id: staged.id, name: staged.name, version: staged.version, path: target, isNew: true };
    } catch (error) {
      await removeWhenFree(staging);
      throw error;
    }
  }

  /**
   * Returns every installed version. If a module has a damaged version, it is left out and passed to `report`; without
   * `report`, this throws.
   */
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

  /** Returns the newest installed version of each module. */
  sources(): ModuleSource[] {
    return newestOf(this.catalog()).map(({ source }) => source);
  }

  /** Like `sources`, but only the given modules and their dependencies are enabled. */
  sourcesForEnabledModules(moduleIds: readonly string[], report?: (error: ModuleLoadError) => void): ModuleSource[] {
    const newest = newestOf(this.catalog(report));
    const enabled = dependencyClosure(newest, moduleIds);
    return newest.map(({ id, source }) => ({ ...source, enabled: enabled.has(id) }));
  }

  /** Returns the first of the modules that depends on the other one, directly or indirectly. */
  firstDependant(moduleIds: readonly string[], dependencyId: string): string | undefined {
    const newest = newestOf(this.catalog(() => {}));
    return moduleIds.find((id) => id !== dependencyId && dependencyClosure(newest, [id]).has(dependencyId));
  }

  /** Returns exactly the selected versions. */
  sourcesForSelections(selections: readonly SelectedModule[]): ModuleSource[] {
    return selections.map((selection) => this.selected(selection).source);
  }

  /**
   * Returns the selected versions and the newest versions of their dependencies, except those in `provided`. No other
   * module is read, so a damaged one affects only those that need it.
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

  /** Returns the directories of a module's versions, whatever their manifests say. */
  versionDirectories(moduleId: string): string[] {
    const directory = this.moduleDirectory(moduleId);
    return directory === undefined ? [] : directoriesIn(directory).map((version) => join(directory, version));
  }

  /** Removes all versions of a module. */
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
    // Renaming first means that a removal that fails halfway leaves no incomplete module.
    const removed = join(this.modulesDir, `.uninstalled-${randomUUID()}`);
    renameWhenFreeSync(directory, removed);
    rmSync(removed, { recursive: true, force: true });
    return { id: moduleId };
  }

  /**
   * Moves packages of earlier builds, which are directly in the module's folder, to their new place. Returns their ids.
   */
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

/** Returns the installed modules among the given ones and everything that they depend on. */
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

import { existsSync, realpathSync } from 'node:fs';
import { asRecord } from '../../contracts/common.ts';
import type { PlatformOverview } from '../../contracts/platform-overview.ts';
import type { RpcCommand } from '../../contracts/rpc.ts';
import type { SelectedModule } from '../../contracts/session-profile.ts';
import { Failure } from '../../node/failure.ts';
import { AssetResolver } from '../asset-resolver.ts';
import { answering, type RpcHandler, type RpcHandlerTable } from '../rpc-handlers/rpc-command.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import type { InstallationResult, InstalledModule } from './module-folders.ts';
import type { ModulePlatform } from './module-platform.ts';
import type { ModuleRegistry } from './module-registry.ts';
import type { ModuleTrustStore } from './module-trust.ts';

/**
 * How the user installs, previews, switches and removes modules. This works only in the desktop application, because
 * the person who brings new code to this machine must be asked there. After every change, the registry is read from the
 * disk again.
 */

export interface ModuleCommandServices {
  isDesktop: boolean;
  platform: ModulePlatform;
  trust: ModuleTrustStore;
  /** Whether the plan of any running conversation contains the module. */
  hasActiveModule(moduleId: string): boolean;
  overview(): Promise<PlatformOverview>;
}

export function createModuleRpcHandlers(services: ModuleCommandServices): RpcHandlerTable {
  const { isDesktop, platform, trust, overview } = services;
  const { installer, registry } = platform;
  const { archives } = installer;

  const desktopCommand = (run: (command: RpcCommand) => Promise<object | undefined>): RpcHandler => {
    const handler = answering(run);
    return {
      handle: (command, reply) =>
        isDesktop
          ? handler.handle(command, reply)
          : reply.failure('Module installation is only available in the desktop app'),
    };
  };

  /** Only new packages are removed, because conversations may already use one that was there before. */
  const removeNew = async (modules: readonly InstallationResult[]): Promise<void> => {
    for (const { path, isNew } of modules) if (isNew) await removeWhenFree(path).catch(() => {});
    try {
      platform.reloadModules();
    } catch {
      // The user must be told about the failure that led here.
    }
  };

  return {
    install_module: desktopCommand(async ({ sourcePath = '' }) => {
      const result = await installer.install(sourcePath);
      const installed = asInstalled(result);
      try {
        await trust.ensure([installed.path]);
        platform.reloadModules();
        assertOnOffer(registry, installed.id);
        assertOwnAssets(registry, [installed]);
        platform.setModuleEnabled(installed.id, true);
      } catch (error) {
        await removeNew([result]);
        throw error;
      }
      return { installed, overview: await overview() };
    }),
    inspect_module_archive: desktopCommand(async ({ sourcePath = '' }) => {
      const others = [...registry.modules.values()].filter(({ origin }) => origin !== 'installed');
      const reservedIds = new Set(others.map(({ manifest }) => manifest.id));
      const enabledIds = new Set(platform.enabledModuleIds);
      return { inspection: await archives.inspectArchive(sourcePath, { reservedIds, enabledIds }) };
    }),
    install_module_archive: desktopCommand(async ({ importId = '', selections }) => {
      const results = await archives.installArchive(importId, selectedModules(selections));
      try {
        await trust.ensure(results.map(({ path }) => path));
        platform.reloadModules();
        for (const { id } of results) assertOnOffer(registry, id);
        assertOwnAssets(registry, results);
      } catch (error) {
        await removeNew(results);
        throw error;
      }
      for (const { id } of results) platform.setModuleEnabled(id, true);
      return { installed: results.map(asInstalled), overview: await overview() };
    }),
    discard_module_archive: desktopCommand(async ({ importId = '' }) => {
      archives.discardArchive(importId);
      return undefined;
    }),
    uninstall_module: desktopCommand(async ({ moduleId = '' }) => {
      if (services.hasActiveModule(moduleId)) {
        throw new Failure('Close active tasks that use this module before uninstalling it');
      }
      const directories = installer.versionDirectories(moduleId).filter((path) => existsSync(path));
      const packageRoots = directories.map((path) => realpathSync(path));
      try {
        installer.uninstall(moduleId, registry);
        trust.forget(packageRoots);
      } finally {
        platform.reloadModules();
      }
      return { overview: await overview() };
    }),
    set_module_enabled: desktopCommand(async ({ moduleId = '', enabled }) => {
      if (enabled === true) {
        const module = registry.get(moduleId);
        if (!module) throw new Failure('Module is unavailable');
        assertOwnAssets(registry, [module.manifest]);
        await trust.ensure([module.packageRoot]);
      }
      platform.setModuleEnabled(moduleId, enabled === true);
      // It stays selected, and works as soon as what it needs is there.
      const problem = registry.errors.find((error) => error.moduleId === moduleId);
      if (enabled === true && problem && !registry.get(moduleId)?.enabled) throw new Failure(problem.message);
      return { overview: await overview() };
    }),
    migrate_legacy_modules: desktopCommand(async () => {
      let migrated: string[];
      try {
        migrated = installer.migrateLegacyPackages();
      } finally {
        platform.reloadModules();
      }
      return { migrated, overview: await overview() };
    }),
  };
}

function asInstalled({ isNew: _, ...installed }: InstallationResult): InstalledModule {
  return installed;
}

/** The id may belong to a module that the user didn't install, or the module may not run with this build. */
function assertOnOffer(registry: ModuleRegistry, id: string): void {
  const module = registry.get(id);
  if (module?.origin === 'installed') return;
  const reason = module ? undefined : registry.errors.find(({ moduleId }) => moduleId === id)?.message;
  throw new Failure(reason ?? `Module id conflicts with an existing module: ${id}`);
}

/**
 * New workspaces get every enabled module, and none could be created if two had an asset of the same id. An archive may
 * contain several versions of a module, of which the newest counts.
 */
function assertOwnAssets(registry: ModuleRegistry, modules: readonly { id: string }[]): void {
  const added = new Set(modules.flatMap(({ id }) => registry.get(id) ?? []));
  const others = registry.enabled().filter((module) => !added.has(module));
  const known = new AssetResolver({ enabled: () => others }).errors;
  const repeated = new AssetResolver({ enabled: () => [...others, ...added] }).errors[known.length];
  if (repeated !== undefined) throw new Failure(repeated);
}

function selectedModules(value: unknown): SelectedModule[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((entry) => {
    const { id, version } = asRecord(entry) ?? {};
    return typeof id === 'string' && typeof version === 'string' ? [{ id, version }] : [];
  });
}

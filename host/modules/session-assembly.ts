import { resolve } from 'node:path';
import type { ModuleManifest } from '../../contracts/module.ts';
import {
  PLATFORM_NAMES,
  RESOLVED_SESSION_PLAN_SCHEMA_VERSION,
  type ResolvedEntrypoint,
  type ResolvedNativeRuntime,
  type ResolvedPlanAsset,
  type ResolvedPlanModule,
  type ResolvedSessionPlan,
} from '../../contracts/session-plan.ts';
import { defaultSessionProfile, type SessionProfileV1 } from '../../contracts/session-profile.ts';
import { hashFile } from '../../node/asset-integrity.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { Failure } from '../../node/failure.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import type { AssetResolver, ResolvedAsset } from '../asset-resolver.ts';
import {
  hostRuntimes,
  type ModuleRecord,
  type ModuleRegistry,
  missingRuntimeMessage,
  moduleRuntimeCompatible,
} from './module-registry.ts';
import { compareVersions } from './module-versions.ts';
import { resolvePackagePath, runtimeExecutables } from './package-files.ts';
import { frozenModuleManifest, type PlanParts, verifyPlan } from './plan-verification.ts';
import { readModuleToolContracts } from './tool-bindings.ts';

/**
 * Turns a choice of modules into the plan that a conversation keeps for good, and checks before each start that the
 * files of a plan are still the same. Neither changes anything on the disk.
 */
export class SessionAssembler {
  private readonly registry: ModuleRegistry;
  private readonly assets: AssetResolver;
  private readonly platformVersion: string;
  private readonly pi: Pick<ResolvedExecutable, 'version'>;
  private readonly python: Pick<ResolvedExecutable, 'version'>;

  constructor(
    registry: ModuleRegistry,
    assets: AssetResolver,
    platformVersion: string,
    pi: Pick<ResolvedExecutable, 'version'>,
    python: Pick<ResolvedExecutable, 'version'>,
  ) {
    this.registry = registry;
    this.assets = assets;
    this.platformVersion = platformVersion;
    this.pi = pi;
    this.python = python;
  }

  /** Without a profile, the plan includes every enabled module that isn't built in. */
  async assemble(domainId: string, directory: string, profile?: SessionProfileV1): Promise<ResolvedSessionPlan> {
    const modules: ResolvedPlanModule[] = [];
    const assets: ResolvedPlanAsset[] = [];
    for (const record of this.planModules(domainId, profile)) {
      assets.push(...(await this.resolveAssets(record)));
      modules.push(await resolveModule(record, domainId));
    }
    const domain = modules.find(({ id }) => id === domainId);
    if (domain?.entrypoints.filter(({ kind }) => kind === 'prompt').length !== 1) {
      throw new Failure(`Domain ${domainId} must contribute exactly one prompt`);
    }
    const others = modules.filter(({ origin }) => origin !== 'builtin').map(({ id, version }) => ({ id, version }));
    return {
      schemaVersion: RESOLVED_SESSION_PLAN_SCHEMA_VERSION,
      platform: { name: PLATFORM_NAMES[0], version: this.platformVersion },
      profile: profile ? this.presentProfile(profile) : defaultSessionProfile(others, 'compat-default'),
      domain: { id: domain.id, version: domain.version },
      modules,
      assets,
      runtime: {
        ...(this.pi.version !== undefined && { piVersion: this.pi.version }),
        ...(this.python.version !== undefined && { pythonVersion: this.python.version }),
      },
      workspace: resolve(directory),
      createdAt: new Date().toISOString(),
    };
  }

  /**
   * Returns the plan as it can be carried out now, with the present locations of built-in modules and without what the
   * user has removed. The stored plan isn't modified.
   */
  verify(plan: ResolvedSessionPlan, workspace: string = plan.workspace): Promise<ResolvedSessionPlan> {
    return verifyPlan(plan, workspace, {
      registry: this.registry,
      ownData: this.assets.overrides,
      presentVersion: (planned) => this.presentVersion(planned, plan.domain.id),
    });
  }

  private async presentVersion({ id, version }: ResolvedPlanModule, domainId: string): Promise<PlanParts | undefined> {
    const present = this.registry.get(id);
    if (!present?.enabled || compareVersions(present.manifest.version, version) < 0) return undefined;
    const parts: PlanParts = { modules: [], assets: [] };
    try {
      for (const record of this.registry.dependencyOrder(id)) {
        parts.assets.push(...(await this.resolveAssets(record)));
        parts.modules.push(await resolveModule(record, domainId));
      }
    } catch (error) {
      // The conversation can still go on without the module.
      logHostError('module_version_unusable', error, { moduleId: id });
      return undefined;
    }
    return parts;
  }

  /** Returns the domain with its dependencies, and then each selected module, preceded by any further dependencies. */
  private planModules(domainId: string, profile: SessionProfileV1 | undefined): ModuleRecord[] {
    const modules = new Set(this.registry.dependencyOrder(domainId));
    const selected = profile
      ? profile.modules.selected.map(({ id, version }) => selectedModule(this.registry, id, version))
      : this.registry.enabled().filter(({ origin }) => origin !== 'builtin');
    for (const { manifest } of selected) {
      for (const module of this.registry.dependencyOrder(manifest.id)) modules.add(module);
    }
    return [...modules];
  }

  /**
   * Updates the versions to those with which the plan is made, because a workspace's defaults may be older than the
   * application.
   */
  private presentProfile(profile: SessionProfileV1): SessionProfileV1 {
    const selected = profile.modules.selected.map(({ id, version }) => ({
      id,
      version: selectedModule(this.registry, id, version).manifest.version,
    }));
    return { ...profile, modules: { ...profile.modules, selected } };
  }

  private async resolveAssets({ manifest }: ModuleRecord): Promise<ResolvedPlanAsset[]> {
    const assets: ResolvedPlanAsset[] = [];
    for (const { id } of manifest.contributes?.assets ?? []) {
      const asset = await this.assets.resolve(id);
      // If an earlier module declares the same id, the asset belongs to that module.
      if (asset?.moduleId === manifest.id) assets.push(await planAsset(asset));
    }
    return assets;
  }
}

/**
 * Returns the enabled module in exactly this version. Of a built-in module, it returns the version in the application.
 */
export function selectedModule(registry: ModuleRegistry, id: string, version: string): ModuleRecord {
  const module = registry.get(id);
  if (!module?.enabled) throw new Failure(`Selected Module is unavailable: ${id}@${version}`);
  if (module.origin !== 'builtin' && module.manifest.version !== version) {
    throw new Failure(`Selected Module version is unavailable: ${id}@${version}`);
  }
  return module;
}

/** A conversation uses only the prompts of its domain. */
async function resolveModule(
  { manifest, packageRoot, origin }: ModuleRecord,
  domainId: string,
): Promise<ResolvedPlanModule> {
  const { id, version, type } = manifest;
  // The registry may be older than the package on the disk.
  const { entrypoints, contributes } = frozenModuleManifest(id, version, packageRoot);
  readModuleToolContracts(packageRoot, id);
  const located = (kind: ResolvedEntrypoint['kind'], label: string, paths: string[] = []): ResolvedEntrypoint[] =>
    paths.map((path) => ({ kind, path: resolvePackagePath(packageRoot, path, label) }));
  return {
    id,
    version,
    type,
    origin,
    packageRoot,
    entrypoints: [
      ...located('extension', 'Pi extension', entrypoints?.piExtensions),
      ...located('skill', 'Skill', entrypoints?.skills),
      ...located('prompt', 'Prompt', id === domainId ? entrypoints?.prompts : []),
    ],
    nativeRuntimes: await resolvedNativeRuntimes(manifest, packageRoot),
    canvasViews: contributes?.canvasViews ?? [],
  };
}

async function resolvedNativeRuntimes(manifest: ModuleManifest, packageRoot: string): Promise<ResolvedNativeRuntime[]> {
  const { compatible, missingRuntime } = moduleRuntimeCompatible(manifest);
  if (!compatible) throw new Failure(missingRuntimeMessage(manifest.id, missingRuntime));
  const runtimes: ResolvedNativeRuntime[] = [];
  for (const runtime of hostRuntimes(manifest.contributes?.nativeRuntimes)) {
    const { id, kind, platform, arch, version } = runtime;
    const executables = runtimeExecutables(packageRoot, runtime);
    for (const [name, { path, sha256 }] of Object.entries(executables)) {
      if ((await hashFile(path)) !== sha256) throw new Failure(`${name} checksum mismatch in Module ${manifest.id}`);
    }
    runtimes.push({ id, kind, platform, arch, version, ...executables });
  }
  return runtimes;
}

async function planAsset(asset: ResolvedAsset): Promise<ResolvedPlanAsset> {
  const { id, kind, moduleId, moduleVersion, resolvedPath: path, integrityPath } = asset;
  const found = { id, kind, moduleId, moduleVersion, path };
  return integrityPath === undefined
    ? { ...found, integrityStatus: 'unverified' }
    : {
        ...found,
        integrityStatus: 'verified',
        integrityFile: integrityPath,
        integrityFileSha256: await hashFile(integrityPath),
      };
}

/*
 * Compares a stored plan with the disk and returns one that can be used now, with moved paths,
 * replaced modules and a list of what is gone. verifyPlan takes the modules in turn: verifiedParts
 * finds where the package is now and checks its manifest, entry points and runtimes, then its
 * assets. A Failure on the way leads back to verifyPlan, which uses its code and presentVersion to
 * choose between replacing the module, leaving it out and refusing the plan. The given plan isn't
 * changed; new objects carry the results.
 */
import { existsSync, realpathSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModuleManifest, ModuleNativeRuntime } from '../../contracts/module.ts';
import type {
  ResolvedNativeRuntime,
  ResolvedPlanAsset,
  ResolvedPlanModule,
  ResolvedSessionPlan,
} from '../../contracts/session-plan.ts';
import { hashFile, verifyChecksumFile } from '../../node/asset-integrity.ts';
import { Failure, messageOf } from '../../node/failure.ts';
import { isSamePath, isWithin } from '../../node/path.ts';
import { preferUnpackedPath, unpackedPath } from './application-archive.ts';
import { readManifest } from './manifest-file.ts';
import type { ModuleRegistry } from './module-registry.ts';
import { resolvePackagePath, runtimeExecutables } from './package-files.ts';

/**
 * Checks that everything named in a plan is on the disk as it was when the plan was made. There are exceptions:
 *
 * - Built-in modules are updated with the application. A plan needs their entries, in any version, and their present data.
 * - A conversation goes on without what the user has removed, except for its domain. A later version takes its place.
 *   A module that is still there, but damaged or changed under its version, is refused.
 * - Data with which the user has replaced that of a module is the user's own, and may change and move.
 */

export type PlanParts = Pick<ResolvedSessionPlan, 'modules' | 'assets'>;

/** What is there now in place of the parts of a plan. */
export interface PresentModules {
  registry: ModuleRegistry;
  /** Returns the module in its present version, with everything that it needs, if it is usable and not older. */
  presentVersion(planned: ResolvedPlanModule): Promise<PlanParts | undefined>;
  /** The directories with which the user replaces assets, by asset id. */
  ownData: ReadonlyMap<string, string>;
}

/**
 * In verifyPlan, module_version_missing stands for a removal: an installed module that isn't the
 * domain may then be left out. With the other codes, it is refused unless a replacement is found.
 */
export type SessionPlanErrorCode =
  | 'workspace_mismatch'
  | 'module_version_missing'
  | 'module_content_mismatch'
  | 'module_entrypoint_missing'
  | 'asset_missing'
  | 'asset_integrity_mismatch';

export class SessionPlanError extends Failure {
  /**
   * declare only narrows the types of fields that Failure fills. Real fields here could be reset
   * to undefined after super returns.
   */
  declare readonly code: SessionPlanErrorCode;
  declare readonly details: JsonRecord[];

  constructor(code: SessionPlanErrorCode, message: string, ...details: JsonRecord[]) {
    super(message, { code, status: 409, details });
  }
}

export async function verifyPlan(
  plan: ResolvedSessionPlan,
  workspace: string,
  present: PresentModules,
): Promise<ResolvedSessionPlan> {
  // Real paths are compared, so a workspace that is reached through a link still counts as the
  // same. realpathSync throws if either directory is gone.
  if (!isSamePath(realpathSync(plan.workspace), realpathSync(workspace))) {
    const [expected, actual] = [resolve(workspace), resolve(plan.workspace)];
    const message = 'Resolved session plan belongs to another workspace.';
    throw new SessionPlanError('workspace_mismatch', message, { expected, actual });
  }
  const modules = new Map<string, ResolvedPlanModule>();
  const assets = new Map<string, ResolvedPlanAsset>();
  const missing: string[] = [];
  for (const planned of plan.modules) {
    const own = plan.assets.filter(({ moduleId }) => moduleId === planned.id);
    const parts = await verifiedParts(planned, own, present).catch(async (error) => {
      // For a built-in module the present package has already been looked for, and an error that
      // isn't a Failure says nothing about the package, so both pass through.
      if (planned.origin === 'builtin' || !(error instanceof Failure)) throw error;
      const current = await present.presentVersion(planned);
      const found = current?.modules.find(({ id }) => id === planned.id);
      // With 1.0.0 planned, a usable 1.1.0 takes over here. The same 1.0.0 doesn't, because it has
      // just failed the check; it only tells unlikePlanned that the package is usable but
      // different.
      if (found && (found.version !== planned.version || found.origin === 'builtin')) return current;
      if (planned.id !== plan.domain.id) {
        if (error.code === 'module_version_missing') return undefined;
        throw unlikePlanned(planned, error, found !== undefined);
      }
      // For the domain, removal and damage end alike. The first error stays in the details as the
      // cause.
      const name = `${planned.id}@${planned.version}`;
      const message = `This conversation works in a domain that was removed or changed: ${name}. Install this version or a later one to go on.`;
      throw new SessionPlanError('module_version_missing', message, { moduleId: planned.id, cause: error.message });
    });
    if (!parts) missing.push(planned.id);
    // A replacement brings what it needs, which may be in the plan as well. The first entry of an
    // id stays, so no module occurs twice.
    for (const module of parts?.modules ?? []) if (!modules.has(module.id)) modules.set(module.id, module);
    for (const asset of parts?.assets ?? []) {
      // verifiedParts has already refused a package whose data is missing, so this concerns the
      // user's own data and data that came with a replacement.
      if (existsSync(asset.path)) assets.set(asset.id, asset);
      else missing.push(asset.id);
    }
  }
  const found = { ...plan, modules: [...modules.values()], assets: [...assets.values()] };
  return missing.length === 0 ? found : { ...found, missing };
}

/**
 * Keeps the code and details of a SessionPlanError. A plain Failure, such as one from
 * resolvePackagePath, becomes module_content_mismatch.
 */
function unlikePlanned({ id, version }: ResolvedPlanModule, error: Failure, isUsable: boolean): Failure {
  const name = `${id}@${version}`;
  const message = isUsable
    ? `The module ${name} has changed under the same version since this conversation began. Install a later version, or remove the module. ${error.message}`
    : `The module ${name}, which this conversation uses, is damaged. Install a later version, or remove the module. ${error.message}`;
  return error instanceof SessionPlanError
    ? new SessionPlanError(error.code, message, ...error.details)
    : new SessionPlanError('module_content_mismatch', message, { moduleId: id });
}

async function verifiedParts(
  planned: ResolvedPlanModule,
  plannedAssets: readonly ResolvedPlanAsset[],
  { registry, ownData }: PresentModules,
): Promise<PlanParts> {
  const packageRoot = movedPackageRoot(planned, registry);
  const module = packageRoot === undefined ? planned : moveModule(planned, packageRoot);
  // Must come before the assets. If the folder is gone, this throws module_version_missing, by
  // which verifyPlan knows a removal. An asset check would throw asset_missing first and make it
  // look like damage.
  const manifest = await verifyModule(module);
  const assets: ResolvedPlanAsset[] = [];
  for (const asset of plannedAssets) {
    // The asset's path is from the plan, so it is compared with the planned root and not with the
    // present one.
    const inPackage = pathInPackage(planned.packageRoot, asset.path);
    if (inPackage === undefined) {
      // The checksum fields are dropped, because the user may change this data. A present setting
      // goes before the path in the plan.
      const { integrityFile: _, integrityFileSha256: __, ...own } = asset;
      assets.push({ ...own, path: resolve(ownData.get(asset.id) ?? asset.path), integrityStatus: 'unverified' });
      continue;
    }
    // A built-in asset gets its digest from the present package. Any other keeps that of the plan
    // and only changes its place.
    const present =
      module.origin === 'builtin'
        ? await presentAsset(asset, inPackage, module.packageRoot, manifest)
        : moveAsset(asset, planned.packageRoot, module.packageRoot);
    await verifyAsset(present);
    assets.push(present);
  }
  return { modules: [module], assets };
}

/**
 * Returns the manifest of the package, which must still be the same module. Its version must match too, unless any
 * version will do.
 */
export function frozenModuleManifest(
  id: string,
  version: string,
  packageRoot: string,
  isAnyVersion = false,
): ModuleManifest {
  const path = join(packageRoot, 'manifest.json');
  if (!existsSync(path)) {
    const details = { moduleId: id, expected: version, path: packageRoot };
    throw new SessionPlanError('module_version_missing', `Module version is missing: ${id}@${version}`, details);
  }
  let manifest: ModuleManifest;
  try {
    manifest = readManifest(path);
  } catch {
    // A manifest that is there but can't be read is damage, so it gets another code than an absent
    // one.
    const message = `Cannot verify Module manifest: ${id}@${version}`;
    throw new SessionPlanError('module_content_mismatch', message, { moduleId: id, path });
  }
  if (manifest.id !== id || (manifest.version !== version && !isAnyVersion)) {
    const actual = `${manifest.id}@${manifest.version}`;
    const details = { moduleId: id, expected: version, actual, path: packageRoot };
    throw new SessionPlanError(
      'module_version_missing',
      `Frozen Module version is unavailable: ${id}@${version}`,
      details,
    );
  }
  return manifest;
}

/** Built-in modules move with the application, and installed ones with the user's data. */
function movedPackageRoot(
  { id, version, origin, packageRoot }: ResolvedPlanModule,
  registry: ModuleRegistry,
): string | undefined {
  const current = registry.get(id);
  const isBuiltin = origin === 'builtin';
  // Undefined means that the planned place stays: the id isn't registered, it changed between
  // built-in and not, or it hasn't moved.
  if (!current || (current.origin === 'builtin') !== isBuiltin || isSamePath(current.packageRoot, packageRoot)) {
    return undefined;
  }
  if (isBuiltin) return current.packageRoot;
  // An installed package that is still in its place is kept, even if the registry has a newer
  // version.
  if (existsSync(packageRoot)) return undefined;
  if (current.manifest.version === version) return current.packageRoot;
  // All installed versions of a module are beside each other.
  const moved = join(dirname(current.packageRoot), version);
  // With 2.0.0 registered in "module/2.0.0" and 1.0.0 planned, this finds "module/1.0.0". If that
  // is absent, the planned place stays and frozenModuleManifest reports the version as missing.
  return current.origin === 'installed' && existsSync(moved) ? moved : undefined;
}

/**
 * Puts each path under the new root by its place in the old one, and throws if nothing is there.
 * The digests stay as planned, so verifyRuntime still tests the moved files against them.
 */
function moveModule(module: ResolvedPlanModule, packageRoot: string): ResolvedPlanModule {
  const move = (path: string): string => {
    const inPackage = pathInPackage(module.packageRoot, path);
    if (inPackage !== undefined) return resolvePackagePath(packageRoot, inPackage, 'Builtin entry');
    const details = { moduleId: module.id, path };
    throw new SessionPlanError('module_content_mismatch', 'Builtin entry escapes its original package root.', details);
  };
  return {
    ...module,
    packageRoot,
    entrypoints: module.entrypoints.map((entrypoint) => ({ ...entrypoint, path: move(entrypoint.path) })),
    nativeRuntimes: module.nativeRuntimes.map((runtime) => ({
      ...runtime,
      ffmpeg: { ...runtime.ffmpeg, path: move(runtime.ffmpeg.path) },
      ffprobe: { ...runtime.ffprobe, path: move(runtime.ffprobe.path) },
    })),
  };
}

function moveAsset(asset: ResolvedPlanAsset, from: string, to: string): ResolvedPlanAsset {
  if (from === to) return asset;
  const { path, integrityFile } = asset;
  // From "/a/m/1.0.0" to "/b/m/1.0.0", the file "/a/m/1.0.0/data" becomes "/b/m/1.0.0/data".
  // Whether it exists is left to verifyAsset.
  const move = (file: string) => join(to, relative(from, file));
  return { ...asset, path: move(path), ...(integrityFile !== undefined && { integrityFile: move(integrityFile) }) };
}

/** Returns the present data of a built-in package with its present checksum file. */
async function presentAsset(
  asset: ResolvedPlanAsset,
  inPackage: string,
  packageRoot: string,
  { contributes }: ModuleManifest,
): Promise<ResolvedPlanAsset> {
  // Found by id, because an update may have put the data elsewhere in the package. An asset that
  // is no longer declared is looked for in its old place.
  const declared = contributes?.assets?.find(({ id }) => id === asset.id);
  const locate = (path: string) => preferUnpackedPath(join(packageRoot, path));
  const {
    integrityFile: _,
    integrityFileSha256: __,
    ...found
  } = { ...asset, path: locate(declared?.path ?? inPackage) };
  if (declared?.integrityFile === undefined) return { ...found, integrityStatus: 'unverified' };
  const integrityFile = locate(declared.integrityFile);
  // The digest is that of the present list, so verifyAsset finds the list unchanged and in effect
  // only tests the data against it. Without a list there is no digest, and verifyAsset reports
  // asset_missing.
  const integrityFileSha256 = existsSync(integrityFile) ? await hashFile(integrityFile) : undefined;
  return {
    ...found,
    integrityStatus: 'verified',
    integrityFile,
    ...(integrityFileSha256 !== undefined && { integrityFileSha256 }),
  };
}

/** In a packaged application, the package itself is in an archive, and its files are beside that archive. */
function pathInPackage(packageRoot: string, path: string): string | undefined {
  // No match means that the path is outside the package. verifiedParts takes such an asset as the
  // user's own, while moveModule refuses such an entry.
  const root = [packageRoot, unpackedPath(packageRoot)].find((candidate) => isWithin(candidate, path));
  return root === undefined ? undefined : relative(root, path);
}

async function verifyModule(module: ResolvedPlanModule): Promise<ModuleManifest> {
  const { id, version, packageRoot, origin, entrypoints, nativeRuntimes } = module;
  const manifest = frozenModuleManifest(id, version, packageRoot, origin === 'builtin');
  const missing = entrypoints.find(({ path }) => !existsSync(path));
  if (missing) {
    const details = { moduleId: id, path: missing.path };
    throw new SessionPlanError('module_entrypoint_missing', `Module entrypoint is missing: ${id}@${version}`, details);
  }
  for (const runtime of nativeRuntimes) {
    const declared = manifest.contributes?.nativeRuntimes?.find((candidate) => isSameRuntime(candidate, runtime));
    await verifyRuntime(module, runtime, declared);
  }
  return manifest;
}

function isSameRuntime(declared: ModuleNativeRuntime, { id, platform, arch, version }: ResolvedNativeRuntime): boolean {
  // All four must agree. If the manifest has the runtime only in another version, the planned one
  // counts as undeclared and is refused.
  return declared.id === id && declared.platform === platform && declared.arch === arch && declared.version === version;
}

async function verifyRuntime(
  { id: moduleId, version, packageRoot }: ResolvedPlanModule,
  runtime: ResolvedNativeRuntime,
  declared: ModuleNativeRuntime | undefined,
): Promise<void> {
  const refuse = (what: string, details: JsonRecord): never => {
    throw new SessionPlanError('module_content_mismatch', `${what} ${moduleId}@${version}`, { moduleId, ...details });
  };
  // The return is for the type checker, which would otherwise still take declared as possibly
  // undefined below.
  if (!declared) return refuse('Native runtime is not declared by Module', { runtimeId: runtime.id });
  const executables = runtimeExecutables(packageRoot, declared);
  const names = ['ffmpeg', 'ffprobe'] as const;
  // First the plan must agree with the manifest, then the files with the plan. The second test
  // alone would accept an executable that the manifest no longer names.
  const isAsDeclared = names.every(
    (name) =>
      isSamePath(runtime[name].path, executables[name].path) && runtime[name].sha256 === executables[name].sha256,
  );
  if (!isAsDeclared) refuse('Native runtime plan changed:', { runtimeId: runtime.id });
  for (const name of names) {
    const { path, sha256: expected } = runtime[name];
    const actual = existsSync(path) ? await hashFile(path) : 'missing';
    if (actual !== expected) refuse('Native runtime changed:', { path, expected, actual });
  }
}

async function verifyAsset({
  id,
  path,
  integrityStatus,
  integrityFile,
  integrityFileSha256: expected,
}: ResolvedPlanAsset): Promise<void> {
  // Comes before the status, so unverified data must exist too.
  if (!existsSync(path)) throw new SessionPlanError('asset_missing', `Session asset is missing: ${id}`, { path });
  if (integrityStatus === 'unverified') return;
  if (!integrityFile || !expected || !existsSync(integrityFile)) {
    const details = { path: integrityFile ?? '' };
    throw new SessionPlanError('asset_missing', `Asset integrity file is missing: ${id}`, details);
  }
  // The list is tested before the data, since a list and data that changed together would still
  // agree with each other.
  const actual = await hashFile(integrityFile);
  if (actual !== expected) {
    const message = `Asset integrity manifest changed: ${id}`;
    throw new SessionPlanError('asset_integrity_mismatch', message, { expected, actual });
  }
  try {
    await verifyChecksumFile(path, integrityFile);
  } catch (error) {
    // Makes any error a Failure with a code, without which verifyPlan wouldn't look for a
    // replacement.
    throw new SessionPlanError('asset_integrity_mismatch', messageOf(error), { path });
  }
}

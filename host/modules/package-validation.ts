/*
 * Decides from the manifest and the files whether a package can be installed, and stops with a
 * Failure at the first condition that isn't met. validateModulePackage looks for links, then
 * checks the runtime, the entry points, the assets and the native executables, and writes nothing.
 * ensureNativeRuntimePermissions is separate because it does change files. Both pass the
 * manifest's paths through resolvePackageEntry before they use them.
 */
import { existsSync, statSync } from 'node:fs';
import { chmod, readdir } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve } from 'node:path';
import type { ModuleManifest } from '../../contracts/module.ts';
import { hashFile, verifyChecksumFile } from '../../node/asset-integrity.ts';
import { Failure } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';
import { missingRuntimeMessage, moduleRuntimeCompatible } from './module-registry.ts';

/** The conditions that a package must meet before it is installed. None of its code is run. */
export async function validateModulePackage(packageRoot: string, manifest: ModuleManifest): Promise<void> {
  const { entrypoints, contributes } = manifest;
  // Links must be ruled out first, because existsSync and statSync follow them and would judge the
  // target instead.
  await assertSafeTree(packageRoot);
  const { compatible, missingRuntime } = moduleRuntimeCompatible(manifest);
  if (!compatible) throw new Failure(missingRuntimeMessage(manifest.id, missingRuntime));
  const require = (label: string, paths: string[] = []) => {
    for (const path of paths) resolvePackageEntry(packageRoot, path, label);
  };
  require('Extension', entrypoints?.piExtensions);
  require('Skill', entrypoints?.skills);
  require('Prompt', entrypoints?.prompts);

  for (const { id, path, integrityFile, required } of contributes?.assets ?? []) {
    // Only an explicit false makes an asset optional. Without the field, it must be there.
    const isOptional = required === false;
    const directory = resolvePackageEntry(packageRoot, path, `Asset ${id}`, isOptional);
    if (integrityFile === undefined) continue;
    const list = resolvePackageEntry(packageRoot, integrityFile, `Integrity file for ${id}`, isOptional);
    // For a required asset both exist by now, so this condition can only fail for an optional one.
    if (existsSync(directory) && existsSync(list)) await verifyChecksumFile(directory, list);
  }

  // This includes runtimes for other systems, because the package may be meant for passing on.
  for (const { id, executables, notices } of contributes?.nativeRuntimes ?? []) {
    for (const name of ['ffmpeg', 'ffprobe'] as const) {
      const { path, sha256 } = executables[name];
      const file = resolvePackageEntry(packageRoot, path, `Native runtime executable ${id}/${name}`);
      // A directory would pass the existence check, but can't be hashed.
      if (!statSync(file).isFile()) throw new Failure(`Native runtime executable must be a file: ${id}/${name}`);
      if ((await hashFile(file)) !== sha256) {
        throw new Failure(`Native runtime executable checksum mismatch: ${id}/${name}`);
      }
    }
    if (notices !== undefined) resolvePackageEntry(packageRoot, notices, `Native runtime notices ${id}`);
  }
}

/** Archives and some file systems lose the permission to execute a file. */
export async function ensureNativeRuntimePermissions(packageRoot: string, manifest: ModuleManifest): Promise<void> {
  for (const { id, executables } of manifest.contributes?.nativeRuntimes ?? []) {
    for (const { path } of [executables.ffmpeg, executables.ffprobe]) {
      await chmod(resolvePackageEntry(packageRoot, path, `Native runtime executable ${id}`), 0o755);
    }
  }
}

/** A link could lead out of the package, now or later. */
async function assertSafeTree(packageRoot: string, directory = packageRoot): Promise<void> {
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const path = join(directory, entry.name);
    // The entries describe a link itself, not its target, so a linked directory is refused here
    // before it could be walked.
    if (entry.isSymbolicLink()) {
      throw new Failure(`Module packages cannot contain symbolic links: ${relative(packageRoot, path)}`);
    }
    if (entry.isDirectory()) await assertSafeTree(packageRoot, path);
  }
}

function resolvePackageEntry(packageRoot: string, path: string, label: string, isOptional = false): string {
  // resolve would drop packageRoot in front of an absolute path.
  if (isAbsolute(path)) throw new Failure(`${label} must use a relative path`);
  const entry = resolve(packageRoot, path);
  if (!isWithin(packageRoot, entry)) throw new Failure(`${label} escapes the module package`);
  // An optional entry may be absent but must still lie in the package, so this check comes last.
  if (!isOptional && !existsSync(entry)) throw new Failure(`${label} is missing: ${path}`);
  return entry;
}

/*
 * Turns the relative paths in a manifest into paths on the disk, and throws a Failure instead of
 * returning one that leads out of the package or to nothing.
 */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import type { ModuleExecutable, ModuleNativeRuntime } from '../../contracts/module.ts';
import { Failure } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';
import { preferUnpackedPath } from './application-archive.ts';

/** Finds the files that a manifest names by their paths in the package. */

export function resolvePackagePath(packageRoot: string, relativePath: string, label: string): string {
  const path = resolve(packageRoot, relativePath);
  // Tested after resolving, since "a/../../b" looks relative but ends beside the package.
  if (!isWithin(packageRoot, path)) throw new Failure(`${label} escapes package root: ${relativePath}`);
  if (!existsSync(path)) throw new Failure(`${label} is missing: ${path}`);
  // The path is exchanged only after the checks, because an unpacked file lies outside
  // packageRoot.
  return preferUnpackedPath(path);
}

/** Returns the executables with their expected digests. */
export function runtimeExecutables(
  packageRoot: string,
  { executables }: ModuleNativeRuntime,
): ModuleNativeRuntime['executables'] {
  const located = (name: 'ffmpeg' | 'ffprobe'): ModuleExecutable => {
    const { path, sha256 } = executables[name];
    return { path: resolvePackagePath(packageRoot, path, `${name} executable`), sha256 };
  };
  return { ffmpeg: located('ffmpeg'), ffprobe: located('ffprobe') };
}

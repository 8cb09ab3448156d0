import { isAbsolute, join, relative, resolve } from 'node:path';

/**
 * Whether `target` is `root` or lies in it, judged by the text of the paths alone. To guard existing files, compare
 * real paths or use `containedFile`. Even a first segment that merely begins with two dots counts as outside.
 */
export function isWithin(root: string, target: string): boolean {
  const path = relative(resolve(root), resolve(target));
  return path === '' || !(path.startsWith('..') || isAbsolute(path));
}

/** Whether both texts name the same place by the system's rules for paths. Links are not followed. */
export function isSamePath(first: string, second: string): boolean {
  return relative(resolve(first), resolve(second)) === '';
}

/**
 * A form for comparing many paths with many others: one such text begins with another exactly when its path is the same
 * or lies inside. Links are not followed.
 */
export function comparablePath(path: string): string {
  const directory = join(resolve(path), '/');
  return process.platform === 'win32' ? directory.toLowerCase() : directory;
}

/** Whether one of two comparable paths is the other or lies in it. */
export function areNested(first: string, second: string): boolean {
  return first.startsWith(second) || second.startsWith(first);
}

/**
 * Converts a path to the one form in which paths are stored and sent. Only backslashes are replaced, so addresses keep
 * their "//".
 */
export function toPosixPath(path: string): string;
export function toPosixPath(path: string | undefined): string | undefined;
export function toPosixPath(path: string | null | undefined): string | null | undefined;
export function toPosixPath(path: string | null | undefined): string | null | undefined {
  // A Windows network path keeps its two leading separators.
  return path?.replace(/^\\\\(?!\\|$)/, '//').replace(/\\+/g, '/') ?? path;
}

/** Returns the path from `root` to `target`. If the target is outside, it begins with "..". */
export function relativePosixPath(root: string, target: string): string {
  return toPosixPath(relative(resolve(root), resolve(target)));
}

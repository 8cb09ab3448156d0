import { isAbsolute, join, relative, resolve } from 'node:path';

/**
 * Whether `target` lies in `root` or is it, by the text of the paths alone: whoever guards existing files compares real
 * paths, or uses `containedFile`. A first segment that merely begins with two dots counts as outside.
 */
export function isWithin(root: string, target: string): boolean {
  const path = relative(resolve(root), resolve(target));
  return path === '' || !(path.startsWith('..') || isAbsolute(path));
}

/** Whether both texts name one place by the system's rules for paths; links are not followed. */
export function isSamePath(first: string, second: string): boolean {
  return relative(resolve(first), resolve(second)) === '';
}

/**
 * For comparing many paths with many: one such text begins with another exactly when its path is the other's or lies in
 * it. Links are not followed.
 */
export function comparablePath(path: string): string {
  const directory = join(resolve(path), '/');
  return process.platform === 'win32' ? directory.toLowerCase() : directory;
}

/** Whether one of two comparable paths lies in the other. */
export function areNested(first: string, second: string): boolean {
  return first.startsWith(second) || second.startsWith(first);
}

/** The one form in which paths are stored and sent. Slashes are never touched, so addresses keep their "//". */
export function toPosixPath(path: string): string;
export function toPosixPath(path: string | undefined): string | undefined;
export function toPosixPath(path: string | null | undefined): string | null | undefined;
export function toPosixPath(path: string | null | undefined): string | null | undefined {
  // A Windows network path keeps its two leading separators.
  return path?.replace(/^\\\\(?!\\|$)/, '//').replace(/\\+/g, '/') ?? path;
}

/** The path from `root` to `target`; a target outside gives leading "..". */
export function relativePosixPath(root: string, target: string): string {
  return toPosixPath(relative(resolve(root), resolve(target)));
}

import { existsSync, realpathSync, statSync } from 'node:fs';
import { resolve } from 'node:path';
import { Failure } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';

/**
 * Returns the absolute path of `candidate` after checking that it is a regular file whose real path is inside `root`.
 */
export function containedFile(root: string, candidate: string): string {
  const file = resolve(candidate);
  const realRoot = existsSync(root) ? realpathSync(root) : resolve(root);
  if (!isWithin(root, file) && !isWithin(realRoot, file)) throw escapesRoot();
  if (!isWithin(realRoot, realpathSync(file))) throw escapesRoot();
  if (!statSync(file).isFile()) throw new Failure('Not a file', { status: 404 });
  return file;
}

function escapesRoot(): Failure {
  return new Failure('File path escapes its root', { status: 403 });
}

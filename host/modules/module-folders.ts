import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isDirectoryName, type ModuleManifest } from '../../contracts/module.ts';
import { Failure } from '../util/failure.ts';

/** The rules of the folder of installed modules, for everyone who writes to it. */

/** Where the package goes; fails when its names don't lead into the folder of the modules or it is there already. */
export function assertInstallable(modulesDir: string, { id, version }: Pick<ModuleManifest, 'id' | 'version'>): string {
  if (![id, version].every(isDirectoryName)) throw new Failure(`Invalid module id: ${id}`);
  const target = join(modulesDir, id, version);
  if (existsSync(target)) throw new Failure(`Module version is already installed: ${id}@${version}`);
  return target;
}

/** What systems and tools leave behind in packages. */
export function isLeftOut(name: string): boolean {
  return ['.DS_Store', '__MACOSX', '.git', '__pycache__'].includes(name) || name.endsWith('.pyc');
}

/** Without links and without work in progress, whose names begin with ".". */
export function directoriesIn(directory: string): string[] {
  if (!existsSync(directory)) return [];
  return readdirSync(directory, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => name);
}

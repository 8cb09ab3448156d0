import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isDirectoryName, type ModuleManifest } from '../../contracts/module.ts';
import { hashFile } from '../../node/asset-integrity.ts';
import { Failure } from '../../node/failure.ts';

/** The rules for the folder of installed modules. Everybody who writes to it uses them. */

type ModuleVersion = Pick<ModuleManifest, 'id' | 'version'>;

export interface InstalledModule {
  id: string;
  name: string;
  version: string;
  path: string;
}

/** `isNew` is false if an identical package was already there. */
export type InstallationResult = InstalledModule & { isNew: boolean };

/** Returns the folder for the package. Throws if its id or version can't be the name of a folder. */
export function installationPath(modulesDir: string, { id, version }: ModuleVersion): string {
  if (![id, version].every(isDirectoryName)) throw new Failure(`Invalid module id: ${id}`);
  return join(modulesDir, id, version);
}

/** Like `installationPath`, but also throws if the folder already exists. */
export function assertInstallable(modulesDir: string, module: ModuleVersion): string {
  const target = installationPath(modulesDir, module);
  if (existsSync(target)) throw new Failure(`Module version is already installed: ${module.id}@${module.version}`);
  return target;
}

/** Whether the folder has exactly the files that installing the package would create. */
export async function isInstalledCopy(packageRoot: string, folder: string): Promise<boolean> {
  const files = filesBelow(packageRoot);
  if (files.join('\0') !== filesBelow(folder).join('\0')) return false;
  for (const file of files) {
    if ((await hashFile(join(packageRoot, file))) !== (await hashFile(join(folder, file)))) return false;
  }
  return true;
}

/** Returns the size that an archive of the package would declare. */
export function packageSize(folder: string): number {
  return filesBelow(folder).reduce((sum, file) => sum + statSync(join(folder, file)).size, 0);
}

function filesBelow(root: string, directory = ''): string[] {
  return readdirSync(join(root, directory), { withFileTypes: true })
    .filter(({ name }) => !isLeftOut(name))
    .flatMap((entry) => {
      const path = join(directory, entry.name);
      return entry.isDirectory() ? filesBelow(root, path) : path;
    })
    .sort();
}

/** Whether the name is one that systems and tools leave behind in packages. */
export function isLeftOut(name: string): boolean {
  return ['.DS_Store', '__MACOSX', '.git', '__pycache__'].includes(name) || name.endsWith('.pyc');
}

/** Skips links, and also work in progress, whose names begin with ".". */
export function directoriesIn(directory: string): string[] {
  if (!existsSync(directory)) return [];
  return readdirSync(directory, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => name);
}

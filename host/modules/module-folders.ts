import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { isDirectoryName, type ModuleManifest } from '../../contracts/module.ts';
import { hashFile } from '../../node/asset-integrity.ts';
import { Failure } from '../../node/failure.ts';

/** The rules of the folder of installed modules, for everyone who writes to it. */

type ModuleVersion = Pick<ModuleManifest, 'id' | 'version'>;

export interface InstalledModule {
  id: string;
  name: string;
  version: string;
  path: string;
}

/** Not new is a package that was there already, byte for byte. */
export type InstallationResult = InstalledModule & { isNew: boolean };

/** Where the package goes; fails when its names don't lead into the folder of the modules. */
export function installationPath(modulesDir: string, { id, version }: ModuleVersion): string {
  if (![id, version].every(isDirectoryName)) throw new Failure(`Invalid module id: ${id}`);
  return join(modulesDir, id, version);
}

/** As `installationPath`, and fails when something is there already. */
export function assertInstallable(modulesDir: string, module: ModuleVersion): string {
  const target = installationPath(modulesDir, module);
  if (existsSync(target)) throw new Failure(`Module version is already installed: ${module.id}@${module.version}`);
  return target;
}

/** Whether the folder holds what an installation of the package would bring there, byte for byte. */
export async function isInstalledCopy(packageRoot: string, folder: string): Promise<boolean> {
  const files = filesBelow(packageRoot);
  if (files.join('\0') !== filesBelow(folder).join('\0')) return false;
  for (const file of files) {
    if ((await hashFile(join(packageRoot, file))) !== (await hashFile(join(folder, file)))) return false;
  }
  return true;
}

/** As an archive of the package tells it. */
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

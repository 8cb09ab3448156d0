import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { isDirectoryName } from '../../contracts/module.ts';
import { Failure } from '../../node/failure.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { directoriesIn } from './module-folders.ts';

/**
 * Earlier builds kept only one version of a module, directly in its folder. The packages are moved one by one. If one
 * can't be moved, it stays where it was and the work ends.
 */

const STAGING_PREFIX = '.migrating-';

export function migrateLegacyPackages(modulesDir: string): string[] {
  if (!existsSync(modulesDir)) return [];
  recoverInterrupted(modulesDir);
  return directoriesIn(modulesDir).filter((name) => {
    const directory = join(modulesDir, name);
    if (!existsSync(join(directory, 'manifest.json'))) return false;
    const { id, version } = readPackage(directory);
    if (id !== name || version === undefined) throw new Failure(`Legacy module directory is invalid: ${name}`);
    movePackage(directory, version);
    return true;
  });
}

function movePackage(directory: string, version: string): void {
  const staging = join(directory, '..', `${STAGING_PREFIX}${randomUUID()}`);
  renameWhenFreeSync(directory, staging);
  try {
    migrateManifestV1(join(staging, 'manifest.json'));
    mkdirSync(directory);
    renameWhenFreeSync(staging, join(directory, version));
  } catch (error) {
    moveBack(staging, directory);
    throw error;
  }
}

/** If a host ended in the middle of a move, its package is in a place where no list looks. */
function recoverInterrupted(modulesDir: string): void {
  const left = readdirSync(modulesDir).filter((name) => name.startsWith(STAGING_PREFIX));
  for (const staging of left.map((name) => join(modulesDir, name))) {
    try {
      const { id } = readPackage(staging);
      if (id !== undefined) moveBack(staging, join(modulesDir, id));
    } catch {
      // It is unknown to which module this package belongs, so it stays for a person to look at.
    }
  }
}

/** The module's folder may have been created again, but must still be empty. If it isn't, it keeps its content. */
function moveBack(staging: string, directory: string): void {
  if (existsSync(directory)) {
    if (readdirSync(directory).length > 0) return;
    rmdirSync(directory);
  }
  renameWhenFreeSync(staging, directory);
}

/** Returns the id and the version only if they can be names of folders. */
function readPackage(directory: string): { id?: string; version?: string } {
  const { id, version } = readJson(join(directory, 'manifest.json'));
  const folder = (value: unknown) => (typeof value === 'string' && isDirectoryName(value) ? value : undefined);
  return { id: folder(id), version: folder(version) };
}

function migrateManifestV1(file: string): void {
  const manifest = readJson(file);
  if (manifest.manifestVersion !== 1) return;
  const type = manifest.type === 'capability' || manifest.type === 'domain' ? manifest.type : 'module';
  const written = `${file}.${randomUUID()}.tmp`;
  writeFileSync(written, `${JSON.stringify({ ...manifest, manifestVersion: 2, type }, null, 2)}\n`);
  renameWhenFreeSync(written, file);
}

function readJson(file: string): JsonRecord {
  return asRecord(JSON.parse(readFileSync(file, 'utf8'))) ?? {};
}

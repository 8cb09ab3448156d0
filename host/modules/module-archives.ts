/*
 * Copies an archive into the `.imports` folder, reviews the copy and keeps the result in memory
 * under a random id, with which packages can then be installed. A preview goes through `review`,
 * `candidate` and `status`. An installation goes through `extract`, `validateStaged` and
 * `moveIntoPlace`, and works in a staging folder until the chosen packages have been checked. Both
 * share `pendingArchives`, whose entries end by use, by `discardArchive` or by expiry, and the
 * copy is deleted with them.
 */
import { randomUUID } from 'node:crypto';
import { createWriteStream, existsSync, mkdirSync, rmSync, statSync } from 'node:fs';
import { copyFile, lstat, mkdir, rm } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { crc32 } from 'node:zlib';
import { type Entry, openPromise, type ZipFile } from 'yauzl';
import { isDirectoryName, type ModuleManifest, parseModuleManifestStructured } from '../../contracts/module.ts';
import type { ModuleArchiveCandidate, ModuleArchiveInspection } from '../../contracts/platform-overview.ts';
import type { SelectedModule } from '../../contracts/session-profile.ts';
import { Failure, messageOf } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { ArchiveReview } from './archive-review.ts';
import { acceptedManifest, readManifest } from './manifest-file.ts';
import {
  assertInstallable,
  type InstallationResult,
  installationPath,
  isInstalledCopy,
  packageSize,
} from './module-folders.ts';
import { hostRuntimeName, moduleRuntimeCompatible } from './module-registry.ts';
import { ensureNativeRuntimePermissions, validateModulePackage } from './package-validation.ts';

/**
 * Installs packages from a ZIP archive in two steps: a preview that unpacks only manifests, and the installation of
 * everything the user chose from it, or of nothing. The preview keeps a copy, so that the archive can't change in
 * between.
 */

/** The modules with which packages are compared. */
export interface KnownModules {
  /** No package may replace these. */
  reservedIds: ReadonlySet<string>;
  /**
   * A module in this set counts as installed as soon as the folder of its version exists. One
   * outside it may be offered again.
   */
  enabledIds: ReadonlySet<string>;
}

/**
 * One hour, counted from the end of the review.
 */
export const ARCHIVE_IMPORT_TTL_MS = 3_600_000;
/**
 * A manifest is held in memory as a whole before it is parsed, so its size needs a limit. Exactly
 * 262,144 bytes are still accepted.
 */
export const MAX_MANIFEST_BYTES = 256 * 1024;

interface PendingArchive {
  path: string;
  expiresAt: number;
  /**
   * The keys come from `archiveModuleKey`. Packages that can't be installed are included, so a
   * choice must be checked for its status.
   */
  candidates: ReadonlyMap<string, ModuleArchiveCandidate>;
}

export class ModuleArchives {
  private readonly modulesDir: string;
  private readonly now: () => number;
  /**
   * Whoever removes an entry must also delete its copy, because afterwards nothing here knows its
   * path.
   */
  private readonly pendingArchives = new Map<string, PendingArchive>();

  constructor(modulesDir: string, now: () => number = Date.now) {
    this.modulesDir = modulesDir;
    this.now = now;
  }

  /**
   * Removes the copies that an earlier run has left. Previews exist only in memory, so nobody needs them any more. Only
   * the one host that may write the data may call this.
   */
  removeLeftOvers(): Promise<void> {
    return removeWhenFree(this.importsDir);
  }

  /**
   * Returns the packages with a status, including those that can't be installed. A fault in the
   * archive as a whole rejects the call.
   */
  async inspectArchive(source: string, known: KnownModules): Promise<ModuleArchiveInspection> {
    this.cleanupExpiredArchives();
    const path = resolve(source);
    if (extname(path).toLowerCase() !== '.zip') throw new Failure('Only .zip Module archives are supported');
    // `lstat` doesn't follow symbolic links, so a link to an archive is refused just like a
    // missing file or a folder.
    const isArchive = await lstat(path)
      .then((status) => status.isFile())
      .catch(() => false);
    if (!isArchive) throw new Failure(`Module archive not found: ${source}`);
    const importId = randomUUID();
    const copy = join(this.importsDir, `${importId}.zip`);
    await mkdir(this.importsDir, { recursive: true });
    await copyFile(path, copy);
    try {
      const { uncompressedBytes, candidates } = await this.review(copy, known);
      const modules = [...candidates.values()];
      // Registered only after the review has succeeded, so an id can't lead to an archive that was
      // refused.
      this.pendingArchives.set(importId, { path: copy, expiresAt: this.now() + ARCHIVE_IMPORT_TTL_MS, candidates });
      return { importId, sourceName: basename(path), compressedBytes: statSync(copy).size, uncompressedBytes, modules };
    } catch (error) {
      await rm(copy, { force: true });
      throw error;
    }
  }

  /** If an identical package is already installed, it stays as it is. */
  async installArchive(importId: string, selections: readonly SelectedModule[]): Promise<InstallationResult[]> {
    // Must come before the lookup, or an expired preview could still be used. Ids that are
    // unknown, used or expired get the same message.
    this.cleanupExpiredArchives();
    const pending = this.pendingArchives.get(importId);
    if (!pending) throw new Failure('Module archive preview has expired. Drop the archive again.');
    const keys = selections.map(archiveModuleKey);
    // The same package twice would mean two moves to one folder.
    if (keys.length === 0 || new Set(keys).size !== keys.length) {
      throw new Failure('Select one or more distinct Modules to install');
    }
    // The whole choice is checked while the preview still exists, so after a wrong choice the user
    // can choose again.
    const selected = keys.map((key) => {
      const candidate = pending.candidates.get(key);
      if (candidate?.status !== 'ready') throw new Failure(`Module is not available for installation: ${key}`);
      return candidate;
    });
    // A preview can be used for one attempt only.
    this.pendingArchives.delete(importId);
    // The staging folder is inside the module folder so that packages can normally be put in place
    // by a rename, without copying them to another file system.
    const staging = join(this.modulesDir, `.archive-install-${randomUUID()}`);
    try {
      await mkdir(staging);
      await extract(pending.path, staging, selected);
      const added: ModuleArchiveCandidate[] = [];
      // No package is moved until this loop has ended, so a fault in the last one also keeps the
      // first from being installed.
      for (const candidate of selected) {
        const packageRoot = await validateStaged(staging, candidate);
        const path = installationPath(this.modulesDir, candidate);
        // An identical installed package isn't moved and is later reported with `isNew: false`. If
        // the folder exists with other content, the candidate goes on to `assertInstallable`.
        if (!existsSync(path) || !(await isInstalledCopy(packageRoot, path))) added.push(candidate);
      }
      this.moveIntoPlace(staging, added);
      return selected.map((candidate) => {
        const { id, name, version } = candidate;
        const path = installationPath(this.modulesDir, candidate);
        return { id, name, version, path, isNew: added.includes(candidate) };
      });
    } finally {
      // Even after success, the staging folder holds emptied parent folders and packages that were
      // identical to installed ones.
      await removeWhenFree(staging);
      await rm(pending.path, { force: true });
    }
  }

  /**
   * Does nothing for an unknown id, so it can be called again for the same preview.
   */
  discardArchive(importId: string): void {
    const pending = this.pendingArchives.get(importId);
    this.pendingArchives.delete(importId);
    if (pending) rmSync(pending.path, { force: true });
  }

  private get importsDir(): string {
    return join(this.modulesDir, '.imports');
  }

  private cleanupExpiredArchives(): void {
    // A Map may lose the current entry during iteration without others being skipped.
    for (const [importId, { expiresAt }] of this.pendingArchives) {
      // A preview reviewed at time 0 is gone at 3,600,000, not one millisecond later.
      if (expiresAt <= this.now()) this.discardArchive(importId);
    }
  }

  private async review(archive: string, known: KnownModules) {
    const zip = await openArchive(archive);
    try {
      // An excessive number of entries is refused here, before the first one is read.
      const review = new ArchiveReview(zip.entryCount);
      // The entries are all reviewed before a manifest is read, so a forbidden last entry stops
      // the archive before any content is decompressed.
      for await (const entry of zip.eachEntry()) review.add(entry);
      const candidates = new Map<string, ModuleArchiveCandidate>();
      for (const { id, version, entry } of review.manifests) {
        const key = archiveModuleKey({ id, version });
        if (candidates.has(key)) throw new Failure(`Duplicate Module package in archive: ${key}`);
        // The sum of the sizes declared for the package, without ignored files.
        const uncompressedBytes = review.packageBytes.get(key) ?? 0;
        candidates.set(key, await this.candidate(zip, entry, { id, version, uncompressedBytes }, known));
      }
      if (candidates.size === 0) {
        throw new Failure('No Module packages found. Expected <module-id>/<version>/manifest.json');
      }
      return { uncompressedBytes: review.uncompressedBytes, candidates };
    } finally {
      zip.close();
    }
  }

  /** A package that can't be read is shown as invalid, together with the others. */
  private async candidate(
    zip: ZipFile,
    entry: Entry,
    { id, version, uncompressedBytes }: SelectedModule & { uncompressedBytes: number },
    known: KnownModules,
  ): Promise<ModuleArchiveCandidate> {
    const counts = { skills: 0, extensions: 0, assets: 0, nativeRuntimes: 0, uncompressedBytes };
    try {
      const manifest = acceptedManifest(parseModuleManifestStructured(await readJsonEntry(zip, entry)));
      // The folder names decide where the package is installed. If the manifest could differ, a
      // module would end up in the place of another.
      if (manifest.id !== id || manifest.version !== version) {
        throw new Failure(`Archive path must match manifest: ${id}/${version}`);
      }
      if (!isDirectoryName(version)) throw new Failure(`Invalid module id: ${id}`);
      const { name, type, presentation, dependencies, entrypoints, contributes } = manifest;
      return {
        id,
        name,
        version,
        type,
        ...(presentation && { presentation }),
        dependencies,
        skills: entrypoints?.skills?.length ?? 0,
        extensions: entrypoints?.piExtensions?.length ?? 0,
        assets: contributes?.assets?.length ?? 0,
        nativeRuntimes: contributes?.nativeRuntimes?.length ?? 0,
        uncompressedBytes,
        ...this.status(manifest, uncompressedBytes, known),
      };
    } catch (error) {
      const message = messageOf(error);
      // The path supplies the id and the version, since the manifest may be unreadable. The size
      // is known from the review.
      return { id, name: id, version, type: 'module', dependencies: [], ...counts, status: 'invalid', message };
    }
  }

  /**
   * The order decides which reason is shown: a module that is incompatible and also has a reserved
   * id is reported as invalid, not as a conflict.
   */
  private status(
    manifest: ModuleManifest,
    size: number,
    { reservedIds, enabledIds }: KnownModules,
  ): Pick<ModuleArchiveCandidate, 'status' | 'message'> {
    const { id } = manifest;
    const { compatible, missingRuntime } = moduleRuntimeCompatible(manifest);
    if (!compatible) return { status: 'invalid', message: `No ${hostRuntimeName(missingRuntime)}` };
    if (reservedIds.has(id)) {
      const message = `Module id conflicts with an existing built-in or external module: ${id}`;
      return { status: 'conflict', message };
    }
    const path = installationPath(this.modulesDir, manifest);
    // An earlier installation may have ended before the user was asked about the module. If the size is the same, it is
    // most likely the same package.
    const isOpen = !existsSync(path) || (!enabledIds.has(id) && packageSize(path) === size);
    // With an existing folder of 1,200 bytes and a module that isn't enabled, a package of 1,200
    // bytes is ready and one of 1,201 counts as installed. `installArchive` later compares the
    // packages themselves.
    return isOpen ? { status: 'ready' } : { status: 'installed', message: 'This module version is already installed' };
  }

  /** This function never awaits anything, so that nothing else can take a place between the check and the move. */
  private moveIntoPlace(staging: string, selected: readonly ModuleArchiveCandidate[]): void {
    // The targets are all determined before the first move, so a refusal here needs nothing
    // undone.
    const targets = selected.map((candidate) => assertInstallable(this.modulesDir, candidate));
    const moved: string[] = [];
    try {
      selected.forEach(({ id, version }, index) => {
        const path = targets[index] ?? '';
        // Creates the folder of the module, because a rename needs an existing parent.
        mkdirSync(dirname(path), { recursive: true });
        renameWhenFreeSync(join(staging, id, version), path);
        moved.push(path);
      });
    } catch (error) {
      // `moved` contains only what this call has put in place, so versions that were there before
      // are untouched.
      for (const path of moved.reverse()) rmSync(path, { recursive: true, force: true });
      throw error;
    }
  }
}

/**
 * Must have the same form as the keys of `packageBytes` in `ArchiveReview`, or `review` would find
 * no sizes.
 */
export function archiveModuleKey({ id, version }: SelectedModule): string {
  return `${id}@${version}`;
}

function openArchive(path: string): Promise<ZipFile> {
  // `review` reads manifests after it has passed the last entry, so the file mustn't close by
  // itself; those who open it must close it. `validateEntrySizes` makes reading fail if the
  // content differs from its declared length, on which the limits of the review rest.
  return openPromise(path, { autoClose: false, lazyEntries: true, strictFileNames: true, validateEntrySizes: true });
}

/** Yields the content of the entry and checks its checksum, which the reader itself doesn't do. */
async function* contentOf(zip: ZipFile, entry: Entry): AsyncGenerator<Buffer> {
  let checksum = 0;
  for await (const chunk of await zip.openReadStreamPromise(entry)) {
    // Passing the previous value continues the checksum, so the result is the same however the
    // content is divided into chunks.
    checksum = crc32(chunk, checksum);
    yield chunk;
  }
  // The comparison is possible only after the last chunk, when the reader already has the content.
  // It must not use that content until the generator has ended without an error.
  if (checksum !== entry.crc32) throw new Failure(`ZIP entry is damaged: ${entry.fileName}`);
}

async function readJsonEntry(zip: ZipFile, entry: Entry): Promise<unknown> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of contentOf(zip, entry)) {
    length += chunk.length;
    // Counts the bytes that really arrive, and stops before keeping the chunk that exceeds the
    // limit.
    if (length > MAX_MANIFEST_BYTES) throw new Failure(`Archive entry is too large to inspect: ${entry.fileName}`);
    chunks.push(chunk);
  }
  return JSON.parse(Buffer.concat(chunks).toString('utf8'));
}

async function extract(archive: string, staging: string, selected: readonly SelectedModule[]): Promise<void> {
  const zip = await openArchive(archive);
  try {
    for await (const entry of zip.eachEntry()) {
      const { fileName } = entry;
      // The slash at the end matters: without it, choosing version 1 would also unpack version 10.
      const isWanted = selected.some(({ id, version }) => fileName.startsWith(`${id}/${version}/`));
      // Folders are created from the paths of their files, so an empty folder in the archive isn't
      // installed.
      if (!isWanted || fileName.endsWith('/') || ArchiveReview.isIgnored(fileName)) continue;
      const target = resolve(staging, fileName);
      if (!isWithin(staging, target)) throw new Failure(`Unsafe ZIP entry: ${fileName}`);
      await mkdir(dirname(target), { recursive: true });
      // With `wx`, writing fails if the file exists. The review compares names exactly, so it
      // accepts `A.md` beside `a.md`, which are one file where the file system ignores case.
      // `pipeline` passes on a checksum failure.
      await pipeline(contentOf(zip, entry), createWriteStream(target, { flags: 'wx' }));
    }
  } finally {
    zip.close();
  }
}

/** Checks an unpacked package and returns its folder. */
async function validateStaged(staging: string, { id, version }: SelectedModule): Promise<string> {
  const packageRoot = join(staging, id, version);
  // Reads the unpacked file, not the manifest from the preview, so the checks concern what will be
  // installed.
  const manifest = readManifest(join(packageRoot, 'manifest.json'));
  if (manifest.id !== id || manifest.version !== version) {
    throw new Failure(`Archive contents changed for ${archiveModuleKey({ id, version })}`);
  }
  // `extract` creates files without permission to execute them, whatever the archive says, so
  // native runtimes need this step.
  await ensureNativeRuntimePermissions(packageRoot, manifest);
  await validateModulePackage(packageRoot, manifest);
  return packageRoot;
}

import { randomUUID } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  type CadDrawingManifest,
  type CadInspectSummary,
  type CadRevision,
  parseCadDrawingManifestStructured,
} from '../../contracts/cad/cad.ts';
import { accepted, diagnosticsMessage } from '../../contracts/diagnostic.ts';
import { CAD_DRAWING_PROTOCOL, CAD_DRAWING_VERSION } from '../../contracts/version.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { relativePosixPath } from '../../node/path.ts';
import { renameWhenFree } from '../../node/rename-when-free.ts';
import { FileDigests } from '../util/file-digests.ts';
import { type CadWorkspace, entryAt, safePath, serviceError, workspaceRoot } from './cad-files.ts';

/**
 * The managed drawings of a workspace. A drawing and each of its revisions exist if, and only if, the manifest says so,
 * and nothing in it is ever removed here. Readers see either the old manifest or the new one, never a mixture.
 */

export const MAXIMUM_TITLE_LENGTH = 300;
const DRAWINGS_DIRECTORY = '.brelk/cad-drawings';

/** How a request names the drawing that it reads. */
export interface CadInput {
  path?: string;
  fileId?: string;
  /** Absent for the current revision. */
  revision?: number;
}

/** What a new drawing needs in addition to its first revision. */
export interface NewDrawing {
  fileId: string;
  title: string;
}

export interface ResolvedCadInput {
  relativePath: string;
  absolutePath: string;
}

export function revisionPath(fileId: string, revision: number, extension = 'dxf'): string {
  return `cad/${fileId}/r${revision}.${extension}`;
}

export class CadDrawingStore {
  private readonly digests = new FileDigests();

  /** Each version of a file is read only once, because a draw asks for the digest of its input repeatedly. */
  sha256(file: string): Promise<string> {
    return this.digests.of(file);
  }

  manifestPath(session: CadWorkspace, fileId: string): string {
    return safePath(session, `${DRAWINGS_DIRECTORY}/${fileId}/manifest.json`, [], false);
  }

  /** Throws if the manifest can't be trusted. Its backup is there for people and isn't used. */
  readManifest(session: CadWorkspace, fileId: string): CadDrawingManifest | undefined {
    const file = this.manifestPath(session, fileId);
    if (!entryAt(file)) return undefined;
    let content: unknown;
    try {
      content = JSON.parse(readFileSync(file, 'utf8'));
    } catch {
      throw corrupt(`CAD manifest is corrupt: ${fileId}`);
    }
    const parsed = parseCadDrawingManifestStructured(content);
    const manifest = accepted(parsed, (findings) => corrupt(diagnosticsMessage(findings)));
    const isOwn = manifest.fileId === fileId && manifest.drawingId === fileId;
    if (!isOwn || manifest.revisions.some(({ path, revision }) => path !== revisionPath(fileId, revision))) {
      throw corrupt('CAD manifest identity differs.');
    }
    return manifest;
  }

  /** Returns the drawings that meet a condition, except for those whose records are damaged. */
  async find(
    session: CadWorkspace,
    isWanted: (manifest: CadDrawingManifest) => boolean,
  ): Promise<CadDrawingManifest[]> {
    const directory = safePath(session, DRAWINGS_DIRECTORY, [], false);
    if (!entryAt(directory)) return [];
    const found: CadDrawingManifest[] = [];
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      const manifest = entry.isDirectory() ? this.readableManifest(session, entry.name) : undefined;
      if (manifest && isWanted(manifest)) found.push(manifest);
      // A workspace may have a great many drawings, so let other work run in between.
      await nextTurn();
    }
    return found;
  }

  /** A damaged drawing must not keep the others closed. */
  readableManifest(session: CadWorkspace, fileId: string): CadDrawingManifest | undefined {
    try {
      return this.readManifest(session, fileId);
    } catch {
      return undefined;
    }
  }

  /**
   * Makes an exact copy of an inspected file the next revision of a drawing, or the first one of a new drawing. The
   * drawing must be locked.
   */
  async addSnapshot(
    session: CadWorkspace,
    drawing: CadDrawingManifest | NewDrawing,
    sourcePath: string,
    summary: CadInspectSummary,
  ): Promise<CadDrawingManifest> {
    const source = safePath(session, sourcePath, ['.dxf']);
    const sha256 = await this.sha256(source);
    if (sha256 !== summary.sha256) throw changedWhileOpening();
    const previous = 'revisions' in drawing ? drawing : undefined;
    const { fileId, title } = drawing;
    const parent = previous?.revisions.at(-1);
    const revision = (parent?.revision ?? 0) + 1;
    const path = revisionPath(fileId, revision);
    const target = safePath(session, path, ['.dxf'], false);
    await this.copyUnchanged(source, target, sha256);
    const now = new Date().toISOString();
    const { units } = summary;
    // What somebody has changed in the drawing's own file is an edit, and no new state of the file it was made from.
    const isEdit = sourcePath === parent?.path;
    const entry: CadRevision = {
      revision,
      path,
      sha256,
      units,
      bytes: statSync(target).size,
      ...(parent && { parentSha256: parent.sha256 }),
      ...(isEdit && { operationCount: 0 }),
      createdAt: now,
    };
    // A source that is already listed keeps its place.
    const sources = new Map((previous?.sourceRefs ?? []).map((source) => [source.path, source]));
    if (!isEdit) sources.set(sourcePath, { kind: 'dxf', path: sourcePath, sha256 });
    const manifest: CadDrawingManifest = {
      ...previous,
      protocol: CAD_DRAWING_PROTOCOL,
      version: CAD_DRAWING_VERSION,
      drawingId: fileId,
      fileId,
      title: title.trim().slice(0, MAXIMUM_TITLE_LENGTH) || basename(sourcePath),
      currentRevision: revision,
      units,
      revisions: [...(previous?.revisions ?? []), entry],
      sourceRefs: [...sources.values()],
      createdAt: previous?.createdAt ?? now,
      updatedAt: now,
    };
    writeJsonAtomic(this.manifestPath(session, fileId), manifest);
    return manifest;
  }

  /** Records that the file from which a drawing was made has another name now. */
  renameSource(session: CadWorkspace, manifest: CadDrawingManifest, path: string): CadDrawingManifest {
    const { title, sourceRefs: [first, ...others] = [] } = manifest;
    if (!first) return manifest;
    const renamed: CadDrawingManifest = {
      ...manifest,
      title: title === basename(first.path) ? basename(path) : title,
      sourceRefs: [{ ...first, path }, ...others],
    };
    writeJsonAtomic(this.manifestPath(session, manifest.fileId), renamed);
    return renamed;
  }

  /**
   * Copies a revision again that somebody has removed from the `cad` folder, if one of the drawing's sources still has
   * the same content. Returns whether the revision's file is there.
   */
  async restore(session: CadWorkspace, { sourceRefs }: CadDrawingManifest, entry: CadRevision): Promise<boolean> {
    const target = safePath(session, entry.path, ['.dxf'], false);
    if (entryAt(target)) return true;
    for (const source of sourceRefs ?? []) {
      if (source.sha256 !== entry.sha256 || !entryAt(join(workspaceRoot(session), source.path))?.isFile()) continue;
      const file = safePath(session, source.path);
      if ((await this.sha256(file)) !== entry.sha256) continue;
      await this.copyUnchanged(file, target, entry.sha256);
      return true;
    }
    return false;
  }

  private async copyUnchanged(source: string, target: string, sha256: string): Promise<void> {
    await mkdir(dirname(target), { recursive: true });
    const temporary = `${target}.${randomUUID()}.tmp`;
    try {
      await copyFile(source, temporary);
      if ((await this.sha256(temporary)) !== sha256) throw changedWhileOpening();
      await renameWhenFree(temporary, target);
    } finally {
      await rm(temporary, { force: true });
    }
  }

  /** Returns the file that a request reads. A managed revision must still match its manifest. */
  async resolveInput(session: CadWorkspace, { path, fileId, revision }: CadInput): Promise<ResolvedCadInput> {
    if (path !== undefined) {
      const absolutePath = safePath(session, path, ['.dxf']);
      return { relativePath: sourcePathOf(session, absolutePath), absolutePath };
    }
    if (fileId === undefined) throw serviceError('fileId or path is required.');
    const manifest = this.readManifest(session, fileId);
    if (!manifest) throw serviceError(`CAD manifest not found: ${fileId}`, 404, 'cad.not_found');
    const number = revision ?? manifest.currentRevision;
    const entry = revisionOf(manifest, number);
    if (!entry) throw serviceError(`CAD revision not found: ${fileId} r${number}`, 404, 'cad.not_found');
    await this.restore(session, manifest, entry);
    const absolutePath = safePath(session, entry.path, ['.dxf']);
    if ((await this.sha256(absolutePath)) !== entry.sha256) {
      const message = `Somebody has changed ${entry.path}. Open this file on the canvas to make it the next revision.`;
      throw serviceError(message, 409, 'cad.checksum');
    }
    return { relativePath: entry.path, absolutePath };
  }
}

export function revisionOf(manifest: CadDrawingManifest | undefined, revision: number): CadRevision | undefined {
  return manifest?.revisions.find((entry) => entry.revision === revision);
}

/** Returns the path by which a drawing names the file in the workspace from which it was made. */
export function sourcePathOf(session: CadWorkspace, file: string): string {
  return relativePosixPath(workspaceRoot(session), file);
}

function corrupt(message: string): Error {
  return serviceError(message, 409, 'cad.manifest_corrupt');
}

function changedWhileOpening(): Error {
  return serviceError('The drawing was saved while it was being opened. Open it again.', 409, 'cad.checksum');
}

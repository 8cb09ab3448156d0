import { randomUUID } from 'node:crypto';
import { readFileSync, statSync } from 'node:fs';
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  type CadDrawingManifest,
  type CadInspectSummary,
  type CadRevision,
  parseCadDrawingManifestStructured,
} from '../../contracts/cad.ts';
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

  /** Returns the drawing that was made from a file in the workspace. Throws if there are several. */
  async findSource(session: CadWorkspace, sourcePath: string): Promise<CadDrawingManifest | undefined> {
    const directory = safePath(session, DRAWINGS_DIRECTORY, [], false);
    if (!entryAt(directory)) return undefined;
    const found: CadDrawingManifest[] = [];
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      if (!entry.isDirectory()) continue;
      const manifest = this.readableManifest(session, entry.name);
      if (manifest?.sourceRefs?.some(({ path }) => path === sourcePath)) found.push(manifest);
      // A workspace may have a great many drawings, so let other work run in between.
      await nextTurn();
    }
    if (found.length <= 1) return found[0];
    const message = 'Multiple drawings reference this source. Open a managed revision path or the returned viewId.';
    throw serviceError(message, 409, 'cad.source_ambiguous');
  }

  /** A damaged drawing must not keep the others closed. Whoever opens it learns what is wrong. */
  private readableManifest(session: CadWorkspace, fileId: string): CadDrawingManifest | undefined {
    try {
      return this.readManifest(session, fileId);
    } catch {
      return undefined;
    }
  }

  /** Makes an exact copy of an opened file the first revision of a drawing. The drawing must be locked. */
  async registerSnapshot(
    session: CadWorkspace,
    fileId: string,
    sourcePath: string,
    summary: CadInspectSummary,
    title?: string,
  ): Promise<CadDrawingManifest> {
    const source = safePath(session, sourcePath, ['.dxf']);
    const sha256 = await this.sha256(source);
    if (sha256 !== summary.sha256) throw changedWhileOpening();
    const path = revisionPath(fileId, 1);
    const target = safePath(session, path, ['.dxf'], false);
    await mkdir(dirname(target), { recursive: true });
    if (!entryAt(target)) await this.copyUnchanged(source, target, sha256);
    else if ((await this.sha256(target)) !== sha256) {
      throw serviceError('Unconfirmed initial CAD revision exists.', 409, 'cad_result_unknown');
    }
    const now = new Date().toISOString();
    const { units } = summary;
    const manifest: CadDrawingManifest = {
      protocol: CAD_DRAWING_PROTOCOL,
      version: CAD_DRAWING_VERSION,
      drawingId: fileId,
      fileId,
      title: title?.trim().slice(0, MAXIMUM_TITLE_LENGTH) || basename(sourcePath),
      currentRevision: 1,
      units,
      revisions: [{ revision: 1, path, sha256, units, bytes: statSync(target).size, createdAt: now }],
      sourceRefs: [{ kind: 'dxf', path: sourcePath, sha256 }],
      createdAt: now,
      updatedAt: now,
    };
    writeJsonAtomic(this.manifestPath(session, fileId), manifest);
    return manifest;
  }

  private async copyUnchanged(source: string, target: string, sha256: string): Promise<void> {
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
    const absolutePath = safePath(session, entry.path, ['.dxf']);
    if ((await this.sha256(absolutePath)) !== entry.sha256) {
      throw serviceError('CAD revision checksum changed.', 409, 'cad.checksum');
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
  return serviceError('CAD input changed while opening.', 409, 'cad.checksum');
}

import { join } from 'node:path';
import type { CadDrawingManifest, CadInspectSummary, CadRevision } from '../../contracts/cad/cad.ts';
import type { PresentedResource } from '../../contracts/canvas.ts';
import { present } from '../../contracts/parser-kit.ts';
import type { CadCommit } from './cad-commit.ts';
import { type CadDrawingStore, revisionOf } from './cad-drawing-store.ts';
import { type CadWorkspace, entryAt, safePath, serviceError, workspaceRoot } from './cad-files.ts';
import { cadPresentation, type ShownSummary } from './cad-presentation.ts';
import { type CadSession, sourceFileId } from './cad-requests.ts';

/**
 * Opens a DXF file as a drawing. People save such files with other programs, rename and restore them, tidy the `cad`
 * folder away or pass a folder on without its records. The file opens whatever has happened, shows what it contains now,
 * and never replaces what was edited here.
 */

/** The part of the service that opening needs. */
export interface CadOpeningServices {
  store: CadDrawingStore;
  commits: CadCommit;
  /** Describes a file. Throws if it is no sound drawing. */
  read(session: CadSession, path: string, signal?: AbortSignal): Promise<CadInspectSummary>;
  /** Describes a revision, which may be known already. */
  summary(session: CadSession, entry: CadRevision, signal?: AbortSignal): Promise<ShownSummary>;
  withLock<Result>(
    session: CadSession,
    fileId: string,
    work: () => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result>;
}

/** Which drawing a file leads to. */
interface Destination {
  fileId: string;
  drawing?: CadDrawingManifest;
  /** Whether the drawing already has what the file contains. */
  isKnown: boolean;
  notice?: string;
}

const MANAGED_PATH = /^cad\/([A-Za-z0-9._-]+)\/r([0-9]+)\.dxf$/;
const EDITED_IN_BOTH =
  'This file was changed by another program after it had been edited here, so it opened as a drawing of its own. The agent can join the two.';
const EDITS_ARE_GONE = 'The version edited here is no longer in the cad folder, so this is the original file.';
const RECORDS_ARE_DAMAGED =
  'The records of this drawing are damaged, so the file opened anew. Its earlier versions are in the cad folder.';

export class CadOpening {
  private readonly services: CadOpeningServices;

  constructor(services: CadOpeningServices) {
    this.services = services;
  }

  async open(session: CadSession, path: string, title: string, signal?: AbortSignal): Promise<PresentedResource> {
    const [, fileId, digits] = MANAGED_PATH.exec(path) ?? [];
    const revision =
      fileId === undefined ? undefined : await this.openRevision(session, fileId, Number(digits), signal);
    if (revision) return revision;
    for (;;) {
      const { fileId } = await this.destination(session, path);
      const opened = await this.services.withLock(
        session,
        fileId,
        async () => {
          const destination = await this.destination(session, path);
          // Somebody may have edited the drawing while this was waiting for it.
          return destination.fileId === fileId ? this.openSource(session, path, title, destination, signal) : undefined;
        },
        signal,
      );
      if (opened) return opened;
    }
  }

  /** Opens a drawing's own file. Returns nothing if it isn't the revision whose name it has. */
  private openRevision(
    session: CadSession,
    fileId: string,
    revision: number,
    signal: AbortSignal | undefined,
  ): Promise<PresentedResource | undefined> {
    const { store } = this.services;
    return this.services.withLock(
      session,
      fileId,
      async () => {
        const drawing = store.readableManifest(session, fileId);
        const entry = revisionOf(drawing, revision);
        if (!drawing || !entry) return undefined;
        const isCurrent = revision === drawing.currentRevision;
        if ((await store.sha256(safePath(session, entry.path, ['.dxf']))) === entry.sha256) {
          return this.show(session, drawing, isCurrent ? undefined : revision, signal);
        }
        return isCurrent ? this.add(session, drawing, entry.path, signal) : undefined;
      },
      signal,
    );
  }

  private async destination(session: CadSession, path: string): Promise<Destination> {
    const { store } = this.services;
    const sha256 = await store.sha256(safePath(session, path, ['.dxf']));
    const drawings = await store.find(
      session,
      (manifest) => sourceOf(manifest, path) !== undefined || isRenamed(session, manifest, sha256),
    );
    // Edited ones come first, and the latest of them, because this is where the work goes on.
    drawings.sort((one, other) => Number(isEdited(other)) - Number(isEdited(one)) || latestFirst(one, other));
    const known = drawings.find((drawing) => contains(drawing, path, sha256));
    if (known) return { fileId: known.fileId, drawing: known, isKnown: true };

    const ownId = sourceFileId(path);
    const unedited = drawings.filter((drawing) => !isEdited(drawing));
    const drawing = unedited.find(({ fileId }) => fileId === ownId) ?? unedited[0];
    if (drawing) return { fileId: drawing.fileId, drawing, isKnown: false };
    let fileId = ownId;
    for (let number = 2; entryAt(store.manifestPath(session, fileId)); number += 1) fileId = `${ownId}_${number}`;
    const isDamaged = fileId !== ownId && !store.readableManifest(session, ownId);
    const notice = isDamaged ? RECORDS_ARE_DAMAGED : drawings.length > 0 ? EDITED_IN_BOTH : undefined;
    return { fileId, isKnown: false, ...present({ notice }) };
  }

  private async openSource(
    session: CadSession,
    path: string,
    title: string,
    { fileId, drawing, isKnown, notice }: Destination,
    signal: AbortSignal | undefined,
  ): Promise<PresentedResource> {
    const { store } = this.services;
    if (!drawing) return { ...(await this.add(session, { fileId, title }, path, signal)), ...present({ notice }) };
    if (!isKnown) return this.add(session, drawing, path, signal);
    const current = sourceOf(drawing, path) ? drawing : store.renameSource(session, drawing, path);
    const entry = revisionOf(current, current.currentRevision);
    if (entry && (await store.restore(session, current, entry))) {
      if ((await store.sha256(safePath(session, entry.path, ['.dxf']))) === entry.sha256) {
        return this.show(session, current, undefined, signal);
      }
      // Somebody has changed the drawing's own file. If that damaged it, the opened file is still there.
      const changed = await this.add(session, current, entry.path, signal).catch(() => undefined);
      if (changed) return changed;
    }
    return { ...(await this.add(session, current, path, signal)), notice: EDITS_ARE_GONE };
  }

  /** Makes the file the next revision of a drawing, or the first one of a new drawing. */
  private async add(
    session: CadSession,
    drawing: CadDrawingManifest | { fileId: string; title: string },
    path: string,
    signal: AbortSignal | undefined,
  ): Promise<PresentedResource> {
    const { store, commits } = this.services;
    const summary = await this.services.read(session, path, signal);
    const previous = 'revisions' in drawing ? drawing : undefined;
    await commits.clearPlace(session, drawing.fileId, (previous?.currentRevision ?? 0) + 1);
    const manifest = await store.addSnapshot(session, drawing, path, summary);
    return { canvas: cadPresentation(manifest, summary) };
  }

  private async show(
    session: CadSession,
    drawing: CadDrawingManifest,
    historicalRevision: number | undefined,
    signal: AbortSignal | undefined,
  ): Promise<PresentedResource> {
    const entry = revisionOf(drawing, historicalRevision ?? drawing.currentRevision);
    if (!entry) throw serviceError('CAD revision not found.', 404, 'cad.not_found');
    const summary = await this.services.summary(session, entry, signal);
    return { canvas: cadPresentation(drawing, summary, 'present', undefined, historicalRevision) };
  }
}

function sourceOf({ sourceRefs }: CadDrawingManifest, path: string) {
  return sourceRefs?.find((source) => source.path === path);
}

/** Whether the drawing was made from a file with this content, which has another name now. */
export function isRenamed(
  session: CadWorkspace,
  { sourceRefs: [first] = [] }: CadDrawingManifest,
  sha256: string,
): boolean {
  return first?.sha256 === sha256 && !entryAt(join(workspaceRoot(session), first.path));
}

/** Whether anything was done to the drawing here, or whether it only follows its file. */
export function isEdited({ revisions }: CadDrawingManifest): boolean {
  return revisions.slice(1).some(({ operationCount }) => operationCount !== undefined);
}

/** Whether the drawing was made from this content of the file, or the content is a later revision of the drawing. */
function contains(drawing: CadDrawingManifest, path: string, sha256: string): boolean {
  const source = sourceOf(drawing, path);
  if (!source || source.sha256 === sha256) return true;
  const digests = drawing.revisions.map((revision) => revision.sha256);
  return digests.slice(digests.lastIndexOf(source.sha256) + 1).includes(sha256);
}

function latestFirst(one: CadDrawingManifest, other: CadDrawingManifest): number {
  return Date.parse(other.updatedAt) - Date.parse(one.updatedAt);
}

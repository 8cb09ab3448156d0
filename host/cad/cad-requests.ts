import { randomBytes } from 'node:crypto';
import { basename, extname, join } from 'node:path';
import {
  type CadDrawingManifest,
  type CadDrawRequest,
  parseCadDrawRequestStructured,
} from '../../contracts/cad/cad.ts';
import type { CanvasContext } from '../../contracts/canvas.ts';
import { CAD_CANVAS_ADAPTER_ID, missingHandles, parseCadCanvasSelection } from '../../contracts/canvas-cad.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import { diagnosticsMessage } from '../../contracts/diagnostic.ts';
import { CAD_PROTOCOL, CAD_VERSION } from '../../contracts/version.ts';
import { sha256 } from '../../node/sha256.ts';
import { withMarks } from '../util/execution-records.ts';
import { isNewRevision } from './cad-commit.ts';
import type { CadDrawingStore } from './cad-drawing-store.ts';
import { type CadWorkspace, entryAt, safePath, serviceError, workspaceRoot } from './cad-files.ts';

/**
 * Finds out what an agent's call refers to: the selection that the user attached, the drawing to make and the file to
 * start from.
 */

/** The part of a live session that drawings need. */
export interface CadSession extends CadWorkspace {
  readonly id: string;
}

/** Returns contexts of the user's latest message, and throws for any others. */
export type InspectContexts = (session: CadSession, contextIds: string[]) => Promise<CanvasContext[]> | CanvasContext[];

/** A request in which the drawing has been decided. */
export type PreparedCadRequest = CadDrawRequest & { fileId: string };

export interface PreparedDraw {
  request: PreparedCadRequest;
  /** The digest of the file from which the request starts. */
  inputSha256: string;
}

/** The part of a drawing that the user selected and attached to the latest message. */
export interface AttachedSelection {
  fileId: string;
  revision: number;
  drawingSha256: string;
  handles: string[];
  /** Why the handles are missing. */
  notice: string | undefined;
  resource: CanvasContext['resources'][number] | undefined;
}

const OPEN_REPLACED =
  'The file holds something else now: open it with canvas_present, and edit the drawing that the returned viewId names.';

export class CadRequests {
  private readonly store: CadDrawingStore;
  private readonly inspectContexts: InspectContexts | undefined;

  constructor(store: CadDrawingStore, inspectContexts: InspectContexts | undefined) {
    this.store = store;
    this.inspectContexts = inspectContexts;
  }

  async attachedSelection(session: CadSession, contextId: string): Promise<AttachedSelection> {
    const [context] = (await this.inspectContexts?.(session, [contextId])) ?? [];
    const { drawingSha256, handles = [] } = parseCadCanvasSelection(context?.selection) ?? {};
    const notice = missingHandles(context?.selection);
    if (context?.adapterId === CAD_CANVAS_ADAPTER_ID && drawingSha256) {
      const fileId = context.viewId.replace(/^cad:/, '').replace(/@r\d+$/, '');
      return { fileId, revision: context.revision, drawingSha256, handles, notice, resource: context.resources[0] };
    }
    throw serviceError('Attach a current CAD selection.', 409, 'cad.context_mismatch');
  }

  /** Decides which file a draw starts from and which drawing it makes. Nothing is changed yet. */
  async prepare(session: CadSession, body: JsonRecord): Promise<PreparedDraw> {
    const members = requestBody(body);
    const { kind, contextId } = members;
    const input = kind === 'edit' && typeof contextId === 'string' ? await this.selected(session, members) : members;
    const { ok, value, diagnostics } = parseCadDrawRequestStructured(input);
    if (!ok || !value) {
      throw withMarks(serviceError(diagnosticsMessage(diagnostics)), { commit: 'not_started', phase: 'validation' });
    }
    const request = { ...value, fileId: value.fileId ?? newFileId(value) };
    try {
      return { request, inputSha256: await this.inputDigest(session, request) };
    } catch (error) {
      throw withMarks(error, { commit: 'not_started' });
    }
  }

  private async selected(session: CadSession, members: JsonRecord): Promise<JsonRecord> {
    const { fileId, revision, drawingSha256 } = await this.attachedSelection(session, String(members.contextId));
    const base = { fileId, baseRevision: revision, expectedSha256: drawingSha256 };
    if (Object.entries(base).every(([name, value]) => members[name] === undefined || members[name] === value)) {
      return { ...members, ...base };
    }
    throw serviceError('CAD selection and drawing version differ.', 409, 'cad.context_mismatch');
  }

  /**
   * Returns the digest of the file from which a draw starts, after checking that the request still fits the drawing.
   */
  async inputDigest(session: CadSession, request: PreparedCadRequest): Promise<string> {
    const manifest = this.store.readManifest(session, request.fileId);
    if (!isNewRevision(request)) {
      if (manifest) {
        const message = `CAD fileId already exists: ${request.fileId}, revision ${manifest.currentRevision}`;
        const advice = (await this.isReplaced(session, request, manifest)) ? `. ${OPEN_REPLACED}` : '';
        throw serviceError(message + advice, 409, 'cad.file_exists');
      }
      const extensions = request.kind === 'import' ? ['.dxf'] : ['.geojson', '.json'];
      return this.store.sha256(safePath(session, request.sourcePath, extensions));
    }
    const { fileId, baseRevision, expectedSha256 } = request;
    if (manifest?.currentRevision !== baseRevision) {
      throw serviceError('CAD revision mismatch or missing manifest.', 409, 'cad.revision_mismatch');
    }
    const { absolutePath } = await this.store.resolveInput(session, { fileId });
    const current = await this.store.sha256(absolutePath);
    if (current !== expectedSha256) throw serviceError('CAD base checksum changed.', 409, 'cad.checksum');
    if (request.kind === 'edit') return current;
    if (request.sourcePath.startsWith('cad/')) {
      throw serviceError('Write candidates outside the managed cad/ directory.', 400, 'cad.candidate_path');
    }
    return this.store.sha256(safePath(session, request.sourcePath, ['.dxf']));
  }

  /** Whether the file to import has other content than when the drawing was made from it. */
  private async isReplaced(
    session: CadSession,
    request: PreparedCadRequest,
    { sourceRefs = [] }: CadDrawingManifest,
  ): Promise<boolean> {
    const source = request.kind === 'import' && sourceRefs.find(({ path }) => path === request.sourcePath);
    if (!source || !entryAt(join(workspaceRoot(session), source.path))) return false;
    return (await this.store.sha256(safePath(session, source.path, ['.dxf']))) !== source.sha256;
  }
}

/** Turns the input of a tool into a CAD record. */
export function requestBody(input: JsonRecord): JsonRecord {
  return { protocol: CAD_PROTOCOL, version: CAD_VERSION, ...input };
}

/** Restricts a query to the drawing of an attached selection. */
export function onlySelected({ fileId, ...members }: JsonRecord, attached: AttachedSelection): JsonRecord {
  if (members.path !== undefined || (fileId !== undefined && fileId !== attached.fileId)) {
    const message = 'CAD query and selection refer to different drawings.';
    throw serviceError(message, 409, 'cad.context_mismatch');
  }
  if (attached.resource?.scope !== 'session-file') throw serviceError('CAD selection has no file.', 409);
  return { ...members, path: attached.resource.path };
}

function newFileId(request: CadDrawRequest): string {
  if (request.kind === 'import') return sourceFileId(request.sourcePath);
  if (request.kind === 'from-geojson') return generatedFileId(request.title, request.sourcePath);
  return request.fileId;
}

/** Whether a file is opened or imported, it leads to the same drawing. */
export function sourceFileId(sourcePath: string): string {
  return `cad_${sha256(sourcePath).slice(0, 24)}`;
}

function generatedFileId(title: string | undefined, sourcePath: string): string {
  const slug = (title ?? basename(sourcePath, extname(sourcePath)))
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, 40);
  return `cad_${slug || 'drawing'}_${randomBytes(3).toString('hex')}`;
}

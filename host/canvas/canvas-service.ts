/*
 * Builds the presentations and contexts of a session's canvas and checks them before they are
 * returned. presentResource opens a document or drawing, or refocuses a view found by its id;
 * previousPresentation finds the result again once the session's entries hold it. createContext
 * starts from such a view, pins its revision and, for a drawing, the digest of its file, and
 * stores the outcome. inspectContexts reads contexts back and compares that digest with the file
 * again. Access to files, citations and drawings goes through the collaborators.
 */
import { randomUUID } from 'node:crypto';
import { realpathSync, statSync } from 'node:fs';
import { basename } from 'node:path';
import {
  CANVAS_OPERATIONS,
  type CanvasContext,
  type CanvasOperation,
  type CanvasPresentation,
  type CanvasResource,
  getCanvasPresentationFromToolResult,
  type PresentedResource,
  parseCanvasContext,
  parseCanvasPresentation,
} from '../../contracts/canvas.ts';
import {
  CAD_CANVAS_ADAPTER_ID,
  type CadCanvasSelection,
  type CadCanvasTarget,
  parseCadCanvasPayload,
  parseCadCanvasSelection,
  parseCadCanvasTarget,
} from '../../contracts/canvas-cad.ts';
import {
  canOpenAt,
  DOCUMENT_CANVAS_ADAPTER_ID,
  documentCanvasFormat,
  GEO_CANVAS_ADAPTER_ID,
  parseDocumentCanvasPayload,
  parseDocumentCanvasTarget,
  VIDEO_CANVAS_ADAPTER_ID,
} from '../../contracts/canvas-document.ts';
import { parseGeoCanvasTarget, parseVideoCanvasTarget } from '../../contracts/canvas-media.ts';
import type { SourceVersion } from '../../contracts/citation.ts';
import { asInteger, asRecord, type JsonRecord } from '../../contracts/common.ts';
import { parseGeoClientContextStructured } from '../../contracts/geo-interaction.ts';
import { present } from '../../contracts/parser-kit.ts';
import {
  CANVAS_CONTEXT_PROTOCOL,
  CANVAS_CONTEXT_VERSION,
  CANVAS_PRESENTATION_PROTOCOL,
  CANVAS_PRESENTATION_VERSION,
} from '../../contracts/version.ts';
import { Failure } from '../../node/failure.ts';
import { relativePosixPath } from '../../node/path.ts';
import { sha256 } from '../../node/sha256.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { FileDigests } from '../util/file-digests.ts';
import { addCanvasContext, resolveCanvasContexts } from './canvas-contexts.ts';

/**
 * What agents and people open on a conversation's canvas, and what people attach from it to a message. Views are stored
 * only in the conversation's history: a presentation counts once its tool result is part of it. Contexts are stored
 * before they are returned, and an agent may read only those of the user's latest message.
 */

export interface CanvasCollaborators {
  /** Returns the real path of a file that the conversation's user may see, and throws for any other. */
  resolveSessionPath(session: PiRpcSession, path: string): string;
  citations: CanvasCitations;
  cad: CanvasCad;
}

/** The sources that a conversation may cite. */
export interface CanvasCitations {
  /**
   * When this gives nothing, the callers here answer with status 404.
   */
  source(session: PiRpcSession, sourceVersionId: string): Promise<SourceVersion | undefined>;
  /** Throws unless the cited file is still as it was registered. */
  verify(session: PiRpcSession, source: SourceVersion): unknown;
}

export interface CanvasCad {
  /** Opens a drawing in the workspace. */
  present(session: PiRpcSession, input: JsonRecord): Promise<PresentedResource>;
  /** Returns the stored state of a drawing's view, or nothing if the id isn't that of such a view. */
  resolvePresentation(
    session: PiRpcSession,
    viewId: string,
  ): CanvasPresentation | undefined | Promise<CanvasPresentation | undefined>;
}

/**
 * What presentDocument needs to know of a file, however it was named. A session file brings no
 * mimeType, so its format is judged by the path alone.
 */
interface DocumentSource {
  resource: CanvasResource;
  path: string;
  mimeType?: string;
  source?: SourceVersion;
  /** Identifies the view among those of its adapter. */
  viewId: string;
  /**
   * The lowest revision that a presentation may get, unless it focuses a known view. It is the
   * modification time in whole milliseconds for a session file and 0 for a citation, whose content
   * is fixed by its version.
   */
  baseRevision: number;
}

const CITATION_MODULE_ID = 'com.orbanquel.citation';
/**
 * Compared for exact equality, so an adapter declared with '1.1' counts as not enabled.
 */
const PROTOCOL_VERSION = '1.0';
const MAXIMUM_TITLE_LENGTH = 300;

/**
 * An adapter without an entry here can't have a target, because targetOf refuses any value for it.
 * A new adapter needs its parser in this table first.
 */
const parseTarget: Record<string, (value: unknown) => object | undefined> = {
  [DOCUMENT_CANVAS_ADAPTER_ID]: parseDocumentCanvasTarget,
  [GEO_CANVAS_ADAPTER_ID]: parseGeoCanvasTarget,
  [VIDEO_CANVAS_ADAPTER_ID]: parseVideoCanvasTarget,
  [CAD_CANVAS_ADAPTER_ID]: parseCadCanvasTarget,
};

export class CanvasService {
  private readonly collaborators: CanvasCollaborators;
  /**
   * Lives as long as the service, so attaching and inspecting a drawing share the digests already
   * worked out.
   */
  private readonly digests = new FileDigests();

  constructor(collaborators: CanvasCollaborators) {
    this.collaborators = collaborators;
  }

  /** Opens a file, a cited source or a drawing. Without a resource, it changes an earlier view. */
  async presentResource(session: PiRpcSession, input: JsonRecord): Promise<PresentedResource> {
    // A missing resource and an explicit null both mean an earlier view. This holds for drawings
    // too, which reach presentDrawing only when a resource is given.
    const { adapterId, resource = null } = input;
    if (resource !== null && adapterId === CAD_CANVAS_ADAPTER_ID) return this.presentDrawing(session, input);
    const canvas = await (resource === null
      ? this.refocus(session, input)
      : this.presentDocument(session, input, resource));
    // Looks for a notice only when this request brought a target, not when refocus took it over
    // from the earlier view.
    return { canvas, ...present({ notice: input.target === undefined ? undefined : ignoredTarget(canvas) }) };
  }

  private async presentDrawing(session: PiRpcSession, input: JsonRecord): Promise<PresentedResource> {
    if (!isEnabled(session, CAD_CANVAS_ADAPTER_ID)) throw noCad();
    // Operation and target are checked before the collaborator is called, so a bad request opens
    // nothing. The units have to wait, because they are known only from the opened drawing.
    const operation = operationOf(input, 'present');
    const target = targetOf(input.target, CAD_CANVAS_ADAPTER_ID, 'CAD Canvas target is invalid.');
    const { canvas, notice } = await this.collaborators.cad.present(session, input);
    assertUnits(canvas, target);
    return { canvas: { ...canvas, operation, ...present({ target }) }, ...present({ notice }) };
  }

  private async presentDocument(
    session: PiRpcSession,
    input: JsonRecord,
    resource: unknown,
  ): Promise<CanvasPresentation> {
    const adapterId = trimmed(input.adapterId);
    if (!adapterId) throw new Failure('adapterId is required when presenting a resource.');
    if (!isEnabled(session, adapterId)) throw notEnabled();
    // The id alone isn't enough: the session's plan must also declare this adapter's view as a
    // document.
    if (adapterId !== DOCUMENT_CANVAS_ADAPTER_ID || declaration(session, adapterId)?.kind !== 'document') {
      throw new Failure('canvas_present currently accepts new resources through the Document adapter only.');
    }
    const document = await this.documentSource(session, asRecord(resource));
    const { path, mimeType, source, viewId, baseRevision } = document;
    const format = documentCanvasFormat(path, mimeType);
    if (!format) throw new Failure('Document Canvas supports Markdown, PDF, CSV, DOCX, XLSX and PPTX resources.');
    const target = targetOf(input.target, adapterId, 'Document Canvas target is invalid.');

    const earlier = previousPresentation(session, viewId);
    const operation = operationOf(input, earlier ? 'update' : 'present');
    // An update counts one up, so the revision changes even if the file's time didn't. With an
    // earlier revision of 5000 and a file time of 5000, an update gives max(5000, 5001) = 5001;
    // once the file time is 9000, it gives 9000. A focus keeps 5000 in both cases. The maximum
    // also stops the revision from falling when a file's time goes back.
    const presented = earlier ? earlier.revision + (operation === 'update' ? 1 : 0) : 0;
    return sound({
      protocol: CANVAS_PRESENTATION_PROTOCOL,
      version: CANVAS_PRESENTATION_VERSION,
      presentationId: randomUUID(),
      adapterId,
      kind: 'document',
      viewId,
      revision: earlier && operation === 'focus' ? earlier.revision : Math.max(baseRevision, presented),
      operation,
      title: trimmed(input.title).slice(0, MAXIMUM_TITLE_LENGTH) || basename(path),
      resources: [document.resource],
      payload: { format, path, ...present({ mimeType, source }) },
      ...present({ target }),
      generatedAt: new Date().toISOString(),
    });
  }

  private async documentSource(session: PiRpcSession, resource: JsonRecord | undefined): Promise<DocumentSource> {
    const { scope, path: requested, moduleId, resourceId } = resource ?? {};
    if (scope === 'session-file' && typeof requested === 'string') {
      const file = this.collaborators.resolveSessionPath(session, requested);
      const info = statSync(file);
      if (!info.isFile()) throw new Failure('Canvas Session File resource must be a file.');
      // The working directory is resolved as well, because the collaborator returns a real path.
      // If the directory were reached through a link, its own files would otherwise seem to lie
      // outside it.
      const path = relativePosixPath(realpathSync(session.cwd), file);
      if (path === '' || path.startsWith('../')) {
        throw new Failure('Canvas resource is outside the active session directory.', { status: 403 });
      }
      // The view id comes from the path and not from the content, so a file keeps its view after
      // an edit and its earlier presentation is found again.
      const digest = sha256(path).slice(0, 24);
      const viewId = `${DOCUMENT_CANVAS_ADAPTER_ID}:${digest}`;
      return { resource: { scope, path }, path, viewId, baseRevision: Math.floor(info.mtimeMs) };
    }
    if (scope === 'capability' && moduleId === CITATION_MODULE_ID && typeof resourceId === 'string') {
      const source = await this.collaborators.citations.source(session, resourceId);
      // Catches an unknown source as well as inline evidence, since neither has a file.
      if (source?.content.kind !== 'file') {
        throw new Failure('Citation SourceVersion has no supported original file.', { status: 404 });
      }
      await this.collaborators.citations.verify(session, source);
      const { path, mimeType } = source.content;
      return {
        resource: { scope, moduleId, resourceId },
        path,
        mimeType,
        source: shownSource(source),
        viewId: `document:citation:${resourceId}`,
        baseRevision: 0,
      };
    }
    throw new Failure('Unsupported Canvas resource reference.');
  }

  private async refocus(session: PiRpcSession, input: JsonRecord): Promise<CanvasPresentation> {
    const viewId = trimmed(input.viewId);
    if (!viewId) throw new Failure('resource or viewId is required.');
    const earlier = await this.previous(session, viewId);
    if (!earlier) throw viewNotFound();
    if (!isEnabled(session, earlier.adapterId)) throw notEnabled();
    // Clearing skips this check, so a view can still be cleared after its cited file was changed
    // or removed.
    if (input.operation !== 'clear') await this.verifyCitation(session, earlier);
    const operation = operationOf(input, 'focus');
    // Without a target in the request, the earlier one stays. It is parsed and compared with the
    // drawing's units like a new one.
    const target = targetOf(input.target ?? earlier.target, earlier.adapterId);
    assertUnits(earlier, target);
    // Only an update of a document raises the revision, say from 4 to 5. Other operations and
    // other adapters keep it, so what the user attaches at that revision still matches.
    const isNewContent = operation === 'update' && earlier.adapterId === DOCUMENT_CANVAS_ADAPTER_ID;
    return sound({
      ...earlier,
      presentationId: randomUUID(),
      operation,
      revision: earlier.revision + (isNewContent ? 1 : 0),
      ...present({ target }),
      generatedAt: new Date().toISOString(),
    });
  }

  private async verifyCitation(session: PiRpcSession, { resources }: CanvasPresentation): Promise<void> {
    for (const resource of resources) {
      if (resource.scope !== 'capability' || resource.moduleId !== CITATION_MODULE_ID) continue;
      const source = await this.collaborators.citations.source(session, resource.resourceId);
      if (!source) throw new Failure('Citation source version is unavailable.', { status: 404 });
      await this.collaborators.citations.verify(session, source);
    }
  }

  /**
   * Returns what a view shows now. Drawings may have changed in their own store since the conversation last mentioned
   * them.
   */
  async previous(session: PiRpcSession, viewId: string): Promise<CanvasPresentation | undefined> {
    const presented = previousPresentation(session, viewId);
    if (!viewId.startsWith('cad:')) return presented;
    const stored = await this.collaborators.cad.resolvePresentation(session, viewId);
    // The stored state wins only if it is newer. At revision 6 against 5 it is returned; at 5
    // against 5 the history's is, because that one holds the operation and target last shown. With
    // nothing stored, the history's answer stands, even if it is undefined.
    return stored && (!presented || stored.revision > presented.revision) ? stored : presented;
  }

  /** Stores what the user points at, for the message that will name it. */
  async createContext(session: PiRpcSession, input: JsonRecord): Promise<CanvasContext> {
    const viewId = trimmed(input.viewId);
    // A revision that asInteger doesn't accept becomes -1 and fails the same check as a negative
    // one. 0 is valid.
    const revision = asInteger(input.revision) ?? -1;
    if (!viewId || revision < 0) throw new Failure('viewId and a non-negative revision are required.');
    const view = await this.attachable(session, viewId);
    const { adapterId, resources } = view;
    if (adapterId === CAD_CANVAS_ADAPTER_ID && !declaration(session, adapterId)) throw noCad();
    // The match must be exact. Attaching at revision 3 when the view is at 4 gives 409, because
    // the target and selection may refer to content that has been replaced.
    if (view.revision !== revision) throw new Failure('Canvas view revision has changed.', { status: 409 });
    const target = input.target ?? view.target;
    // Called only to throw on a target that the adapter can't read; the result isn't used.
    targetOf(target, adapterId);
    const context = parseCanvasContext({
      protocol: CANVAS_CONTEXT_PROTOCOL,
      version: CANVAS_CONTEXT_VERSION,
      contextId: `canvas_context_${randomUUID()}`,
      adapterId,
      viewId,
      revision,
      resources,
      ...present({ target, selection: await this.selectionOf(session, view, input.selection) }),
      createdAt: new Date().toISOString(),
    });
    if (!context) throw new Failure('Canvas context is invalid or exceeds protocol limits.');
    // Comes after all checks, so a refused context leaves nothing in the conversation's file.
    addCanvasContext(session, context);
    return context;
  }

  private async attachable(session: PiRpcSession, viewId: string): Promise<CanvasPresentation> {
    const view = await this.previous(session, viewId);
    // A cleared view can't be attached from the history. For a drawing, its stored state is tried
    // next; any other view ends as not found.
    if (view && view.operation !== 'clear') return view;
    // Users can also open drawings themselves, and the conversation's history doesn't mention that.
    const opened = viewId.startsWith('cad:') && (await this.collaborators.cad.resolvePresentation(session, viewId));
    if (opened) return opened;
    throw viewNotFound();
  }

  /**
   * Geo selections must pass their own parser, and those in drawings get a digest added.
   * Selections of other adapters go on unchanged to parseCanvasContext.
   */
  private async selectionOf(session: PiRpcSession, view: CanvasPresentation, selection: unknown): Promise<unknown> {
    if (view.adapterId === GEO_CANVAS_ADAPTER_ID && selection !== undefined) {
      if (!parseGeoClientContextStructured(selection).ok) throw new Failure('Geo Canvas selection is invalid.');
    }
    return view.adapterId === CAD_CANVAS_ADAPTER_ID ? this.drawingSelection(session, view, selection) : selection;
  }

  /** A selection in a drawing also says to which revision the selected handles belong. */
  private async drawingSelection(
    session: PiRpcSession,
    { payload, resources }: CanvasPresentation,
    value: unknown,
  ): Promise<CadCanvasSelection> {
    // Even with nothing selected, a drawing gets a selection, because drawingSha256 is kept there
    // and inspectContexts refuses a drawing's context without it.
    const nothing = { kind: 'cad-selection', handles: [], layers: [], count: 0, truncated: false };
    const selection = parseCadCanvasSelection(value ?? nothing);
    if (!selection) throw new Failure('CAD Canvas selection is invalid.');
    const drawing = parseCadCanvasPayload(payload);
    const [resource] = resources;
    const isOwnFile = resource?.scope === 'session-file' && resource.path === drawing?.path;
    // Compares the file as it is now with the digest in the view's payload. A payload that can't
    // be parsed, or a first resource other than the payload's own file, ends in the same refusal,
    // since the handles couldn't be tied to a known file.
    if (!drawing || !isOwnFile || (await this.digestOf(session, drawing.path)) !== drawing.sha256) {
      throw new Failure('CAD drawing checksum has changed.', { status: 409 });
    }
    return { ...selection, drawingSha256: drawing.sha256 };
  }

  private digestOf(session: PiRpcSession, path: string): Promise<string> {
    // The path is resolved for the session on each call, so a file that the user may no longer see
    // makes this throw, even if its digest is already known.
    return this.digests.of(this.collaborators.resolveSessionPath(session, path));
  }

  /** Returns each id once, after checking that a new message may name them. */
  validateContextIds(session: PiRpcSession, contextIds: readonly string[]): string[] {
    // A message without contexts is fine, but resolveCanvasContexts refuses an empty list.
    if (contextIds.length === 0) return [];
    return resolveCanvasContexts(session, contextIds).map(({ contextId }) => contextId);
  }

  /** Returns contexts for the agent, but only those of the user's latest message. */
  async inspectContexts(session: PiRpcSession, contextIds: unknown): Promise<CanvasContext[]> {
    const contexts = resolveCanvasContexts(session, contextIds);
    // A single id from outside the latest message refuses the whole call.
    if (contexts.some(({ contextId }) => !session.activeCanvasContextIds.includes(contextId))) {
      throw new Failure('Canvas context was not attached to the current user turn.', { status: 403 });
    }
    for (const context of contexts) {
      // The first drawing that has changed ends the call, so the agent gets all the contexts it
      // asked for or none.
      if (context.adapterId !== CAD_CANVAS_ADAPTER_ID || (await this.isCurrentDrawing(session, context))) continue;
      const message = 'CAD context checksum is unavailable or changed; attach the drawing again.';
      throw new Failure(message, { status: 409 });
    }
    return contexts;
  }

  private async isCurrentDrawing(session: PiRpcSession, { selection, resources }: CanvasContext): Promise<boolean> {
    const digest = parseCadCanvasSelection(selection)?.drawingSha256;
    const [resource] = resources;
    // Without a digest there is nothing to compare, so the drawing counts as changed.
    if (!digest || resource?.scope !== 'session-file') return false;
    return (await this.digestOf(session, resource.path)) === digest;
  }
}

/** Says if a document can't open where it should. */
function ignoredTarget({ payload, target }: CanvasPresentation): string | undefined {
  const format = parseDocumentCanvasPayload(payload)?.format;
  const place = parseDocumentCanvasTarget(target);
  if (!format || !place || canOpenAt(format, place)) return undefined;
  return `The target was ignored, because ${format} files can't open at such a place.`;
}

/** Reduces a cited source to what the canvas needs. */
function shownSource({ metadata: _, executionRef: __, ...source }: SourceVersion): SourceVersion {
  return source;
}

/** Returns the newest presentation of a view in the conversation's history. */
function previousPresentation({ entries }: PiRpcSession, viewId: string): CanvasPresentation | undefined {
  // Runs from the newest entry back. A presentation that its parser refuses is passed over, and an
  // older one of the same view may be returned instead.
  for (const entry of entries.toReversed()) {
    // The tool result may be the entry's message or the entry itself, so both are tried.
    for (const result of [entry.message, entry]) {
      // Parsing a presentation is expensive, and most of those in a long history belong to other views.
      if (asRecord(asRecord(asRecord(result)?.details)?.canvas)?.viewId !== viewId) continue;
      const presentation = getCanvasPresentationFromToolResult(result);
      if (presentation) return presentation;
    }
  }
  return undefined;
}

function declaration({ resolvedSessionPlan }: PiRpcSession, adapterId: string) {
  return resolvedSessionPlan.modules
    .flatMap(({ canvasViews }) => canvasViews)
    .find((candidate) => candidate.adapterId === adapterId);
}

function isEnabled(session: PiRpcSession, adapterId: string): boolean {
  // Also false for an adapter that no module declares, because undefined doesn't equal the
  // version.
  return declaration(session, adapterId)?.protocolVersion === PROTOCOL_VERSION;
}

function operationOf({ operation }: JsonRecord, byDefault: CanvasOperation): CanvasOperation {
  // Only a missing operation takes the default; null or an unknown word is refused.
  if (operation === undefined) return byDefault;
  const known = CANVAS_OPERATIONS.find((candidate) => candidate === operation);
  if (known) return known;
  throw new Failure('Unsupported Canvas operation.');
}

/** Returns the target as its adapter reads it, or nothing if there is none. */
function targetOf(
  value: unknown,
  adapterId: string,
  refusal = 'Canvas target is invalid for this adapter.',
): object | undefined {
  if (value === undefined) return undefined;
  // An adapter without a parser and a value that the parser rejects end in the same refusal.
  const target = parseTarget[adapterId]?.(value);
  if (target) return target;
  throw new Failure(refusal);
}

/** In other units, the same coordinates would mean another place in the drawing. */
function assertUnits({ adapterId, payload }: CanvasPresentation, target: object | undefined): void {
  if (adapterId !== CAD_CANVAS_ADAPTER_ID || !target) return;
  // Units must be equal as they stand; nothing is converted. The callers pass a target that
  // targetOf has already parsed for this adapter, and the cast relies on that.
  if ((target as CadCanvasTarget).units === parseCadCanvasPayload(payload)?.units) return;
  throw new Failure('CAD target units differ from drawing units.');
}

/** Readers ignore a presentation that its parser refuses, and nothing would open. So check it here. */
function sound(presentation: CanvasPresentation): CanvasPresentation {
  // Returns what the parser made of the presentation, not the argument, so the caller hands out
  // the checked form.
  const parsed = parseCanvasPresentation(presentation);
  if (parsed) return parsed;
  throw new Failure('Canvas presentation is invalid or exceeds protocol limits.');
}

/**
 * Gives '' for anything but a string, so one emptiness test covers missing, mistyped and blank
 * input: 42 and '  ' both give ''. A blank title therefore falls back to the file's name.
 */
function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

function notEnabled(): Failure {
  return new Failure('Canvas adapter is not enabled for this session.', { status: 403 });
}

function noCad(): Failure {
  return new Failure('CAD adapter is not enabled for this session.', { status: 403 });
}

/**
 * Stands for an unknown view and, when attaching, also for a cleared one.
 */
function viewNotFound(): Failure {
  return new Failure('Canvas view was not found in this session.', { status: 404 });
}

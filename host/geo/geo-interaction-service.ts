import { randomBytes } from 'node:crypto';
import { lstatSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ParseResult } from '../../contracts/diagnostic.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import {
  GEO_CONTEXT_MAX_FEATURES,
  GEO_CONTEXTS_PER_MESSAGE,
  GEO_INPUT_MODES,
  GEO_REQUEST_DEFAULT_TIMEOUT_SECONDS,
  GEO_SCREENSHOT_TIMEOUT_SECONDS,
  type GeoClientContext,
  type GeoInteractionRequest,
  type GeoInteractionResponse,
  type GeoScreenshotRequest,
  parseGeoClientContextStructured,
  parseGeoInteractionRequestStructured,
  parseGeoInteractionResponseStructured,
} from '../../contracts/geo-interaction.ts';
import type { SessionGeoInteraction } from '../../contracts/session.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import type { SessionGeo } from '../sessions/session-geo.ts';
import { logHostError } from '../util/diagnostic-log.ts';
import { conflict, Failure, failureCode } from '../util/failure.ts';
import {
  featureId,
  featureKey,
  latestVisualization,
  layerAndSource,
  requireVisualization,
  stableFeatures,
  visitFeatures,
} from './geo-layers.ts';
import {
  applyGeoMessageRefs,
  countGeoContexts,
  type GeoContextProvenance,
  hasGeoContext,
  latestUnansweredGeoRequest,
  readGeoContext,
  readGeoRequest,
  readGeoResponse,
  readMessageRefs,
  recordMessageRefs,
  type StoredGeoContext,
  writeGeoContext,
  writeGeoRequest,
  writeGeoResponse,
} from './geo-records.ts';
import { GEO_MODULE_ID, rememberPublishedGeoResource } from './geo-resources.ts';

/**
 * What passes between the agent and the user on a map: places that the user picks and the agent looks into, and the agent's
 * requests for a place or a picture, which wait until the user's page answers them or something ends them. Whatever ends a
 * request does so once, for the agent, for every open page and on the disk.
 */

export interface GeoInteractionOutcome {
  response: GeoInteractionResponse;
  /** What the user picked, when they did. */
  context?: GeoClientContext;
}

export type GeoScreenshotOutcome =
  | { status: 'captured'; filename: string; relativePath: string; bytes: number }
  | { status: 'failed'; reason: ScreenshotFailure };

type ScreenshotFailure =
  | 'timeout'
  | 'agent_aborted'
  | 'session_closed'
  | 'scene_revision_changed'
  | 'visualization_changed'
  | 'capture_failed';

interface Waiter<Outcome> {
  complete(outcome: Outcome): void;
  /** Ends its time limit and its look at the caller. */
  release(): void;
}

const MAX_GEO_SCREENSHOT_BYTES = 10 * 1024 * 1024;
const PNG_SIGNATURE = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
const PNG_URL = /^data:image\/png;base64,([A-Za-z0-9+/]*={0,2})$/;
const NAMES_A_SECOND = 1_000;
const INVALIDATIONS = ['scene_revision_changed', 'visualization_changed', 'resource_changed'] as const;
const CAPTURE_FAILURES = ['scene_revision_changed', 'visualization_changed', 'capture_failed'] as const;

export class GeoInteractionService implements SessionGeo {
  private readonly waiters = new Map<string, Waiter<GeoInteractionOutcome>>();
  private readonly screenshotWaiters = new Map<string, Waiter<GeoScreenshotOutcome>>();
  /** By the session's id. */
  private readonly requests = new Map<string, GeoInteractionRequest>();
  private readonly screenshotRequests = new Map<string, GeoScreenshotRequest>();
  /** Sessions that know whether an earlier agent of their conversation left a request. */
  private readonly lookedBack = new WeakSet<PiRpcSession>();

  readonly readMessageRefs = readMessageRefs;
  readonly recordMessageRefs = recordMessageRefs;
  readonly applyGeoMessageRefs = applyGeoMessageRefs;
  readonly rememberPublishedGeoResource = rememberPublishedGeoResource;

  // --- Places that the user picked ---

  async createContext(session: PiRpcSession, value: unknown) {
    requireGeo(session);
    const context = accepted(parseGeoClientContextStructured(value));
    const { contextId, visualizationId, sceneRevision, mode, visibleLayerIds } = context;
    const scene = requireVisualization(session, visualizationId, sceneRevision);
    const assertNew = () => {
      if (hasGeoContext(session, contextId)) throw refusal('Geo Context already exists and is immutable.');
    };
    assertNew();
    if (!visibleLayerIds.every((id) => scene.layers.some((layer) => layer.id === id))) {
      throw refusal('visibleLayerIds contains a layer outside this scene.');
    }
    const provenance = await this.verifySelection(session, context);
    // Reading the features took its time.
    requireVisualization(session, visualizationId, sceneRevision);
    assertNew();
    const stored: StoredGeoContext = { context, ...(provenance && { provenance }) };
    writeGeoContext(session, stored);
    session.manager.broadcastUpdated(session.id);
    const { summary, createdAt } = context;
    const reference = { contextId, sessionId: session.id, visualizationId, sceneRevision, mode, summary, createdAt };
    return { reference, ...stored };
  }

  /** Every chosen feature must exist in the published file. */
  private async verifySelection(
    session: PiRpcSession,
    context: GeoClientContext,
  ): Promise<GeoContextProvenance | undefined> {
    if (context.mode !== 'feature') return undefined;
    const scene = requireVisualization(session, context.visualizationId, context.sceneRevision);
    const found = layerAndSource(scene, context.selection.layerId);
    if (!found) throw refusal('Selected Geo layer does not exist.');
    if (found.source?.type !== 'geojson-resource') {
      throw conflict('unstable_feature_source', 'Feature Context requires resource-backed GeoJSON.');
    }
    const { resource, idStrategy, keys } = await stableFeatures(session, found.source);
    if (!context.selection.featureIds.every((id) => keys.has(featureKey(id)))) {
      throw refusal('Selected feature does not exist in the verified resource.');
    }
    const { resourceId: geoResourceId, sha256, bytes } = resource;
    return { sourceKind: 'resource', geoResourceId, sha256, bytes, idStrategy };
  }

  getContext(session: PiRpcSession, contextId: string): StoredGeoContext {
    requireGeo(session);
    return readGeoContext(session, contextId);
  }

  readonly validateMessageContexts = (session: PiRpcSession, ids: string[]): string[] => {
    requireGeo(session);
    const isList = Array.isArray(ids) && ids.every((id) => typeof id === 'string');
    if (!isList || ids.length > GEO_CONTEXTS_PER_MESSAGE || new Set(ids).size < ids.length) {
      throw new Failure(`A message may reference at most ${GEO_CONTEXTS_PER_MESSAGE} unique Geo Contexts.`);
    }
    for (const id of ids) readGeoContext(session, id);
    return ids;
  };

  /** What the agent reads of the places of its turn, or of those that it names. */
  async inspect(session: PiRpcSession, { contextIds, maxFeatures, includeProvenance }: JsonRecord) {
    requireGeo(session);
    const isExplicit = contextIds !== undefined;
    const ids = isExplicit
      ? this.validateMessageContexts(session, contextIds as string[])
      : [...session.activeGeoContextIds];
    if (ids.length === 0) return { status: 'no_geo_context' as const };
    const limit = maxFeatures ?? GEO_CONTEXT_MAX_FEATURES;
    if (!Number.isInteger(limit) || Number(limit) < 1 || Number(limit) > GEO_CONTEXT_MAX_FEATURES) {
      throw new Failure(`maxFeatures must be 1-${GEO_CONTEXT_MAX_FEATURES}.`);
    }
    const contexts: object[] = [];
    for (const id of ids) {
      const { context, provenance } = readGeoContext(session, id);
      contexts.push({
        ...context,
        summary: verifiedSummary(context),
        ...(includeProvenance === true && provenance && { provenance }),
        ...(context.mode === 'feature' &&
          provenance &&
          (await chosenFeatures(session, context, provenance.idStrategy, Number(limit)))),
      });
    }
    return { status: 'ok' as const, source: isExplicit ? 'explicit' : 'active_prompt', contexts };
  }

  // --- The agent's requests for a place ---

  /** Waits for the user, and then gives what came of it; fails only when nothing was asked. */
  async request(session: PiRpcSession, value: JsonRecord, signal: AbortSignal): Promise<GeoInteractionOutcome> {
    signal.throwIfAborted();
    requireGeo(session);
    const visualizationId = textOf(value.visualizationId);
    const sceneRevision = numberOf(value.sceneRevision);
    const scene = requireVisualization(session, visualizationId, sceneRevision);
    this.assertNoneWaiting(session);
    const { mode, prompt, required, targetLayerIds, maxFeatures } = value;
    if (!GEO_INPUT_MODES.some((known) => known === mode)) throw new Failure('Unknown Geo input mode.');
    if (mode === 'feature') await this.assertSelectable(session, scene, targetLayerIds);
    // Others may have asked while the features were read.
    requireVisualization(session, visualizationId, sceneRevision);
    this.assertNoneWaiting(session);

    const { timeoutSeconds = GEO_REQUEST_DEFAULT_TIMEOUT_SECONDS } = value;
    const request = accepted(
      parseGeoInteractionRequestStructured({
        version: 1,
        requestId: randomId('georeq_'),
        sessionId: session.id,
        visualizationId,
        sceneRevision,
        mode,
        prompt,
        required: required === true,
        ...(targetLayerIds !== undefined && { targetLayerIds }),
        ...(maxFeatures !== undefined && { maxFeatures }),
        timeoutSeconds,
        status: 'waiting',
        ...lifetime(numberOf(timeoutSeconds)),
      }),
    );
    writeGeoRequest(session, request);
    this.requests.set(session.id, request);
    session.manager.broadcast({ type: 'geo_interaction_updated', sessionId: session.id, request });
    return waitFor(this.waiters, request, signal, (reason) => {
      this.end(session, request, reason === 'timeout' ? ended('expired', reason) : ended('aborted', reason));
    });
  }

  private assertNoneWaiting(session: PiRpcSession): void {
    if (this.waitingRequest(session)) {
      throw conflict('geo_request_already_waiting', 'This session already has a waiting Geo request.');
    }
  }

  private async assertSelectable(
    session: PiRpcSession,
    scene: NonNullable<VisualizationEnvelope['scene']>,
    wanted: unknown,
  ): Promise<void> {
    const isNamed = Array.isArray(wanted) && wanted.length > 0;
    const layerIds: unknown[] = isNamed
      ? wanted
      : scene.layers.map(({ id }) => id).filter((id) => layerAndSource(scene, id)?.source?.type === 'geojson-resource');
    if (layerIds.length === 0) throw conflict('unstable_feature_source', 'This map has no selectable feature layers.');
    const sources = new Set(
      layerIds.map((id) => {
        const found = layerAndSource(scene, textOf(id));
        if (!found) throw refusal('Requested Geo layer does not exist.');
        if (found.source?.type === 'geojson-resource') return found.source;
        const message = 'Feature requests may target only resource-backed layers with stable ids.';
        throw conflict('unstable_feature_source', message);
      }),
    );
    for (const source of sources) await stableFeatures(session, source);
  }

  /**
   * The request that the user's page shows. One that outlived its agent, because the host died, ends here: nobody would get
   * the answer.
   */
  waitingRequest(session: PiRpcSession): GeoInteractionRequest | undefined {
    if (!hasGeo(session)) return undefined;
    if (!this.lookedBack.has(session)) {
      this.lookedBack.add(session);
      const left = latestUnansweredGeoRequest(session);
      const isOver = left !== undefined && Date.parse(left.expiresAt) <= Date.now();
      if (left) this.end(session, left, isOver ? ended('expired', 'timeout') : ended('aborted', 'session_closed'));
    }
    const request = this.requests.get(session.id);
    if (!request || Date.parse(request.expiresAt) > Date.now()) return request;
    this.end(session, request, ended('expired', 'timeout'));
    return undefined;
  }

  /** The answer of a page. Of several answers the first counts, and the others get the same outcome. */
  async respond(session: PiRpcSession, requestId: string, value: unknown): Promise<GeoInteractionOutcome> {
    requireGeo(session);
    const earlier = this.storedOutcome(session, requestId);
    if (earlier) return earlier;
    const request = readGeoRequest(session, requestId);
    if (!request) throw new Failure('Waiting Geo request not found.', { status: 404 });
    const { status, reason, context } = asRecord(value) ?? {};
    if (status === 'submitted') return this.submit(session, request, context);
    if (status === 'cancelled') return this.finish(session, request, ended('cancelled', 'user_cancelled'));
    const invalidation = INVALIDATIONS.find((known) => known === reason);
    if (status === 'invalidated' && invalidation) {
      return this.finish(session, request, ended('invalidated', invalidation));
    }
    throw new Failure('Browser may only submit, cancel, or invalidate a Geo request.');
  }

  private async submit(
    session: PiRpcSession,
    request: GeoInteractionRequest,
    value: unknown,
  ): Promise<GeoInteractionOutcome> {
    const picked = accepted(parseGeoClientContextStructured(value));
    const { mode, visualizationId, sceneRevision, targetLayerIds, maxFeatures } = request;
    const isSameMap = picked.visualizationId === visualizationId && picked.sceneRevision === sceneRevision;
    if (picked.mode !== mode || !isSameMap) throw refusal('Submitted Context does not match the waiting request.');
    const selection = picked.mode === 'feature' ? picked.selection : undefined;
    if (targetLayerIds && !(selection && targetLayerIds.includes(selection.layerId))) {
      throw refusal('Submitted feature layer is outside the request target.');
    }
    if (maxFeatures !== undefined && (selection?.featureIds.length ?? 0) > maxFeatures) {
      throw refusal('Submitted feature count exceeds the request limit.');
    }
    try {
      const { context } = await this.createContext(session, picked);
      return this.finish(session, request, { status: 'submitted', contextId: context.contextId }, context);
    } catch (error) {
      // A second page, or a second click, may have been faster.
      const earlier = this.storedOutcome(session, request.requestId);
      if (earlier) return earlier;
      if (failureCode(error) !== 'resource_changed') throw error;
      return this.finish(session, request, ended('invalidated', 'resource_changed'));
    }
  }

  private storedOutcome(session: PiRpcSession, requestId: string): GeoInteractionOutcome | undefined {
    const response = readGeoResponse(session, requestId);
    if (!response) return undefined;
    return response.status === 'submitted'
      ? { response, context: readGeoContext(session, response.contextId).context }
      : { response };
  }

  /** Written, told to the agent and told to the pages without a pause, so that nobody sees half an end. */
  private finish(
    session: PiRpcSession,
    { requestId }: GeoInteractionRequest,
    end: GeoEnd,
    context?: GeoClientContext,
  ): GeoInteractionOutcome {
    const earlier = this.storedOutcome(session, requestId);
    if (earlier) return earlier;
    const response = responseFor(requestId, end);
    writeGeoResponse(session, response);
    return this.tell(session, { response, ...(context && { context }) });
  }

  /** For an end that nobody can hold up: the agent hears of it even when the disk takes no more. */
  private end(session: PiRpcSession, request: GeoInteractionRequest, end: GeoEnd): void {
    try {
      this.finish(session, request, end);
    } catch (error) {
      logHostError('geo_response_not_saved', error, { sessionId: session.id, requestId: request.requestId });
      this.tell(session, { response: responseFor(request.requestId, end) });
    }
  }

  private tell(session: PiRpcSession, outcome: GeoInteractionOutcome): GeoInteractionOutcome {
    const { response } = outcome;
    if (this.requests.get(session.id)?.requestId === response.requestId) this.requests.delete(session.id);
    complete(this.waiters, response.requestId, outcome);
    session.manager.broadcast({ type: 'geo_interaction_updated', sessionId: session.id, response });
    session.manager.broadcastUpdated(session.id);
    return outcome;
  }

  // --- Pictures of the map ---

  /** Waits for a page to take the picture. */
  async requestScreenshot(
    session: PiRpcSession,
    value: JsonRecord,
    signal: AbortSignal,
  ): Promise<GeoScreenshotOutcome> {
    signal.throwIfAborted();
    requireGeo(session);
    const visualizationId = textOf(value.visualizationId);
    const sceneRevision = numberOf(value.sceneRevision);
    requireVisualization(session, visualizationId, sceneRevision);
    if (this.screenshotRequests.has(session.id)) {
      const message = 'This session already has a waiting Geo screenshot request.';
      throw conflict('geo_screenshot_already_waiting', message);
    }
    const request: GeoScreenshotRequest = {
      version: 1,
      requestId: randomId('geoshot_'),
      sessionId: session.id,
      visualizationId,
      sceneRevision,
      status: 'waiting',
      ...lifetime(GEO_SCREENSHOT_TIMEOUT_SECONDS),
    };
    this.screenshotRequests.set(session.id, request);
    session.manager.broadcast({ type: 'geo_screenshot_updated', sessionId: session.id, request });
    return waitFor(this.screenshotWaiters, request, signal, (reason) => {
      this.finishScreenshot(session, request, { status: 'failed', reason });
    });
  }

  respondScreenshot(session: PiRpcSession, requestId: string, value: unknown): GeoScreenshotOutcome {
    requireGeo(session);
    const request = this.screenshotRequests.get(session.id);
    if (request?.requestId !== requestId) {
      throw new Failure('Waiting Geo screenshot request not found.', { status: 404 });
    }
    const { status, reason, dataUrl } = asRecord(value) ?? {};
    if (status === 'captured') {
      const { visualizationId, sceneRevision } = request;
      const { filename, bytes } = this.saveScreenshot(session, { visualizationId, sceneRevision, dataUrl });
      return this.finishScreenshot(session, request, { status, filename, relativePath: filename, bytes });
    }
    const failure = CAPTURE_FAILURES.find((known) => known === reason);
    if (status === 'failed' && failure) return this.finishScreenshot(session, request, { status, reason: failure });
    throw new Failure('Browser must return a captured PNG or a supported screenshot failure.');
  }

  /** Puts a picture into the workspace, under a name that nothing else has. */
  saveScreenshot(session: PiRpcSession, value: unknown): { filename: string; path: string; bytes: number } {
    requireGeo(session);
    const { visualizationId, sceneRevision, dataUrl } = asRecord(value) ?? {};
    requireVisualization(session, textOf(visualizationId), numberOf(sceneRevision));
    const encoded = PNG_URL.exec(textOf(dataUrl))?.[1];
    if (encoded === undefined) throw new Failure('Map screenshot must be a base64 PNG data URL.');
    const image = Buffer.from(encoded, 'base64');
    if (image.length > MAX_GEO_SCREENSHOT_BYTES || !image.subarray(0, 8).equals(PNG_SIGNATURE)) {
      const limit = MAX_GEO_SCREENSHOT_BYTES / 1024 ** 2;
      throw new Failure(`Map screenshot must be a valid PNG no larger than ${limit} MiB.`, { status: 413 });
    }
    const filename = screenshotName(session.cwd);
    const path = join(session.cwd, filename);
    writeFileSync(path, image, { flag: 'wx', mode: 0o600 });
    return { filename, path, bytes: image.length };
  }

  private finishScreenshot(
    session: PiRpcSession,
    { requestId }: GeoScreenshotRequest,
    result: GeoScreenshotOutcome,
  ): GeoScreenshotOutcome {
    this.screenshotRequests.delete(session.id);
    complete(this.screenshotWaiters, requestId, result);
    session.manager.broadcast({ type: 'geo_screenshot_updated', sessionId: session.id, requestId, result });
    return result;
  }

  // --- What the live session tells ---

  snapshot(session: PiRpcSession): SessionGeoInteraction | undefined {
    if (!hasGeo(session)) return undefined;
    const waitingRequest = this.waitingRequest(session);
    const waitingScreenshotRequest = this.screenshotRequests.get(session.id);
    const contextCount = countGeoContexts(session);
    if (!waitingRequest && !waitingScreenshotRequest && contextCount === 0) return undefined;
    return {
      contextCount,
      ...(waitingRequest && { waitingRequest }),
      ...(waitingScreenshotRequest && { waitingScreenshotRequest }),
    };
  }

  abortSession(session: PiRpcSession, reason: 'session_closed' | 'agent_aborted' = 'session_closed'): void {
    try {
      const request = this.waitingRequest(session);
      if (request) this.end(session, request, ended('aborted', reason));
    } catch (error) {
      // What an earlier agent left cannot be read. It must not keep this one from being stopped.
      logHostError('geo_requests_unreadable', error, { sessionId: session.id });
    }
    const screenshot = this.screenshotRequests.get(session.id);
    if (screenshot) this.finishScreenshot(session, screenshot, { status: 'failed', reason });
    session.activeGeoContextIds = [];
  }

  invalidateForEnvelope(session: PiRpcSession, { visualizationId, revision, scene }: VisualizationEnvelope): void {
    const reason = scene ? 'scene_revision_changed' : 'visualization_changed';
    const isOutdated = (request: { visualizationId: string; sceneRevision: number } | undefined) =>
      request?.visualizationId === visualizationId && request.sceneRevision !== revision;
    const request = this.waitingRequest(session);
    if (request && isOutdated(request)) this.end(session, request, ended('invalidated', reason));
    const screenshot = this.screenshotRequests.get(session.id);
    if (screenshot && isOutdated(screenshot)) this.finishScreenshot(session, screenshot, { status: 'failed', reason });
  }
}

type GeoEnd = { status: 'submitted'; contextId: string } | { status: string; reason: string };

function ended(status: 'cancelled' | 'expired' | 'aborted' | 'invalidated', reason: string): GeoEnd {
  return { status, reason };
}

function responseFor(requestId: string, end: GeoEnd): GeoInteractionResponse {
  const completedAt = new Date().toISOString();
  return accepted(parseGeoInteractionResponseStructured({ version: 1, requestId, ...end, completedAt }));
}

/** Holds the agent's call until its request ends, which its time limit and its caller may bring about. */
function waitFor<Outcome>(
  waiters: Map<string, Waiter<Outcome>>,
  { requestId, expiresAt }: { requestId: string; expiresAt: string },
  signal: AbortSignal,
  end: (reason: 'timeout' | 'agent_aborted') => void,
): Promise<Outcome> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => end('timeout'), Date.parse(expiresAt) - Date.now());
    const leave = () => end('agent_aborted');
    signal.addEventListener('abort', leave);
    waiters.set(requestId, {
      complete: resolve,
      release() {
        clearTimeout(timer);
        signal.removeEventListener('abort', leave);
      },
    });
    if (signal.aborted) leave();
  });
}

function complete<Outcome>(waiters: Map<string, Waiter<Outcome>>, requestId: string, outcome: Outcome): void {
  const waiter = waiters.get(requestId);
  waiters.delete(requestId);
  waiter?.release();
  waiter?.complete(outcome);
}

function hasGeo({ resolvedSessionPlan }: PiRpcSession): boolean {
  return resolvedSessionPlan.modules.some(({ id }) => id === GEO_MODULE_ID);
}

function requireGeo(session: PiRpcSession): void {
  if (!hasGeo(session)) {
    throw conflict('geo_capability_unavailable', 'Geo capability is unavailable for this session.');
  }
}

function accepted<T>({ value, diagnostics }: ParseResult<T>): T {
  if (value !== undefined) return value;
  throw new Failure(diagnostics.map(({ message }) => message).join('; '));
}

function refusal(message: string): Failure {
  return new Failure(message, { status: 409 });
}

function randomId(prefix: string): string {
  return prefix + randomBytes(12).toString('hex');
}

function lifetime(seconds: number): { createdAt: string; expiresAt: string } {
  const now = Date.now();
  // A limit that is no number is refused by the record's own parser.
  const end = Number.isFinite(seconds) && seconds < 1e9 ? now + seconds * 1_000 : now;
  return { createdAt: new Date(now).toISOString(), expiresAt: new Date(end).toISOString() };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function numberOf(value: unknown): number {
  return typeof value === 'number' ? value : 0;
}

function screenshotName(directory: string): string {
  const stamp = new Date().toISOString().slice(0, 19).replace(/[-:]/g, '').replace('T', '-');
  for (let attempt = 1; attempt <= NAMES_A_SECOND; attempt += 1) {
    const name = `map-screenshot-${stamp}${attempt === 1 ? '' : `-${attempt}`}.png`;
    if (!lstatSync(join(directory, name), { throwIfNoEntry: false })) return name;
  }
  throw refusal('Could not allocate a map screenshot filename.');
}

/** In the host's own words: those of the page are the user's to write. */
function verifiedSummary(context: GeoClientContext): string {
  if (context.mode === 'feature') {
    const { featureIds, layerId } = context.selection;
    return `${featureIds.length} selected feature(s) in layer ${layerId}`;
  }
  if (context.mode === 'point') return `WGS84 point ${context.geometry.coordinates.join(', ')}`;
  if (context.mode === 'rectangle') {
    const [first = [], , third = []] = context.geometry.coordinates[0];
    return `WGS84 rectangle ${first.join(', ')} to ${third.join(', ')}`;
  }
  return `WGS84 viewport ${context.view.bounds.join(', ')}`;
}

/** The chosen features with the properties that the map shows of them. */
async function chosenFeatures(
  session: PiRpcSession,
  context: Extract<GeoClientContext, { mode: 'feature' }>,
  idStrategy: GeoContextProvenance['idStrategy'],
  maxFeatures: number,
) {
  const { layerId, featureIds } = context.selection;
  const found = layerAndSource(latestVisualization(session, context.visualizationId)?.scene ?? null, layerId);
  const features: { id: unknown; properties: JsonRecord }[] = [];
  let total = 0;
  if (found?.source?.type === 'geojson-resource') {
    const wanted = new Set(featureIds.map(featureKey));
    const fields = found.layer.popup?.fields.map(({ field }) => field) ?? [];
    await visitFeatures(session, found.source, (feature) => {
      const id = featureId(feature, idStrategy);
      if (!wanted.has(featureKey(id))) return;
      total += 1;
      if (total > maxFeatures) return;
      const properties = asRecord(feature.properties) ?? {};
      const shown = fields.filter((field) => Object.hasOwn(properties, field));
      features.push({ id, properties: Object.fromEntries(shown.map((field) => [field, properties[field]])) });
    });
  }
  return { features, truncation: { total, returned: features.length, truncated: total > features.length } };
}

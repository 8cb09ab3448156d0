/*
 * Carries a question from the agent to the user's pages and brings one outcome back. `request`
 * checks the map, writes the request, remembers it per session, broadcasts it and then waits in
 * `calls`. Answers from a page come in through `respond`, while timeouts, aborts and map changes
 * go through `end`; both paths meet in `finish`, which writes the response, and in `tell`, which
 * releases the agent and informs the pages. The stored response decides whether a request is over,
 * and the maps in memory only follow it. Screenshots go to a separate object with its own waiting
 * requests.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { accepted } from '../../contracts/diagnostic.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import {
  GEO_INPUT_MODES,
  GEO_REQUEST_DEFAULT_TIMEOUT_SECONDS,
  type GeoClientContext,
  type GeoInteractionRequest,
  type GeoInteractionResponse,
  parseGeoClientContextStructured,
  parseGeoInteractionRequestStructured,
  parseGeoInteractionResponseStructured,
} from '../../contracts/geo-interaction.ts';
import type { SessionGeoInteraction } from '../../contracts/session.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { conflict, Failure, failureCode } from '../../node/failure.ts';
import type { GeoSession, SessionGeo } from '../sessions/session-geo.ts';
import { hasGeo, malformed, refusal, requireGeo } from './geo-checks.ts';
import { createContext, getContext, inspect, validateMessageContexts } from './geo-contexts.ts';
import { layerAndSource, namedVisualization, requireVisualization, stableFeatures } from './geo-layers.ts';
import {
  applyGeoMessageRefs,
  countGeoContexts,
  latestUnansweredGeoRequest,
  readGeoContext,
  readGeoRequest,
  readGeoResponse,
  readMessageRefs,
  recordMessageRefs,
  writeGeoRequest,
  writeGeoResponse,
} from './geo-records.ts';
import { rememberPublishedGeoResource } from './geo-resources.ts';
import { type GeoScreenshotOutcome, GeoScreenshots, saveScreenshot } from './geo-screenshots.ts';
import { HeldCalls, lifetime, randomId } from './held-calls.ts';

/**
 * The exchange between the agent and the user on a map. It keeps the agent's requests for a place. Each waits until the
 * user's page answers it or something else ends it. It ends only once, and the same way for the agent, for every open
 * page and on the disk.
 */

export interface GeoInteractionOutcome {
  response: GeoInteractionResponse;
  /** Present if the user picked something. */
  context?: GeoClientContext;
}

/**
 * The reasons that a page may give for an invalidation. The service itself uses the same three, in
 * `invalidateForEnvelope` and `submit`.
 */
const INVALIDATIONS = ['scene_revision_changed', 'visualization_changed', 'resource_changed'] as const;

/**
 * A session has at most one waiting request for a place. `request` enforces this by checking again
 * right before it stores a new one, and `tell` is the only place that removes the entry.
 */
export class GeoInteractionService implements SessionGeo {
  /**
   * Held under the request's id. `tell` may also name a request begun by an earlier process, for
   * which nothing is held here.
   */
  private readonly calls = new HeldCalls<GeoInteractionOutcome>();
  /** The keys are session ids. */
  private readonly requests = new Map<string, GeoInteractionRequest>();
  /**
   * `assertNoneWaiting` doesn't look at these, so a waiting picture doesn't block a request for a
   * place.
   */
  private readonly screenshots = new GeoScreenshots();
  /** The sessions already checked for a request left by an earlier agent of their conversation. */
  private readonly lookedBack = new WeakSet<GeoSession>();

  /**
   * These functions are written outside the class and have no access to its private maps.
   * `createContext` and `inspect`, for example, work only from the session and the value they are
   * given.
   */
  readonly readMessageRefs = readMessageRefs;
  readonly recordMessageRefs = recordMessageRefs;
  readonly applyGeoMessageRefs = applyGeoMessageRefs;
  readonly rememberPublishedGeoResource = rememberPublishedGeoResource;
  readonly createContext = createContext;
  readonly getContext = getContext;
  readonly validateMessageContexts = validateMessageContexts;
  readonly inspect = inspect;
  readonly saveScreenshot = saveScreenshot;

  // --- The agent's requests for a place ---

  /** Waits for the user and returns the outcome. It throws only if the request could not be made. */
  async request(session: GeoSession, value: JsonRecord, signal: AbortSignal): Promise<GeoInteractionOutcome> {
    // A call that is already cancelled leaves no trace: nothing has been written or broadcast yet.
    signal.throwIfAborted();
    requireGeo(session);
    const { visualizationId, sceneRevision, scene } = namedVisualization(session, value);
    this.assertNoneWaiting(session);
    const { mode, prompt, required, targetLayerIds, maxFeatures } = value;
    // The full parse comes only after the feature check, so the mode is tested here, before it
    // decides whether resources are read.
    if (!GEO_INPUT_MODES.some((known) => known === mode)) throw new Failure('Unknown Geo input mode.');
    if (mode === 'feature') await this.assertSelectable(session, scene, targetLayerIds);
    // The map may have changed, or another request begun, while the features were being read.
    requireVisualization(session, visualizationId, sceneRevision);
    // From here to `calls.wait` there is no `await`, so two calls for the same session can't both
    // pass this check and then both store a request.
    this.assertNoneWaiting(session);

    const { timeoutSeconds = GEO_REQUEST_DEFAULT_TIMEOUT_SECONDS } = value;
    // The agent's values are still unchecked up to this point, and the parser judges them together
    // with the generated ones. Anything but `true` makes `required` false, and absent options are
    // left out as keys.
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
        ...lifetime(timeoutSeconds),
      }),
      malformed,
    );
    // Written before it is remembered and broadcast. If writing fails, the agent gets the error
    // and no page shows a request that isn't stored.
    writeGeoRequest(session, request);
    this.requests.set(session.id, request);
    session.manager.broadcast({ type: 'geo_interaction_updated', sessionId: session.id, request });
    // An abort or timeout doesn't reject the agent's call by itself. The callback ends the request
    // in the ordinary way, and `tell` then completes the call with an `expired` or `aborted`
    // response.
    return this.calls.wait(request, signal, (reason) => {
      this.end(session, request, reason === 'timeout' ? ended('expired', reason) : ended('aborted', reason));
    });
  }

  /**
   * Asks `waitingRequest` and not the map, so that an overdue request is ended first and can't
   * block a new one.
   */
  private assertNoneWaiting(session: GeoSession): void {
    if (this.waitingRequest(session)) {
      throw conflict('geo_request_already_waiting', 'This session already has a waiting Geo request.');
    }
  }

  /**
   * Makes sure before the user is asked that a pick can be verified later. An absent or empty list
   * means all layers backed by a resource, and other layers are passed over. A layer that the
   * agent names itself must qualify, or the request is refused.
   */
  private async assertSelectable(
    session: GeoSession,
    scene: NonNullable<VisualizationEnvelope['scene']>,
    wanted: unknown,
  ): Promise<void> {
    const isNamed = Array.isArray(wanted) && wanted.length > 0;
    const layerIds: unknown[] = isNamed
      ? wanted
      : scene.layers.map(({ id }) => id).filter((id) => layerAndSource(scene, id)?.source?.type === 'geojson-resource');
    if (layerIds.length === 0) throw conflict('unstable_feature_source', 'This map has no selectable feature layers.');
    // The set drops repeated source objects, so that layers sharing one don't cause it to be read
    // twice.
    const sources = new Set(
      layerIds.map((id) => {
        const found = layerAndSource(scene, id);
        if (!found) throw refusal('Requested Geo layer does not exist.');
        if (found.source?.type === 'geojson-resource') return found.source;
        const message = 'Feature requests may target only resource-backed layers with stable ids.';
        throw conflict('unstable_feature_source', message);
      }),
    );
    // The result isn't used. The call is made because it throws for a source whose features can't
    // be relied on.
    for (const source of sources) await stableFeatures(session, source);
  }

  /**
   * Returns the request that the user's page shows. If the host died and left a request behind, it ends here, because
   * its agent is gone and nobody would get the answer.
   */
  waitingRequest(session: GeoSession): GeoInteractionRequest | undefined {
    // More than a plain getter: it can write a response, complete the agent's call and broadcast,
    // because overdue and abandoned requests are ended here.
    if (!hasGeo(session)) return undefined;
    if (!this.lookedBack.has(session)) {
      // Marked before the records are read, so a nested call doesn't look back again, and neither
      // does a later one if reading fails. `request` comes through here before it writes, so the
      // look back can't mistake its new request for an abandoned one.
      this.lookedBack.add(session);
      const left = latestUnansweredGeoRequest(session);
      // A request that was due at 12:00 ends as `expired` if this runs at 12:05, but as `aborted`
      // with `session_closed` if it runs at 11:55.
      const isOver = left !== undefined && Date.parse(left.expiresAt) <= Date.now();
      if (left) this.end(session, left, isOver ? ended('expired', 'timeout') : ended('aborted', 'session_closed'));
    }
    const request = this.requests.get(session.id);
    // The time is compared here as well, so an overdue request is never returned even if its timer
    // hasn't fired yet. A request due exactly now is over.
    if (!request || Date.parse(request.expiresAt) > Date.now()) return request;
    this.end(session, request, ended('expired', 'timeout'));
    return undefined;
  }

  /** Takes the answer of a page. The first answer counts, and any later one gets the same outcome. */
  async respond(session: GeoSession, requestId: string, value: unknown): Promise<GeoInteractionOutcome> {
    requireGeo(session);
    // Comes before the answer is even looked at, so a late page gets the outcome whatever it sent.
    const earlier = this.storedOutcome(session, requestId);
    if (earlier) return earlier;
    const request = readGeoRequest(session, requestId);
    if (!request) throw new Failure('Waiting Geo request not found.', { status: 404 });
    // A value that isn't a record becomes an empty one and reaches the error at the end. A page
    // can't report `expired` or `aborted`, since only the host decides those.
    const { status, reason, context } = asRecord(value) ?? {};
    if (status === 'submitted') return this.submit(session, request, context);
    if (status === 'cancelled') return this.finish(session, request, ended('cancelled', 'user_cancelled'));
    const invalidation = INVALIDATIONS.find((known) => known === reason);
    if (status === 'invalidated' && invalidation) {
      return this.finish(session, request, ended('invalidated', invalidation));
    }
    throw new Failure('Browser may only submit, cancel, or invalidate a Geo request.');
  }

  /**
   * The pick must fit the question that was asked. A refusal here throws without ending the
   * request, so the user can pick again.
   */
  private async submit(
    session: GeoSession,
    request: GeoInteractionRequest,
    value: unknown,
  ): Promise<GeoInteractionOutcome> {
    const picked = accepted(parseGeoClientContextStructured(value), malformed);
    const { mode, visualizationId, sceneRevision, targetLayerIds, maxFeatures } = request;
    const isSameMap = picked.visualizationId === visualizationId && picked.sceneRevision === sceneRevision;
    if (picked.mode !== mode || !isSameMap) throw refusal('Submitted Context does not match the waiting request.');
    const selection = picked.mode === 'feature' ? picked.selection : undefined;
    // With target layers, only a feature from one of them will do. For the target `roads`, a
    // feature in `parks` is refused, and so is a pick without any feature.
    if (targetLayerIds && !(selection && targetLayerIds.includes(selection.layerId))) {
      throw refusal('Submitted feature layer is outside the request target.');
    }
    // With a limit of 3, three ids pass and four are refused. Picks without features count as 0.
    if (maxFeatures !== undefined && (selection?.featureIds.length ?? 0) > maxFeatures) {
      throw refusal('Submitted feature count exceeds the request limit.');
    }
    try {
      const { context } = await createContext(session, picked);
      // The context must be stored before the response, because the response holds only its id and
      // `storedOutcome` reads the context by it. If another answer was stored in the meantime,
      // `finish` returns that one, and this context stays behind as a record of its own.
      return this.finish(session, request, { status: 'submitted', contextId: context.contextId }, context);
    } catch (error) {
      // A second page, or a second click, may have been faster.
      const earlier = this.storedOutcome(session, request.requestId);
      // A repeated submission fails in `createContext` because its id already exists. It gets the
      // stored outcome and not that error.
      if (earlier) return earlier;
      // Other errors go back to the page and leave the request waiting. A changed resource ends
      // it, and the agent learns why.
      if (failureCode(error) !== 'resource_changed') throw error;
      return this.finish(session, request, ended('invalidated', 'resource_changed'));
    }
  }

  /**
   * Reads from the records and not from memory, so it also answers for requests that `tell` has
   * already removed or that an earlier process began.
   */
  private storedOutcome(session: GeoSession, requestId: string): GeoInteractionOutcome | undefined {
    const response = readGeoResponse(session, requestId);
    if (!response) return undefined;
    return response.status === 'submitted'
      ? { response, context: readGeoContext(session, response.contextId).context }
      : { response };
  }

  /**
   * Stores the end of a request and tells the agent and the pages without a pause, so that nobody sees it half done.
   */
  private finish(
    session: GeoSession,
    { requestId }: GeoInteractionRequest,
    end: GeoEnd,
    context?: GeoClientContext,
  ): GeoInteractionOutcome {
    // Checked again although `respond` has done so, because `submit` waits in between and a
    // timeout or another page may have ended the request.
    const earlier = this.storedOutcome(session, requestId);
    if (earlier) return earlier;
    const response = responseFor(requestId, end);
    // If this throws, nobody has been told yet: a page's answer fails and the request goes on
    // waiting. Only `end` continues in spite of the error.
    writeGeoResponse(session, response);
    return this.tell(session, { response, ...(context && { context }) });
  }

  /**
   * Ends a request for a reason that nobody can prevent. The agent is told even if the end can't be written to the
   * disk.
   */
  private end(session: GeoSession, request: GeoInteractionRequest, end: GeoEnd): void {
    try {
      this.finish(session, request, end);
    } catch (error) {
      logHostError('geo_response_not_saved', error, { sessionId: session.id, requestId: request.requestId });
      // Calls `tell` directly, since `finish` would try the failing records again. The agent is
      // released and the entry in memory goes away.
      this.tell(session, { response: responseFor(request.requestId, end) });
    }
  }

  private tell(session: GeoSession, outcome: GeoInteractionOutcome): GeoInteractionOutcome {
    const { response } = outcome;
    // The ids are compared because the response may belong to another request than the one
    // remembered, which must then stay. The entry is removed before the broadcasts, so whoever
    // takes a snapshot because of them no longer finds this request.
    if (this.requests.get(session.id)?.requestId === response.requestId) this.requests.delete(session.id);
    this.calls.complete(response.requestId, outcome);
    session.manager.broadcast({ type: 'geo_interaction_updated', sessionId: session.id, response });
    session.manager.broadcastUpdated(session.id);
    return outcome;
  }

  // --- Pictures of the map ---

  requestScreenshot(session: GeoSession, value: JsonRecord, signal: AbortSignal): Promise<GeoScreenshotOutcome> {
    return this.screenshots.request(session, value, signal);
  }

  respondScreenshot(session: GeoSession, requestId: string, value: unknown): GeoScreenshotOutcome {
    return this.screenshots.respond(session, requestId, value);
  }

  // --- What the live session reports ---

  snapshot(session: GeoSession): SessionGeoInteraction | undefined {
    if (!hasGeo(session)) return undefined;
    // May end an overdue request, so taking a snapshot can itself write and broadcast. The other
    // values are read afterwards.
    const waitingRequest = this.waitingRequest(session);
    const waitingScreenshotRequest = this.screenshots.waitingRequest(session);
    const contextCount = countGeoContexts(session);
    // A session that has never used the map this way reports nothing, not an object with a count
    // of 0.
    if (!waitingRequest && !waitingScreenshotRequest && contextCount === 0) return undefined;
    return {
      contextCount,
      ...(waitingRequest && { waitingRequest }),
      ...(waitingScreenshotRequest && { waitingScreenshotRequest }),
    };
  }

  /**
   * If `waitingRequest` ends an overdue or abandoned request itself, it returns nothing, and no
   * second end follows.
   */
  abortSession(session: GeoSession, reason: 'session_closed' | 'agent_aborted' = 'session_closed'): void {
    try {
      const request = this.waitingRequest(session);
      if (request) this.end(session, request, ended('aborted', reason));
    } catch (error) {
      // The records of an earlier agent can't be read. That must not prevent this one from being stopped.
      logHostError('geo_requests_unreadable', error, { sessionId: session.id });
    }
    // Stands outside the `try`, so that a waiting picture is released even when the records of the
    // place requests can't be read.
    this.screenshots.fail(session, reason);
  }

  /**
   * Ends whatever waits for an earlier state of the same map. A request for revision 3 ends when
   * revision 4 of that visualization arrives, while another visualization's envelope leaves it
   * alone.
   */
  invalidateForEnvelope(session: GeoSession, { visualizationId, revision, scene }: VisualizationEnvelope): void {
    const reason = scene ? 'scene_revision_changed' : 'visualization_changed';
    const isOutdated = (request: { visualizationId: string; sceneRevision: number } | undefined) =>
      request?.visualizationId === visualizationId && request.sceneRevision !== revision;
    const request = this.waitingRequest(session);
    if (request && isOutdated(request)) this.end(session, request, ended('invalidated', reason));
    if (isOutdated(this.screenshots.waitingRequest(session))) this.screenshots.fail(session, reason);
  }
}

/**
 * A submission carries the id of its context, and all other ends carry a reason. The second form
 * allows any text as status, so the check happens in `ended` and in the parser.
 */
type GeoEnd = { status: 'submitted'; contextId: string } | { status: string; reason: string };

/**
 * Narrows the status to the four ends without a pick, so `submitted` can't be given a reason by
 * mistake.
 */
function ended(status: 'cancelled' | 'expired' | 'aborted' | 'invalidated', reason: string): GeoEnd {
  return { status, reason };
}

function responseFor(requestId: string, end: GeoEnd): GeoInteractionResponse {
  const completedAt = new Date().toISOString();
  // The host's own response passes the same parser, so that nothing outside the contract is
  // stored. A new reason must be one that the parser accepts, because `end` builds the response
  // through here in its `catch` as well.
  return accepted(parseGeoInteractionResponseStructured({ version: 1, requestId, ...end, completedAt }), malformed);
}

/*
 * Defines the records that the user and the agent exchange about a map, and turns unknown values
 * into them or into a finding. Each parser reads the members one after the other inside
 * parseFirst, so the order of the reads decides which of several faults is reported. Results are
 * built member by member, which drops unknown ones. A context doesn't name the request it answers;
 * the response names both ids, so the limits a request sets on the pick aren't checked here. Two
 * further functions add the ids of a turn's contexts to a prompt and take them out again.
 */
import { asFiniteNumber, asRecord } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import { bounds, type GeoBounds, type GeoPosition, position, sourceId } from './geo-rules.ts';
import {
  boolean,
  complete,
  dateTime,
  distinct,
  type Fault,
  type Fields,
  fault,
  finite,
  integer,
  jsonBytes,
  listOf,
  matching,
  oneOf,
  parseFirst,
  present,
  type Reader,
  record,
  text,
} from './parser-kit.ts';

/** What the user and the agent exchange about a map: the user's picks, the agent's requests and the answers to them. */

export const GEO_CONTEXT_MAX_FEATURES = 1_000;
export const GEO_CONTEXT_MAX_VISIBLE_LAYERS = 64;
export const GEO_CONTEXTS_PER_MESSAGE = 8;
export const GEO_CONTEXT_MAX_BYTES = 262_144;
export const GEO_REQUEST_MAX_TARGET_LAYERS = 32;
export const GEO_REQUEST_DEFAULT_TIMEOUT_SECONDS = 600;
export const GEO_REQUEST_MIN_TIMEOUT_SECONDS = 30;
export const GEO_REQUEST_MAX_TIMEOUT_SECONDS = 1_800;
export const GEO_SCREENSHOT_TIMEOUT_SECONDS = 60;
/**
 * stripGeoContextPrompt looks for these exact texts. If they change, messages that carry the
 * former markers are no longer stripped.
 */
export const GEO_CONTEXT_PROMPT_BEGIN = '<!-- BRELK_GEO_CONTEXT_V1 -->';
export const GEO_CONTEXT_PROMPT_END = '<!-- /BRELK_GEO_CONTEXT_V1 -->';

/**
 * A new mode also needs a member in GeoPick and a branch in pick, which doesn't compile without
 * them.
 */
export const GEO_INPUT_MODES = ['feature', 'point', 'rectangle', 'viewport'] as const;
export type GeoInputMode = (typeof GEO_INPUT_MODES)[number];

/** The map's camera at the time of the pick. */
export interface GeoContextView {
  center: GeoPosition;
  zoom: number;
  bounds: GeoBounds;
  bearing: number;
  pitch: number;
}

export interface GeoFeatureSelection {
  layerId: string;
  featureIds: (string | number)[];
}

export interface GeoPoint {
  type: 'Point';
  coordinates: GeoPosition;
}

/** One closed ring of five positions, parallel to the axes. */
export interface GeoRectangle {
  type: 'Polygon';
  coordinates: [GeoPosition[]];
}

type GeoPick =
  | { mode: 'feature'; selection: GeoFeatureSelection }
  | { mode: 'point'; geometry: GeoPoint }
  | { mode: 'rectangle'; geometry: GeoRectangle }
  | { mode: 'viewport' };

/** What the user picked on one revision of a visualization. It never changes once it is created. */
export type GeoClientContext = {
  version: 1;
  contextId: string;
  visualizationId: string;
  sceneRevision: number;
  createdAt: string;
  view: GeoContextView;
  visibleLayerIds: string[];
  summary: string;
} & GeoPick;

/** The agent's request for input on the map. It is written once, and its answer is a separate record. */
export interface GeoInteractionRequest {
  version: 1;
  requestId: string;
  /** The live session whose agent is asking. */
  sessionId: string;
  visualizationId: string;
  sceneRevision: number;
  mode: GeoInputMode;
  prompt: string;
  required: boolean;
  targetLayerIds?: string[];
  maxFeatures?: number;
  timeoutSeconds: number;
  status: 'waiting';
  createdAt: string;
  expiresAt: string;
}

/**
 * Pairs each way to end without a pick with the reasons it may have. The types derive from this
 * table, and the parser looks up the reasons by status. The parser's own list of statuses repeats
 * the keys, so a new key has to be added there too, or it is refused.
 */
export const RESPONSE_REASONS = {
  cancelled: ['user_cancelled'],
  expired: ['timeout'],
  aborted: ['agent_aborted', 'session_closed'],
  invalidated: ['scene_revision_changed', 'visualization_changed', 'resource_changed'],
} as const;

/**
 * Holds the reasons of all statuses together, so the response type lets expired stand with
 * user_cancelled. Only the parser ties a reason to its status.
 */
export type GeoResponseReason = (typeof RESPONSE_REASONS)[keyof typeof RESPONSE_REASONS][number];

/** The only answer to a request: a Geo Context, or the reason why there is none. */
export type GeoInteractionResponse = { version: 1; requestId: string; completedAt: string } & (
  | { status: 'submitted'; contextId: string }
  | { status: keyof typeof RESPONSE_REASONS; reason: GeoResponseReason }
);

/** The agent's request for a picture of the map. */
export interface GeoScreenshotRequest {
  version: 1;
  requestId: string;
  /** The live session whose agent is asking. */
  sessionId: string;
  visualizationId: string;
  sceneRevision: number;
  status: 'waiting';
  createdAt: string;
  expiresAt: string;
}

const contextId = interactionId('geoctx_');
const requestId = interactionId('georeq_');

export function parseGeoClientContextStructured(value: unknown): ParseResult<GeoClientContext> {
  return parseFirst<GeoClientContext>((findings) => {
    // Measured on the whole value before its members are read, so members that are dropped later
    // count towards the limit too. No size means that the value can't be written as JSON.
    const size = jsonBytes(value);
    if (size === undefined) {
      return findings.report(fault('invalid_type', 'Context must be JSON serializable.'), 'context', value);
    }
    if (size > GEO_CONTEXT_MAX_BYTES) {
      const tooLarge = fault('out_of_range', `Context exceeds ${GEO_CONTEXT_MAX_BYTES} bytes.`);
      return findings.report(tooLarge, 'context', value);
    }
    const context = record(value, 'context', findings, fault('invalid_type', 'Context must be an object.'));
    const origin = {
      version: version(context, 'Geo Context'),
      contextId: context.required('contextId', contextId, identifierFault('contextId', 'geoctx_')),
      visualizationId: visualizationId(context),
      sceneRevision: context.required(
        'sceneRevision',
        integer(1),
        fault('out_of_range', 'sceneRevision must be a positive integer.'),
      ),
      mode: context.required('mode', oneOf(GEO_INPUT_MODES), fault('unsupported_value', 'Unknown Geo Context mode.')),
    };
    const surroundings = {
      createdAt: context.required('createdAt', dateTime, dateFault('createdAt')),
      view: context.required(
        'view',
        contextView,
        fault('unsupported_value', 'view must contain a valid WGS84 camera and bounds.'),
      ),
      visibleLayerIds: context.required(
        'visibleLayerIds',
        layerIds(0, GEO_CONTEXT_MAX_VISIBLE_LAYERS),
        fault(
          'invalid_type',
          `visibleLayerIds must contain at most ${GEO_CONTEXT_MAX_VISIBLE_LAYERS} unique layer ids.`,
        ),
      ),
    };
    const summary = context.required(
      'summary',
      text(500),
      fault('invalid_type', 'summary is required and must be at most 500 characters.'),
    );
    // The pick is read last, after the summary, so a bad summary is reported before a bad
    // selection.
    return { ...origin, ...surroundings, ...pick(context, origin.mode), summary };
  });
}

/** Each mode has its own members for what was picked and forbids those of the others. */
function pick(context: Fields<never>, mode: GeoInputMode): GeoPick {
  // Presence alone counts: in feature mode, a geometry of null is refused too. The result of fail
  // isn't used, so a failure has to end the whole parse; otherwise pick would go on and return a
  // value.
  const forbid = (key: string) => {
    if (context.has(key)) context.fail(key, fault('unsupported_value', `${mode} mode forbids ${key}.`));
  };
  if (mode === 'feature') {
    const selection = context.required(
      'selection',
      featureSelection,
      fault(
        'invalid_type',
        `feature mode requires one layer and 1-${GEO_CONTEXT_MAX_FEATURES} unique string/number feature ids.`,
      ),
    );
    forbid('geometry');
    return { mode, selection };
  }
  forbid('selection');
  if (mode === 'point') {
    const invalid = fault('unsupported_value', 'point mode requires a valid WGS84 Point.');
    return { mode, geometry: context.required('geometry', point, invalid) };
  }
  if (mode === 'rectangle') {
    const invalid = fault(
      'unsupported_value',
      'rectangle mode requires an axis-aligned, five-point closed WGS84 Polygon.',
    );
    return { mode, geometry: context.required('geometry', rectangle, invalid) };
  }
  forbid('geometry');
  return { mode };
}

export function parseGeoInteractionRequestStructured(value: unknown): ParseResult<GeoInteractionRequest> {
  return parseFirst((findings) => {
    const request = record(value, 'request', findings, fault('invalid_type', 'Geo request must be an object.'));
    const origin = requestOrigin(request, 'Geo request', 'georeq_');
    const mode = request.required(
      'mode',
      oneOf(GEO_INPUT_MODES),
      fault('unsupported_value', 'Unknown Geo request mode.'),
    );
    const prompt = request.required(
      'prompt',
      text(500),
      fault('invalid_type', 'prompt is required and must be at most 500 characters.'),
    );
    // Both members share one fault, reported at status even if required is the wrong one. The
    // comparison is with undefined because false is a valid value.
    const required = boolean(request.raw('required'));
    if (required === undefined || request.raw('status') !== 'waiting') {
      return request.fail('status', fault('invalid_type', 'required must be boolean and status must be waiting.'));
    }
    const timeoutSeconds = request.required(
      'timeoutSeconds',
      integer(GEO_REQUEST_MIN_TIMEOUT_SECONDS, GEO_REQUEST_MAX_TIMEOUT_SECONDS),
      fault(
        'out_of_range',
        `timeoutSeconds must be ${GEO_REQUEST_MIN_TIMEOUT_SECONDS}-${GEO_REQUEST_MAX_TIMEOUT_SECONDS}.`,
      ),
    );
    const times = lifetime(request);
    // Runs before the two members are read, so in point mode even a malformed targetLayerIds is
    // reported as a fault of the mode.
    if (mode !== 'feature' && (request.has('targetLayerIds') || request.has('maxFeatures'))) {
      return request.fail(
        'mode',
        fault('unsupported_value', 'Only feature requests may use targetLayerIds or maxFeatures.'),
      );
    }
    const targets = {
      targetLayerIds: request.optional(
        'targetLayerIds',
        layerIds(1, GEO_REQUEST_MAX_TARGET_LAYERS),
        fault('invalid_type', `targetLayerIds must contain 1-${GEO_REQUEST_MAX_TARGET_LAYERS} unique layer ids.`),
      ),
      maxFeatures: request.optional(
        'maxFeatures',
        integer(1, GEO_CONTEXT_MAX_FEATURES),
        fault('out_of_range', `maxFeatures must be 1-${GEO_CONTEXT_MAX_FEATURES}.`),
      ),
    };
    return { ...origin, mode, prompt, required, ...present(targets), timeoutSeconds, status: 'waiting', ...times };
  });
}

export function parseGeoInteractionResponseStructured(value: unknown): ParseResult<GeoInteractionResponse> {
  return parseFirst<GeoInteractionResponse>((findings) => {
    const response = record(value, 'response', findings, fault('invalid_type', 'Geo response must be an object.'));
    const origin = {
      version: version(response, 'Geo response'),
      requestId: response.required('requestId', requestId, identifierFault('requestId', 'georeq_')),
    };
    const completedAt = response.required('completedAt', dateTime, dateFault('completedAt'));
    const status = response.required(
      'status',
      oneOf(['submitted', 'cancelled', 'expired', 'aborted', 'invalidated']),
      fault('unsupported_value', 'Unknown Geo response status.'),
    );
    if (status === 'submitted') {
      // One fault serves both halves of the rule, so a surplus reason is reported at contextId as
      // well.
      const invalid = fault('invalid_type', 'submitted requires contextId and forbids reason.');
      if (response.has('reason')) return response.fail('contextId', invalid);
      return { ...origin, status, contextId: response.required('contextId', contextId, invalid), completedAt };
    }
    const invalid = fault('unsupported_value', `${status} requires its matching reason and forbids contextId.`);
    if (response.has('contextId')) return response.fail('reason', invalid);
    const reason = response.required('reason', oneOf<GeoResponseReason>(RESPONSE_REASONS[status]), invalid);
    return { ...origin, status, reason, completedAt };
  });
}

/**
 * Picture requests have ids with a prefix of their own, geoshot_. The response parser asks for
 * georeq_, so a GeoInteractionResponse can't answer one of them.
 */
export function parseGeoScreenshotRequestStructured(value: unknown): ParseResult<GeoScreenshotRequest> {
  return parseFirst((findings) => {
    const subject = 'Geo screenshot request';
    const request = record(
      value,
      'screenshotRequest',
      findings,
      fault('invalid_type', `${subject} must be an object.`),
    );
    const origin = requestOrigin(request, subject, 'geoshot_');
    const status = request.required(
      'status',
      oneOf(['waiting']),
      fault('unsupported_value', 'status must be waiting.'),
    );
    return { ...origin, status, ...lifetime(request) };
  });
}

/** Returns the marked end of a prompt, which names the contexts of the turn, or an empty text if there are none. */
export function buildGeoContextPrompt(contextIds: readonly string[]): string {
  if (contextIds.length === 0) return '';
  // The ids go in unchecked. Those that the context parser accepts hold only letters, digits,
  // underscores and hyphens, so they can't contain the end marker and close the block early.
  const note =
    `This user turn has Geo Context IDs: ${JSON.stringify(contextIds)}. ` +
    'Call inspect_map_context before interpreting them. Do not reuse Geo Contexts from older turns.';
  return `\n\n${GEO_CONTEXT_PROMPT_BEGIN}\n${note}\n${GEO_CONTEXT_PROMPT_END}`;
}

/** Returns the message as the user wrote it. */
export function stripGeoContextPrompt(message: string): string {
  const begin = message.indexOf(GEO_CONTEXT_PROMPT_BEGIN);
  if (begin < 0) return message;
  // Searching from begin on skips an end marker that stands earlier in the text. If none follows,
  // as in a message cut off inside the block, all the rest is dropped.
  const end = message.indexOf(GEO_CONTEXT_PROMPT_END, begin);
  const rest = end < 0 ? '' : message.slice(end + GEO_CONTEXT_PROMPT_END.length);
  // Text after the block stays, and so does a second block. Trimming removes the blank line before
  // the marker, along with any spaces the user typed at the end.
  return (message.slice(0, begin) + rest).trimEnd();
}

/**
 * The parsers read the version before the other members, so a record of another version is
 * reported as such and not by the first member that differs.
 */
function version(fields: Fields<never>, subject: string): 1 {
  return fields.required('version', oneOf([1]), fault('unknown_schema_version', `Unsupported ${subject} version.`));
}

function visualizationId(fields: Fields<never>): string {
  const invalid = fault('invalid_type', 'visualizationId must be a valid identifier.');
  return fields.required('visualizationId', sourceId, invalid);
}

/** Reads the members with which both kinds of request begin. */
function requestOrigin(request: Fields<never>, subject: string, prefix: string) {
  return {
    version: version(request, subject),
    requestId: request.required('requestId', interactionId(prefix), identifierFault('requestId', prefix)),
    sessionId: request.required('sessionId', text(160), fault('invalid_type', 'sessionId is required.')),
    visualizationId: visualizationId(request),
    sceneRevision: request.required(
      'sceneRevision',
      integer(1),
      fault('out_of_range', 'sceneRevision must be positive.'),
    ),
  };
}

/**
 * Gives one fault for a time that is missing, malformed or out of order; equal times are refused.
 * The current time plays no part, so a request that has run out still parses.
 */
function lifetime(request: Fields<never>): { createdAt: string; expiresAt: string } {
  const createdAt = dateTime(request.raw('createdAt'));
  const expiresAt = dateTime(request.raw('expiresAt'));
  return createdAt && expiresAt && Date.parse(expiresAt) > Date.parse(createdAt)
    ? { createdAt, expiresAt }
    : request.fail('expiresAt', fault('out_of_range', 'Request timestamps must define a future expiry.'));
}

/**
 * The prefix goes into the expression as it is, so it must not contain characters with a special
 * meaning there. At least twelve characters have to follow it: geoctx_0123456789ab passes, and
 * without its last letter it fails.
 */
function interactionId(prefix: string): Reader<string> {
  return matching(new RegExp(`^${prefix}[A-Za-z0-9_-]{12,64}$`), 80);
}

function identifierFault(key: string, prefix: string): Fault {
  return fault('invalid_type', `${key} must be a valid ${prefix} identifier.`);
}

function dateFault(key: string): Fault {
  return fault('invalid_type', `${key} must be an ISO date-time.`);
}

/**
 * The upper limit goes to distinct, and the lower one is checked afterwards. An empty list is
 * truthy, so it passes with a minimum of 0, as for visibleLayerIds, while targetLayerIds needs at
 * least one id. Repeated ids make the list invalid; they aren't merged.
 */
function layerIds(minimum: number, maximum: number): Reader<string[]> {
  return (value) => {
    const ids = distinct(sourceId, maximum)(value);
    return ids && ids.length >= minimum ? ids : undefined;
  };
}

/**
 * Takes all five members or none: a pitch of 86 is above the limit of 85, so there is no view, and
 * the caller reports one fault for the whole of it. Each member is checked by itself; nothing asks
 * that the center lies within the bounds.
 */
function contextView(value: unknown): GeoContextView | undefined {
  const view = asRecord(value);
  return (
    view &&
    complete({
      center: position(view.center),
      zoom: finite(0, 24)(view.zoom),
      bounds: bounds(view.bounds),
      bearing: finite(-360, 360)(view.bearing),
      pitch: finite(0, 85)(view.pitch),
    })
  );
}

/**
 * A number is tried only if the id is no valid text. Neither is converted, so '7' and 7 can stand
 * in one list.
 */
const featureIds = distinct<string | number>((id) => text(200)(id) ?? asFiniteNumber(id), GEO_CONTEXT_MAX_FEATURES);

function featureSelection(value: unknown): GeoFeatureSelection | undefined {
  const selection = asRecord(value);
  const layerId = sourceId(selection?.layerId);
  const ids = featureIds(selection?.featureIds);
  if (!layerId || !ids || ids.length === 0) return undefined;
  return { layerId, featureIds: ids };
}

function point(value: unknown): GeoPoint | undefined {
  const geometry = asRecord(value);
  const coordinates = geometry?.type === 'Point' ? position(geometry.coordinates) : undefined;
  return coordinates && { type: 'Point', coordinates };
}

/**
 * Accepts either direction and any starting corner, and keeps the order given. The result is a new
 * object, so further members of the geometry don't get through.
 */
function rectangle(value: unknown): GeoRectangle | undefined {
  const geometry = asRecord(value);
  const rings = geometry?.type === 'Polygon' ? listOf(listOf(position, 5), 1)(geometry.coordinates) : undefined;
  // A ring with fewer than five positions leaves last undefined, and a geometry that couldn't be
  // read leaves all five undefined; the next line refuses both.
  const [first, second, third, fourth, last] = rings?.[0] ?? [];
  if (!first || !second || !third || !fourth || !last) return undefined;
  const corners = [first, second, third, fourth];
  const isClosed = first[0] === last[0] && first[1] === last[1];
  // Corners are compared as text, such as '2,0', because a Set tells arrays apart by identity.
  // Four different corners from two longitudes and two latitudes must be those of a box. A
  // rectangle without width has only one longitude and fails.
  const isBox =
    new Set(corners.map(String)).size === 4 &&
    new Set(corners.map(([longitude]) => longitude)).size === 2 &&
    new Set(corners.map(([, latitude]) => latitude)).size === 2;
  // The order counts too: (0,0), (2,1), (2,0), (0,1) are the corners of a box, but the first step
  // changes both coordinates, so the ring crosses itself. Exactly one coordinate has to change on
  // each step. The remainder leads from the fourth corner back to the first, and the index stays
  // within the four corners, so the fallback is there for the type checker.
  const hasStraightEdges = corners.every(([longitude, latitude], index) => {
    const [nextLongitude, nextLatitude] = corners[(index + 1) % 4] ?? first;
    return (longitude === nextLongitude) !== (latitude === nextLatitude);
  });
  return isClosed && isBox && hasStraightEdges ? { type: 'Polygon', coordinates: [[...corners, last]] } : undefined;
}

/*
 * Turns unknown JSON into typed map envelopes and scenes, or into diagnostics that say where it
 * was refused. The envelope parser checks its own fields first and then hands the scene to the
 * scene parser, whose first issue becomes one finding of the envelope. Within a scene, sources are
 * parsed before layers and layers before the selection, because each stage looks up ids that the
 * earlier ones gathered. Small checks such as those for views and geometry only answer with a
 * value, undefined or a boolean, and their callers turn a refusal into a finding with a path. The
 * id sets belong to one call, so separate parses don't affect each other.
 */
import { asFiniteNumber, asRecord, type JsonRecord } from './common.ts';
import type { ContractDiagnostic, ParseResult } from './diagnostic.ts';
import { type GeoLayer, parseGeoLayer } from './geo-layers.ts';
import { bounds, type GeoBounds, type GeoPosition, position, sourceId } from './geo-rules.ts';
import {
  anyText,
  type Fields,
  type Findings,
  fault,
  finite,
  integer,
  jsonBytes,
  list,
  listOf,
  matching,
  oneOf,
  parseFirst,
  present,
  record,
  text,
} from './parser-kit.ts';
import { acceptRevision, type RevisionAcceptance } from './revision.ts';
import { GEO_ENVELOPE_PROTOCOL, GEO_ENVELOPE_VERSION } from './version.ts';

/** A map that the agent shows: one revision of one visualization, with everything needed to draw it. */

export const VISUALIZATION_PROTOCOL = GEO_ENVELOPE_PROTOCOL;
export const VISUALIZATION_VERSION = GEO_ENVELOPE_VERSION;
/**
 * Without a g flag, this shared expression carries no lastIndex from one test to the next. The
 * longest match has 4 + 64 = 68 characters.
 */
export const RESOURCE_ID_RE = /^geo_[0-9a-f]{16,64}$/;
/**
 * Inclusive: a collection of exactly 1,000 features passes.
 */
export const MAX_INLINE_FEATURES = 1_000;
/**
 * Inclusive, and measured on the JSON of the whole collection, so properties count as much as
 * coordinates.
 */
export const MAX_INLINE_BYTES = 262_144;

/** Far more than the four levels of a multi-polygon, and far less than the stack can take. */
const MAX_COORDINATE_DEPTH = 16;

/**
 * Both the GeoOperation type and the parser's check come from this list. The parser's error
 * message spells the names out by hand, so a new operation must be added there too.
 */
const OPERATIONS = ['replace', 'patch', 'focus', 'select', 'clear'] as const;
export type GeoOperation = (typeof OPERATIONS)[number];

/**
 * The parser admits a padding from 0 to 128 and a zoom from 0 to 24, both ends included.
 */
export type GeoView =
  { mode: 'bounds'; bounds: GeoBounds; padding?: number } | { mode: 'camera'; center: GeoPosition; zoom: number };

/**
 * A feature without properties or geometry must say null. isFeature refuses one that leaves out
 * either key.
 */
export interface GeoFeature {
  type: 'Feature';
  id?: string | number;
  properties: JsonRecord | null;
  geometry: JsonRecord | null;
}

export interface GeoFeatureCollection {
  type: 'FeatureCollection';
  features: GeoFeature[];
}

/**
 * Features that are included, or published in the workspace. `idField` is the property that identifies each of them.
 */
export type GeoSource = { id: string; idField?: string } & (
  | { type: 'geojson-inline'; data: GeoFeatureCollection }
  | { type: 'geojson-resource'; resourceId: string }
);

/**
 * If there is a layerId, that layer must draw from this same sourceId. The feature ids are checked
 * for their form only and aren't looked up, as a resource source has no features here to compare
 * them with.
 */
export interface GeoSceneSelection {
  sourceId: string;
  layerId?: string;
  featureIds: (string | number)[];
}

/**
 * Supplies both the optional keys of GeoScene's controls and the names that parseControls accepts.
 */
const CONTROLS = ['navigation', 'fullscreen', 'layerSwitcher', 'legend', 'fitToData'] as const;

export interface GeoScene {
  view: GeoView;
  basemap: { id: 'default' | 'light' | 'dark' | 'none' };
  sources: GeoSource[];
  layers: GeoLayer[];
  controls?: { [Control in (typeof CONTROLS)[number]]?: boolean };
  selection?: GeoSceneSelection[];
  metadata: { title: string; description?: string; warnings?: string[] };
}

export interface VisualizationEnvelope {
  protocol: typeof VISUALIZATION_PROTOCOL;
  version: typeof VISUALIZATION_VERSION;
  kind: 'geo';
  visualizationId: string;
  revision: number;
  operation: GeoOperation;
  /** Null if, and only if, the operation clears the visualization. */
  scene: GeoScene | null;
  summary: { title: string; description?: string };
  generatedAt: string;
}

/**
 * Assembles an envelope from typed parts without validating them, so the caller must pair a null
 * scene with "clear" and with no other operation. Only the title and a non-empty description are
 * taken from the summary.
 */
export function visualizationEnvelope(
  input: Omit<VisualizationEnvelope, 'protocol' | 'version' | 'kind' | 'generatedAt'> & { generatedAt?: string },
): VisualizationEnvelope {
  const { visualizationId, revision, operation, scene, summary, generatedAt = new Date().toISOString() } = input;
  const { title, description } = summary;
  return {
    protocol: VISUALIZATION_PROTOCOL,
    version: VISUALIZATION_VERSION,
    kind: 'geo',
    visualizationId,
    revision,
    operation,
    scene,
    summary: { title, ...(description ? { description } : {}) },
    generatedAt,
  };
}

/** If the envelope is refused, the caller's `earlier` findings are listed before its own. */
export function parseVisualizationEnvelopeStructured(
  value: unknown,
  earlier: readonly ContractDiagnostic[] = [],
): ParseResult<VisualizationEnvelope> {
  return withEarlier(
    earlier,
    parseFirst((findings) => {
      const envelope = record(value, 'envelope', findings, fault('invalid_type', 'Envelope must be an object.'));
      // Reads a field that has a single permitted value and quotes what came instead. The received
      // value is shown as JSON, so a kind of "map" gives: Unknown envelope kind "map"; expected
      // "geo". The const type parameter keeps the literal type, which the envelope's interface
      // demands.
      const constant = <const T extends string>(key: string, code: string, expected: T, shown: string = expected) => {
        const received = JSON.stringify(envelope.raw(key));
        return envelope.required(
          key,
          oneOf([expected]),
          fault(code, `Unknown envelope ${key} ${received}; expected ${shown}.`),
        );
      };
      // The properties are evaluated in the order written, so the protocol and version are tested
      // before the fields whose meaning depends on them.
      const head = {
        protocol: constant('protocol', 'unknown_schema_version', VISUALIZATION_PROTOCOL),
        version: constant('version', 'unknown_schema_version', VISUALIZATION_VERSION),
        kind: constant('kind', 'unsupported_value', 'geo', '"geo"'),
        visualizationId: envelope.required(
          'visualizationId',
          sourceId,
          fault('invalid_type', 'visualizationId must be a 1-80 char identifier.'),
        ),
        revision: envelope.required(
          'revision',
          integer(1),
          fault('out_of_range', 'revision must be a positive integer.'),
        ),
        operation: envelope.required(
          'operation',
          oneOf(OPERATIONS),
          fault('unsupported_value', 'operation must be replace, patch, focus, select, or clear.'),
        ),
      };
      // Read loosely on purpose of a single finding: a summary that is missing or isn't an object
      // has no title either, and ends in the same refusal below.
      const summary = asRecord(envelope.raw('summary'));
      const title = text(160)(summary?.title);
      if (title === undefined) {
        const missing = 'summary.title is required and must be at most 160 characters.';
        return envelope.fail('summary.title', fault('missing_required_field', missing));
      }
      // Unlike a long title, a long description doesn't refuse the envelope. It is cut to its
      // first 1,000 UTF-16 code units.
      const description = anyText(summary?.description)?.slice(0, 1_000);
      const generatedAt = envelope.required(
        'generatedAt',
        text(64),
        fault('invalid_type', 'generatedAt must be a string of at most 64 chars (typically ISO timestamp).'),
      );
      // Only an explicit null counts as no scene. A missing scene goes to the scene parser, which
      // refuses it because it isn't an object, even when the operation is "clear".
      const scene = envelope.raw('scene') === null ? null : parseGeoScene(envelope.raw('scene'));
      if (scene && !scene.ok) {
        // The finding itself points at the scene as a whole, so the message carries the inner path
        // of the first issue.
        const [issue] = scene.issues;
        const message = `scene failed validation: ${issue?.path}: ${issue?.message}`;
        return envelope.fail('scene', fault('unsupported_value', message));
      }
      // Both sides are booleans that must agree. "clear" with a scene compares true with false,
      // and "patch" with null compares false with true; both are refused.
      if ((head.operation === 'clear') !== (scene === null)) {
        const message = 'operation="clear" requires scene=null; other operations require a non-null scene.';
        return envelope.fail('scene', fault('unsupported_value', message));
      }
      // Built from named fields, so unknown keys of the received envelope or summary aren't
      // carried over.
      return { ...head, scene: scene?.value ?? null, summary: { title, ...present({ description }) }, generatedAt };
    }),
  );
}

export function parseVisualizationEnvelope(value: unknown): VisualizationEnvelope | undefined {
  return parseVisualizationEnvelopeStructured(value).value;
}

/** Returns the envelope in the details of a tool result. */
export function getVisualizationFromToolResult(result: unknown): VisualizationEnvelope | undefined {
  return parseVisualizationEnvelope(asRecord(asRecord(result)?.details)?.visualization);
}

/** Both envelopes must belong to the same visualization. */
export function acceptEnvelopeRevision(
  previous: VisualizationEnvelope | null | undefined,
  next: VisualizationEnvelope,
): RevisionAcceptance {
  // A missing predecessor is passed on as an undefined revision. The visualization ids aren't
  // compared here.
  return acceptRevision('envelope', previous?.revision, next.revision);
}

export function parseGeoSceneStructured(
  value: unknown,
  earlier: readonly ContractDiagnostic[] = [],
): ParseResult<GeoScene> {
  return withEarlier(
    earlier,
    parseFirst((findings) => {
      const scene = record(value, 'scene', findings, fault('invalid_type', 'Scene must be an object.'));
      // Both lengths are limited before any entry is parsed, so an oversized scene is refused
      // without the work of going through its entries.
      const listed = { sources: boundedList(scene, 'sources', 32), layers: boundedList(scene, 'layers', 64) };
      const view = scene.required('view', parseView, fault('unsupported_value', 'Use a valid bounds or camera view.'));
      const basemapId = oneOf(['default', 'light', 'dark', 'none'])(asRecord(scene.raw('basemap'))?.id);
      if (basemapId === undefined) {
        const message = 'Basemap id must be default, light, dark, or none.';
        return scene.fail('basemap.id', fault('unsupported_value', message));
      }
      const metadata = record(
        scene.raw('metadata'),
        scene.at('metadata'),
        findings,
        fault('invalid_type', 'Metadata must be an object.'),
      );
      const title = metadata.required(
        'title',
        text(160),
        fault('missing_required_field', 'Metadata title is required and must be at most 160 characters.'),
      );
      // parseSource fills this set itself. It must be complete before the layers are parsed, since
      // they refer to sources by id.
      const sourceIds = new Set<string>();
      const sources = listed.sources.map((source, index) => parseSource(source, index, sourceIds, findings));
      const layerIds = new Set<string>();
      // A layer's id is added only after the layer has been parsed. The set therefore holds just
      // the earlier layers' ids while parseGeoLayer runs, and a layer never collides with itself.
      const layers = listed.layers.map((value, index) => {
        const layer = parseGeoLayer(value, index, sourceIds, layerIds, findings);
        layerIds.add(layer.id);
        return layer;
      });
      // An overlong description or list of warnings is shortened and not refused, unlike the title
      // above.
      const description = text()(metadata.raw('description'))?.slice(0, 1_000);
      const warnings = listOf(anyText)(metadata.raw('warnings'))?.slice(0, 20);
      // Presence is tested separately from the value, so that a field that is there with a wrong
      // type is refused and not mistaken for one that was left out.
      const controls = scene.has('controls') ? parseControls(scene) : undefined;
      const selection = scene.has('selection') ? parseSelection(scene, sourceIds, layers) : undefined;
      return {
        view,
        basemap: { id: basemapId },
        sources,
        layers,
        ...present({ controls, selection }),
        metadata: { title, ...present({ description, warnings }) },
      };
    }),
  );
}

export interface GeoSceneIssue {
  path: string;
  code: string;
  message: string;
}

export type GeoSceneResult =
  { ok: true; value: GeoScene; issues: GeoSceneIssue[] } | { ok: false; value: null; issues: GeoSceneIssue[] };

/**
 * Reduces the structured result to a form in which `ok` decides whether there is a scene or a list
 * of issues. Each issue keeps only the path, code and message of its diagnostic.
 */
export function parseGeoScene(value: unknown): GeoSceneResult {
  const { value: scene, diagnostics } = parseGeoSceneStructured(value);
  if (scene) return { ok: true, value: scene, issues: [] };
  return { ok: false, value: null, issues: diagnostics.map(({ path, code, message }) => ({ path, code, message })) };
}

/**
 * Gives the prefix and then one line for each issue, in the form "path [code]: message". A
 * successful result has no issues and yields the prefix alone.
 */
export function formatSceneValidationErrors(prefix: string, result: GeoSceneResult): string {
  return [prefix, ...result.issues.map(({ path, code, message }) => `${path} [${code}]: ${message}`)].join('\n');
}

/**
 * A success is returned unchanged, without the earlier findings. A refusal is copied with a new
 * list, so the caller's array is never modified.
 */
function withEarlier<T>(earlier: readonly ContractDiagnostic[], result: ParseResult<T>): ParseResult<T> {
  return result.ok ? result : { ...result, diagnostics: [...earlier, ...result.diagnostics] };
}

/**
 * Returns the entries unparsed. The maximum is inclusive: 32 sources pass and 33 are refused.
 */
function boundedList(scene: Fields<never>, key: 'sources' | 'layers', maximum: number): unknown[] {
  const name = key === 'sources' ? 'Sources' : 'Layers';
  const found = scene.required(key, list, fault('invalid_type', `${name} must be an array.`));
  if (found.length <= maximum) return found;
  return scene.fail(key, fault('out_of_range', `A scene can contain at most ${maximum} ${key}.`));
}

/**
 * Returns undefined for any defect, which the caller reports as one finding for the whole view.
 */
function parseView(value: unknown): GeoView | undefined {
  const view = asRecord(value);
  if (view?.mode === 'bounds') {
    const box = bounds(view.bounds);
    const padding = finite(0, 128)(view.padding);
    // An absent padding and a bad one both leave `padding` undefined, and this tells them apart.
    // Without the key the view is accepted; with a padding of 200, which is above 128, the whole
    // view is refused.
    const isPadded = !Object.hasOwn(view, 'padding') || padding !== undefined;
    return box && isPadded ? { mode: 'bounds', bounds: box, ...present({ padding }) } : undefined;
  }
  const center = position(view?.center);
  const zoom = finite(0, 24)(view?.zoom);
  // Zoom is compared with undefined because 0 is a valid zoom and would fail a plain truth test.
  return view?.mode === 'camera' && center && zoom !== undefined ? { mode: 'camera', center, zoom } : undefined;
}

/**
 * Adds the id to `known`, which the caller shares among all sources of the scene, so calls must
 * run one after another on the same set.
 */
function parseSource(value: unknown, index: number, known: Set<string>, findings: Findings<never>): GeoSource {
  const path = `scene.sources[${index}]`;
  const source = record(value, path, findings, fault('invalid_type', 'Source must be an object.'));
  const id = source.required(
    'id',
    sourceId,
    fault(
      'invalid_type',
      'Source id must start with a letter and contain only letters, numbers, underscores, or hyphens.',
    ),
  );
  if (known.has(id)) return source.fail('id', fault('duplicate_id', `Duplicate source id: ${id}.`));
  known.add(id);
  const idField = source.optional(
    'idField',
    text(100),
    fault('invalid_type', 'idField must be a non-empty string of at most 100 characters.'),
  );
  const type = source.required(
    'type',
    oneOf(['geojson-inline', 'geojson-resource']),
    fault('unsupported_value', 'Source type must be geojson-inline or geojson-resource.'),
  );
  // Returns before resourceId is read, so an inline source needs none, and one that it has anyway
  // isn't copied into the result.
  if (type === 'geojson-inline') return { id, type, data: parseInlineData(source), ...present({ idField }) };
  const resourceId = source.required(
    'resourceId',
    matching(RESOURCE_ID_RE, 80),
    fault('invalid_type', 'Resource id must be a published geo_* identifier.'),
  );
  return { id, type, resourceId, ...present({ idField }) };
}

/**
 * Checks the shape first, then the number of features, and last the size, which needs the whole
 * collection as JSON. The collection is returned as received, including members that the checks
 * don't look at.
 */
function parseInlineData(source: Fields<never>): GeoFeatureCollection {
  const data = source.raw('data');
  if (!isFeatureCollection(data)) {
    const message = 'Inline source data must be a valid GeoJSON FeatureCollection.';
    return source.fail('data', fault('unsupported_value', message));
  }
  const tooMuch = (key: string, maximum: number, unit: string) =>
    source.fail(key, fault('out_of_range', `Inline GeoJSON can contain at most ${maximum} ${unit}.`));
  if (data.features.length > MAX_INLINE_FEATURES) return tooMuch('data.features', MAX_INLINE_FEATURES, 'features');
  // If no size can be determined, Infinity stands in for it and the data is refused as too large.
  if ((jsonBytes(data) ?? Infinity) > MAX_INLINE_BYTES) return tooMuch('data', MAX_INLINE_BYTES, 'bytes');
  return data;
}

function parseControls(scene: Fields<never>): GeoScene['controls'] {
  const invalid = fault('invalid_type', 'Controls must be an object.');
  const controls = record(scene.raw('controls'), scene.at('controls'), scene.findings, invalid);
  // The object is returned whole after this loop, so each key has to be checked here. A single
  // unknown name or non-boolean value refuses all the controls.
  for (const [name, value] of Object.entries(controls.value)) {
    if (!oneOf(CONTROLS)(name) || typeof value !== 'boolean') {
      const message = 'Control values must be booleans and use a supported control name.';
      return controls.fail(name, fault('unsupported_value', message));
    }
  }
  return controls.value;
}

/**
 * Needs the finished source ids and layers of the same scene, because each entry is checked
 * against both.
 */
function parseSelection(
  scene: Fields<never>,
  sourceIds: ReadonlySet<string>,
  layers: readonly GeoLayer[],
): GeoSceneSelection[] {
  const entries = scene.required('selection', list, fault('invalid_type', 'Selection must be an array.'));
  if (entries.length > 32) {
    return scene.fail('selection', fault('out_of_range', 'Selection can contain at most 32 entries.'));
  }
  return entries.map((value, index) => {
    const path = `scene.selection[${index}]`;
    const entry = record(value, path, scene.findings, fault('invalid_type', 'Selection entry must be an object.'));
    // The cast has no effect at run time. A Set compares without conversion, so a value that isn't
    // a string can't match one of the ids.
    const source = entry.required(
      'sourceId',
      (id) => (sourceIds.has(id as string) ? (id as string) : undefined),
      fault('unknown_reference', 'Selection sourceId must reference an existing source.'),
    );
    // The field is read twice: here as a plain list, to limit its length, and below to check each
    // id. A list that is too long is thus refused before its members are examined.
    const featureIds = entry.required('featureIds', list, fault('invalid_type', 'featureIds must be an array.'));
    if (featureIds.length > 5_000) {
      const message = 'A selection entry can contain at most 5,000 feature ids.';
      return entry.fail('featureIds', fault('out_of_range', message));
    }
    const ids = entry.required(
      'featureIds',
      listOf((id) => anyText(id) ?? asFiniteNumber(id)),
      fault('invalid_type', 'Feature ids must be strings or finite numbers.'),
    );
    const layerId = entry.optional('layerId', text(64), fault('invalid_type', 'Selection layerId must be a string.'));
    const layer = layers.find(({ id }) => id === layerId);
    if (layerId !== undefined && !layer) {
      const message = 'Selection layerId must reference an existing layer.';
      return entry.fail('layerId', fault('unknown_reference', message));
    }
    // Both references can exist and still disagree. If layer "roads" draws from source "a", an
    // entry that names source "b" with "roads" is refused.
    if (layer && layer.sourceId !== source) {
      return entry.fail('layerId', fault('unsupported_value', 'Selected layer must use the selected source.'));
    }
    return { sourceId: source, ...present({ layerId }), featureIds: ids };
  });
}

/**
 * Leaves out GeometryCollection, which has `geometries` in place of coordinates. As members of a
 * collection are checked against this list, collections can't be nested.
 */
const SINGLE_GEOMETRIES = ['Point', 'MultiPoint', 'LineString', 'MultiLineString', 'Polygon', 'MultiPolygon'];
export const GEOMETRY_TYPES = [...SINGLE_GEOMETRIES, 'GeometryCollection'];

/** Checks GeoJSON as far as the map needs it: valid features with finite coordinates. */
export function isFeatureCollection(value: unknown): value is GeoFeatureCollection {
  // An empty list of features is valid, since `every` is true for an empty array.
  const collection = asRecord(value);
  return (
    collection?.type === 'FeatureCollection' &&
    Array.isArray(collection.features) &&
    collection.features.every(isFeature)
  );
}

/**
 * A null geometry is accepted at once. A missing one falls through to isSingleGeometry, which
 * finds no known type and refuses it.
 */
function isFeature(value: unknown): boolean {
  const feature = asRecord(value);
  if (feature?.type !== 'Feature' || (feature.properties !== null && !asRecord(feature.properties))) return false;
  if (feature.geometry === null) return true;
  const geometry = asRecord(feature.geometry);
  if (geometry?.type !== 'GeometryCollection') return isSingleGeometry(geometry);
  return Array.isArray(geometry.geometries) && geometry.geometries.every(isSingleGeometry);
}

function isSingleGeometry(value: unknown): boolean {
  const geometry = asRecord(value);
  const coordinates = geometry?.coordinates;
  // GIS programs write features that were cut away completely with an empty list.
  const isEmpty = Array.isArray(coordinates) && coordinates.length === 0;
  // Only the outermost list may be empty. A polygon with the coordinates [[]] is refused, because
  // the recursive check rejects empty lists at every level.
  return SINGLE_GEOMETRIES.includes(geometry?.type as string) && (isEmpty || coordinatesAreFinite(coordinates, 1));
}

/**
 * Descends until a list consists of finite numbers, which must then be a position of at least two.
 * For [[1, 2], [3, 4]], depth 1 holds lists and each pair passes at depth 2. [1] is too short, and
 * the mixed list [1, [2, 3]] fails because its member 1 isn't a list. Number.isFinite doesn't
 * convert, so "1" is no number here.
 */
function coordinatesAreFinite(value: unknown, depth: number): boolean {
  if (!Array.isArray(value) || value.length === 0 || depth > MAX_COORDINATE_DEPTH) return false;
  if (value.every(Number.isFinite)) return value.length >= 2;
  // The arrow function matters: passed directly, this function would receive the member's index as
  // its depth, and the limit would no longer count levels.
  return value.every((member) => coordinatesAreFinite(member, depth + 1));
}

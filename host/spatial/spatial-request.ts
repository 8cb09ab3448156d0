/*
 * Turns the body of a call into a checked request with a digest for each input file.
 * `prepareSpatialRequest` selects the reader for the operation, which finds its files through
 * `safeInput` and collects its parameters. The small checks throw errors without marks, and
 * `prepareSpatialRequest` adds them in one place. The result exists in two forms: with absolute
 * paths for the script, and without them for storage and comparison. `readCollection` also serves
 * to check the output of an analysis, and its feature counts are shared by all requests in the
 * process.
 */
import { createHash } from 'node:crypto';
import { lstatSync, realpathSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { JsonRecord } from '../../contracts/common.ts';
import { SPATIAL_OPERATIONS, type SpatialInput, type SpatialOperation } from '../../contracts/spatial.ts';
import { Failure } from '../../node/failure.ts';
import { isWithin, relativePosixPath } from '../../node/path.ts';
import { withMarks } from '../util/execution-records.ts';
import { readFeatures } from '../util/feature-reader.ts';

/** The task of an analysis. Every input file has been read, and its digest recorded. */

export const MAXIMUM_FILE_BYTES = 100 * 1024 * 1024;
/**
 * Applies to each input file separately, and to the output as well.
 */
export const MAXIMUM_FEATURES = 50_000;
const MAXIMUM_PATH = 1_000;
const MAXIMUM_CRS = 120;
const MAXIMUM_FIELDS = 20;
const MAXIMUM_FIELD = 120;
const PREDICATES = ['intersects', 'within', 'contains'] as const;
const CARDINALITIES = ['one-to-one', 'one-to-many'] as const;
const STRATEGIES = ['error', 'first'] as const;

export interface PreparedInput extends SpatialInput {
  /** Only passed to the script and never recorded. */
  absolutePath: string;
}

/**
 * Without a type argument this is the stored form. With `PreparedInput` it is the form for the
 * script.
 */
export interface SpatialRequest<Input extends SpatialInput = SpatialInput> {
  operation: SpatialOperation;
  inputs: Input[];
  /**
   * Holds single values only, so a list such as `rightFields` has to be joined into one text.
   */
  parameters: Record<string, string | number | boolean>;
}

/** Throws if anything is wrong with the request or its files. Nothing has begun by then. */
export async function prepareSpatialRequest(cwd: string, body: JsonRecord): Promise<SpatialRequest<PreparedInput>> {
  const name = requiredText(body, 'operation', 40);
  // Searching the list instead of indexing `readers` directly keeps a name like `constructor` from
  // finding an inherited member.
  const operation = SPATIAL_OPERATIONS.find((known) => known === name);
  if (!operation) throw new Failure('Unsupported spatial operation');
  try {
    const { inputs, parameters } = await readers[operation](cwd, body);
    // Only a literal `true` counts; the text "true" gives `false`. The value is written out either
    // way, so omitting it and passing `false` make the same request.
    return { operation, inputs, parameters: { repairInvalid: body.repairInvalid === true, ...parameters } };
  } catch (error) {
    throw withMarks(error, { code: 'spatial_input_invalid', phase: 'validation', commit: 'not_started' });
  }
}

/** Returns the form that is stored and compared. */
export function withoutPaths({ inputs, ...request }: SpatialRequest<PreparedInput>): SpatialRequest {
  // The argument keeps its paths, since the inputs are copied. `parameters` is the same object in
  // both forms, so it must not be changed afterwards.
  return {
    operation: request.operation,
    inputs: inputs.map(({ absolutePath: _, ...input }) => input),
    parameters: request.parameters,
  };
}

type ReadRequest = (
  cwd: string,
  body: JsonRecord,
) => Promise<Pick<SpatialRequest<PreparedInput>, 'inputs' | 'parameters'>>;

/**
 * The type demands a reader for each operation, so a new `SpatialOperation` doesn't compile until
 * it has one here.
 */
const readers: Record<SpatialOperation, ReadRequest> = {
  async buffer(cwd, body) {
    const file = await safeInput(cwd, requiredText(body, 'inputPath', MAXIMUM_PATH));
    const inputCrs = requiredText(body, 'inputCrs', MAXIMUM_CRS);
    const metricCrs = requiredText(body, 'metricCrs', MAXIMUM_CRS);
    const distanceMeters = positive(body.distanceMeters, 'distanceMeters');
    assertMetric(metricCrs);
    return {
      inputs: [{ role: 'input', ...file, crs: inputCrs }],
      parameters: { distanceMeters, inputCrs, metricCrs, dissolve: body.dissolve === true },
    };
  },

  async nearest(cwd, body) {
    const { inputs, crs } = await twoInputs(cwd, body);
    const metricCrs = requiredText(body, 'metricCrs', MAXIMUM_CRS);
    assertMetric(metricCrs);
    const { maxDistanceMeters } = body;
    // Without a limit the member is left out. A limit of 0 or `null` is refused and doesn't count
    // as "no limit".
    const limit: { maxDistanceMeters?: number } = {};
    if (maxDistanceMeters !== undefined) limit.maxDistanceMeters = positive(maxDistanceMeters, 'maxDistanceMeters');
    return { inputs, parameters: { ...crs, metricCrs, ...limit, ...rightFields(body) } };
  },

  async spatial_join(cwd, body) {
    const { inputs, crs } = await twoInputs(cwd, body);
    // The default is recorded, so omitting the strategy and passing `error` make the same request.
    // The predicate and the cardinality have no default and are refused if absent.
    const { multipleMatchStrategy = 'error' } = body;
    const parameters = {
      ...crs,
      predicate: choice(PREDICATES, body.predicate, 'predicate must be intersects, within or contains'),
      cardinality: choice(CARDINALITIES, body.cardinality, 'cardinality must be one-to-one or one-to-many'),
      multipleMatchStrategy: choice(STRATEGIES, multipleMatchStrategy, 'multipleMatchStrategy must be error or first'),
      ...rightFields(body),
    };
    return { inputs, parameters };
  },
};

async function twoInputs(cwd: string, body: JsonRecord) {
  // The files are read one after the other, so if both are faulty, the left one is reported. Both
  // sides may name the same file.
  const left = await safeInput(cwd, requiredText(body, 'leftPath', MAXIMUM_PATH));
  const right = await safeInput(cwd, requiredText(body, 'rightPath', MAXIMUM_PATH));
  const leftCrs = requiredText(body, 'leftCrs', MAXIMUM_CRS);
  const rightCrs = requiredText(body, 'rightCrs', MAXIMUM_CRS);
  const inputs: PreparedInput[] = [
    { role: 'left', ...left, crs: leftCrs },
    { role: 'right', ...right, crs: rightCrs },
  ];
  return { inputs, crs: { leftCrs, rightCrs } };
}

/**
 * `['name', 'flow']` becomes `name,flow`. An absent list and an empty one both give no member, so
 * they make the same request.
 */
function rightFields({ rightFields: fields = [] }: JsonRecord): { rightFields?: string } {
  const isList =
    Array.isArray(fields) &&
    fields.length <= MAXIMUM_FIELDS &&
    fields.every((field) => typeof field === 'string' && field.trim() !== '' && field.length <= MAXIMUM_FIELD);
  if (!isList) throw new Error('rightFields must contain at most 20 property names');
  return fields.length > 0 ? { rightFields: fields.join(',') } : {};
}

function requiredText(body: JsonRecord, key: string, maximum: number): string {
  const value = body[key];
  // Any other type counts as empty text. The maximum applies after trimming, so surrounding spaces
  // neither count nor get into the request.
  const text = typeof value === 'string' ? value.trim() : '';
  if (text === '' || text.length > maximum) throw new Failure(`${key} is required`);
  return text;
}

function positive(value: unknown, key: string): number {
  // Refuses `NaN` and infinity, and doesn't convert text: "5" is an error.
  if (typeof value === 'number' && Number.isFinite(value) && value > 0) return value;
  throw new Error(`${key} must be positive`);
}

function assertMetric(crs: string): void {
  // The coordinates of this system are degrees, so a distance of 500 metres would be taken as 500
  // degrees.
  if (crs.toUpperCase() === 'EPSG:4326') throw new Error('metricCrs cannot be EPSG:4326 for distance operations');
}

function choice<Value extends string>(known: readonly Value[], value: unknown, message: string): Value {
  const found = known.find((candidate) => candidate === value);
  if (found) return found;
  throw new Error(message);
}

async function safeInput(cwd: string, path: string): Promise<Omit<PreparedInput, 'role' | 'crs'>> {
  if (isAbsolute(path) || !path.toLowerCase().endsWith('.geojson')) {
    throw new Error('Spatial inputs must be relative .geojson paths');
  }
  // The workspace itself may be reached through a link. Resolving it first means that only links
  // below it are refused.
  const root = realpathSync(cwd);
  let place = root;
  // Splits at both kinds of slash, so `..\roads.geojson` is refused on every platform. Repeated
  // slashes count as one.
  for (const segment of path.split(/[\\/]+/)) {
    if (['', '.', '..'].includes(segment)) throw new Error(`Unsafe spatial input path: ${path}`);
    place = join(place, segment);
    // A missing entry passes this check and makes `realpathSync` throw after the loop.
    if (lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error(`Spatial inputs cannot use symbolic links: ${path}`);
    }
  }
  const absolutePath = realpathSync(place);
  const info = statSync(absolutePath);
  if (!isWithin(root, absolutePath) || !info.isFile()) throw new Error(`Spatial input escapes the session: ${path}`);
  // Has to come before `readCollection`, which loads the whole file into memory.
  if (info.size > MAXIMUM_FILE_BYTES) throw new Error(`Spatial input exceeds 100 MiB: ${path}`);
  const { sha256, featureCount } = await readCollection(absolutePath);
  if (featureCount === undefined) throw new Error(`Spatial input must be a GeoJSON FeatureCollection: ${path}`);
  if (featureCount > MAXIMUM_FEATURES) throw new Error(`Spatial input exceeds 50,000 features: ${path}`);
  // The relative path is derived from the resolved one, so `data//roads.geojson` and
  // `data/roads.geojson` make the same request.
  return { absolutePath, relativePath: relativePosixPath(root, absolutePath), sha256, featureCount };
}

const HASHED_AT_ONCE = 4 * 1024 * 1024;
const MAXIMUM_KNOWN = 100;
/**
 * Counts by the digest of the file. One call checks its files several times, and counting takes ten times as long as
 * finding out that they haven't changed.
 */
const knownCounts = new Map<string, number | undefined>();

/**
 * Returns the digest of a file and the number of its features. There is no number if the file isn't a feature
 * collection.
 */
export async function readCollection(path: string): Promise<{ sha256: string; featureCount: number | undefined }> {
  // Digest and count come from this one read, so they describe the same bytes even if the file
  // changes meanwhile.
  const content = await readFile(path);
  const digest = createHash('sha256');
  for (let start = 0; start < content.length; start += HASHED_AT_ONCE) {
    digest.update(content.subarray(start, start + HASHED_AT_ONCE));
    // Lets other work of the host run between two pieces. A file of 10 MiB is hashed in pieces of
    // 4, 4 and 2 MiB.
    await nextTurn();
  }
  const sha256 = digest.digest('hex');
  // Asks with `has`, because `undefined` is a known answer too: not a collection. If the content
  // can't be parsed, the error passes through and nothing is remembered.
  if (!knownCounts.has(sha256)) {
    let count = 0;
    const isCollection = await readFeatures(content, () => {
      count += 1;
    });
    // Forgetting everything only costs a new count. From here to the return nothing is awaited, so
    // no other call can clear the entry before it is read.
    if (knownCounts.size >= MAXIMUM_KNOWN) knownCounts.clear();
    knownCounts.set(sha256, isCollection ? count : undefined);
  }
  return { sha256, featureCount: knownCounts.get(sha256) };
}

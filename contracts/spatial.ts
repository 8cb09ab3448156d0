/*
 * Checks an unknown value against the format of a spatial analysis result and rebuilds it from the
 * accepted members. The parser reads the simple members first, then calls one helper each for
 * inputs, parameters and counts. They share one collection of findings, so a single call reports
 * the faults of all parts, in reading order. Helpers return undefined for a part they can't
 * complete, and then there is no result.
 */
import { asFiniteNumber, asRecord, asString } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import {
  anyText,
  boolean,
  complete,
  digest,
  elements,
  Fields,
  fault,
  finite,
  integer,
  list,
  listOf,
  matching,
  members,
  oneOf,
  parse,
  record,
  shown,
  text,
} from './parser-kit.ts';

/** The result of one spatial analysis, as the analysis script prints it and as it is stored beside the output. */

export const SPATIAL_ANALYSIS_PROTOCOL = 'orbanquel-spatial-analysis' as const;
export const SPATIAL_SCHEMA_VERSION = 1 as const;
export const SPATIAL_OPERATIONS = ['buffer', 'nearest', 'spatial_join'] as const;
/**
 * Derived from the list, so a new operation is added there and both the type and the parser accept
 * it.
 */
export type SpatialOperation = (typeof SPATIAL_OPERATIONS)[number];

/** A file as the analysis read it, so that later changes can be noticed. */
export interface SpatialInput {
  role: 'input' | 'left' | 'right';
  relativePath: string;
  sha256: string;
  crs: string;
  featureCount: number;
}

export interface SpatialOutput {
  relativePath: string;
  sha256: string;
  /**
   * Fixed for the output, while an input may name any coordinate system as text.
   */
  crs: 'EPSG:4326';
  geometryTypes: string[];
  featureCount: number;
}

/** Numbers of features. */
export interface SpatialCounts {
  /**
   * Each count is checked by itself; the parser does not compare them with each other or with the
   * featureCount members.
   */
  input: number;
  output: number;
  unmatched: number;
  invalidGeometry: number;
  emptyGeometry: number;
}

export interface SpatialAnalysisResult {
  protocol: typeof SPATIAL_ANALYSIS_PROTOCOL;
  schemaVersion: typeof SPATIAL_SCHEMA_VERSION;
  analysisId: string;
  operation: SpatialOperation;
  inputs: SpatialInput[];
  parameters: Record<string, string | number | boolean>;
  counts: SpatialCounts;
  output: SpatialOutput;
  /**
   * An empty warning is allowed; one of 1,001 characters refuses the list.
   */
  warnings: string[];
  durationMs: number;
  createdAt: string;
}

/**
 * resultPath is used here while the file loads, although it is declared further down. This works
 * only because it is a function declaration; as a constant it would throw.
 */
const input = members({
  role: oneOf(['input', 'left', 'right']),
  relativePath: resultPath,
  sha256: digest,
  crs: text(120),
  featureCount: integer(0),
});
/**
 * For a geometry type, one character that is not white space is enough, at any length. An empty
 * list passes, but a single blank name refuses the whole output.
 */
const output = members({
  relativePath: resultPath,
  sha256: digest,
  crs: oneOf(['EPSG:4326']),
  geometryTypes: listOf(matching(/\S/, Number.POSITIVE_INFINITY)),
  featureCount: integer(0),
});

export function parseSpatialAnalysisResultStructured(value: unknown): ParseResult<SpatialAnalysisResult> {
  return parse((findings) => {
    const invalid = fault('invalid_type', 'Spatial analysis result must be an object.');
    const result = record(value, 'spatial', findings, invalid);
    if (!result) return undefined;
    const protocol = result.required(
      'protocol',
      oneOf([SPATIAL_ANALYSIS_PROTOCOL]),
      fault('unsupported_value', 'Unsupported spatial protocol.'),
    );
    const schemaVersion = result.required('schemaVersion', oneOf([SPATIAL_SCHEMA_VERSION]), {
      code: 'unknown_schema_version',
      message: 'Unsupported spatial schemaVersion.',
      expected: SPATIAL_SCHEMA_VERSION,
      received: shown,
    });
    const operation = result.required(
      'operation',
      oneOf(SPATIAL_OPERATIONS),
      fault('unsupported_value', 'Unsupported spatial operation.'),
    );
    // Read together so that faults in these three members give one finding at the result itself
    // instead of one each.
    const run = complete({
      analysisId: text(120)(result.raw('analysisId')),
      createdAt: moment(result.raw('createdAt')),
      durationMs: finite(0)(result.raw('durationMs')),
    });
    if (!run) {
      const message = 'analysisId, createdAt and non-negative durationMs are required.';
      findings.add({ code: 'invalid_type', path: result.path, message });
    }
    // Even if run is undefined, the remaining parts are still read here, so their findings are
    // added before the result is refused. The order of these members also sets the order of the
    // findings.
    return complete({
      protocol,
      schemaVersion,
      analysisId: run?.analysisId,
      operation,
      inputs: readInputs(result),
      parameters: readParameters(result),
      counts: readCounts(result),
      output: result.required('output', output, fault('invalid_type', 'Invalid spatial output record.')),
      warnings: result.required(
        'warnings',
        listOf((warning) => asString(warning, 1_000)),
        fault('invalid_type', 'warnings must be strings.'),
      ),
      durationMs: run?.durationMs,
      createdAt: run?.createdAt,
    });
  });
}

function readInputs(result: Fields): SpatialInput[] | undefined {
  const values = list(result.raw('inputs'));
  // A missing list, a value of another type and an empty list all end in this one finding.
  if (!values?.length) return result.fail('inputs', fault('invalid_type', 'At least one input is required.'));
  // Each element gets its own path, so a bad second input is reported at "spatial.inputs[1]".
  return elements(values, result.at('inputs'), (value, path) => {
    const invalid = fault('invalid_type', 'Invalid spatial input record.');
    return input(value) ?? result.findings.report(invalid, path, value);
  });
}

function readParameters(result: Fields): SpatialAnalysisResult['parameters'] | undefined {
  const invalid = fault('invalid_type', 'parameters must be an object.');
  const parameters = record(result.raw('parameters'), result.at('parameters'), result.findings, invalid);
  if (!parameters) return undefined;
  // The ?? operator matters: an empty text, false and 0 are valid values, and || would pass them
  // on to the next reader. Null, lists and NaN fit none of the three.
  const primitive = (value: unknown) => anyText(value) ?? boolean(value) ?? asFiniteNumber(value);
  const notPrimitive = fault('invalid_type', 'Spatial parameters must be finite JSON primitives.');
  // Uses required for every key that is there, so each bad parameter is reported under its own
  // name.
  for (const key of Object.keys(parameters.value)) parameters.required(key, primitive, notPrimitive);
  // The object is returned even after a bad member was found; it is the finding that refuses the
  // result.
  return parameters.value as SpatialAnalysisResult['parameters'];
}

function readCounts(result: Fields): SpatialCounts | undefined {
  // Anything that is no record is replaced by an empty one, so that all five counts are reported
  // as missing instead of one fault for the whole.
  const counts = new Fields(asRecord(result.raw('counts')) ?? {}, result.at('counts'), result.findings);
  const invalid = fault('out_of_range', 'Spatial counts must be non-negative integers.');
  const count = (name: string) => counts.required(name, integer(0), invalid);
  return complete({
    input: count('input'),
    output: count('output'),
    unmatched: count('unmatched'),
    invalidGeometry: count('invalidGeometry'),
    emptyGeometry: count('emptyGeometry'),
  });
}

/** A single line that can't lead out of the workspace. "." and empty segments are harmless. */
function resultPath(value: unknown): string | undefined {
  const path = text(1_000)(value);
  // Refuses a drive letter even without a slash, as in "C:a", a leading slash or backslash, and
  // line breaks anywhere.
  if (path === undefined || /^(?:[A-Za-z]:|[\\/])|[\n\r\u2028\u2029]/.test(path)) return undefined;
  // Both kinds of slash separate segments, so "a\..\b" is refused on every platform. Only a whole
  // segment counts: "a..b" is kept.
  return path.split(/[\\/]/).includes('..') ? undefined : path;
}

/**
 * Returns the text as it was written, not a normalized date. "yesterday" parses to NaN and is
 * refused.
 */
function moment(value: unknown): string | undefined {
  const time = text(80)(value);
  return time !== undefined && !Number.isNaN(Date.parse(time)) ? time : undefined;
}

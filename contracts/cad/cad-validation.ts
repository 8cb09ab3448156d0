import { asRecord, asString } from '../common.ts';
import {
  boolean,
  dateTime,
  digest,
  elements,
  type Fault,
  Fields,
  fault,
  integer,
  matching,
  oneOf,
  pair,
  type Rule,
  rule,
  shown,
  text,
} from '../parser-kit.ts';
import { CAD_MAX_PATH_LENGTH, type CadExtents, type CadPoint, type CadUnits } from './cad-types.ts';

/**
 * The rules that all CAD records share. They report what is wrong and never stop the parser, so that a refused request
 * tells the agent everything at once.
 */

export const FILE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/;
export const HANDLE = /^[0-9A-F]{1,16}$/;
export const LAYER_NAME = /^[^<>/\\":;?*|,=\0-\x1f]{1,255}$/;
export const EPSG_CODE = /^EPSG:\d{4,6}$/;

/** In millimetres, because a point doesn't tell its drawing's units. The engine has a limit for each. */
const MAX_COORDINATE = 1e11;

export const parseFileId = rule(
  matching(FILE_ID, 64),
  fault('invalid_type', 'fileId must match ^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$.'),
);
export const parseLayerName = rule(matching(LAYER_NAME, 255), fault('invalid_type', 'Invalid DXF layer name.'));
export const parseUnits = rule(oneOf<CadUnits>(['m', 'mm']), fault('unsupported_value', 'Units must be "m" or "mm".'));
export const parseSha256 = rule(digest, fault('invalid_type', 'sha256 must be 64 lowercase hex characters.'));
export const parseTimestamp = rule(
  dateTime,
  fault('invalid_type', 'Expected an ISO 8601 date-time with an explicit timezone.'),
);

export function requiredText(fields: Fields, key: string, maximum: number): string | undefined {
  const message = `${key} is required and must be at most ${maximum} characters.`;
  return fields.required(key, text(maximum), fault('missing_text_field', message));
}

export function optionalText(fields: Fields, key: string, maximum: number): string | undefined {
  return fields.optional(key, text(maximum), fault('invalid_type', `${key} must be a non-empty string.`));
}

export function optionalBoolean(fields: Fields, key: string): boolean | undefined {
  return fields.optional(key, boolean, fault('invalid_type', `${key} must be a boolean.`));
}

export function requiredInteger(fields: Fields, key: string, minimum = 0): number | undefined {
  return fields.required(key, integer(minimum), fault('out_of_range', `${key} must be an integer >= ${minimum}.`));
}

export function optionalInteger(fields: Fields, key: string, minimum = 0): number | undefined {
  return fields.has(key) ? requiredInteger(fields, key, minimum) : undefined;
}

/** Reads a path in the workspace that ends with one of `extensions`, in upper or lower case. */
export function parsePath(...extensions: string[]): Rule<string> {
  return (value, path, findings) => {
    const found = asString(value, CAD_MAX_PATH_LENGTH);
    if (found === undefined || !isSafeRelativePosixPath(found)) {
      const message = 'Path must be a safe relative POSIX path inside the session.';
      return findings.report(fault('unsafe_value', message), path, value);
    }
    if (!extensions.some((extension) => found.toLowerCase().endsWith(extension))) {
      const message = `Path must end with ${extensions.join(' or ')}.`;
      return findings.report(fault('unsupported_value', message), path, value);
    }
    return found;
  };
}

/** Judges by the text alone. Whoever opens the file must check links and whether it exists. */
export function isSafeRelativePosixPath(path: string): boolean {
  if (/^[A-Za-z]:|^\\|[\n\r\u2028\u2029]/.test(path)) return false;
  return path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..');
}

export const parsePoint2: Rule<CadPoint> = (value, path, findings) => {
  if (!Array.isArray(value) || value.length !== 2) {
    return findings.report(fault('invalid_type', 'Expected [x, y].'), path, value);
  }
  const point = pair(value);
  if (point?.every((coordinate) => Math.abs(coordinate) <= MAX_COORDINATE)) return point;
  const message = 'Point coordinates must be finite and <= 1e8 m (1e11 mm) in magnitude.';
  return findings.report(fault('out_of_range', message), path, value);
};

export function parsePointArray(minimum: number, maximum: number): Rule<CadPoint[]> {
  return (value, path, findings) => {
    if (!Array.isArray(value) || value.length < minimum || value.length > maximum) {
      return findings.report(fault('out_of_range', `Expected ${minimum}..${maximum} points.`), path, value);
    }
    return elements(value, path, (point, at) => parsePoint2(point, at, findings));
  };
}

export const parseExtents: Rule<CadExtents> = (value, path, findings) => {
  const found = asRecord(value);
  if (!found) return findings.report(fault('invalid_type', 'Extents must be an object with min and max.'), path, value);
  const fields = new Fields(found, path, findings);
  const extents = fields.complete({ min: fields.check('min', parsePoint2), max: fields.check('max', parsePoint2) });
  if (!extents || isOrdered(extents)) return extents;
  return findings.report(fault('out_of_range', 'Extents min must not exceed max.'), path, value);
};

export function isOrdered({ min, max }: CadExtents): boolean {
  return min[0] <= max[0] && min[1] <= max[1];
}

export function parseStringList<T>(maximum: number, parseItem: Rule<T>): Rule<T[]> {
  return (value, path, findings) => {
    if (!Array.isArray(value) || value.length > maximum) {
      const message = `Expected an array with at most ${maximum} items.`;
      return findings.report(fault('out_of_range', message), path, value);
    }
    return elements(value, path, (item, at) => parseItem(item, at, findings));
  };
}

/**
 * Reads a list of records. What is wrong in a record is reported for its members, and once more for the record itself.
 */
export function parseRecordList<T>(
  maximum: number,
  messages: { list: string; item: string },
  readItem: (item: Fields) => T | undefined,
  minimum = 0,
): Rule<T[]> {
  return (value, path, findings) => {
    if (!Array.isArray(value) || value.length < minimum || value.length > maximum) {
      return findings.report(fault('out_of_range', messages.list), path, value);
    }
    return elements(value, path, (item, at) => {
      const found = asRecord(item);
      const accepted = found && readItem(new Fields(found, at, findings));
      return accepted ?? findings.report(fault('invalid_type', messages.item), at, item);
    });
  };
}

export function rejectUnknown(fields: Fields, allowed: readonly string[]): void {
  fields.refuseUnknown(allowed, (key) => fault('unsupported_value', `Unknown CAD field: ${key}.`));
}

/** Checks the two members with which every CAD record begins. */
export function checkProtocol<const Protocol extends string, const Version extends string>(
  fields: Fields,
  protocol: Protocol,
  version: Version,
): { protocol: Protocol; version: Version } {
  const expect = (key: string, expected: string, unsupported: Fault) =>
    fields.required(key, oneOf([expected]), { ...unsupported, expected, received: shown });
  expect('protocol', protocol, fault('unsupported_value', 'Unsupported CAD protocol.'));
  expect('version', version, fault('unknown_schema_version', 'Unsupported CAD protocol version.'));
  return { protocol, version };
}

import { type Fields, type Findings, fault, oneOf, type Rule, shown } from './parser-kit.ts';
import { parseVideoTimestamp } from './video-time.ts';

/** What all records of the video capability have in common. */

/** A recording from a data asset, or a clip cut from one. */
export const VIDEO_KINDS = ['source', 'derived'] as const;
export type VideoKind = (typeof VIDEO_KINDS)[number];

/** `name` says in the finding which record is meant. */
export function schemaVersion<const Version extends number>(
  fields: Fields,
  version: Version,
  name: string,
): Version | undefined {
  return fields.required('schemaVersion', oneOf([version]), {
    code: 'unknown_schema_version',
    message: `Unsupported ${name} schemaVersion.`,
    expected: version,
    received: shown,
  });
}

/** Reads two times, the second of which must be later. With "checkOptional", either may be absent. */
export function timeRange(
  fields: Fields,
  startKey: string,
  endKey: string,
  check: 'check' | 'checkOptional' = 'check',
): [start: string | undefined, end: string | undefined] {
  const start = fields[check](startKey, time);
  const end = fields[check](endKey, time);
  if (start && end && end.epochMs <= start.epochMs) {
    fields.fail(endKey, fault('out_of_range', `${endKey} must be after ${startKey}.`));
  }
  return [start?.iso, end?.iso];
}

function time(value: unknown, path: string, findings: Findings) {
  const message =
    'Expected ISO 8601 date-time with an explicit numeric timezone offset (e.g. 2026-08-16T08:00:00+08:00).';
  return parseVideoTimestamp(value) ?? findings.report({ code: 'invalid_type', message, received: shown }, path, value);
}

/** Returns the valid records, each with an id of its own. Every record that is left out is reported. */
export function distinctRecords<Key extends string, T extends Record<Key, string>>(
  values: readonly unknown[],
  path: string,
  findings: Findings,
  { read, idKey, idName }: { read: Rule<T>; idKey: Key; idName: string },
): T[] {
  const known = new Map<string, T>();
  values.forEach((value, index) => {
    const found = read(value, `${path}[${index}]`, findings);
    if (!found) return;
    const id = found[idKey];
    if (known.has(id)) {
      findings.add({ code: 'duplicate_id', path: `${path}[${index}].${idKey}`, message: `Duplicate ${idName}: ${id}` });
    } else known.set(id, found);
  });
  return [...known.values()];
}

import { asRecord } from './common.ts';

/**
 * In a "schema", the annotations of JSON Schema are ignored. In "data", every member counts. A "map" contains schemas
 * under names that its author chose, so these are never taken for annotations.
 */
type Context = 'schema' | 'data' | 'map';

const ANNOTATIONS = new Set(['description', 'title', '$comment', 'examples']);
const MEMBER_CONTEXTS = new Map<string, Context>([
  ['properties', 'map'],
  ['patternProperties', 'map'],
  ['$defs', 'map'],
  ['definitions', 'map'],
  ['const', 'data'],
  ['enum', 'data'],
  ['default', 'data'],
]);

/**
 * Returns the canonical JSON text of a value: two values with the same text mean the same. Owner keys, request digests
 * and the comparison of tool contracts depend on it. Digests of it are stored, so its form must never change.
 */
export function canonicalToolSchema<Value>(
  value: Value,
  mode?: 'schema' | 'data',
): undefined extends Value ? string | undefined : string;
export function canonicalToolSchema(value: unknown, mode: 'schema' | 'data' = 'schema'): string | undefined {
  return JSON.stringify(normalize(value, mode));
}

function normalize(value: unknown, context: Context): unknown {
  if (Array.isArray(value)) return value.map((entry) => normalize(entry, context));
  const record = asRecord(value);
  if (!record) return value;
  const keys = Object.keys(record).sort();
  // Unlike an assignment, `fromEntries` also keeps a member named __proto__.
  return Object.fromEntries(
    keys
      .filter((key) => context !== 'schema' || !ANNOTATIONS.has(key))
      .map((key) => [key, normalize(record[key], memberContext(context, key))]),
  );
}

function memberContext(context: Context, key: string): Context {
  if (context === 'data') return 'data';
  return context === 'map' ? 'schema' : (MEMBER_CONTEXTS.get(key) ?? 'schema');
}

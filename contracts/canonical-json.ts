import { asRecord } from './common.ts';

/**
 * In "schema" the annotations of a JSON Schema don't count; in "data" every member does. A "map" holds schemas under
 * names of the author's choice, which are never taken for annotations.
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
 * The one canonical JSON text of a value: two values with equal text mean the same. Owner keys, request digests and the
 * comparison of tool contracts rest on it, and digests of it are stored, so its form never changes.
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
  // fromEntries defines members instead of assigning them, so that a member named __proto__ survives.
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

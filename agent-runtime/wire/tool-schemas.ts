import { asRecord, type JsonRecord } from '../../contracts/common.ts';

/** Writes the schemas of tools as services accept them that know only a part of the language. */

/**
 * Replaces lists of types, which many services refuse. What may be left out needs no null, because both mean the same
 * to tools.
 */
export function withSingleTypes(schema: JsonRecord, canBeAbsent = false): JsonRecord {
  const required = Array.isArray(schema.required) ? schema.required : [];
  const members = Object.entries(schema).map(([name, value]): [string, unknown] => {
    const inner = asRecord(value);
    if (name === 'properties') {
      return [name, mapSchemas(value, (member, key) => withSingleTypes(member, !required.includes(key)))];
    }
    if (Array.isArray(value)) return [name, value.map((item) => (asRecord(item) ? withSingleTypes(item) : item))];
    return [name, inner ? withSingleTypes(inner) : value];
  });
  const changed: JsonRecord = Object.fromEntries(members);
  const { type, description, ...others } = changed;
  if (!Array.isArray(type)) return changed;
  const said = description === undefined ? {} : { description };
  const choices = type
    .filter((name) => name !== 'null' || !canBeAbsent)
    .map((name) => (name === 'null' ? { type: name } : { type: name, ...others }));
  return choices.length === 1 ? { ...said, ...choices[0] } : { ...said, anyOf: choices };
}

/**
 * Writes a schema with the few words that older servers know. These refuse objects without properties, so the model
 * sends JSON texts for them, which the toolbox unpacks.
 */
export function olderSchema(schema: JsonRecord): JsonRecord {
  const { type, description, properties, required, items, anyOf = schema.oneOf, const: only } = schema;
  const values = schema.enum ?? (only === undefined ? undefined : [only]);
  const said = description === undefined ? {} : { description };
  if (Array.isArray(anyOf)) {
    const choices = anyOf.filter(({ type }) => type !== 'null').map((choice) => olderSchema(choice));
    return choices.length === 1 ? { ...choices[0], ...said } : { ...said, anyOf: choices };
  }
  if (type === 'array') return { ...said, type, items: olderSchema(asRecord(items) ?? {}) };
  if (hasProperties(schema)) {
    return {
      ...said,
      type: 'object',
      properties: mapSchemas(properties, olderSchema),
      ...(required ? { required } : {}),
    };
  }
  if (type === undefined || type === 'object') {
    return { type: 'string', description: [description, 'A JSON text.'].filter(Boolean).join(' ') };
  }
  return { ...said, type, ...(type === 'string' && values ? { enum: values } : {}) };
}

export function hasProperties({ properties }: JsonRecord): boolean {
  return Object.keys(asRecord(properties) ?? {}).length > 0;
}

function mapSchemas(properties: unknown, change: (schema: JsonRecord, name: string) => JsonRecord): JsonRecord {
  const schemas = Object.entries(asRecord(properties) ?? {});
  return Object.fromEntries(schemas.map(([name, schema]) => [name, change(asRecord(schema) ?? {}, name)]));
}

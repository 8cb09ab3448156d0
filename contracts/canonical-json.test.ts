/*
 * Compares the canonical text literally, so that a change in order, number form or dropped
 * annotations shows up.
 */
import { expect, test } from 'vitest';
import { canonicalToolSchema } from './canonical-json.ts';

test('members are sorted, whole numbers first, and no member of data is lost', () => {
  // `JSON.parse` creates an own member named __proto__, which an object literal would take for the
  // prototype.
  const data = JSON.parse('{"b":1,"a":{"title":"t","B":-0},"10":[{"z":1,"y":2}],"2":1e21,"__proto__":{"x":1}}');
  // Sorting puts '10' before '2', but objects list whole-number keys in ascending order, so 2
  // comes first.
  expect(canonicalToolSchema(data, 'data')).toBe(
    '{"2":1e+21,"10":[{"y":2,"z":1}],"__proto__":{"x":1},"a":{"B":0,"title":"t"},"b":1}',
  );
  expect(canonicalToolSchema(undefined)).toBeUndefined();
});

test('a schema is compared without its annotations, but with its properties of the same names', () => {
  const schema = {
    title: 'Marker',
    type: 'object',
    properties: { title: { type: 'string', description: 'Shown above' }, kind: { enum: [{ title: 'a' }] } },
    anyOf: [{ $comment: 'x', required: ['title'] }],
    default: { description: 'kept' },
  };
  expect(canonicalToolSchema(schema)).toBe(
    '{"anyOf":[{"required":["title"]}],"default":{"description":"kept"},' +
      '"properties":{"kind":{"enum":[{"title":"a"}]},"title":{"type":"string"}},"type":"object"}',
  );
});

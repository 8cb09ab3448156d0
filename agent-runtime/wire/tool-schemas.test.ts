/*
 * Runs `withSingleTypes` on one object schema that has an optional, a required and a mixed member.
 */
import { expect, it } from 'vitest';
import { withSingleTypes } from './tool-schemas.ts';

it('replaces lists of types, but keeps a null that a tool requires', () => {
  const text = { type: ['string', 'null'], description: 'A name' };
  // Both names share one `text` schema, so only the `required` list can cause their different
  // results.
  const properties = { optional: text, required: text, id: { type: ['string', 'number'] } };
  expect(withSingleTypes({ type: 'object', properties, required: ['required'] })).toEqual({
    type: 'object',
    properties: {
      optional: { type: 'string', description: 'A name' },
      required: { description: 'A name', anyOf: [{ type: 'string' }, { type: 'null' }] },
      id: { anyOf: [{ type: 'string' }, { type: 'number' }] },
    },
    required: ['required'],
  });
});

import { expect, test } from 'vitest';
import { Toolbox } from './toolbox.ts';

const parameters = {
  type: 'object',
  properties: {
    mode: { type: 'string', enum: ['fast', 'exact'] },
    scene: {
      type: 'object',
      properties: {
        layers: { type: 'array', items: { type: 'number' } },
        name: { type: 'string' },
        note: { type: ['string', 'null'] },
      },
    },
  },
  required: ['mode'],
  additionalProperties: false,
};

async function call(input: object): Promise<string> {
  const toolbox = new Toolbox(() => {});
  const run = (given: { input: object }) => ({
    content: [{ type: 'text' as const, text: JSON.stringify(given.input) }],
  });
  toolbox.register({ name: 'draw', description: 'Draws', parameters, run }, 'draw.mjs');
  const part = { type: 'toolCall' as const, id: '1', name: 'draw', arguments: { ...input } };
  const { content } = await toolbox.run(part, new AbortController().signal, () => {});
  return content.map((block) => ('text' in block ? block.text : '')).join('');
}

test('arguments that a model has packed into texts are unpacked', async () => {
  const packed = { mode: 'fast', scene: '{"layers": "[1, \\"2\\"]"}' };
  expect(JSON.parse(await call(packed))).toEqual({ mode: 'fast', scene: { layers: [1, 2] } });
});

test('a null stands for an argument that was left out, unless the tool itself knows it or it is in a list', async () => {
  const left = { mode: 'fast', scene: { layers: null, name: null, note: null } };
  expect(JSON.parse(await call(left))).toEqual({ mode: 'fast', scene: { note: null } });
  expect(await call({ mode: null })).toContain("must have required property 'mode'");
  expect(await call({ mode: 'fast', scene: '{"layers": [1, null]}' })).toContain('layers/1 must be number');
});

test('a refusal says which arguments would fit', async () => {
  expect(await call({ mode: 'slow', speed: 1 })).toContain('allowed values: fast, exact');
  expect(await call({ mode: 'fast', speed: 1 })).toContain('additional properties: speed');
  expect(await call({ mode: 'fast', scene: 'all' })).toContain('arguments/scene must be object');
});

/*
 * Pins down how a model text splits into provider, id and thinking level, and how reported models
 * are normalized and labelled.
 */
import { expect, test } from 'vitest';
import { modelLabel, normalizeModel, parseModelSpecToModel } from './model-spec.ts';

// The tail after the last colon counts as a level only if it is a known one, so "8b" stays in the
// id while the ":off" after it is cut away.
test.each([
  [' openai/gpt-5:HIGH ', 'openai', 'gpt-5', 'high'],
  ['local/qwen3:8b', 'local', 'qwen3:8b', undefined],
  ['router/vendor/model:8b:off', 'router', 'vendor/model:8b', 'off'],
  ['gpt-5', '', 'gpt-5', undefined],
])('the model text %j names provider %j, id %j and level %j', (spec, provider, id, level) => {
  expect(parseModelSpecToModel(spec)).toEqual({ model: { provider, id }, level });
});

test('a text that names no model yields none, and a reported model keeps its other members', () => {
  for (const spec of ['', ' ', 'openai/', ':high']) expect(parseModelSpecToModel(spec).model).toBeUndefined();
  for (const value of [null, [], 5, { provider: 'p' }, { provider: 'p', id: '' }]) {
    expect(normalizeModel(value)).toBeUndefined();
  }
  const reported = { id: 'm', contextWindow: 9 };
  expect(normalizeModel(reported)).toEqual({ ...reported, provider: '' });
  expect(modelLabel(normalizeModel(reported), 'spec')).toBe('m');
  expect(modelLabel(undefined, 'spec')).toBe('spec');
});

import { expect, it } from 'vitest';
import { isUnfinished, onlyObjectIn, parsePartialObject } from './partial-json.ts';

it('reads every beginning of an object without losing anything that was already there', () => {
  const whole = { path: 'a"\\b/ü.md', list: [1, { deep: true }, 'x'], content: 'line\nline' };
  const text = JSON.stringify(whole).replace('ü', '\\u00fc');
  let before = '{}';
  for (let length = 0; length <= text.length; length += 1) {
    const partial = parsePartialObject(text.slice(0, length));
    const now = JSON.stringify(partial);
    expect(now.length, `${text.slice(0, length)} gives ${now}`).toBeGreaterThanOrEqual(before.length);
    before = now;
  }
  expect(parsePartialObject(text)).toEqual(whole);
  expect(parsePartialObject('{"path": "a", "content": "first li')).toEqual({ path: 'a', content: 'first li' });
});

it.each([
  ['{"a":"}"}{"a":"}"}', { a: '}' }],
  ['{}{"a":{"b":"\\"{"}}', { a: { b: '"{' } }],
  ['{"a":1}}</tool_call>', { a: 1 }],
  ['{"a":1}{"a":2}', undefined],
  ['{"a":1}{"a":', undefined],
  ['{"a":"echo }', undefined],
])('finds the only object in %s', (text, found) => {
  expect(onlyObjectIn(text)).toEqual(found);
});

it('knows at once that a long file was cut off', () => {
  const text = JSON.stringify({ content: '{"a":1}'.repeat(30_000) }).slice(0, -2);
  expect([isUnfinished(text), isUnfinished(`${text}"}`), onlyObjectIn(text)]).toEqual([true, false, undefined]);
}, 5_000);

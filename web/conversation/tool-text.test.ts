/*
 * Checks the text helpers at their limits: binary blocks, circular objects, overlong output, image
 * paths, and tool names that several rules match. The expected counts follow from the sizes of the
 * generated inputs.
 */
import { expect, test } from 'vitest';
import { displayJson, imagePathsInOutput, toolKind, toolLabel, toolOutputText, truncateMiddle } from './tool-text.ts';

test('an output is readable and limited in length, whatever a tool returns', () => {
  const picture = 'QUJD'.repeat(1_000);
  const circle: Record<string, unknown> = { picture };
  circle.self = circle;
  const content = [
    { type: 'text', text: 'Two parts' },
    { type: 'image', data: picture },
    { type: 'text', text: picture },
  ];
  expect(toolOutputText({ content }, 'en-US')).toBe('Two parts\n[Image/binary content omitted: 4,000 characters]');
  expect(JSON.parse(displayJson(circle, 'zh-CN'))).toEqual({
    picture: '[图片/二进制内容已省略：4,000 字符]',
    self: '[Circular]',
  });

  // Seven characters times 10,000 make 70,000, and the short groups of digits keep the text from
  // passing as encoded data.
  const long = toolOutputText({ content: [{ type: 'text', text: '12 345 '.repeat(10_000) }] }, 'en-US');
  expect(long.slice(50_000)).toBe('\n\n[Tool output was too long and has been truncated: 70,000 characters]');
  // The tail of 600 characters contains the blank line before the first notice, so splitting gives
  // further pieces and just the first two are compared.
  const shown = truncateMiddle(long, 12_000).split('\n\n');
  expect(shown.map(({ length }) => length).slice(0, 2)).toEqual([11_400, 1]);
});

test('image paths are found in a long output, each only once and at most three', () => {
  const output = `Saved "/tmp/a b.png" and ~/maps/c.SVG?v=2\n/d.jpg, /d.jpg <img src="/e.webp"> see ${'/folder'.repeat(6_000)}`;
  // The third distinct path ends the search, so /e.webp is not reached.
  expect(imagePathsInOutput(output)).toEqual(['/tmp/a b.png', '~/maps/c.SVG', '/d.jpg']);
});

test.each([
  ['Bash-Run', 'conversation.tool.general', 'command'],
  ['publish_geodata', 'conversation.tool.publish', 'map'],
  ['web_search', 'conversation.tool.search', 'tool'],
  ['read_task', 'conversation.tool.task', 'task'],
  ['read-file', 'conversation.tool.read', 'file'],
])('%s is named %s', (name, label, kind) => {
  expect([toolLabel(name), toolKind(name)]).toEqual([label, kind]);
});

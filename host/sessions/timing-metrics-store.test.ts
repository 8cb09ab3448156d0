/*
 * Checks the store of timing records against real files in a temporary workspace: nothing is
 * written into a folder without a workspace, recorded times reach their messages by way of the
 * file, and damaged content is set aside while usable records survive. The tests call `save`
 * themselves, so none waits for the store's timer. They share one folder and are kept apart by
 * subfolder or conversation id.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { TimingMetricsStore } from './timing-metrics-store.ts';

const folder = temporaryFolder();
const id = (digit: number) => `conv_00000000-0000-4000-8000-00000000000${digit}`;
const fileOf = (conversation: string) => join(folder, '.brelk/conversations', conversation, 'timing-metrics.v1.json');

beforeAll(() => {
  mkdirSync(join(folder, '.brelk'));
  writeFileSync(join(folder, '.brelk/workspace.json'), '{}');
});

it('leaves the place of a drive empty while that is away', () => {
  const place = join(folder, 'drive');
  mkdirSync(place);
  const store = new TimingMetricsStore(place, id(1));
  // Needed because `save` returns at once if nothing new was recorded, and would then never look
  // at the folder.
  store.recordTool('t', 1, 2, 1);
  store.save();
  expect(readdirSync(place)).toEqual([]);
});

it('adds the recorded times to their messages', () => {
  const store = new TimingMetricsStore(folder, id(1));
  // All these messages have the timestamp 5, so `c` staying without times shows that the timestamp
  // alone doesn't match a record.
  const thought = (text: string, others: object = {}) => ({
    role: 'assistant',
    timestamp: 5,
    content: [{ type: 'thinking', thinking: text }, { type: 'text' }],
    ...others,
  });
  const named = thought('a', { responseId: 'r' });
  const unnamed = thought('b');
  const stamped = store.recordThinking(named, 1_000, 1_200, 200);
  store.recordThinking(unnamed, 2_000, 2_300, 300);
  // The clock was set back while the tool was running, and the file must stay readable.
  store.recordTool('t', 9_000, 4_000, 0);
  store.save();
  const result = { role: 'toolResult', toolCallId: 't' };

  const entries = [named, unnamed, thought('c'), result, { ...result, durationMs: 7 }].map((message) => ({ message }));
  // A second store knows only what the first one wrote, so this also covers reading the file.
  const messages = new TimingMetricsStore(folder, id(1)).enrichEntries(entries).map(({ message }) => message);
  expect(messages[0]).toEqual(stamped);
  expect(messages).toMatchObject([
    { content: [{ startedAt: 1_000, durationMs: 200 }, {}] },
    { content: [{ startedAt: 2_000, durationMs: 300 }, {}] },
    thought('c'),
    { startedAt: 9_000, durationMs: 0 },
    { startedAt: 9_000, durationMs: 7 },
  ]);
  // The end is raised to the start: the larger of 9000 and 4000.
  expect(JSON.parse(readFileSync(fileOf(id(1)), 'utf8')).records['tool:t'].endedAt).toBe(9_000);
});

it.each([
  ['', []],
  ['{"schemaVersion":2,"records":{}}', []],
  [
    JSON.stringify({
      schemaVersion: 1,
      records: {
        'tool:t': { kind: 'tool', sourceId: 't', startedAt: 1, endedAt: 2, durationMs: -1 },
        'tool:u': { kind: 'tool', sourceId: 'u', startedAt: 1, endedAt: 2, durationMs: 1 },
      },
    }),
    ['tool:u'],
  ],
])('does without what is damaged, and keeps it: %s', (content, usable) => {
  const file = fileOf(id(2));
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  const store = new TimingMetricsStore(folder, id(2));
  store.recordTool('new', 1, 2, 1);
  store.save();
  // Stored records come before new ones. In the last case `tool:t` is dropped for its duration of
  // -1, and `tool:u` stays.
  expect(Object.keys(JSON.parse(readFileSync(file, 'utf8')).records)).toEqual([...usable, 'tool:new']);
  expect(readFileSync(`${file}.damaged`, 'utf8')).toBe(content);
  // The next case uses the same conversation and must not find this one's files.
  rmSync(dirname(file), { recursive: true });
});

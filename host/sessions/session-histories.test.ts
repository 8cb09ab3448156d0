/*
 * Checks reading, repairing, summarising, searching and projecting a history against one real file
 * on disk. Its rows form a tree through `id` and `parentId`. Within a test, the same
 * `SessionHistories` often meets the file again after a change, so whatever it remembers from an
 * earlier reading must still fit the new content.
 */
import { appendFileSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { GeoInteractionService } from '../geo/geo-interaction-service.ts';
import { SessionHistories } from './session-histories.ts';

const folder = temporaryFolder();
const file = join(folder, 'history.jsonl');

const header = { type: 'session', version: 3, id: 'h', cwd: '/' };
const said = (id: string, parentId: string | null, text: string, timestamp = 1_000, role = 'user') => ({
  type: 'message',
  id,
  parentId,
  message: { role, content: [{ type: 'text', text }], timestamp },
});
/**
 * Replaces the whole file and ends each row with a line break. Tests that need an unfinished row
 * append or write the text themselves.
 */
const write = (...rows: object[]) => writeFileSync(file, rows.map((row) => `${JSON.stringify(row)}\n`).join(''));

let histories: SessionHistories;
beforeEach(() => {
  // The path is the same in all tests and readings are kept by path, so a shared instance would
  // carry rows from one test to the next.
  histories = new SessionHistories(new GeoInteractionService());
});
const ids = async () => (await histories.read(file)).map(({ id }) => id);

it('follows a history that grows, is shortened or is replaced', async () => {
  write(header, said('a', null, 'One'));
  expect(await ids()).toEqual(['h', 'a']);
  // Cutting nine characters removes `p":1000}}`, so the row isn't valid JSON yet and must not
  // appear. Once it is whole, it counts, and a whole row such as `c` counts even without a line
  // break.
  appendFileSync(file, JSON.stringify(said('b', 'a', 'Zwei €')).slice(0, -9));
  expect(await ids()).toEqual(['h', 'a']);
  write(header, said('a', null, 'One'), said('b', 'a', 'Zwei €'));
  appendFileSync(file, JSON.stringify(said('c', 'b', 'Without an end')));
  expect(await ids()).toEqual(['h', 'a', 'b', 'c']);
  // The first line break ends row `c`. The next two lines hold no JSON object and are skipped
  // without hiding `d` behind them.
  appendFileSync(file, `\n[]\n{\n${JSON.stringify(said('d', 'c', 'x'.repeat(5_000_000)))}\n`);
  expect(await ids()).toEqual(['h', 'a', 'b', 'c', 'd']);
  // The new file is longer than the old one, so its size alone would look like growth. The old
  // rows must go all the same.
  write(header, said('other', null, 'x'.repeat(6_000_000)));
  expect(await ids()).toEqual(['h', 'other']);
  rmSync(file);
  expect(await ids()).toEqual([]);
});

describe('a name that an earlier version wrote outside the tree', () => {
  const name = { type: 'session_info', name: 'Old', timestamp: '2024-05-01T08:30:00.000Z' };
  const a = said('a', null, 'One');
  // The last column is the parent that the added row must have: null stands for the root, and
  // undefined means that nothing may be added.
  it.each<[string, (object | string)[], string | null | undefined]>([
    ['goes on from the last message', [header, a, name, name], 'a'],
    ['goes on from the root', [header, name], null],
    ['goes on behind damaged lines', [header, '{\n', said('b', 'a', 'Two'), '[]\n', name], 'b'],
    ['goes on behind a row without an end', [header, a, JSON.stringify(name)], 'a'],
    ['is mended already', [header, a, { ...name, id: 'n', parentId: 'a' }], undefined],
    ['is no concern in an earlier format', [{ ...header, version: 2 }, a, name], undefined],
    ['is no concern behind half a row', [header, a, name, '{"type":"mess'], undefined],
  ])('%s', async (_, rows, parentId) => {
    // Strings are written as they are, so a case can contain damaged lines or end without a line
    // break.
    const lines = rows.map((row) => (typeof row === 'string' ? row : `${JSON.stringify(row)}\n`)).join('');
    writeFileSync(file, lines);
    expect(await histories.repairNameTail(file, 'New')).toBe(parentId !== undefined);
    // Only what was added is parsed. `JSON.parse` accepts line breaks around the row, which
    // matters where the last row had no end.
    const added = readFileSync(file, 'utf8').slice(lines.length);
    if (parentId === undefined) expect(added).toBe('');
    else expect(JSON.parse(added)).toMatchObject({ type: 'session_info', parentId, name: 'New', explicit: true });
    expect(readFileSync(file, 'utf8').startsWith(lines)).toBe(true);
  });
});

it('finds the newest message from the end, and again after every change', async () => {
  // Two tool results put about 400,000 characters behind the newest message. They don't count as
  // conversation, so the time comes from `b`: 2,000 ms is 00:00:02.
  const result = { type: 'message', id: 'r', message: { role: 'toolResult', content: 'x'.repeat(200_000) } };
  write(header, said('a', null, 'One', 1_000), said('b', 'a', 'Two', 2_000, 'assistant'), result, result);
  const newest = async () => (await histories.summary(file))?.lastConversationAt;
  expect(await newest()).toBe('1970-01-01T00:00:02.000Z');
  appendFileSync(file, `${JSON.stringify(said('c', 'b', 'Three', 3_000))}\n{"type":"mess`);
  expect(await newest()).toBe('1970-01-01T00:00:03.000Z');
  write(header);
  expect(await histories.summary(file)).toMatchObject({ hasMessages: false, lastConversationAt: '' });
  // Without a session header there is no summary at all, whereas a header alone gives one without
  // messages.
  write(said('a', null, 'One'));
  expect(await histories.summary(file)).toBeNull();
});

it('shows the surroundings of what it finds, at most three times', async () => {
  // With 70 letters on each side, the snippet is cut to 60 characters before and after the match:
  // the space and 59 letters.
  const long = `${'a'.repeat(70)} Station ${'b'.repeat(70)}`;
  write(
    header,
    said('a', null, 'a\nb station'),
    said('b', 'a', long),
    said('c', 'b', 'Station'),
    said('d', 'c', 'Station'),
  );
  const found = await histories.search(file, 'STATION');
  expect(found?.matches.map(({ snippet }) => snippet)).toEqual([
    '…a b station',
    `…${'a'.repeat(59)} Station ${'b'.repeat(59)}…`,
    'Station',
  ]);
  expect(await histories.search(file, 'harbour')).toBeNull();
});

// The content is raw JSON, as it stands in the file. In the last case the letter `n` of the escape
// `\n` stands directly before `Σ`. Lower-casing the raw line would therefore give the final form
// `ς`, while the decoded text gives `σ`, which the query contains.
it.each([
  ['over the end of a text', 'ring road', '[{"type":"text","text":"The ring"},{"type":"text","text":"road"}]'],
  ['over the end of a line', 'a\nb', '"a\\nb"'],
  ['with what JSON escapes', 'c:\\a/"b"', '"C:\\\\a\\/\\"b\\""'],
  ['written in escapes', '环路', '"\\u73af\\u8def"'],
  ['with a letter that depends on its neighbours', 'σ ring', '"\\nΣ ring"'],
])('finds words %s', async (_, query, content) => {
  writeFileSync(file, `{"type":"message","message":{"role":"user","content":${content}}}`);
  expect((await histories.search(file, query))?.matches).toHaveLength(1);
});

it('shows only the current branch of a conversation', async () => {
  // `b` and `c` are both children of `a`. The last row decides the branch, so `b` is left out.
  write(header, said('a', null, 'One'), said('b', 'a', 'Left'), said('c', 'a', 'Right'));
  const scope = { cwd: folder, conversationId: 'conv_00000000-0000-4000-8000-000000000000' };
  const { entries } = histories.project(scope, await histories.read(file));
  expect(entries.map((entry: JsonRecord) => entry.id)).toEqual(['a', 'c']);
});

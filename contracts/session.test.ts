/*
 * Checks how a history is cut down to its current branch, how a snapshot is accepted or refused,
 * and how the attachment block of a message is built and removed. The cases start from small valid
 * records and change one thing at a time, so each expected result can be traced to one cause.
 */
import { expect, test } from 'vitest';
import { buildAttachmentContext, stripAttachmentContext } from './attachments.ts';
import { diagnosticMessage } from './diagnostic.ts';
import { parseSessionSnapshot, selectCurrentSessionBranch } from './session.ts';

/**
 * Has an id like an entry, but its type must keep it out of the branch.
 */
const header = { type: 'session', id: 'header' };
/**
 * Without a parent, the member is left out altogether instead of being set to undefined.
 */
const entry = (id: string, parentId?: string) => ({ type: 'message', id, ...(parentId && { parentId }) });

// In the loop, the walk goes from b to a and stops when it meets b again. In the damaged history,
// d names an unknown parent, so the walk goes on at b, the entry before it, and then to a; "old"
// is never reached. The text in the second case is no record and is dropped.
test.each([
  ['without ids', [header, { a: 1 }, { b: 2 }], [{ a: 1 }, { b: 2 }]],
  [
    'with an abandoned branch',
    [header, entry('root'), entry('old', 'root'), { beside: 1 }, 'text', entry('new', 'root')],
    [entry('root'), { beside: 1 }, entry('new', 'root')],
  ],
  ['whose entries form a loop', [entry('a', 'b'), entry('b', 'a')], [entry('a', 'b'), entry('b', 'a')]],
  [
    'in which a damaged line is missing',
    [entry('a'), entry('old', 'a'), entry('b', 'a'), entry('d', 'gone')],
    [entry('a'), entry('b', 'a'), entry('d', 'gone')],
  ],
])('a history %s shows its current branch', (_, history, expected) => {
  expect(selectCurrentSessionBranch(history)).toEqual(expected);
});

/**
 * A valid waiting request, used whole in one test and with another status in a refused case.
 */
const screenshot = {
  version: 1,
  requestId: 'geoshot_0123456789ab',
  sessionId: 's',
  visualizationId: 'map',
  sceneRevision: 1,
  status: 'waiting',
  createdAt: '2026-08-16T00:00:00.000Z',
  expiresAt: '2026-08-16T00:01:00.000Z',
};

test('a snapshot is reduced to its branch and its permitted members', () => {
  const clock = { hostGeneration: 'g', revision: 0 };
  const geoInteraction = { contextCount: 0, waitingScreenshotRequest: screenshot };
  const entries = [entry('root'), entry('old', 'root'), entry('new', 'root')];
  // The member "model" and the abandoned entry "old" must both be gone.
  expect(parseSessionSnapshot({ schemaVersion: 1, entries, ...clock, geoInteraction, model: 'm' }).value).toEqual({
    schemaVersion: 1,
    entries: [entry('root'), entry('new', 'root')],
    ...clock,
    geoInteraction,
  });
  // The clock and the map state may be absent.
  expect(parseSessionSnapshot({ schemaVersion: 1, entries: [] }).value).toEqual({ schemaVersion: 1, entries: [] });
});

/**
 * Both clock members share this message and its path, so a bad hostGeneration is also reported at
 * revision.
 */
const badClock =
  '[invalid_type] error at session.revision: Snapshot clock must have a generation and non-negative safe integer revision.';
const badCount =
  '[invalid_type] error at session.geoInteraction: geoInteraction.contextCount must be a non-negative integer.';

// Each change replaces members of a minimal valid snapshot. A revision of null counts as present
// and is refused, whereas a missing one is accepted.
test.each([
  [
    { schemaVersion: '1' },
    '[unknown_schema_version] error at session.schemaVersion: Unsupported schemaVersion "1"; expected 1.',
  ],
  [{ entries: {} }, '[invalid_type] error at session.entries: entries must be an array.'],
  [{ revision: -1 }, badClock],
  [{ revision: null }, badClock],
  [{ hostGeneration: '' }, badClock],
  [{ geoInteraction: null }, badCount],
  [{ geoInteraction: {} }, badCount],
  [
    { geoInteraction: { contextCount: 0, waitingScreenshotRequest: { ...screenshot, status: 'captured' } } },
    '[unsupported_value] error at screenshotRequest.status: status must be waiting.',
  ],
])('the snapshot change %j is refused', (change, expected) => {
  const { ok, diagnostics } = parseSessionSnapshot({ schemaVersion: 1, entries: [], ...change });
  expect(ok).toBe(false);
  // Comparing the whole list also proves that a change causes no second finding.
  expect(diagnostics.map(diagnosticMessage)).toEqual([expected]);
});

test('the attachment block can be removed again, but only from the end of a message', () => {
  const file = { name: 'a.csv', relativePath: 'attachments/att_1/a.csv', mimeType: 'text/csv', size: 2048 };
  // The same file is given twice so that the numbering of the second item can be checked.
  const block = buildAttachmentContext([file, file]);
  expect(block).toContain('\n2. a.csv\n   相对路径：attachments/att_1/a.csv\n   类型：text/csv\n');
  expect(buildAttachmentContext([])).toBe('');
  const photos = ['large.png', 'small.png'].map((name) => ({ ...file, name, mimeType: 'image/png' }));
  // Only the small image is in the third argument, so the large one must be marked differently.
  // The [^图]* parts tie each label to the file name before it.
  expect(buildAttachmentContext(photos, true, photos.slice(1))).toMatch(
    /large[^图]*图片：不在.*\n.*small[^图]*图片：.* 1 张/,
  );
  expect(buildAttachmentContext([{ ...file, mimeType: 'image/png' }], false)).toContain('不要用 read 读取图片附件');
  expect(stripAttachmentContext(`Look \n${block}`)).toBe('Look');
  // A line break after the block means that it no longer ends the message, so nothing is removed.
  // In the next case only the last of two blocks goes.
  expect(stripAttachmentContext(`Look${block}\n`)).toBe(`Look${block}`);
  expect(stripAttachmentContext(`Look${block}${block}`)).toBe(`Look${block}`);
});

import { expect, test } from 'vitest';
import type { ConversationIndexEntry, WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { formatRelativeTime } from './relative-time.ts';
import { sidebarGroups, sidebarRows } from './workspace-groups.ts';

const day = (date: number) => `2026-03-${String(date).padStart(2, '0')}T08:00:00.000Z`;

/**
 * Describes a conversation: its name, the day of its last message or null, whether it has messages, and the day when it
 * was created.
 */
type Line = [name: string, last: number | null, hasMessages: boolean | null, created: number];

function workspace(name: string, created: number, lines: Line[], change: object = {}): WorkspaceIndexEntry {
  const conversations = lines.map(([id, last, hasMessages, first]) => ({
    record: { id, name: id, state: 'ready', createdAt: day(first) },
    runtime: null,
    lastConversationAt: last && day(last),
    hasMessages,
  })) as ConversationIndexEntry[];
  return { id: name, name, createdAt: day(created), availability: 'ready', conversations, ...change } as never;
}

const groups = sidebarGroups([
  workspace('unreadable', 28, [['lost', null, null, 28]]),
  workspace('Roads', 1, [
    ['signal', 3, true, 1],
    ['queue', 9, true, 2],
    ['fresh', null, false, 7],
  ]),
  workspace('unused', 8, []),
  workspace('alone-1', 1, [['alone', 20, true, 1]], { kind: 'standalone' }),
]);
const shown = (query: string, hits: string[] = [], collapsed: string[] = []) =>
  sidebarRows(groups, query, new Set(hits), new Set(collapsed)).map(({ key }) => key);

test('the most recently used comes first, and whatever has no known date comes last', () => {
  expect(shown('')).toEqual([
    'Roads',
    'queue',
    'fresh',
    'signal',
    'unused',
    'unreadable',
    'lost',
    'standalone',
    'alone',
  ]);
  expect(shown('', [], ['Roads', 'standalone'])).toEqual(['Roads', 'unused', 'unreadable', 'lost', 'standalone']);
});

test.each([
  ['SIGNAL ', [], ['Roads', 'signal']],
  ['delay', ['queue', 'alone'], ['Roads', 'queue', 'standalone', 'alone']],
  ['roads', [], ['Roads']],
  ['nowhere', [], []],
])('a search for %s finds names and histories, even in collapsed groups', (query, hits, rows) => {
  expect(shown(query, hits, ['Roads', 'standalone'])).toEqual(rows);
});

test('times are written as people say them', () => {
  const now = Date.parse('2026-03-20T12:00:00Z');
  const ago = [-5_000, 30_000, 90 * 60_000, 30 * 3_600_000, 3 * 86_400_000, 10 * 86_400_000];
  const said = (language: 'zh-CN' | 'en-US') =>
    ago.map((elapsed) => formatRelativeTime(new Date(now - elapsed).toISOString(), language, now));
  expect(said('en-US')).toEqual(['now', 'now', '1 hour ago', 'yesterday', 'Tuesday', 'Mar 10']);
  expect(said('zh-CN')).toEqual(['现在', '现在', '1小时前', '昨天', '星期二', '3月10日']);
});

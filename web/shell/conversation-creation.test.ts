/*
 * Runs the creation form against a small fake page that records the selected conversations, the
 * selection count and the current notice, so each test can play the user's and the host's steps in
 * any order.
 */
import { expect, test } from 'vitest';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { i18n } from '../i18n/i18n.ts';
import { createConversationCreation } from './conversation-creation.ts';

const workspace = { id: 'w' } as WorkspaceIndexEntry;

function open() {
  const page = { selections: 0, selected: [] as string[], notice: '' };
  const creation = createConversationCreation({
    selectionCount: () => page.selections,
    select: (id) => page.selected.push(id),
    notify: (notice, isOver) => {
      page.notice = isOver ? '' : notice;
    },
  });
  return { page, creation };
}

test('a caller waiting for a confirmation learns how it ends, even if another form replaces it', async () => {
  i18n.changeLanguage('zh-CN');
  const { page, creation } = open();
  const outcome = (id: string) =>
    creation.confirm(id, workspace).then(
      () => `${id} runs`,
      (reason: Error) => `${id}: ${reason.message}`,
    );
  // Nothing is awaited yet: confirm starts waiting synchronously, so the second call already finds
  // the first one and rejects it.
  const outcomes = [outcome('first'), outcome('second')];
  creation.open();
  outcomes.push(outcome('third'));
  creation.created('third', false);
  creation.close();
  const cancelled = '已取消启动，草稿已保留。';
  expect(await Promise.all(outcomes)).toEqual([`first: ${cancelled}`, `second: ${cancelled}`, 'third runs']);
  expect(page.selected).toEqual([]);
});

test('a conversation created in the background comes into view unless the user has gone elsewhere', () => {
  const { page, creation } = open();
  for (const id of ['stayed', 'left']) {
    creation.open(workspace);
    // A second click must not create a second conversation.
    creation.open(workspace);
    // The form remembered 0 when it opened, so a count of 1 at creation means that the user has
    // moved on.
    if (id === 'left') page.selections += 1;
    creation.created(id, true);
    creation.quickCreationEnded();
  }
  expect(page).toMatchObject({ selected: ['stayed'], notice: '' });
  // Two rounds with two clicks each give 2 openings, because the second click returns early.
  expect(creation.form.get().opening).toBe(2);
});

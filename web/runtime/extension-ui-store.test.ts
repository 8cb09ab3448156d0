/*
 * Drives the store through its public calls and checks which request is current. The store doesn't
 * remember the active conversation, so each call has to name it.
 */
import { expect, test } from 'vitest';
import { ExtensionUiStore } from './extension-ui-store.ts';

test('a question shows only over its own conversation, and none gets lost', () => {
  const store = new ExtensionUiStore();
  const shown = () => store.get().current?.request.id;
  store.activated('a');
  store.requested('b', { id: 1 }, 'a');
  store.requested('b', { id: 1 }, 'a');
  expect(shown()).toBeUndefined();
  store.activated('b');
  expect(shown()).toBe(1);
  store.requested('b', { id: 2 }, 'b');
  store.activated('a');
  expect(shown()).toBeUndefined();
  store.activated('b');
  // Leaving the conversation put request 1 back at the front of the queue, [1, 2], so it returns
  // before 2.
  expect(shown()).toBe(1);
  // A message from the agent runtime itself comes before all others.
  store.requested(null, { id: 3 }, 'b');
  expect(shown()).toBe(3);
  for (const id of [3, 1, 2]) {
    expect(shown()).toBe(id);
    store.resolved(id, 'b');
  }
  expect(store.get()).toEqual({ current: null, queue: [] });
});

test('an answered question does not come back when its answer seems to have failed', () => {
  const store = new ExtensionUiStore();
  store.requested('a', { id: 1 }, 'a');
  store.resolved(1, 'a');
  store.requested('a', { id: 1 }, 'a');
  expect(store.get().current?.request.id).toBe(1);
  store.resolved(1, 'a');
  // The call before this settled the current request. This one finds nothing to settle, so it
  // records the id, and the repeated request is then ignored.
  store.resolved(1, 'a');
  store.requested('a', { id: 1 }, 'a');
  expect(store.get().current).toBeNull();
});

/*
 * Checks that a message reported live merges with the row already read from the history, and that
 * applying references again loses no entries.
 */
import { expect, test } from 'vitest';
import { GeoInteractionService } from '../geo/geo-interaction-service.ts';
import { SessionProjection } from './session-projection.ts';

// The live message has no id, so role and timestamp identify it as row b, which keeps its id and
// gains the canvas contexts.
test('every message is shown exactly once, even in the middle of a run', () => {
  const first = { role: 'user', content: 'Count', timestamp: 1 };
  const second = { role: 'user', content: 'And now?', timestamp: 2 };
  const history = [
    { type: 'message', id: 'a', parentId: null, message: first },
    { type: 'message', id: 'b', parentId: 'a', message: second },
  ];
  const projection = new SessionProjection(history, [], [], new GeoInteractionService());
  // The agent reports a row after writing it, and later rows haven't been read yet.
  projection.appendMessage({ ...second, canvasContextIds: ['c'] });
  // Its parent isn't among the entries, so this row can't be linked back to a and b.
  projection.append({ type: 'custom', id: 'e', parentId: 'd' });
  projection.setMessageRefs([]);
  expect(projection.entries).toMatchObject([
    { id: 'a', message: first },
    { id: 'b', message: { ...second, canvasContextIds: ['c'] } },
    { id: 'e' },
  ]);
});

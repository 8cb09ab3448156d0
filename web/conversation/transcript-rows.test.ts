/*
 * Runs transcript entries through collectToolCalls, transcriptRows and groupTranscriptRows, and
 * compares the resulting rows as short lines of text. The calls must be collected first, because
 * their rows are looked up by entry. Other tests check how the state of running calls is merged
 * with the transcript, and how the start and duration of a group follow from its thoughts and the
 * prompt.
 */
import { expect, test } from 'vitest';
import { ToolExecutions } from '../runtime/tool-execution-store.ts';
import type { TranscriptEntry, TranscriptMessage } from '../runtime/transcript.ts';
import { executionTiming, type ThreadActivity } from './execution-timing.ts';
import { collectToolCalls } from './tool-calls.ts';
import { groupTranscriptRows, transcriptRows } from './transcript-rows.ts';

const text = (content: string) => ({ type: 'text', text: content });
const call = (id: string) => ({ type: 'toolCall', id, name: 'bash', arguments: { command: id } });

function entriesOf(...messages: TranscriptMessage[]): TranscriptEntry[] {
  return messages.map((message) => ({ type: 'message', message }));
}

/**
 * Describes the thread with a line for each row: the speaker, or a group's activities with the time when it started.
 */
function thread(entries: TranscriptEntry[], executions?: ToolExecutions): string[] {
  const calls = collectToolCalls(entries, executions);
  const { rows } = groupTranscriptRows(transcriptRows(entries, calls, new Map()));
  return rows.map((row) =>
    row.kind === 'message'
      ? `${row.message.role}${row.unconfirmedTool ? ' (unconfirmed)' : ''}`
      : `${row.activities.map(({ id, tool }) => `${id} ${tool?.status ?? ''}`.trim()).join(', ')} from ${row.startedAt}`,
  );
}

test('activities are grouped between messages, and only the first group after a prompt counts from the prompt', () => {
  const entries = entriesOf(
    { role: 'user', content: 'Why?', timestamp: 7 },
    { role: 'assistant', content: [{ type: 'thinking', thinking: 'Hm.' }, call('a')] },
    { role: 'toolResult', toolCallId: 'a', content: [text('ok')] },
    { role: 'assistant', content: [text('Wait.'), call('b'), call('c')] },
    { role: 'toolResult', toolCallId: 'b', isError: true },
    { role: 'toolResult', toolCallId: 'lost', toolName: 'read' },
  );
  // The first assistant entry has no visible text, so its thought and call a form one group, timed
  // from the prompt at 7. 'Wait.' closes that group, and since it isn't the user's, the next has
  // no start. Call c has no result and counts as running; the result 'lost' has no call, yet gets
  // an activity.
  expect(thread(entries)).toEqual([
    'user',
    'thinking-1, tool-a completed from 7',
    'assistant',
    'tool-b error, tool-c running, tool-lost completed from null',
  ]);
});

test('after a tool call with an unknown outcome, no answer of the turn offers a retry', () => {
  const details = { kind: 'brelk-cad-error', error: { code: 'cad_result_unknown' } };
  const entries = entriesOf(
    { role: 'user', content: 'Draw' },
    { role: 'assistant', content: [call('a')] },
    { role: 'toolResult', toolCallId: 'a', isError: true, details },
    { role: 'assistant', content: [text('It failed.')] },
    { role: 'user', content: 'Again' },
    { role: 'assistant', content: [text('Fine.')] },
  );
  // The second prompt clears the mark, so just the answer before it is unconfirmed. The groups are
  // filtered out because their lines start with 'tool'.
  expect(thread(entries).filter((row) => !row.startsWith('tool'))).toEqual([
    'user',
    'assistant (unconfirmed)',
    'user',
    'assistant',
  ]);
});

test('the page knows more about a tool call than the transcript until its result has arrived', () => {
  const execution = { toolCallId: 'a', status: 'running', partialResult: 'so far', startedAt: 3 } as const;
  const [entry] = entriesOf({ role: 'assistant', content: [call('a')] });
  // Call a also stands in the entry, so its name comes from there and its state from the
  // execution. Call b has no entry and therefore lands in liveOnly, without a name.
  const executions = new ToolExecutions().with(execution).with({ toolCallId: 'b', status: 'preparing' });
  const { byEntry, liveOnly } = collectToolCalls(entry ? [entry] : [], executions);
  expect(entry && byEntry.get(entry)).toMatchObject([{ name: 'bash', status: 'running', result: 'so far' }]);
  expect(liveOnly).toMatchObject([{ id: 'b', name: '' }]);
});

function thought(startedAt: number | null, durationMs: number | null, active = false): ThreadActivity {
  return { id: 't', thinking: { text: '', active, startedAt, durationMs } };
}

// Each row gives the activities, whether the run goes on, the time of the prompt, and the expected
// start and duration. In the third, the thoughts end at 15 and 32; counted from the prompt at 4,
// the group lasts 28.
test.each([
  ['one activity of known length', [thought(null, 5)], false, null, [null, 5]],
  ['one activity without a known start', [thought(1, 5), thought(null, 2)], false, null, [null, null]],
  ['from the prompt to the latest end', [thought(10, 5), thought(12, 20)], false, 4, [4, 28]],
  ['still at work, counting from the prompt', [thought(10, null, true)], true, 4, [4, null]],
  ['still at work, with no prompt before it', [thought(10, 3), thought(13, null, true)], true, null, [10, null]],
  ['an active thought of a run that has ended', [thought(10, null, true)], false, null, [null, null]],
])('time of a group: %s', (_, activities, running, start, [startedAt, durationMs]) => {
  expect(executionTiming(activities, running, false, start)).toMatchObject({ startedAt, durationMs });
});

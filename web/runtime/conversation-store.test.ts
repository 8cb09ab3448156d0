/*
 * Takes a fresh `ConversationStore` through the calls of a run and compares the transcript that
 * results. The order of calls matters in each test: a final message after its stream, a stream
 * that ends without one, a prompt before or after its message, and a history that loads in two
 * steps.
 */
import { expect, test } from 'vitest';
import { ConversationStore } from './conversation-store.ts';
import type { ContentPart, TranscriptMessage } from './transcript.ts';

const call: ContentPart = { type: 'toolCall', id: 'call_1', name: 'bash', arguments: {} };
const text = (value: string): ContentPart => ({ type: 'text', text: value });

function transcript(store: ConversationStore) {
  return store.find('c')?.snapshotEntries.map(({ message }) => message);
}

// "one" is shorter than the 8 characters streamed, so the streamed text replaces it. "one " and
// "two" together match the 7 streamed characters, so both parts stay where they are. Without any
// text part, the streamed text goes in front of the call.
test.each<{ name: string; streamed: string; final: ContentPart[]; kept: ContentPart[] }>([
  {
    name: 'says less than was streamed',
    streamed: 'one two ',
    final: [text('one'), call],
    kept: [text('one two '), call],
  },
  {
    name: 'comes in pieces',
    streamed: 'one two',
    final: [text('one '), call, text('two')],
    kept: [text('one '), call, text('two')],
  },
  { name: 'has lost its text', streamed: 'one', final: [call], kept: [text('one'), call] },
])('an answer whose message $name keeps its text and its tool calls', ({ streamed, final, kept }) => {
  const store = new ConversationStore();
  store.streamStarted('c', 'run');
  store.messageStarted('c', { role: 'assistant' });
  store.streamDelta('c', 'text', streamed);
  const message = { role: 'assistant', timestamp: 1, responseId: 'r', content: final };
  store.streamCompleted('c', message);
  // The same message arrives again as a stored entry, and must neither add a second answer nor
  // bring back the shorter text.
  store.appendEntry('c', { id: 'e', type: 'message', message });
  store.streamEnded('c');
  expect(transcript(store)).toEqual([{ ...message, content: kept }]);
});

test('an answer that broke off stays, even when an earlier one has the same text', () => {
  const store = new ConversationStore();
  store.hydrate('c', { entries: [{ message: { role: 'assistant', content: 'Yes. I will.', timestamp: 1 } }] });
  store.messageStarted('c', { role: 'user', content: 'Again?', timestamp: 2 });
  store.streamDelta('c', 'text', 'Yes.');
  store.streamEnded('c');
  expect(transcript(store)?.at(-1)).toMatchObject({ role: 'assistant', content: [text('Yes.')] });
});

test('a prompt shows once, with its files, whether its message or the answer to its request arrives first', () => {
  const prompt = { message: 'Look', attachmentIds: ['a'] };
  const seen = (timestamp: number): TranscriptMessage => ({ role: 'user', content: 'Look', timestamp });
  const withFile = (timestamp: number) => ({ ...seen(timestamp), attachmentIds: ['a'] });
  const store = new ConversationStore();

  store.messageStarted('c', seen(1));
  store.promptSent('c', prompt, 0);
  expect([store.find('c')?.live.optimisticPrompt, transcript(store)]).toEqual([null, [withFile(1)]]);

  const earlier = store.countUserMessages('c', 'Look');
  // One such message is already there, so `earlier` is 1 and the store looks for a second. There
  // is none yet, so the prompt is shown provisionally.
  store.promptSent('c', prompt, earlier);
  expect(store.find('c')?.live.optimisticPrompt).toEqual(prompt);
  store.messageStarted('c', seen(2));
  expect([store.find('c')?.live.optimisticPrompt, transcript(store)]).toEqual([null, [withFile(1), withFile(2)]]);
});

test('a prompt sent before the rest of a long history has loaded is not mistaken for an older one', () => {
  const said = (timestamp: number) => ({ message: { role: 'user', content: 'Look', timestamp } });
  const store = new ConversationStore();
  store.hydrate('c', { entries: [said(3)], earlierEntries: 2 });
  const earlier = store.countUserMessages('c', 'Look');
  // The first load put its entry at place 2, behind two placeholders, and that start is kept now.
  // Counting from place 0 would take the message with timestamp 2 for the new prompt.
  store.hydrate('c', { entries: [said(1), said(2), said(3)] });
  store.promptSent('c', { message: 'Look' }, earlier);
  expect(store.find('c')?.live.optimisticPrompt).toEqual({ message: 'Look' });
});

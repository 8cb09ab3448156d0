/*
 * Checks that an answer's thinking survives only while the opening and the messages before it give
 * the same hash as the one stored in that answer.
 */
import { expect, it } from 'vitest';
import type { Message } from './messages.ts';
import { returnThinking } from './returned-thinking.ts';

const limits = { contextWindow: 1, maxTokens: 1, reasoning: true, input: [] };
const model = { provider: 'p', id: 'm', name: 'm', api: 'a', baseUrl: '', ...limits };
const question: Message = { role: 'user', content: 'Which line?', timestamp: 1 };

function contextOf(messages: Message[], opening: string) {
  const rows = messages.map((message) => ({ id: undefined, message, tokens: undefined }));
  return returnThinking(rows, { model, isShort: false, forgottenRows: new Set(), opening });
}

// The second case changes the hash's starting value, the third the question's content. Either is
// enough to lose the thinking.
it.each([
  ['what it was asked with', 'tools', question, true],
  ['other tools', 'more tools', question, false],
  ['another message', 'tools', { ...question, content: 'Shorter' }, false],
])('returns its thinking to a model that ties it to what came before, after %s: %#', (...row) => {
  const [, opening, asked, goesBack] = row;
  // Without the tool call, the thinking would be dropped even when the hashes match.
  const answer: Message = {
    role: 'assistant',
    content: [
      { type: 'thinking', thinking: 'Hm.', signature: 'sealed' },
      { type: 'toolCall', id: 'c', name: 'read', arguments: {} },
    ],
    provider: 'p',
    model: 'm',
    responseId: 'r',
    askedWith: contextOf([question], 'tools').askedWith ?? '',
    timestamp: 2,
  };
  // Only the thinking's signature contains this word, so finding it shows that the part was kept.
  expect(JSON.stringify(contextOf([asked, answer], opening).rows).includes('sealed')).toBe(goesBack);
});

/*
 * Runs the planning and the writing of a summary together, against a model that is a mere
 * function. `summaryOf` wraps bare messages as history entries and returns both the transcript
 * that the model was sent and the summary that came out, so that a test can check either side.
 * What is kept or cut depends on the message lengths in proportion to `WINDOW`.
 */
import { expect, it } from 'vitest';
import type { HistoryEntry } from '../contracts/extension.ts';
import { planCompaction, summarise } from './compaction.ts';
import type { UsableModel } from './model-catalogue.ts';
import type { ModelRequest, WireProtocol } from './wire/protocol.ts';

const WINDOW = 16_000;

/** Asks a model that answers with these words for a summary. */
async function summaryOf(messages: object[], words: string) {
  // Each entry needs an id, because a plan is made only if the first kept row has one.
  const entries = messages.map(
    (message, index) => ({ type: 'message', id: `${index}`, message }) as unknown as HistoryEntry,
  );
  let transcript = '';
  const ask: WireProtocol['ask'] = async ({ messages: [sent] }: ModelRequest, answer) => {
    transcript = String(sent?.content);
    // A thought comes before the words, so a summary that contained it would fail the exact
    // comparison below.
    answer.thinking('What was that?', {});
    answer.text(words);
    return { stopReason: 'stop', usage: undefined };
  };
  const plan = planCompaction(entries, { contextWindow: WINDOW, overhead: 2_000, resultRoom: 12_000 });
  if (!plan) throw new Error('There is nothing to summarise');
  const model = { record: { contextWindow: WINDOW }, protocol: { ask } } as unknown as UsableModel;
  const summary = await summarise(plan, model, false, new AbortController().signal);
  return { transcript, summary };
}

const user = (content: string) => ({ role: 'user', content });
const agent = (...content: object[]) => ({ role: 'assistant', content });
/**
 * The sentence has 34 characters and `repeat` rounds down, so `prose(9_000)` is 264 sentences or
 * 8,976 characters.
 */
const prose = (length: number) => 'Cars must not stand on crossings. '.repeat(length / 34);

it('has every message summarised, and of a file exactly what the agent was sent', async () => {
  const lines = [prose(9_000), '§ 7 forbids it.', prose(30_000), '§ 9 allows it.'];
  const { transcript, summary } = await summaryOf(
    [
      user('No figures on fines.'),
      agent({ type: 'text', text: 'Noted.' }),
      user(`${prose(60_000)} That was our report.`),
      agent({ type: 'toolCall', id: 'a', name: 'read', arguments: { path: 'law.md' } }),
      { role: 'toolResult', toolCallId: 'a', toolName: 'read', content: [{ type: 'text', text: lines.join('\n') }] },
      agent({ type: 'text', text: prose(20_000) }),
      user('Go on.'),
    ],
    'A summary.',
  );
  expect(transcript).toMatch(/^User: No figures on fines\.\n\nAgent: Noted\.\n\nUser: Cars.*left out.*our report/);
  expect(transcript).toContain('Continue with offset 3.');
  expect(transcript).not.toContain('§ 9');
  // The room is at most 16,000 × 0.67 / 0.2 = 53,600 characters. Names and omission marks come on
  // top of it, hence the wider limit.
  expect(transcript.length).toBeLessThan(WINDOW * 4);
  expect(summary).toBe('A summary.');
});

it('leaves nothing out for the sake of a new result that no server has counted yet', async () => {
  const read = (id: string) => agent({ type: 'toolCall', id, name: 'read', arguments: { path: 'law.md' } });
  const result = (toolCallId: string) => ({
    role: 'toolResult',
    toolCallId,
    content: [{ type: 'text', text: prose(12_000) }],
  });
  // The counted 11,000 tokens less the overhead of 2,000 are spread over about 38,000 characters,
  // some 0.24 for each. That gives a room of about 45,000, enough for the question and the first
  // result.
  const { transcript } = await summaryOf(
    [user(prose(26_000)), read('a'), result('a'), { ...read('b'), usage: { total: 11_000 } }, result('b')],
    'A summary.',
  );
  expect(transcript).not.toContain('left out');
});

it('takes a short transcript for the summary that a model has not written', async () => {
  const talk = Array.from({ length: 9 }, (_, index) => [user(`Rule ${index}. ${prose(3_000)}`), agent()]);
  const { summary } = await summaryOf([...talk.flat(), user(prose(20_000))], '');
  // The nine messages share 4,800 characters, and shortening keeps the beginning of a text, where
  // the rule's number stands.
  expect(summary.match(/Rule \d/g)).toHaveLength(9);
  expect(summary.length).toBeLessThan(WINDOW * 0.4);
});

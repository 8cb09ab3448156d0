/*
 * Streams one long answer through an agent and reports how many updates leave the process, how
 * much output they make and whether any text was lost. A second measurement finds the delay until
 * the first words appear, next to that of a bare client. Both use the same agent and server, and a
 * short first run keeps the start of the process out of the figures.
 */
import { endAgents, messagesOf, startAgent } from '../agent-runtime/agent-process.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { median } from '../support/median.ts';

/**
 * Measures a long answer in many small pieces. Each update repeats the message so far, so there must be few of them,
 * but nobody should have to wait for the first one.
 */

const TEXT_LENGTH = 100_000;
/**
 * The text is cut into pieces of 100,000 / 20,000 = 5 characters, so at 1,000 pieces a second the
 * answer takes about 20 seconds.
 */
const PIECES = 20_000;
const PIECES_PER_SECOND = 1_000;
const FIRST_WORDS = 9;

export default async function measure() {
  // Builds 10,000 words of 10 characters, each with its own number, so a missing or misplaced
  // piece changes the text.
  const text = Array.from({ length: TEXT_LENGTH / 10 }, (_, index) => `${index} `.padStart(10, '.')).join('');
  const pieceLength = TEXT_LENGTH / PIECES;
  const server = await startModelServer([{ text: 'Warm.' }, { text, pieceLength, piecesPerSecond: PIECES_PER_SECOND }]);
  try {
    const agent = startAgent({ baseUrl: server.baseUrl });
    await agent.run('Warm up');
    const startedAt = performance.now();
    const lines = await agent.run('Write');
    const seconds = (performance.now() - startedAt) / 1_000;
    const updates = lines.filter(({ type }) => type === 'message_update');
    const deltas = updates.map((line) => (line.assistantMessageEvent as { delta: string }).delta).join('');
    const stored = messagesOf(agent.history()).at(-1)?.content[0];
    // The text must arrive whole in two places: in the joined updates and in the stored history. A
    // difference in either one counts as a loss.
    const lost = deltas === text && typeof stored === 'object' && stored.text === text ? 0 : 1;
    const bytes = updates.reduce((sum, line) => sum + JSON.stringify(line).length, 0);
    const firstWords = await waitForFirstWords(server, agent);
    // The baselines assume one update for each piece. Since an update repeats the text so far, it
    // holds half of the text on average, which gives 20,000 × 100,000 / 2 characters.
    return [
      {
        name: 'updates that leave the process',
        value: updates.length / seconds,
        unit: '/s',
        baseline: PIECES / seconds,
      },
      { name: 'answers that lost a piece', value: lost, unit: '' },
      {
        name: 'output',
        value: bytes / seconds / 1_000,
        unit: 'KB/s',
        baseline: (PIECES * TEXT_LENGTH) / 2 / seconds / 1_000,
      },
      { name: 'from the request to the first words', ...firstWords, unit: 'ms' },
    ];
  } finally {
    endAgents();
    await server.close();
  }
}

/**
 * Measured from the moment when the server begins to answer. The baseline is a client that reads the same bytes and
 * does nothing else.
 */
async function waitForFirstWords(server: ModelServer, agent: ReturnType<typeof startAgent>) {
  let askedAt = 0;
  server.play(() => {
    // Runs for the agent's request and for the plain one, so each wait starts from its own
    // request.
    askedAt = performance.now();
    return { text: 'One two three', pieceLength: 4, piecesPerSecond: 10 };
  });
  const waits = { value: [] as number[], baseline: [] as number[] };
  for (let run = 0; run < FIRST_WORDS; run += 1) {
    // Taken before the run, so that updates of earlier rounds are not mistaken for the first
    // words.
    const start = agent.lines.length;
    const end = agent.run('Count');
    await agent.line('first words', ({ type }) => type === 'message_update', start);
    waits.value.push(performance.now() - askedAt);
    // The agent's answer has to end first. Otherwise the two streams would overlap and disturb
    // each other's times.
    await end;

    const body = JSON.stringify({ model: 'scripted', stream: true, messages: [{ role: 'user', content: 'Count' }] });
    const answer = await fetch(`${server.baseUrl}/chat/completions`, { method: 'POST', body });
    const reader = answer.body?.getReader();
    await reader?.read();
    waits.baseline.push(performance.now() - askedAt);
    await reader?.cancel();
  }
  return { value: median(waits.value), baseline: median(waits.baseline) };
}

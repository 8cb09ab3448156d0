import { endAgents, messagesOf, startAgent } from '../agent-runtime/agent-process.ts';
import { startModelServer } from '../model-server/model-server.ts';

/** A long answer in many small pieces: each update repeats the message so far, so there must be few of them. */

const TEXT_LENGTH = 100_000;
const PIECES = 20_000;
const PIECES_PER_SECOND = 1_000;

export default async function measure() {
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
    const lost = deltas === text && typeof stored === 'object' && stored.text === text ? 0 : 1;
    const bytes = updates.reduce((sum, line) => sum + JSON.stringify(line).length, 0);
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
    ];
  } finally {
    endAgents();
    await server.close();
  }
}

import { expect, test } from 'vitest';
import { startModelServer } from '../model-server/model-server.ts';
import { openConversation, spoken, succeed, useModel } from '../support/conversations.ts';
import { startHost } from '../support/host.ts';

test('an answer streams to every window, and is still there after the host was killed', async () => {
  const server = await startModelServer([{ text: 'Two thousand vehicles an hour.', pieceLength: 4 }]);
  const host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();

  const talk = await openConversation(host);
  expect(await talk.say('How many?')).toMatchObject({ success: true, delivery: 'accepted' });
  await talk.settled();
  const updates = talk.events().filter(({ type }) => type === 'message_update');
  expect(updates.length).toBeGreaterThan(3);
  const expected = ['user: How many?', 'assistant: Two thousand vehicles an hour.'];
  expect(spoken(await talk.snapshot())).toEqual(expected);

  host.process.kill('SIGKILL');
  await host.ended();
  const restarted = await startHost({ home: host.home });
  await restarted.isReady();
  expect(spoken(await succeed(restarted, 'GET', `${talk.path}/snapshot`))).toEqual(expected);
  await server.close();
});

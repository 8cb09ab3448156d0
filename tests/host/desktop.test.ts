/*
 * Starts the host as the desktop shell would and plays the shell's part, exchanging messages with
 * the process beside the usual HTTP requests. The tests cover the address it listens on, its
 * orderly stop, the printing of reports by the shell, and an update that has to wait for running
 * work. The message channel carries requests in both directions, so answers are told apart by
 * their `id`.
 */
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { startModelServer } from '../model-server/model-server.ts';
import { openConversation, spoken, useModel } from '../support/conversations.ts';
import { eventually, startHost } from '../support/host.ts';

test('under the desktop shell it listens on loopback only, and stops when the shell says so', async () => {
  // Asks for every network interface and port 80. Under the shell, neither wish may be granted.
  const host = await startHost({ isDesktop: true, parameters: ['--host', '0.0.0.0', '--port', '80'] });
  expect(host.output()).toContain(`"port":${host.port},"host":"127.0.0.1"`);
  expect(host.port).not.toBe(80);
  host.process.send({ type: 'orbanquel-agent-host-stop' });
  expect(await host.ended()).toBe(0);
  expect(host.log()).toContainEqual(expect.objectContaining({ event: 'host_shutdown', signal: 'desktop_stop' }));
});

test("under the desktop shell it lets the shell print reports, and doesn't confuse the answers", async () => {
  const host = await startHost({ isDesktop: true });
  await host.isReady();
  const requests: Record<string, string>[] = [];
  host.process.on('message', (request: Record<string, string>) => {
    requests.push(request);
    // Nothing is answered until both requests are there, otherwise they couldn't be answered in
    // reverse order.
    if (requests.length < 2) return;
    // The later request is answered first.
    for (const { id, title } of requests.reverse()) {
      const data = Buffer.from(`PDF of ${title}`).toString('base64');
      // Both answers carry `data` and `error`, so the host has to go by `ok`.
      host.process.send({ type: 'orbanquel-pdf-response', id, ok: title !== 'refused', data, error: 'no printer' });
    }
  });
  const print = (title: string) =>
    host.request('/api/reports/pdf', { method: 'POST', body: { title, html: '<p>text</p>' } });
  const answers = await Promise.all([print('a'), print('refused')]);
  expect(await Promise.all(answers.map((answer) => answer.text()))).toEqual(['PDF of a', '{"error":"no printer"}']);
  expect(requests[0]).toMatchObject({ type: 'orbanquel-pdf-request', html: expect.stringContaining('<p>text</p>') });
});

test('an update waits until all work is done, and the conversation continues after it', async () => {
  const server = await startModelServer([
    { toolCalls: [{ name: 'bash', arguments: { command: 'sleep 600 &' } }] },
    { text: 'One moment.', pieceLength: 2, piecesPerSecond: 0.01 },
    { text: 'Here.' },
  ]);
  const host = await startHost({ isDesktop: true });
  useModel(host, server.baseUrl);
  await host.isReady();
  // Takes the next message as the answer without comparing ids, so calls must be awaited one after
  // another.
  const ask = async (message: object) => {
    host.process.send(message);
    const [answer] = await once(host.process, 'message');
    return answer;
  };
  const stopForUpdate = (id: string, stopCurrent = false) => ask({ type: 'orbanquel-update-stop', id, stopCurrent });
  const running = async () => (await ask({ type: 'orbanquel-running-work', id: 'w' })).work;
  const talk = await openConversation(host);
  await talk.say('Wait');
  expect(await stopForUpdate('a')).toMatchObject({ id: 'a', ok: false, code: 'host_busy' });
  expect(await running()).toMatchObject([{ conversationId: talk.id, isBusy: true }]);
  await eventually('the answer', () => server.requests.length > 1);
  server.hurry();
  await talk.settled();
  // The agent still needs a moment to finish.
  const left = await eventually('only a program is left', async () => {
    const { work } = await stopForUpdate('b');
    return work?.[0].isBusy === false && work;
  });
  expect(left).toMatchObject([{ conversationId: talk.id, commands: ['sleep 600'] }]);
  await eventually('the stop', async () => (await stopForUpdate('c', true)).ok);
  expect(await host.ended()).toBe(0);

  // Works on the same home without registering the model again, so both the configuration and the
  // conversation must have survived. The third scripted reply is left for this host.
  const updated = await startHost({ home: host.home });
  await updated.isReady();
  const again = await openConversation(updated, talk);
  await again.say('Still there?');
  await again.settled();
  expect(spoken(await again.snapshot()).at(-1)).toBe('assistant: Here.');
  await server.close();
});

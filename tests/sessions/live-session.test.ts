import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { acquireAttachmentLease } from '../../host/sessions/attachment-index.ts';
import type { PiRpcSession } from '../../host/sessions/pi-rpc-session.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { eventually } from '../support/host.ts';
import { createSessions, record } from '../support/sessions.ts';

let server: ModelServer;
let live: Awaited<ReturnType<typeof createSessions>>;
beforeAll(async () => {
  server = await startModelServer([]);
  live = await createSessions({ baseUrl: server.baseUrl, models: ['scripted', 'second'] });
});
afterAll(async () => {
  await live.close();
  await server.close();
});

/** Waits until the session's run is over, together with its consequences. */
async function settled(session: PiRpcSession): Promise<void> {
  await eventually('the run is over', () => live.eventsOf(session).some(({ type }) => type === 'agent_settled'));
  await eventually('its figures are there', () => session.transport.pendingCount === 0);
}

const messagesOf = (entries: readonly JsonRecord[]) =>
  entries.flatMap<JsonRecord>(({ message }) => asRecord(message) ?? []);
const closeOf = (session: PiRpcSession) =>
  live.frames.find(({ type, sessionId }) => type === 'live_session_closed' && sessionId === session.id);

describe('a run', () => {
  it('looks the same to a client that joins in the middle, to one that was there, and after the history is read again', async () => {
    server.play([
      {
        reasoning: 'Which street?',
        text: 'I count.',
        toolCalls: [
          { name: 'bash', arguments: { command: 'until [ -e seen ]; do sleep 0.1; done; sleep 0.3; echo 41' } },
        ],
      },
      { text: 'Forty-one cars.' },
    ]);
    const { conversation, directory } = await live.create();
    const session = await live.runtime.activate(conversation.id);
    await session.send({ type: 'prompt', message: 'Count them' });
    await eventually('the tool runs', () => session.activeTools.size === 1);
    const joined = session.snapshot();
    expect(joined).toMatchObject({ isStreaming: true, activeToolEvents: [{ type: 'tool_execution_start' }] });
    expect(messagesOf(joined.entries).map(({ role }) => role)).toEqual(['user', 'assistant']);

    writeFileSync(join(directory, 'seen'), '');
    await settled(session);
    const heard = live.eventsOf(session).flatMap(({ type, message }) => (type === 'message_end' ? [message] : []));
    const shown = messagesOf(session.snapshot().entries);
    expect(shown).toEqual(heard.map((message) => JSON.parse(JSON.stringify(message))));
    expect(shown[1]?.content).toMatchObject([{ type: 'thinking', durationMs: expect.any(Number) }, {}, {}]);
    expect(shown[2]?.durationMs).toBeGreaterThan(250);

    await live.runtime.close(conversation.id);
    const closed = await live.runtime.snapshot(conversation.id);
    expect(messagesOf(closed.snapshot.entries)).toEqual(shown);
  });

  it('keeps what was attached to a message, even if that can only be recorded later', async () => {
    const command = 'until [ -e free ]; do sleep 0.1; done';
    server.play([{ toolCalls: [{ name: 'bash', arguments: { command } }] }, { text: 'Yes.' }]);
    const { conversation, directory } = await live.create();
    const session = await live.runtime.activate(conversation.id);
    const attached = { attachmentIds: ['att_000000000000'], geoContextIds: [], canvasContextIds: [] };
    const release = acquireAttachmentLease(directory);
    session.registerPendingMessage({ commandId: 'c', text: 'Look', ...attached });
    await session.send({ type: 'prompt', message: 'Look' });
    await eventually('the tool runs', () => session.activeTools.size === 1);
    release();
    writeFileSync(join(directory, 'free'), '');
    await settled(session);
    await live.runtime.close(conversation.id);
    const { snapshot } = await live.runtime.snapshot(conversation.id);
    expect(messagesOf(snapshot.entries)[0]).toMatchObject({ attachmentIds: attached.attachmentIds });
  });

  it.runIf(process.platform === 'linux')(
    'has instructions of any length, which no other account can read',
    async () => {
      server.play([{ text: 'Yes.' }]);
      const { conversation } = await live.create(`Private: ${'x'.repeat(300_000)}`);
      const session = await live.runtime.activate(conversation.id);
      expect(readFileSync(`/proc/${session.pid}/cmdline`, 'utf8')).toMatch(/main\.js(?!.*(Private|You work in))/s);
      await session.send({ type: 'prompt', message: 'Hello' });
      await settled(session);
      expect(server.requests.at(-1)?.messages[0]?.content).toMatch(/You work in .*Private: x{300000}/s);
    },
  );

  it("keeps the name of its conversation and the user's choices for the next time", async () => {
    server.play([{ text: 'Yes.' }]);
    const { conversation, file } = await live.create();
    const session = await live.runtime.activate(conversation.id);
    await session.send({ type: 'set_model', provider: 'test', modelId: 'second' });
    const refused = await session.send({ type: 'set_model', provider: 'test', modelId: 'unknown' });
    expect([refused.success, session.model?.id]).toEqual([false, 'second']);
    await session.send({ type: 'prompt', message: 'Ready?' });
    await settled(session);
    await eventually('the name is written', () => session.pendingSessionNamePersistence === undefined);
    expect(readFileSync(file, 'utf8')).toContain(`"type":"session_info"`);

    await live.runtime.close(conversation.id);
    const next = await live.runtime.activate(conversation.id);
    expect(next.model?.id).toBe('second');
  });

  it('leaves its conversation ready to be closed as soon as it has ended', async () => {
    server.play([{ text: 'Done.' }]);
    const session = await live.open();
    const closed = new Promise((resolve) => {
      record(live.manager, (frame) => {
        const { sessionId, event } = JSON.parse(frame.toString());
        if (sessionId !== session.id || event?.type !== 'agent_settled') return;
        resolve(live.runtime.close(session.conversationId));
      });
    });
    await session.send({ type: 'prompt', message: 'Go' });
    await expect(closed).resolves.toEqual({ closed: true });
  });
});

describe('an agent that ends badly', () => {
  it('closes its session if it is killed, and the conversation opens again with an incomplete row in its history', async () => {
    const bash = (command: string) => ({ toolCalls: [{ name: 'bash', arguments: { command } }] });
    server.play([bash('sleep 601 &'), { text: 'One.' }, bash('sleep 600')]);
    const { conversation, file } = await live.create();
    const session = await live.runtime.activate(conversation.id);
    await session.send({ type: 'prompt', message: 'First' });
    await settled(session);
    await session.send({ type: 'prompt', message: 'Second' });
    await eventually('the tool runs', () => session.activeTools.size === 1);
    process.kill(session.pid ?? 0, 'SIGSTOP');
    const command = session.send({ type: 'get_state' });
    process.kill(session.pid ?? 0, 'SIGKILL');
    await expect(command).rejects.toMatchObject({ message: 'Pi process exited (SIGKILL)', delivery: 'unknown' });
    await eventually('the session is closed', () => closeOf(session));
    expect(closeOf(session)).toMatchObject({ reason: 'process_exit:SIGKILL', endedCommands: ['sleep 601'] });

    appendFileSync(file, '{"type":"message","id":"torn","mess');
    const next = await live.runtime.activate(conversation.id);
    const roles = messagesOf(next.entries).map(({ role }) => role);
    const first = ['user', 'assistant', 'toolResult', 'assistant'];
    expect(roles).toEqual([...first, 'user', 'assistant', 'toolResult']);
    expect(readFileSync(file, 'utf8')).not.toContain('torn');
  });

  it('may have received a command that it never answered, and its late answer still counts', async () => {
    server.play([{ text: 'Here.' }]);
    const { conversation, file } = await live.create();
    const session = await live.runtime.activate(conversation.id);
    process.kill(session.pid ?? 0, 'SIGSTOP');
    const late: unknown[] = [];
    const pending = {
      commandId: 'c1',
      text: 'Are you there?',
      attachmentIds: [],
      geoContextIds: [],
      canvasContextIds: [],
    };
    session.registerPendingMessage(pending);
    const prompt = { type: 'prompt', id: 'c1', message: 'Are you there?' };
    const options = { timeoutMs: 50, onLateResponse: (response: unknown) => late.push(response) };
    const first = session.send(prompt, options);
    await expect(session.send(prompt)).rejects.toThrow('already waiting');
    await expect(first).rejects.toMatchObject({ message: 'RPC command timed out: prompt', delivery: 'unknown' });
    expect(session.pendingMessages).toHaveLength(1);
    process.kill(session.pid ?? 0, 'SIGCONT');
    await settled(session);
    expect(late).toMatchObject([{ success: true }]);
    expect(session.pendingMessages).toEqual([]);
    expect(readFileSync(file, 'utf8').split('Are you there?')).toHaveLength(2);
  });

  const answering = `
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, type: command } = JSON.parse(line);
      const data = { isStreaming: false, isCompacting: false, pendingMessageCount: 0 };
      console.log(JSON.stringify({ type: 'response', id, command, success: true, data }));
      if (command === 'prompt') misbehave();
    });`;
  it.each([
    ['names another history', `console.log('{"type":"turn_start","sessionFile":"/tmp/other.jsonl"}')`],
    ['never ends its line', `process.stdout.write('x'.repeat(17 * 1024 * 1024))`],
  ])('is stopped when it %s', async (_, misbehaviour) => {
    const faulty = await createSessions({ agentScript: `${answering} function misbehave() { ${misbehaviour} }` });
    const session = await faulty.open();
    await session.send({ type: 'prompt', message: 'Go' });
    await eventually('the session is closed', () => faulty.manager.sessions.size === 0);
    expect(faulty.eventsOf(session).map(({ type }) => type)).toEqual(['response', 'response']);
    await faulty.close();
  });

  it("passes over everything that isn't JSON or has no meaning", async () => {
    const noise = ['not JSON', '[]', 'null', '', '{"type":"message_end","message":7}', '{"type":"queue_update"}'];
    const faulty = await createSessions({
      agentScript: `${answering} function misbehave() { console.log(${JSON.stringify(noise.join('\n'))}); }`,
    });
    const session = await faulty.open();
    await session.send({ type: 'prompt', message: 'Go' });
    const types = () => faulty.eventsOf(session).map(({ type }) => type);
    await eventually('the last line', () => types().includes('queue_update'));
    expect(types()).toEqual(['response', 'response', 'message_end', 'queue_update']);
    await faulty.close();
  });

  it("says why it didn't start, and releases its workspace", async () => {
    const faulty = await createSessions({ agentScript: 'process.exit(3)' });
    const { conversation } = await faulty.create();
    for (const _ of [1, 2]) {
      // On a busy machine, it ends only after the time that counts as its start.
      await expect(faulty.runtime.activate(conversation.id)).rejects.toThrow(/^Pi .*process exited.* \(3\)$/);
    }
    await faulty.close();
  });
});

it('creates no history for a conversation that was only viewed', async () => {
  const { conversation, file } = await live.create();
  await live.runtime.activate(conversation.id);
  await live.runtime.close(conversation.id);
  expect(existsSync(file)).toBe(false);
});

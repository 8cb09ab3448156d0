/*
 * Activates conversations with small Node scripts in the role of the agent, and checks what
 * remains when one fails to start, is killed, or loses its files while it runs. Each test creates
 * its own sessions and closes them at the end. The proof is usually a further activation: it can
 * only behave as expected if the earlier agent left nothing behind that blocks the workspace.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { activeLeases } from '../../host/workspaces/running/runtime-lease.ts';
import { eventually } from '../support/host.ts';
import { createSessions } from '../support/sessions.ts';

/**
 * Builds the source of an agent that answers each line of its input. The answer is inserted when
 * the source is built, the id and type when a line arrives: with REFUSES, {"id":1,"type":"x"}
 * yields {"type":"response","id":1,"command":"x","success":false,"error":"no"}.
 */
const answering = (answer: object) => `require('node:readline')
.createInterface({ input: process.stdin }).on('line', (line) => {
  const { id, type } = JSON.parse(line);
  console.log(JSON.stringify({ type: 'response', id, command: type, ...${JSON.stringify(answer)} }));
});`;
type Created = Awaited<ReturnType<Awaited<ReturnType<typeof createSessions>>['create']>>;

const REFUSES = answering({ success: false, error: 'no' });
/**
 * Gives the same answer to every command, which is enough to count as started and at rest.
 */
const IDLE = answering({ success: true, data: { isStreaming: false, isCompacting: false, pendingMessageCount: 0 } });
/**
 * Reading its input keeps the process alive without ever answering, so an activation stays pending
 * until somebody closes it.
 */
const SILENT = 'process.stdin.resume()';

/** On a busy machine, it ends only after the time that counts as its start. */
const EXITED = expect.stringMatching(/^Pi .*process exited.* \(3\)$/);

test.each([
  ['ends at once', 'process.exit(3)', 'pi_start_failed', EXITED],
  ['refuses', REFUSES, 'pi_start_failed', 'Pi did not establish this conversation.'],
  ['is closed before it answers', SILENT, 'activation_cancelled', 'Conversation activation was cancelled.'],
])('an agent that %s leaves its reason, and releases the workspace', async (_, agentScript, code, message) => {
  const live = await createSessions({ agentScript });
  const { conversation } = await live.create();
  const recorded = () => live.store.findConversation(conversation.id).conversation;
  // The second round would fail with another reason if the first had kept the workspace occupied.
  for (let attempt = 0; attempt < 2; attempt += 1) {
    // Two windows open the conversation at the same time.
    const outcome = Promise.allSettled([1, 2].map(() => live.runtime.activate(conversation.id)));
    // The other agents end the activation themselves. This one has to be closed, and only once its
    // session exists, or there would be nothing to cancel.
    if (agentScript === SILENT) {
      await eventually('the agent runs', () => live.manager.sessions.size > 0);
      expect(await live.runtime.close(conversation.id)).toEqual({ closed: true });
    }
    const [first, second] = await outcome;
    expect(first).toMatchObject({ status: 'rejected', reason: { message } });
    // Both callers must learn the same reason, not one the cause and the other a conflict between
    // the two.
    expect(second).toEqual(first);
    expect(recorded()).toMatchObject({ state: 'start-failed', lastStartFailure: { code, message } });
  }
  await live.close();
});

test("a conversation whose end couldn't be written to the disk opens again once that is possible", async () => {
  const live = await createSessions({ agentScript: IDLE });
  const { conversation } = await live.create();
  const session = await live.runtime.activate(conversation.id);
  const { file = '' } = activeLeases.get(session.cwd) ?? {};
  const recorded = readFileSync(file);
  rmSync(file);
  // A directory under the name of the lease file makes it impossible to write the file there,
  // whoever runs the test.
  mkdirSync(file);
  process.kill(session.pid ?? 0);
  await eventually('the end is noticed', () => session.terminating);
  // While the end of the old agent isn't recorded, no second one may start in the same folder.
  await expect(live.runtime.activate(conversation.id)).rejects.toMatchObject({ code: 'process_stop_unconfirmed' });
  rmSync(file, { recursive: true });
  // The lease returns as it was while the agent lived, so the next activation has to find out by
  // itself that this agent is gone.
  writeFileSync(file, recorded);
  expect((await live.runtime.activate(conversation.id)).id).not.toBe(session.id);
  await live.close();
});

test.each([
  ['workspace is away', ({ directory }: Created) => directory],
  ['history is lost', ({ file }: Created) => file],
  ['record is gone', ({ directory }: Created) => join(directory, '.brelk/workspace.json')],
])('an agent whose %s can be stopped, and starts again when it is back', async (_, placeOf) => {
  const live = await createSessions({ agentScript: IDLE });
  const created = await live.create();
  const { conversation, directory } = created;
  // This agent writes no history of its own, and the case that loses the history needs a file to
  // move away.
  live.writeHistory(conversation, directory);
  const session = await live.runtime.activate(conversation.id);
  const place = placeOf(created);
  // The agent is still running at this point, so closing it has to work without the thing that was
  // moved.
  renameSync(place, `${place}.away`);
  await live.runtime.close(conversation.id);
  expect(live.manager.sessions.size).toBe(0);
  renameSync(`${place}.away`, place);
  expect((await live.runtime.activate(conversation.id)).id).not.toBe(session.id);
  await live.close();
});

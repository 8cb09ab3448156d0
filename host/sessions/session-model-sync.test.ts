/*
 * Checks how a reload of the models is confirmed, with a fake session in place of an agent
 * process. The fake answers a request for the commands with a list, and answers a prompt only
 * after it has passed a status event to the same SessionModelSync. That order matters, because a
 * reload looks for its receipt as soon as the prompt is answered.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { SessionModelSync } from './session-model-sync.ts';

const commands = [{ name: 'orbanquel_reload_models', source: 'extension' }];

/** Creates a session whose agent process sends this receipt for a reload before it answers the prompt. */
function createSession(sync: SessionModelSync, receipt: (token: string) => unknown, offered: object[] = commands) {
  const sent: string[] = [];
  return {
    isStreaming: false,
    isCompacting: false,
    sent,
    async send({ type, message = '' }: { type: string; message?: string }): Promise<JsonRecord> {
      sent.push(type);
      if (type === 'get_commands') return { success: true, data: { commands: offered } };
      // The token is random, so the receipt can only be made here, from what follows the command's
      // name and one space.
      const statusText = receipt(message.slice('/orbanquel_reload_models '.length));
      const status = { type: 'extension_ui_request', method: 'setStatus', statusKey: 'orbanquel:model-sync' };
      expect(sync.consume({ ...status, statusText })).toBe(true);
      return { success: true };
    },
  };
}

// The last column is the expected error text, and undefined stands for a reload that succeeds.
test.each<[string, (token: string) => unknown, string | undefined]>([
  ['the receipt of this reload', (token) => JSON.stringify({ token }), undefined],
  ['the receipt of another reload', () => JSON.stringify({ token: 'other' }), '当前任务未确认模型同步，请重试。'],
  ['no receipt that can be read', () => '{', '当前任务未确认模型同步，请重试。'],
  ['a failure', (token) => JSON.stringify({ token, error: 'models.json' }), 'models.json'],
])('a reload that is answered with %s', async (_name, receipt, failure) => {
  const sync = new SessionModelSync();
  const reload = sync.reload(createSession(sync, receipt));
  if (failure) await expect(reload).rejects.toThrow(failure);
  else await reload;
});

test("nothing reaches the model as the user's words, and no run is disturbed", async () => {
  const sync = new SessionModelSync();
  // The name matches but the source doesn't, so the reload must stop before it sends a prompt.
  const session = createSession(sync, String, [{ name: 'orbanquel_reload_models', source: 'skill' }]);
  await expect(sync.reload(session)).rejects.toThrow('当前任务尚未加载模型同步功能');
  await expect(sync.reload({ ...session, isCompacting: true })).rejects.toThrow('当前任务正在运行');
  // The copy made by spreading shares this array, so it covers both attempts: the first only asked
  // for the commands, and the compacting one sent nothing.
  expect(session.sent).toEqual(['get_commands']);
  expect(sync.consume({ type: 'extension_ui_request', method: 'setStatus', statusKey: 'other' })).toBe(false);
});

test('two simultaneous reloads become one', async () => {
  const sync = new SessionModelSync();
  const session = createSession(sync, (token) => JSON.stringify({ token }));
  // The second call comes before the first has settled and gets the same promise. Two separate
  // runs would have sent four commands.
  await Promise.all([sync.reload(session), sync.reload(session)]);
  expect(session.sent).toEqual(['get_commands', 'prompt']);
});

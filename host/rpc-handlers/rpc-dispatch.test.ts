/*
 * Tests the path of a command from its parsed body to its answer: which members are refused, when
 * a repeated command runs again, and what fills the ledger. The dispatch is real, with one
 * reliable `prompt` command whose handler each test supplies. The tests count runs, because equal
 * answers alone don't prove that the work was done once.
 */
import { expect, test } from 'vitest';
import type { RpcResponse } from '../../contracts/rpc.ts';
import { conflict } from '../../node/failure.ts';
import { UpdatePreparation } from '../update-preparation.ts';
import { parseRpcCommand, type RpcHandler } from './rpc-command.ts';
import { RpcDispatch } from './rpc-dispatch.ts';

// Each row is a body and the field that its refusal must name. An array isn't accepted as a
// command, and null counts as a present member, so `cwd: null` is refused as well.
test.each<[unknown, string]>([
  [[{ type: 'prompt' }], 'command'],
  [{ type: '   ' }, 'type'],
  [{ type: 'prompt', filePath: '' }, 'filePath'],
  [{ type: 'prompt', cwd: null }, 'cwd'],
  [{ type: 'prompt', message: null }, 'message'],
  [{ type: 'prompt', reasoning: 'yes' }, 'reasoning'],
  [{ type: 'prompt', attachmentIds: 'att_1' }, 'attachmentIds'],
  [{ type: 'prompt', canvasContextIds: ['a', ''] }, 'canvasContextIds'],
])('%j is refused for its %s', (command, field) => {
  expect(() => parseRpcCommand(command)).toThrow(`Invalid RPC field: ${field}`);
});

/** A host that accepts prompts. Each run calls `handle` and is counted. */
function createDispatch(handle: RpcHandler['handle'], isReady = () => true) {
  const state = { runs: 0 };
  const dispatch = new RpcDispatch({
    handlers: [
      {
        prompt: {
          reliable: true,
          // The run is counted before `handle` is called, so a handler that reads `state.runs`
          // sees 1 in its first run.
          handle(command, reply) {
            state.runs += 1;
            return handle(command, reply);
          },
        },
      },
    ],
    preparation: new UpdatePreparation(),
    assertSystemReady() {
      if (!isReady()) throw conflict('system_not_ready', 'not ready');
    },
    assertCurrentSession() {},
    diagnose() {},
  });
  return { state, dispatch };
}

const prompt = { type: 'prompt', sessionId: 's', clientCommandId: 'c1', message: 'hello' };

test("a prompt that is sent twice runs once, and its id can't be used for anything else", async () => {
  const { state, dispatch } = createDispatch(async (_, reply) => reply.success({ at: state.runs }));
  // Taking `message` out lets the repetition put it first. The different order of members and the
  // spaces around the id must not change the fingerprint or the key.
  const { message, ...others } = prompt;
  // Both are sent before either is answered, so the second has to find the pending entry of the
  // first.
  const [first, second] = await Promise.all([
    dispatch.handleRpcCommand(prompt),
    dispatch.handleRpcCommand({ message, ...others, clientCommandId: ' c1 ' }),
  ]);
  expect(first).toMatchObject({ success: true, delivery: 'accepted', clientCommandId: 'c1', data: { at: 1 } });
  expect(second).toEqual(first);
  expect(await dispatch.handleRpcCommand({ ...prompt, message: 'other' })).toMatchObject({
    success: false,
    code: 'command_conflict',
    delivery: 'rejected',
  });
  expect(state.runs).toBe(1);
});

test('a prompt without an answer stays unknown until a late answer arrives', async () => {
  const unknown: RpcResponse = { success: false, error: 'timed out', delivery: 'unknown' };
  const { state, dispatch } = createDispatch(() => unknown);
  expect(await dispatch.handleRpcCommand(prompt)).toMatchObject(unknown);
  expect(await dispatch.handleRpcCommand(prompt)).toMatchObject(unknown);
  // The late answer has no `delivery`. `settleLate` derives 'accepted' from its success.
  dispatch.settleLate(prompt, { success: true });
  expect(await dispatch.handleRpcCommand(prompt)).toMatchObject({ success: true, delivery: 'accepted' });
  expect(state.runs).toBe(1);
});

test("unknown outcomes fill the ledger, but refusals and closed sessions don't", async () => {
  let isReady = false;
  const unknown: RpcResponse = { success: false, delivery: 'unknown' };
  const { dispatch } = createDispatch(
    () => unknown,
    () => isReady,
  );
  const send = (count: number, sessionId: string) =>
    Promise.all(
      Array.from({ length: count }, (_, id) =>
        dispatch.handleRpcCommand({ ...prompt, sessionId, clientCommandId: String(id) }),
      ),
    );
  // These 200 refusals reach the ledger's capacity exactly. They are known outcomes, so the next
  // 200 commands can evict them one by one.
  expect((await send(200, 'early')).at(-1)).toMatchObject({ code: 'system_not_ready', delivery: 'rejected' });
  isReady = true;
  expect((await send(200, 'a')).at(-1)).toMatchObject(unknown);
  // Now all 200 entries are unknown and none may be evicted, until closing session 'a' releases
  // them.
  expect((await send(1, 'b')).at(-1)).toMatchObject({ code: 'command_capacity' });
  dispatch.forgetSession('a');
  expect((await send(1, 'b')).at(-1)).toMatchObject(unknown);
});

/*
 * Runs the agent runtime as a child process and judges it by the lines it prints, the history file
 * it leaves and the requests that reach a scripted model server. One server serves the tests
 * below, so a test first queues its answers with `server.play` and then sends a prompt; the log of
 * requests is emptied before each test. Tests about restarts start a second agent on the folder of
 * the first. The helpers at the top check two rules of a history: its rows form one unbranched
 * chain, and its tool calls all have results.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { appendFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { processExited } from '../../node/process-existence.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { eventually } from '../support/host.ts';
import { pngOf } from '../support/png.ts';
import {
  agentFolder,
  type Line,
  messagesOf,
  type Row,
  RUNTIME,
  startAgent,
  type TestMessage,
} from './agent-process.ts';

/**
 * Assigned in `beforeAll`, so it may be read inside a test but not in the tables of `it.each`,
 * which are evaluated earlier.
 */
let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer([]);
});
// Makes `requests[0]` and `requests.at(-1)` refer to the current test, whatever ran before it.
beforeEach(() => {
  server.requests.length = 0;
});
afterAll(() => server.close());

const bash = (command: string, id?: string) => ({ ...(id ? { id } : {}), name: 'bash', arguments: { command } });
/** Returns the process id that a command has printed. The first updates of a slow command are empty. */
async function printedProcess(agent: ReturnType<typeof startAgent>): Promise<number> {
  // A line without `partialResult` gives '' and then NaN, and NaN > 0 is false, so the wait goes
  // on. Output such as `4711` gives 4711. The first digits win, so a command must print its
  // process id before any other number.
  const idIn = ({ partialResult }: Line) => Number(/\d+/.exec(JSON.stringify(partialResult) ?? '')?.[0]);
  return idIn(await agent.line('the id of a process', (line) => idIn(line) > 0));
}
const types = (lines: Line[]) => lines.map(({ type }) => type);
const userTexts = (messages: TestMessage[]) =>
  messages.filter(({ role }) => role === 'user').map(({ content }) => content);

/**
 * For rows a, b and c the parents must be null, a and b. A history without any row fails as well,
 * because the expected list then still holds the null.
 */
function expectOneChain([header, ...rows]: Row[]): void {
  expect(header).toMatchObject({ type: 'session', version: 3 });
  expect(rows.map(({ parentId }) => parentId)).toEqual([null, ...rows.slice(0, -1).map(({ id }) => id)]);
  // Times must rise strictly: for [5, 5] the set leaves [5], which differs from the original list.
  const times = messagesOf(rows).map(({ timestamp }) => timestamp);
  expect(times).toEqual([...new Set(times)].sort((a, b) => a - b));
}

/** Checks that every tool call has exactly one result. */
function expectAllAnswered(messages: TestMessage[]): void {
  // Content that is a plain string cannot hold a tool call.
  const calls = messages.flatMap(({ content }) =>
    typeof content === 'string' ? [] : content.filter(({ type }) => type === 'toolCall').map(({ id }) => id),
  );
  // Results are compared in order, so they must also follow the order of the calls.
  const results = messages.flatMap(({ role, toolCallId }) => (role === 'toolResult' ? [toolCallId] : []));
  expect(results).toEqual(calls);
  // Without this check, an id that occurs twice among both calls and results would pass.
  expect(new Set(calls).size).toBe(calls.length);
}

describe('start and end', () => {
  it('prints only its version, and refuses unknown options', () => {
    // The exact comparison fails on any additional output. `execFileSync` throws on a non-zero
    // exit code, which is why the refusal below uses `spawnSync`.
    expect(execFileSync(process.execPath, [RUNTIME, '--version'], { encoding: 'utf8' })).toBe('0.80.10\n');
    const refused = spawnSync(process.execPath, [RUNTIME, '--wrong'], { encoding: 'utf8' });
    expect([refused.status, refused.stderr]).toEqual([1, 'Unknown option: --wrong\n']);
  });

  it('answers what it has read when its input ends, and leaves no file for an unused conversation', async () => {
    const agent = startAgent();
    // The request and the end of the input arrive together, so the runtime must finish its answer
    // before it exits.
    agent.child.stdin.end('{"type":"get_state","id":"a"}\n');
    expect(await agent.exited).toBe(0);
    expect(agent.lines).toHaveLength(1);
    expect(agent.lines[0]).toMatchObject({
      id: 'a',
      success: true,
      data: { isStreaming: false, isCompacting: false, pendingMessageCount: 0, sessionFile: agent.historyFile },
    });
    // The state already names the history file, but nothing may exist at that path before there is
    // a message to store.
    expect(existsSync(agent.historyFile)).toBe(false);
  });

  it.each(['end of input', 'SIGTERM'])('at %s, ends everything that it started and loses no message', async (how) => {
    const agent = startAgent({ baseUrl: server.baseUrl });
    // `$!` is the id of the background sleep, and the second sleep keeps the tool call open while
    // the process is being ended.
    server.play([{ text: 'Working.', toolCalls: [bash('sleep 600 & echo $!; sleep 601')] }]);
    await agent.request({ type: 'prompt', message: 'first' });
    const pid = await printedProcess(agent);
    // This message is still waiting when the end comes. It must reach the history although the
    // model never sees it.
    await agent.request({ type: 'follow_up', message: 'second' });
    // Shows that the process was alive beforehand. Otherwise the check after the end would prove
    // nothing.
    expect(processExited(pid)).toBe(false);

    const endedAt = performance.now();
    if (how === 'SIGTERM') agent.child.kill('SIGTERM');
    else agent.child.stdin.end();
    // An exit code of 0 after SIGTERM means that the runtime handled the signal, since a process
    // that dies from a signal has no exit code.
    expect(await agent.exited).toBe(0);
    // The limit is far below the 600 seconds of the sleeps, so waiting for the command to finish
    // cannot pass.
    expect(performance.now() - endedAt).toBeLessThan(10_000);
    await eventually('the background process ends', () => processExited(pid));
    expectOneChain(agent.history());
    // The interrupted call needs a result too, or the stored conversation would hold an open call.
    expectAllAnswered(messagesOf(agent.history()));
    expect(userTexts(messagesOf(agent.history()))).toEqual(['first', 'second']);
  });

  it('leaves no command running when it is killed, removes an incomplete row, and continues after it', async () => {
    const first = startAgent({ baseUrl: server.baseUrl });
    // `setsid` moves the command into a session of its own, so ending the runtime's process group
    // would not reach it. `exec` keeps the printed id valid for the sleep, and `-w` keeps the tool
    // call waiting.
    server.play([{ toolCalls: [bash("setsid -w sh -c 'echo $$; exec sleep 600'")] }]);
    await first.request({ type: 'prompt', message: 'one' });
    const pid = await printedProcess(first);
    // SIGKILL cannot be caught, so the runtime gets no chance to clean up and something outside it
    // has to end the command.
    first.child.kill('SIGKILL');
    await first.exited;
    await eventually('the command ends too', () => processExited(pid));
    // Imitates a write that was cut off: the row is neither valid JSON nor closed by a newline. If
    // it stayed, the next row would be appended to the same line.
    appendFileSync(first.historyFile, '{"type":"message","id":"half","mess');

    const second = startAgent({ baseUrl: server.baseUrl, folder: first.folder });
    server.play([{ text: 'Here I am again.' }]);
    await second.run('two');
    expectOneChain(second.history());
    expectAllAnswered(messagesOf(second.history()));
    // The `tool` message stands for the call that never finished. It has to be supplied after the
    // restart, before the new user message.
    expect(server.requests.at(-1)?.messages.map(({ role }) => role)).toEqual([
      'system',
      'user',
      'assistant',
      'tool',
      'user',
    ]);
    // With this id, some tools can say what became of the call.
    expect(server.requests.at(-1)?.messages[3]?.content).toMatch(/unknown\ntoolCallId: call_\w+$/);
  });

  it('knows after its end, too, which of its files people have corrected', async () => {
    const first = startAgent({ baseUrl: server.baseUrl });
    const file = join(first.folder, 'workspace', 'report.md');
    const write = { toolCalls: [{ name: 'write', arguments: { path: 'report.md', content: 'The peak is 420.' } }] };
    server.play([write, { text: 'Here it is.' }]);
    await first.run('Write a report');
    // Changes the file behind the agent's back, as a person with an editor would.
    writeFileSync(file, 'The peak is 402.');
    server.play([{ text: 'You are welcome.' }]);
    // Gives the first process one more run after the correction and before its end.
    await first.run('Thanks');
    first.child.stdin.end();
    await first.exited;

    const second = startAgent({ baseUrl: server.baseUrl, folder: first.folder });
    // The same call once more, now from a process that did not see the correction happen. It would
    // put 420 back, so the second agent has to rely on what the first one left in the folder.
    server.play([write, { text: 'It has changed.' }]);
    await second.run('Add a map');
    expect(readFileSync(file, 'utf8')).toBe('The peak is 402.');
  });

  it.runIf(process.platform === 'linux')('ends no part of a window that it has opened for its user', async () => {
    const agent = startAgent({ baseUrl: server.baseUrl });
    // Like a terminal and the shell in it: only the first one knows how to show a window.
    const terminal = "sh -c 'sleep 600 & echo $$ $!; LD_PRELOAD=libxcb.so.1 exec sleep 600'";
    // `setsid -f` returns at once, so the tool call ends while the terminal goes on running in its
    // own session.
    server.play([{ toolCalls: [bash(`DISPLAY=:9 setsid -f ${terminal}`)] }, { text: 'Here it is.' }]);
    await agent.run('Open a terminal');
    const output = JSON.stringify(messagesOf(agent.history()).find(({ role }) => role === 'toolResult')?.content);
    // The terminal prints its own id first and that of its child second, so the first two numbers
    // are the ones needed; later digits in the output do no harm.
    const [window = 0, shell = 0] = output.match(/\d+/g)?.map(Number) ?? [];
    agent.child.kill('SIGKILL');
    const watcher = `ORBANQUEL_COMMAND=${agent.child.pid}`;
    // `pgrep` exits with 1 when no command line matches. Looking at the two processes before that
    // moment could succeed merely because the watcher had not acted yet.
    await eventually('the watcher has done its work', () => spawnSync('pgrep', ['-f', watcher]).status === 1);
    expect([window, shell].map(processExited)).toEqual([false, false]);
    // A negative id addresses the whole process group. The terminal leads its group, so its child
    // ends with it.
    process.kill(-window);
  });
});

it('continues the current branch of a history from an earlier version', async () => {
  const folder = agentFolder();
  const row = (id: string, parentId: string | null, message: object) => ({ type: 'message', id, parentId, message });
  // Rows 2 and 3 both follow row 1, which makes a fork. The label with id 4 hangs on row 3 and so
  // marks that branch as the current one. The rows also mix text and number timestamps, and one of
  // them has no id.
  const rows = [
    { type: 'session', version: 3, id: 's', cwd: folder },
    row('1', null, { role: 'user', content: 'old question', timestamp: '2024-05-01T08:30:00.000Z' }),
    row('2', '1', { role: 'assistant', content: 'abandoned', timestamp: 5 }),
    row('3', '1', { role: 'assistant', content: 'old answer', timestamp: 6, usage: { input: 3 } }),
    { type: 'session_info', name: 'Without an id' },
    { type: 'label', id: '4', parentId: '3' },
  ];
  writeFileSync(join(folder, 'history.jsonl'), rows.map((entry) => `${JSON.stringify(entry)}\n`).join(''));
  const agent = startAgent({ baseUrl: server.baseUrl, folder });
  server.play([{ text: 'New answer.' }]);
  await agent.run('new question');
  // The slice drops the system message. The answer on the other branch must not be sent.
  expect(server.requests[0]?.messages.slice(1)).toEqual([
    { role: 'user', content: 'old question' },
    { role: 'assistant', content: 'old answer' },
    { role: 'user', content: 'new question' },
  ]);
  // The last row is the new answer and the one before it the new question, which must continue
  // from row 4, the last old row with an id.
  expect(agent.history().at(-2)?.parentId).toBe('4');
});

describe('runs', () => {
  it('stores every row before announcing it, in one chain, and replaces repeated ids', async () => {
    // Looks at the file at the very moment when the runtime writes a line.
    const guard = `
      import { existsSync, readFileSync } from 'node:fs';
      const write = process.stdout.write.bind(process.stdout);
      process.stdout.write = (text, ...rest) => {
        const event = text === '' ? {} : JSON.parse(text);
        const wanted = event.type === 'message_start' && event.message.role === 'user' || event.type === 'message_end';
        const file = process.argv[process.argv.indexOf('--session') + 1];
        if (wanted && !(existsSync(file) && readFileSync(file, 'utf8').includes(JSON.stringify(event.message)))) {
          process.stderr.write('NOT YET STORED: ' + text);
        }
        return write(text, ...rest);
      };`;
    // `--import` loads the guard ahead of the runtime's own code, so it wraps `write` before the
    // first line. Encoding is needed because Node splits NODE_OPTIONS at spaces.
    const env = { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(guard)}` };
    const agent = startAgent({ baseUrl: server.baseUrl, env });
    // The exit code 3 turns the first tool result into an error. The first answer reports no
    // usage, which matters for the sums at the end.
    server.play([
      { reasoning: 'Let me look.', text: 'I look.', toolCalls: [bash('echo one; exit 3')] },
      { toolCalls: [bash('echo two')], usage: [100, 20] },
      { text: 'Both are there.', usage: [150, 10] },
    ]);
    const lines = await agent.run('Do two things');

    // The guard reports on stderr, so a missing row shows up here and leaves the event lines
    // undisturbed.
    expect(agent.errors()).not.toContain('NOT YET STORED');
    expectOneChain(agent.history());
    const messages = messagesOf(agent.history());
    // Both calls come from the server as `call_0`, so this passes only if the runtime has given
    // them different ids in the history.
    expectAllAnswered(messages);
    expect(messages.map(({ role, isError, stopReason }) => [role, isError ?? stopReason])).toEqual([
      ['user', undefined],
      ['assistant', 'tool_use'],
      ['toolResult', true],
      ['assistant', 'tool_use'],
      ['toolResult', false],
      ['assistant', 'stop'],
    ]);
    // The server gets its own ids back.
    expect(server.requests[2]?.messages.flatMap((message) => message.tool_call_id ?? [])).toEqual(['call_0', 'call_0']);
    // Updates are left out because their number depends on timing. The first group belongs to the
    // user's message and the response to the prompt. A tool result is announced by `message_end`
    // alone, which is why there are six ends but four starts.
    expect(types(lines).filter((type) => type !== 'message_update')).toEqual([
      ...['agent_start', 'turn_start', 'message_start', 'message_end', 'response'],
      ...['message_start', 'message_end', 'tool_execution_start', 'tool_execution_end', 'message_end'],
      ...['turn_end', 'turn_start'],
      ...['message_start', 'message_end', 'tool_execution_start', 'tool_execution_end', 'message_end'],
      ...['turn_end', 'turn_start'],
      ...['message_start', 'message_end', 'turn_end', 'agent_end', 'agent_settled'],
    ]);
    // The totals add up the requests: 100 + 150 = 250 in and 20 + 10 = 30 out. The context counts
    // the latest request alone: 150 + 10 = 160.
    expect(await agent.request({ type: 'get_session_stats' })).toMatchObject({
      data: { tokens: { input: 250, output: 30, total: 280 }, contextUsage: { tokens: 160, contextWindow: 128_000 } },
    });
  });

  it('settles soon after an abort, ends the tool and returns every accepted message', async () => {
    const agent = startAgent({ baseUrl: server.baseUrl });
    // The trap makes bash survive SIGTERM: the first sleep dies, then bash starts the second one.
    // Ending the command therefore takes more than one polite signal. The other call must get a
    // result without being run.
    server.play([{ toolCalls: [bash("bash -c 'trap : TERM; echo $$; sleep 600; sleep 600'"), bash('echo never')] }]);
    await agent.request({ type: 'prompt', message: 'a' });
    const pid = await printedProcess(agent);
    await agent.request({ type: 'follow_up', message: 'b' });
    await agent.request({ type: 'steer', message: 'c' });
    expect(await agent.request({ type: 'get_state' })).toMatchObject({
      data: { isStreaming: true, pendingMessageCount: 2 },
    });

    const abortedAt = performance.now();
    await agent.request({ type: 'abort' });
    await agent.event('agent_settled');
    expect(performance.now() - abortedAt).toBeLessThan(10_000);
    await eventually('the command ends', () => processExited(pid));
    const messages = messagesOf(agent.history());
    expectAllAnswered(messages);
    // Sorted, because the test demands that no message is lost, not that they come back in a
    // certain order.
    expect(userTexts(messages).sort()).toEqual(['a', 'b', 'c']);
    expect(messages.findLast(({ role }) => role === 'assistant')?.stopReason).toBe('aborted');
    // The waiting messages go to the history without another question to the model.
    expect(server.requests).toHaveLength(1);
    expect(agent.lines.findLast(({ type }) => type === 'queue_update')).toMatchObject({ steering: [], followUp: [] });
    expect(await agent.request({ type: 'get_state' })).toMatchObject({
      data: { isStreaming: false, pendingMessageCount: 0 },
    });
  });

  // Two states that would last much longer than the test: an answer without an end, and a pause of
  // 60 seconds before the next attempt.
  it.each([
    { at: 'message_update', script: { text: 'More. ', isEndless: true, piecesPerSecond: 200 } },
    { at: 'auto_retry_start', script: { status: 503, retryAfter: 60 } },
  ])('stops at $at', async ({ at, script }) => {
    const agent = startAgent({ baseUrl: server.baseUrl });
    server.play([script]);
    await agent.request({ type: 'prompt', message: 'Go on for ever' });
    // Waiting for this event makes sure that the abort arrives in the intended state and not
    // before it.
    await agent.event(at);
    await agent.request({ type: 'abort' });
    await agent.event('agent_settled');
    // The user's message has no stop reason. Exactly one aborted answer follows, also when the
    // server never got as far as answering.
    expect(messagesOf(agent.history()).map(({ stopReason }) => stopReason)).toEqual([undefined, 'aborted']);
    if (at === 'auto_retry_start') {
      expect(await agent.event('auto_retry_end')).toMatchObject({ success: false, finalError: 'Retry cancelled' });
    }
  });

  it('reads a steering message before the next tool call, and a follow-up at the end', async () => {
    const agent = startAgent({ baseUrl: server.baseUrl });
    // The first command runs until the file `go` exists, so the test decides when the tool ends
    // and both messages are certain to arrive before that.
    server.play([{ toolCalls: [bash('until [ -e go ]; do sleep 0.05; done'), bash('echo skipped')] }]);
    await agent.request({ type: 'prompt', message: 'a' });
    await agent.event('tool_execution_start');
    await agent.request({ type: 'follow_up', message: 'later' });
    await agent.request({ type: 'steer', message: 'now' });
    // The answers have to be ready before the file releases the command, because the next request
    // follows soon after.
    server.play([{ text: 'Yes.' }, { text: 'That too.' }]);
    writeFileSync(join(agent.folder, 'workspace', 'go'), '');
    await agent.event('agent_settled');

    const messages = messagesOf(agent.history());
    expectAllAnswered(messages);
    // `now` comes directly after the tool results. `later` was sent first but waits until the
    // model has answered without another tool call.
    expect(messages.map(({ role, content }) => (role === 'user' ? content : role))).toEqual([
      ...['a', 'assistant', 'toolResult', 'toolResult', 'now', 'assistant', 'later', 'assistant'],
    ]);
    expect(JSON.stringify(messages[3])).toContain('Skipped');
  });

  it('tries again after a temporary failure, and leaves the interrupted answer out of the next request', async () => {
    const agent = startAgent({ baseUrl: server.baseUrl });
    // The first answer breaks off after a tool call, the second request is refused, and the third
    // succeeds.
    server.play([
      { text: 'Half an ans', toolCalls: [bash('echo never')], isCut: true },
      { status: 429, error: 'Rate limit reached', retryAfter: 0 },
      { text: 'The whole answer.' },
    ]);
    const lines = await agent.run('Hello');

    const retries = lines.filter(({ type }) => type.startsWith('auto_retry'));
    // The array must match in length too, so there are exactly two attempts and one end. The 2
    // seconds are the runtime's own delay, while the 0 comes from the server's `retryAfter`.
    expect(retries).toMatchObject([
      { type: 'auto_retry_start', attempt: 1, maxAttempts: 3, delayMs: 2_000 },
      { attempt: 2, delayMs: 0, errorMessage: 'HTTP 429 Too Many Requests: Rate limit reached' },
      { type: 'auto_retry_end', success: true },
    ]);
    const messages = messagesOf(agent.history());
    expectAllAnswered(messages);
    // The broken answer stays in the history as an error, but the refused request leaves no entry
    // with a stop reason.
    expect(messages.flatMap(({ stopReason }) => stopReason ?? [])).toEqual(['error', 'stop']);
    expect(server.requests.at(-1)?.messages.map(({ role }) => role)).toEqual(['system', 'user']);
  });

  it.each([
    { status: 400, error: "This model's maximum context length is 2000 tokens" },
    { status: 400, error: 'The input token count (2100) exceeds the maximum number of tokens allowed (2000)' },
    { status: 413, error: 'Request Entity Too Large' },
  ])('shortens the context when the server says $error', async (refusal) => {
    // For servers that need no key, people often enter a single letter, which also occurs in other words.
    const agent = startAgent({ baseUrl: server.baseUrl, apiKey: 'x', model: { contextWindow: 2_000 } });
    // The part before `</think>` is reasoning and must not get into the summary; the word `brief`
    // gives it away.
    const summary = { text: 'I must be brief.\n</think>\n\nThe user likes line 4.' };
    // In order: the answer to the first prompt, the refusal of the second, the summary, and the
    // answer to the repeated second request.
    server.play([{ text: 'Noted.' }, refusal, summary, { text: 'Line 4, of course.' }]);
    await agent.run('I like line 4.');
    const lines = await agent.run('Which line do I like?');

    expect(types(lines)).toEqual(expect.arrayContaining(['compaction_start', 'compaction_end']));
    const { messages } = server.requests.at(-1) ?? { messages: [] };
    expect(JSON.stringify(messages)).toContain('The user likes line 4.');
    // `Noted` belongs to the conversation that the summary has replaced.
    expect(JSON.stringify(messages)).not.toMatch(/Noted|brief/);
    expect(messagesOf(agent.history()).at(-1)).toMatchObject({ content: [{ text: 'Line 4, of course.' }] });

    // Directly after a compaction there is nothing left to shorten, and the request must say so
    // instead of asking the model.
    expect(await agent.request({ type: 'compact' })).toMatchObject({ success: false, error: 'Nothing to compact' });
    // Answers are played in order, so an automatic compaction could take one that is meant for the
    // next run or for the explicit request.
    await agent.request({ type: 'set_auto_compaction', enabled: false });
    server.play([{ text: 'Gladly.' }, { text: 'All about line 4.' }]);
    await agent.run('Thank you.');
    expect(await agent.request({ type: 'compact' })).toMatchObject({ success: true });
    expectOneChain(agent.history());
  });

  it('keeps the task word for word when a long run exceeds the window', async () => {
    const agent = startAgent({ baseUrl: server.baseUrl, model: { contextWindow: 4_000, maxTokens: 3_000 } });
    // This prints nearly 14,000 characters, so two such results are too much for a window of 4,000
    // tokens.
    const count = { toolCalls: [bash('seq 3000')] };
    const summarised = { text: 'Many numbers.' };
    // Requests 2 and 4 ask for summaries. Requests 3 and 5 are the ones that continue the work
    // with a shortened context.
    server.play([count, count, summarised, count, summarised, { text: 'Done.' }]);
    await agent.run('Count, but never say 7.');
    // The request for a summary must leave room for its own input, so it cannot ask for the full
    // 3,000 tokens.
    expect(server.requests[2]?.max_tokens).toBeLessThan(3_000);
    for (const next of [server.requests[3], server.requests[5]]) {
      expect(next?.messages.map(({ role }) => role)).toEqual(['system', 'user', 'assistant', 'tool']);
      // Summary and task share one message, with the task at its very end. The `s` flag lets the
      // dot match line breaks.
      expect(next?.messages[1]?.content).toMatch(/Many numbers\..*word for word:\n\nCount, but never say 7\.$/s);
    }
  });

  it('shows large pictures to the model and keeps them out of the history', async () => {
    const agent = startAgent({ baseUrl: server.baseUrl, model: { input: ['text', 'image'] } });
    // Two large pictures and a small one. The first argument differs, so no two of them have the
    // same data.
    const images = [600_000, 600_000, 64].map((size, index) => ({
      type: 'image',
      data: pngOf(index + 1, 1, size).toString('base64'),
      mimeType: 'image/png',
    }));
    server.play([{ text: 'A and B.' }]);
    await agent.request({ type: 'prompt', message: 'What is this?', images });
    await agent.event('agent_settled');
    expect(server.requests[0]?.messages[1]?.content).toEqual([
      { type: 'text', text: 'What is this?' },
      ...images.map(({ data }) => ({ type: 'image_url', image_url: { url: `data:image/png;base64,${data}` } })),
    ]);
    // The first large picture stays and the second, equally large, loses its data, while the small
    // third one is kept. What counts is thus the sum within the message and not the size of a
    // single picture.
    expect(messagesOf(agent.history())[0]?.content).toEqual([
      { type: 'text', text: 'What is this?' },
      images[0],
      { type: 'image', mimeType: 'image/png' },
      images[2],
    ]);
  });

  it('says what is wrong if there is no model to ask', async () => {
    const agent = startAgent({ parameters: ['--model', 'nobody/nothing:high'] });
    expect(await agent.request({ type: 'prompt', message: 'Hello' })).toMatchObject({
      success: false,
      error: expect.stringContaining('nobody/nothing'),
    });
    // The refusal is the only line: no run starts, so there are no events to wait for.
    expect(agent.lines).toHaveLength(1);
  });
});

describe('secrets', () => {
  const key = 'sk-very-secret-0123456789';

  it('keeps a stored key in auth.json and in no other file, line or event', async () => {
    // Expects a different key, so it refuses the stored one and provokes an error message that
    // contains it.
    const strict = await startModelServer([], { apiKey: 'another key' });
    try {
      const folder = agentFolder();
      const files = { authPath: join(folder, 'agent', 'auth.json'), modelsPath: join(folder, 'agent', 'models.json') };
      // The provider has no key here, so the runtime can find one only through the login below.
      const provider = { baseUrl: strict.baseUrl, api: 'openai-completions', models: [{ id: 'scripted' }] };
      writeFileSync(files.modelsPath, JSON.stringify({ providers: { test: provider } }));
      const { ModelRuntime } = await import('../../dist/agent-runtime/model-library.js');
      const library = await ModelRuntime.create(files);
      await library.login('test', 'api_key', { prompt: () => 'an older key', notify: () => {} });
      // A second login for the same provider has to replace the first key.
      await library.login('test', 'api_key', { prompt: () => key, notify: () => {} });

      const agent = startAgent({ folder });
      // The server quotes the key that it refuses.
      await agent.run('env');
      const answer = messagesOf(agent.history()).at(-1);
      // The expression covers the whole message, so nothing of the key may remain before or after
      // the three stars.
      expect(answer?.errorMessage).toMatch(/^HTTP 401 Unauthorized: Incorrect API key provided: Bearer \*\*\*$/);
      expect(JSON.stringify(agent.lines) + agent.errors()).not.toContain(key);
      // The files are read after the agent has stopped, so that nothing is still being written.
      await agent.stop();
      // The entries come from subfolders too, so the path is built from `parentPath` and not from
      // `folder`.
      const holders = readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name), 'utf8').includes(key))
        .map(({ name }) => name);
      expect(holders).toEqual(['auth.json']);
    } finally {
      await strict.close();
    }
  });

  it('hides the tokens of the host and the keys of the providers from commands', async () => {
    const agent = startAgent({
      baseUrl: server.baseUrl,
      env: { BRELK_CAD_TOKEN: key, BRELK_PASS: key, ANTHROPIC_API_KEY: key, BRELK_CAD_ENDPOINT: 'http://here' },
    });
    // If its key were there from the start, the other provider would be asked first.
    await agent.request({ type: 'set_model', provider: 'test', modelId: 'scripted' });
    server.play([{ toolCalls: [bash('env')] }, { text: 'Seen.' }]);
    await agent.run('Show the environment');
    // Proves that the environment was really printed. With an empty output, the next check would
    // pass without showing anything.
    expect(JSON.stringify(agent.lines)).toContain('http://here');
    expect(JSON.stringify(agent.lines)).not.toContain(key);
  });
});

import { spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type ModelServer, type Script, startModelServer } from '../model-server/model-server.ts';
import { useModel } from '../support/conversations.ts';
import { createHome, eventually, homeEnvironment, processesLeft } from '../support/host.ts';

const CLIENT = fileURLToPath(new URL('../../bin/orbanquel', import.meta.url));
const ENDLESS = { text: 'On and on. ', piecesPerSecond: 50, isEndless: true };

let server: ModelServer;
let home: string;

beforeAll(async () => {
  server = await startModelServer([]);
  home = createHome();
  useModel({ home }, server.baseUrl);
});
afterAll(() => server.close());

/** Runs the client as a shell does, in a process group of its own that gets Ctrl-C. */
function startClient(
  parameters: string[],
  { script = [], env = {} }: { script?: Script; env?: NodeJS.ProcessEnv } = {},
) {
  server.play(script);
  const child = spawn(process.execPath, [CLIENT, ...parameters], {
    cwd: home,
    env: homeEnvironment(home, env),
    detached: true,
  });
  const output = { stdout: '', stderr: '' };
  child.stdout.setEncoding('utf8').on('data', (text) => {
    output.stdout += text;
  });
  child.stderr.setEncoding('utf8').on('data', (text) => {
    output.stderr += text;
  });
  const ended = new Promise<{ status: number | null; stdout: string; stderr: string }>((resolve) => {
    child.on('close', (status) => resolve({ status, ...output }));
  });
  return {
    output,
    ended,
    type: (line: string) => child.stdin.write(`${line}\n`),
    endInput: () => child.stdin.end(),
    closeErrors: () => child.stderr.destroy(),
    pressCtrlC: () => process.kill(-(child.pid ?? Number.NaN), 'SIGINT'),
  };
}

test('a script gets the answer, the events as they arrive, or the reason for a failure', async () => {
  const plain = await startClient(['-p', 'How many?'], { script: [{ text: 'Twelve.' }] }).ended;
  expect(plain).toMatchObject({ status: 0, stdout: 'Twelve.\n' });

  const unwatched = startClient(['-p', 'How many?'], { script: [{ text: 'Twelve.' }] });
  unwatched.closeErrors();
  expect(await unwatched.ended).toMatchObject({ status: 0, stdout: 'Twelve.\n' });

  const toolCalls = [{ name: 'bash', arguments: { command: 'sleep 600 &' } }];
  const busy = await startClient(['-p', '--json', 'Serve it'], { script: [{ toolCalls }, { text: 'It runs.' }] }).ended;
  expect(busy).toMatchObject({ status: 0, stderr: 'Ended with the conversation: sleep 600\n' });

  const streaming = startClient(['-p', '--jsonl', 'How many?'], { script: [ENDLESS] });
  await eventually('an event of the answer', () => streaming.output.stdout.includes('"text_delta"'));
  streaming.pressCtrlC();
  const { status, stdout, stderr } = await streaming.ended;
  const lines = stdout
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line));
  expect([status, stderr, lines.at(-1)]).toEqual([0, '', expect.objectContaining({ type: 'result' })]);

  const script = [{ status: 401, error: 'Incorrect API key provided: sk-1234567890' }];
  const refused = await startClient(['-p', '--json', 'How many?'], { script }).ended;
  expect(refused).toMatchObject({ status: 1, stdout: '' });
  expect(refused.stderr).toMatch(/^orbanquel: .*401.*Incorrect API key/);
  expect(refused.stderr).not.toContain('sk-1234567890');
});

test('nothing from an aborted run is mistaken for the next one', async () => {
  const client = startClient([], {
    script: [ENDLESS, { text: 'Second.' }, { status: 402, error: 'Too bad' }],
    env: { ORBANQUEL_AGENT_RESPONSE_TIMEOUT_SECONDS: '10' },
  });
  for (const line of ['first', 'second', '', 'third', '/modules']) client.type(line);
  client.endInput();
  const { status, stdout, stderr } = await client.ended;
  expect(stdout).toMatch(/^你> (On and on. )+.*\n你> Second\.\n你> 你> 你> \(none\)\n你> \n$/);
  expect(stderr).toMatch(/\n\nAgent response timed out\n.*Too bad\n$/);
  expect(status).toBe(0);
});

test('Ctrl-C stops the agent first, then the client, and leaves nothing behind', async () => {
  const client = startClient([], { script: [ENDLESS] });
  client.type('Begin');
  await eventually('an answer', () => client.output.stdout.includes('On and on'));
  client.pressCtrlC();
  await eventually('the next prompt', () => client.output.stdout.endsWith('你> '));
  client.pressCtrlC();
  expect(await client.ended).toMatchObject({ status: 130 });
  expect(processesLeft()).toEqual([]);
});

test("a terminal never obeys control characters in a model's words, and a program gets them unchanged", async () => {
  const answer = { text: 'Twelve\x1b]52;c;cm0gLXJm\x07 cars.\n' };
  expect((await startClient(['-p', 'x'], { script: [answer] }).ended).stdout).toContain('\x1b]52');

  server.play([answer]);
  const command = JSON.stringify([process.execPath, CLIENT, '-p', 'x']);
  const terminal = spawn('python3', ['-c', `import pty; pty.spawn(${command})`], {
    cwd: home,
    env: homeEnvironment(home),
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  expect(await text(terminal.stdout)).toContain('Twelve]52;c;cm0gLXJm cars.\r\n');
});

test.each([
  ['en_GB.UTF-8', ['Model: ', 'You> ', 'Workspace: ']],
  ['zh_CN.UTF-8', ['模型：', '你> ', '工作区：']],
])('speaks to a person in the language of their system: %s', async (locale, words) => {
  const command = JSON.stringify([process.execPath, CLIENT]);
  const terminal = spawn('python3', ['-c', `import pty; pty.spawn(${command})`], {
    cwd: home,
    env: homeEnvironment(home, { LC_ALL: locale }),
  });
  terminal.stdin.end('/status\n/exit\n');
  const shown = await text(terminal.stdout);
  for (const word of words) expect(shown).toContain(word);
  expect(/\p{Script=Han}/u.test(shown)).toBe(locale.startsWith('zh'));
});

test('lists the modules that can be chosen', async () => {
  const { stdout } = await startClient(['modules', 'list', '--json']).ended;
  const { modules } = JSON.parse(stdout) as { modules: { id: string }[] };
  expect(modules.map(({ id }) => id)).toContain('com.orbanquel.geo');
});

import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';

const ROOT = fileURLToPath(new URL('../../', import.meta.url));

const PRELUDE = `
  import { runnerImport } from 'vite';
  const load = async (file) => (await runnerImport('./' + file, { configFile: false, logLevel: 'silent' })).module;
  const say = (value) => process.stdout.write(JSON.stringify(value) + '\\n');
`;

export interface SourceProgram {
  readonly child: ChildProcessByStdio<null, Readable, null>;
  /** Returns the next value that the program reports. Throws if it ends without one. */
  heard(): Promise<unknown>;
  readonly exited: Promise<void>;
  /** Ends the program as a crash would, and waits until it is gone. */
  kill(): Promise<void>;
}

/**
 * Starts a separate Node.js program, for cases that need a second process. Its script is the body of a module in which
 * `await load('node/json-storage.ts')` returns a source file and `say(value)` sends a value to `heard()`. `shell` runs
 * first.
 */
export function startSourceProgram(script: string, options: { args?: string[]; shell?: string } = {}): SourceProgram {
  const program = [process.execPath, '--input-type=module', '-e', PRELUDE + script, '--', ...(options.args ?? [])];
  const [command, ...args] = options.shell
    ? ['bash', '-c', `${options.shell}; exec "$@"`, 'bash', ...program]
    : program;
  const child = spawn(command ?? process.execPath, args, { cwd: ROOT, stdio: ['ignore', 'pipe', 'inherit'] });
  const exited = new Promise<void>((done) => child.once('exit', () => done()));
  const lines = readLines(child.stdout);
  return {
    child,
    exited,
    async heard() {
      const { done, value } = await lines.next();
      if (done) throw new Error('The program ended without a word.');
      return JSON.parse(value);
    },
    async kill() {
      child.kill('SIGKILL');
      await exited;
    },
  };
}

async function* readLines(stream: Readable): AsyncGenerator<string, undefined> {
  let text = '';
  for await (const chunk of stream.setEncoding('utf8')) {
    const lines = (text + chunk).split('\n');
    text = lines.pop() ?? '';
    yield* lines;
  }
}

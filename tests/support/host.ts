import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';

/**
 * Starts the real Agent Host in a home of its own, on a free port. Whatever a test does, the host, everything that it
 * started and the homes are gone at the end of the test file.
 *
 *     const host = await startHost();
 *     const answer = await host.request('/api/rpc', { method: 'POST', body: { type: 'get_auth' } });
 *     await host.stop();                             // only where a test needs the end or the exit status
 *     const next = await startHost({ home: host.home });   // the same data again
 */

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
const DESKTOP_ENVIRONMENT = {
  BRELK_DESKTOP: '1',
  // In development, the shell names the runtimes, because there is no package that contains them.
  BRELK_PI_ENTRYPOINT: join(ROOT, 'dist', 'agent-runtime', 'main.js'),
  BRELK_PYTHON_COMMAND: 'python3',
  BRELK_FFMPEG_COMMAND: 'ffmpeg',
  BRELK_FFPROBE_COMMAND: 'ffprobe',
};
const START_TIMEOUT_MS = 60_000;
const STOP_TIMEOUT_MS = 40_000;
/** Every process below a host inherits this variable, even if it has left its parent and its process group. */
const MARKER = 'ORBANQUEL_TEST_RUN';
const RUN_ID = `${process.pid}-${Date.now()}`;

export interface HostOptions {
  /** The home of an earlier host, to start again on the same data. */
  home?: string;
  /** Added to the test's own environment. The value undefined removes a variable. */
  env?: Record<string, string | undefined>;
  parameters?: string[];
  /** Options for Node.js itself. */
  nodeParameters?: string[];
  /** The beginning of a command that starts the host in an environment of its own. */
  wrapper?: readonly string[];
  /** Starts the host as the desktop shell does. Messages can be exchanged through `host.process`. */
  isDesktop?: boolean;
}

export interface TestHost {
  home: string;
  port: number;
  /** "http://127.0.0.1:<port>" */
  url: string;
  process: ChildProcess;
  /** Returns everything that the host has printed so far. */
  output(): string;
  /** Returns the entries of the host's diagnostic log. */
  log(): Record<string, unknown>[];
  /** Sends a body as JSON, together with the protocol header. */
  request(path: string, init?: HostRequest): Promise<Response>;
  /** Waits until the data is ready. Until then, requests for it are refused. */
  isReady(): Promise<void>;
  /** Waits until the host has ended by itself. Returns its exit status, or the signal that ended it. */
  ended(): Promise<number | string>;
  /** Stops the host in order. Returns its exit status, or the signal that ended it. */
  stop(): Promise<number | string>;
}

export interface HostRequest {
  method?: string;
  headers?: Record<string, string>;
  body?: unknown;
}

const homes = new Set<string>();
process.on('exit', endEverything);
if (process.env.VITEST) {
  // What is registered last runs first: no host may still be writing while the folder around its home is removed.
  await import('./temporary-folder.ts');
  const { afterAll } = await import('vitest');
  afterAll(endEverything);
}

export async function startHost(options: HostOptions = {}): Promise<TestHost> {
  const host = launchHost(options);
  const line = await host.printed(/^\{"type":"orbanquel-agent-host-ready".*$/m);
  const { port } = JSON.parse(line) as { port: number };
  const url = `http://127.0.0.1:${port}`;
  const request: TestHost['request'] = (path, { method = 'GET', headers = {}, body } = {}) => {
    const json = body === undefined ? {} : { body: JSON.stringify(body) };
    return fetch(`${url}${path}`, { method, headers: { 'X-Orbanquel-Protocol': '2', ...headers }, ...json });
  };
  return {
    ...host,
    port,
    url,
    request,
    async isReady() {
      await eventually('the data is ready', async () => {
        const { dataState } = (await (await request('/api/health')).json()) as { dataState: string };
        return dataState === 'ready';
      });
    },
  };
}

/** Answers for the user whenever a desktop host asks whether a module may run. */
export function answerTrustQuestions(
  { process: host }: Pick<TestHost, 'process'>,
  isTrusted: (request: Record<string, unknown>) => boolean = () => true,
): void {
  host.on('message', ({ type, id, request }: Record<string, unknown>) => {
    if (type !== 'orbanquel-module-trust-request') return;
    const accepted = isTrusted(request as Record<string, unknown>);
    host.send({ type: 'orbanquel-module-trust-response', id, accepted });
  });
}

/**
 * Creates a home that is removed at the end of the test file, together with every process that was started with its
 * environment.
 */
export function createHome(home: string = mkdtempSync(join(tmpdir(), 'orbanquel-host-'))): string {
  homes.add(home);
  for (const name of ['data', 'coordination', 'agent']) mkdirSync(join(home, name), { recursive: true });
  return home;
}

/**
 * Returns the environment for a program that keeps all its data in this home. `changes` works like `HostOptions.env`.
 */
export function homeEnvironment(home: string, changes: HostOptions['env'] = {}): NodeJS.ProcessEnv {
  const environment: NodeJS.ProcessEnv = {
    ...withoutHostVariables(process.env),
    HOME: home,
    BRELK_USER_DATA_DIR: join(home, 'data'),
    BRELK_RUNTIME_COORDINATION_DIR: join(home, 'coordination'),
    PI_CODING_AGENT_DIR: join(home, 'agent'),
    [MARKER]: RUN_ID,
    ...changes,
  };
  for (const name of Object.keys(environment)) if (environment[name] === undefined) delete environment[name];
  return environment;
}

/** Starts a host that may refuse to start. Nothing is awaited except what the test asks for. */
export function launchHost(options: HostOptions = {}) {
  const home = createHome(options.home);
  const environment = homeEnvironment(home, { ...(options.isDesktop && DESKTOP_ENVIRONMENT), ...options.env });

  // The host ends by itself if this process is killed.
  const parameters = ['--port', '0', '--ready-json', '--parent-pid', String(process.pid)];
  const { nodeParameters = [], wrapper = [] } = options;
  const [program = '', ...command] = [
    ...wrapper,
    process.execPath,
    ...nodeParameters,
    join(ROOT, 'bin', 'brelk'),
    ...parameters,
    ...(options.parameters ?? []),
  ];
  const child = spawn(program, command, {
    cwd: home,
    env: environment,
    stdio: ['ignore', 'pipe', 'pipe', options.isDesktop ? 'ipc' : 'ignore'],
  }) as ChildProcessByStdio<null, Readable, Readable>;
  let output = '';
  const listeners = new Set<() => void>();
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
      for (const listener of listeners) listener();
    });
  }
  const ended = new Promise<number | string>((resolve, reject) => {
    child.on('error', reject);
    child.on('close', (code, signal) => resolve(code ?? signal ?? 'unknown'));
  });

  return {
    home,
    process: child,
    output: () => output,
    log: () => readLog(join(environment.BRELK_USER_DATA_DIR ?? home, 'logs', 'runtime.jsonl')),
    /** Waits for the first output that matches. */
    printed(pattern: RegExp): Promise<string> {
      const found = new Promise<string>((resolve) => {
        const look = () => {
          const match = pattern.exec(output);
          if (match) resolve(match[0]);
        };
        listeners.add(look);
        look();
      });
      const isOver = ended.then((status): never => {
        throw new Error(`The host ended with ${status}:\n${output}`);
      });
      return within(START_TIMEOUT_MS, Promise.race([found, isOver]), () => `No ${pattern} from the host:\n${output}`);
    },
    ended: () => within(STOP_TIMEOUT_MS, ended, () => `The host does not end:\n${output}`),
    stop() {
      child.kill('SIGTERM');
      return this.ended();
    },
  };
}

/** Waits until `look` returns something. If that takes too long, it throws with `what`. */
export async function eventually<T>(
  what: string,
  look: () => T | Promise<T>,
  timeoutMs = 40_000,
): Promise<NonNullable<T>> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    const found = await look();
    if (found) return found;
    if (Date.now() > deadline) throw new Error(`Never happened: ${what}`);
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
}

/**
 * Returns the processes that this test run's hosts have started and that are still there, or only those that run
 * `program`. This works on Linux only; elsewhere it finds none.
 */
export function processesLeft(program = ''): number[] {
  if (process.platform !== 'linux') return [];
  return readdirSync('/proc')
    .map(Number)
    .filter((pid) => pid > 0 && pid !== process.pid && toldOf(pid, 'environ').includes(`${MARKER}=${RUN_ID}\0`))
    .filter((pid) => toldOf(pid, 'cmdline').includes(program));
}

function endEverything(): void {
  // Some may start others meanwhile, and none may write into the homes while these are removed.
  for (let left = processesLeft(); left.length > 0; left = processesLeft()) {
    for (const pid of left) {
      try {
        process.kill(pid, 'SIGKILL');
      } catch {
        // The process has ended meanwhile.
      }
    }
  }
  for (const home of homes) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  homes.clear();
}

function toldOf(pid: number, file: 'environ' | 'cmdline'): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'latin1');
  } catch {
    // The process has ended meanwhile.
    return '';
  }
}

function withoutHostVariables(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => !/^(BRELK_|PI_CODING_|XDG_CONFIG_HOME)/.test(name)),
  );
}

function readLog(file: string): Record<string, unknown>[] {
  return readFileSync(file, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line));
}

function within<T>(timeoutMs: number, promise: Promise<T>, message: () => string): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(message())), timeoutMs);
  });
  return Promise.race([promise, timeout]).finally(() => clearTimeout(timer));
}

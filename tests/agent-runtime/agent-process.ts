import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

/**
 * Starts the built agent runtime as the host does, in a folder of its own, and speaks its JSON lines.
 *
 *     const agent = startAgent({ baseUrl: server.baseUrl });
 *     await agent.request({ type: 'prompt', message: 'Hello' });
 *     await agent.event('agent_settled');
 */

export const RUNTIME = fileURLToPath(new URL('../../dist/agent-runtime/main.js', import.meta.url));
const TIMEOUT_MS = 40_000;

export type Line = Record<string, unknown> & { type: string };
export type Row = Line & { id: string; parentId: string | null; message?: TestMessage };
export interface TestMessage {
  role: string;
  content: string | (Record<string, unknown> & { type: string })[];
  timestamp: number;
  stopReason?: string;
  errorMessage?: string;
  toolCallId?: string;
  isError?: boolean;
}

export interface AgentOptions {
  /** The folder of an earlier agent, to continue its history. */
  folder?: string;
  /** The address of the model server. Without one, there is no model. */
  baseUrl?: string;
  apiKey?: string;
  /** Members that replace or extend the model's definition. */
  model?: Record<string, unknown>;
  parameters?: string[];
  env?: Record<string, string>;
}

const agents = new Set<ChildProcessWithoutNullStreams>();
const folders = new Set<string>();
if (process.env.VITEST) {
  const { afterAll } = await import('vitest');
  afterAll(endAgents);
}

/** Ends every agent that is still running and removes their folders. */
export function endAgents(): void {
  for (const child of agents) child.kill('SIGKILL');
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  agents.clear();
  folders.clear();
}

export function agentFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'orbanquel-agent-'));
  folders.add(folder);
  for (const name of ['agent', 'workspace']) mkdirSync(join(folder, name));
  return folder;
}

export function startAgent(options: AgentOptions = {}) {
  const folder = options.folder ?? agentFolder();
  const historyFile = join(folder, 'history.jsonl');
  if (options.baseUrl !== undefined) {
    const { baseUrl, apiKey = 'dummy-credential', model } = options;
    const provider = { baseUrl, apiKey, api: 'openai-completions', models: [{ id: 'scripted', ...model }] };
    writeFileSync(join(folder, 'agent', 'models.json'), JSON.stringify({ providers: { test: provider } }));
  }
  const parameters = ['--mode', 'rpc', '--offline', '--session', historyFile, ...(options.parameters ?? [])];
  const child = spawn(process.execPath, [RUNTIME, ...parameters], {
    cwd: join(folder, 'workspace'),
    env: { ...process.env, PI_CODING_AGENT_DIR: join(folder, 'agent'), ...options.env },
    stdio: 'pipe',
  });
  agents.add(child);

  const lines: Line[] = [];
  const listeners = new Set<() => void>();
  let errors = '';
  child.stderr.setEncoding('utf8').on('data', (text: string) => {
    errors += text;
  });
  child.stdin.on('error', () => {});
  createInterface({ input: child.stdout }).on('line', (text) => {
    lines.push(JSON.parse(text));
    for (const listener of listeners) listener();
  });
  const exited = new Promise<number | null>((resolve) => {
    child.on('close', (status) => {
      agents.delete(child);
      resolve(status);
      for (const listener of listeners) listener();
    });
  });

  /** Waits for the first matching line, from `start` on. */
  const line = (what: string, matches: (candidate: Line) => boolean, start = 0): Promise<Line> =>
    new Promise((resolve, reject) => {
      const fail = (reason: string) => {
        stop();
        const seen = lines.map(({ type }) => type).join(' ');
        reject(new Error(`${reason} ${what}. Seen: ${seen}\n${errors}`));
      };
      const timer = setTimeout(() => fail('Never came:'), TIMEOUT_MS);
      const stop = () => {
        clearTimeout(timer);
        listeners.delete(look);
      };
      const look = () => {
        const found = lines.slice(start).find(matches);
        if (found) {
          stop();
          resolve(found);
        } else if (child.exitCode !== null || child.signalCode !== null) {
          fail('The agent ended before');
        }
      };
      listeners.add(look);
      look();
    });

  let lastId = 0;
  return {
    folder,
    historyFile,
    child,
    exited,
    /** All lines so far. */
    lines,
    errors: () => errors,
    /** Sends a command and returns its answer. */
    request(command: Record<string, unknown>): Promise<Line> {
      const id = `test-${++lastId}`;
      child.stdin.write(`${JSON.stringify({ ...command, id })}\n`);
      return line(`the answer to ${command.type}`, (candidate) => candidate.type === 'response' && candidate.id === id);
    },
    event: (type: string, start = 0) => line(type, (candidate) => candidate.type === type, start),
    line,
    /** Sends a message, waits until its run is over, and returns the lines of the run. */
    async run(message: string): Promise<Line[]> {
      const start = lines.length;
      await this.request({ type: 'prompt', message });
      await this.event('agent_settled', start);
      return lines.slice(start);
    },
    history: () => readHistory(historyFile),
    /** Ends the agent as the host does, and returns its exit status. */
    stop(): Promise<number | null> {
      child.kill('SIGTERM');
      return exited;
    },
  };
}

/** Every line must be valid JSON, because a single invalid one makes the conversation unusable. */
export function readHistory(file: string): Row[] {
  const text = readFileSync(file, 'utf8');
  if (!text.endsWith('\n')) throw new Error('The history ends in the middle of a row');
  return text
    .slice(0, -1)
    .split('\n')
    .map((row) => JSON.parse(row));
}

export function messagesOf(rows: Row[]): TestMessage[] {
  return rows.flatMap(({ message }) => message ?? []);
}

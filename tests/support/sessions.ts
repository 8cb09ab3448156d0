/*
 * Connects the host's own session manager and conversation runtime to temporary user data, without
 * a host's HTTP server. Opening a conversation adds a workspace and activates it in the runtime,
 * which creates its session on the shared manager; the manager's launch settings decide which
 * agent program runs. What the manager sends to clients is parsed and collected by a recording
 * client that is added before the first session exists. Closing ends the runtime before the data
 * is removed.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { WebSocket } from 'ws';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { GeoInteractionService } from '../../host/geo/geo-interaction-service.ts';
import { LiveSessionManager } from '../../host/sessions/live-session-manager.ts';
import { PiRpcSession } from '../../host/sessions/pi-rpc-session.ts';
import { SessionHistories } from '../../host/sessions/session-histories.ts';
import { buildSessionPiLaunch } from '../../host/sessions/session-launch.ts';
import { forEachService } from '../../host/sessions/session-services.ts';
import { ConversationRuntime } from '../../host/workspaces/running/conversation-runtime.ts';
import { WorkspaceRuntimeGate } from '../../host/workspaces/running/workspace-runtime.ts';
import { createUserData } from './workspaces.ts';

/**
 * Live conversations in this process, each with a real agent process and a workspace of its own. `frames` contains
 * everything that a client would be sent.
 *
 *     const live = await createSessions({ baseUrl: server.baseUrl });
 *     const session = await live.open();
 *     await session.send({ type: 'prompt', message: 'Hello' });
 *     await live.close();
 */

const ROOT = fileURLToPath(new URL('../..', import.meta.url));
/**
 * This is built output: unless `agentScript` replaces it, sessions need `dist` to exist and run
 * what was last built there.
 */
const AGENT = join(ROOT, 'dist', 'agent-runtime', 'main.js');

export interface SessionsOptions {
  /** The address of the scripted model server. */
  baseUrl?: string;
  /**
   * The ids are listed under the provider `test`. `create` asks for `test/scripted`, so a list
   * without `scripted` leaves its conversations with a model that `models.json` doesn't contain.
   */
  models?: string[];
  /** A script that replaces the agent runtime, to do what the real one never does. */
  agentScript?: string;
}

/**
 * Only some frames carry an `event`; `eventsOf` skips the others.
 */
export type Frame = JsonRecord & { type: string; event?: JsonRecord };

export async function createSessions({ baseUrl, models = ['scripted'], agentScript }: SessionsOptions = {}) {
  const data = await createUserData();
  const folder = (name: string) => {
    const path = join(data.root, name);
    mkdirSync(path, { recursive: true });
    return path;
  };
  const agentDirectory = folder('agent');
  const provider = {
    baseUrl,
    apiKey: 'dummy-credential',
    api: 'openai-completions',
    models: models.map((id) => ({ id })),
  };
  // Without an address no model is configured, which suits cases that never reach a model.
  if (baseUrl) writeFileSync(join(agentDirectory, 'models.json'), JSON.stringify({ providers: { test: provider } }));

  // The manager and the runtime must share this instance, so that both work with the same
  // histories.
  const histories = new SessionHistories(new GeoInteractionService());
  // In `piCommandArgs`, `--` ends the options of Node.js itself, so that arguments added after it
  // reach the script given by `-e`.
  const settings = {
    appRoot: ROOT,
    systemPromptFile: join(ROOT, 'prompts', 'PI_SYSTEM.md'),
    pythonCommand: 'python3',
    piCommandArgs: agentScript ? ['-e', agentScript, '--'] : [AGENT],
    agentDirectory,
    sessionsDirectory: data.store.sessionsDirectory,
    cacheDirectory: folder('cache'),
    projectExtensions: [],
    toolContractFiles: () => [],
  };
  const manager = new LiveSessionManager({
    command: process.execPath,
    launch: async (input) => buildSessionPiLaunch(input, settings),
    spawn,
    endpoints: forEachService(() => 'http://127.0.0.1:9'),
    geo: new GeoInteractionService(),
    histories,
  });
  const frames: Frame[] = [];
  record(manager, (frame) => frames.push(JSON.parse(frame.toString())));

  // `withPrompt` refers to this folder and its `prompt.md`, so both are written before any plan is
  // verified.
  const packageRoot = folder('domain');
  writeFileSync(join(packageRoot, 'manifest.json'), '{"name":"Roads"}');
  writeFileSync(join(packageRoot, 'prompt.md'), 'You work in {{TASK_WORKING_DIRECTORY}}.');
  const runtime = new ConversationRuntime({
    store: data.store,
    sessions: manager,
    gate: new WorkspaceRuntimeGate('python3', folder('logs'), folder('coordination')),
    // The two empty checks let every activation pass, whatever the state of the data or the
    // history.
    assertReady() {},
    assertHistoryInPlace() {},
    // Whatever modules a plan names, the session gets just the one from `packageRoot`.
    verifyPlan: async (plan) => withPrompt(plan, packageRoot),
    createSession: (options) => new PiRpcSession(manager, options),
    histories,
    forgetSession() {},
  });

  return {
    ...data,
    manager,
    runtime,
    frames,
    /** Returns what the session's agent reported, as clients received it. */
    eventsOf: (session: PiRpcSession) =>
      frames.flatMap(({ sessionId, event }) => (event && sessionId === session.id ? [event] : [])),
    /** Creates a conversation that has never run. */
    async create(appendSystemPrompt = '') {
      const given = { modelSpec: 'test/scripted', appendSystemPrompt };
      // The random name gives each conversation a workspace of its own, even when a test creates
      // several.
      const { directory, manifest } = await data.addWorkspace(`w${Math.random()}`, [given]);
      const [conversation] = manifest.conversations;
      if (!conversation) throw new Error('The workspace has no conversation');
      return { directory, conversation, file: join(data.store.sessionsDirectory, conversation.history.key) };
    },
    // Relies on `this`, so call it as `live.open()`; taken out of the object, it would fail.
    async open() {
      return runtime.activate((await this.create()).conversation.id);
    },
    // The order matters: agents that still run could use files in the folders that `remove`
    // deletes.
    async close() {
      await runtime.shutdown();
      data.remove();
    },
  };
}

/** Adds a client that is never slow and only records what it receives. */
export function record(manager: LiveSessionManager, take: (frame: Buffer) => void): void {
  // `bufferedAmount` stays 0, so the client never appears to have a backlog. The cast hides that
  // the object has just these three members: a manager that used another one would find it
  // undefined.
  const client = { bufferedAmount: 0, readyState: WebSocket.OPEN, send: take };
  manager.addClient(client as unknown as WebSocket, new PassThrough());
}

/**
 * Returns a copy and leaves the given plan as it was. The module list is replaced, not extended.
 */
function withPrompt(plan: ResolvedSessionPlan, packageRoot: string): ResolvedSessionPlan {
  const module = {
    id: 'domain',
    version: '1.0.0',
    packageRoot,
    type: 'domain' as const,
    origin: 'builtin' as const,
    entrypoints: [{ kind: 'prompt' as const, path: join(packageRoot, 'prompt.md') }],
    nativeRuntimes: [],
    canvasViews: [],
  };
  return { ...plan, modules: [module] };
}

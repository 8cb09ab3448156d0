import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { WebSocket } from 'ws';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { eventually, type TestHost } from './host.ts';

/**
 * Conversations on a running host, over the same routes as the workbench.
 *
 *     useModel(host, server.baseUrl);
 *     const talk = await openConversation(host);
 *     await talk.say('Hello');
 *     await talk.settled();
 */

export type Frame = JsonRecord & { type: string; sessionId?: string; event?: JsonRecord; revision: number };

const sockets = new Set<WebSocket>();
if (process.env.VITEST) {
  const { afterEach } = await import('vitest');
  afterEach(() => {
    for (const socket of sockets) socket.terminate();
    sockets.clear();
  });
}

/** Configures the scripted model server as "test/scripted" for every conversation of the host. */
export function useModel({ home }: Pick<TestHost, 'home'>, baseUrl: string, model: JsonRecord = {}): void {
  const provider = { baseUrl, apiKey: 'dummy-credential', api: 'openai-completions' };
  const models = [{ id: 'scripted', ...model }];
  writeFileSync(join(home, 'agent', 'models.json'), JSON.stringify({ providers: { test: { ...provider, models } } }));
}

/** Returns a request for a conversation in a task directory of its own. */
export function creation(changes: JsonRecord = {}) {
  return {
    requestId: randomUUID(),
    name: 'Junction 12',
    workspace: { kind: 'new', name: 'Roads' },
    model: 'test/scripted',
    domainId: 'com.orbanquel.workbench',
    profile: defaultSessionProfile(),
    ...changes,
  };
}

/** Sends JSON and returns the status and the body of the answer. */
export async function call(host: TestHost, method: string, path: string, body?: unknown) {
  const response = await host.request(path, { method, ...(body !== undefined && { body }) });
  return { status: response.status, body: (await response.json()) as Answer };
}

// biome-ignore lint/suspicious/noExplicitAny: tests read answers of every shape, and a wrong one fails them
type Answer = any;

/** Throws with the whole answer if the host refuses. */
export async function succeed(host: TestHost, method: string, path: string, body?: unknown): Promise<Answer> {
  const answer = await call(host, method, path, body);
  if (answer.status !== 200) throw new Error(`${method} ${path}: ${answer.status} ${JSON.stringify(answer.body)}`);
  return answer.body;
}

export async function createConversation(host: TestHost, changes: JsonRecord = {}) {
  const { directory, manifest, conversation } = await succeed(host, 'POST', '/api/conversations', creation(changes));
  return {
    id: conversation.id as string,
    directory: directory as string,
    workspaceId: manifest.id as string,
    manifest,
  };
}

export type CreatedConversation = Awaited<ReturnType<typeof createConversation>>;

/** Records everything that the host sends to a workbench from now on. */
export async function watch(host: TestHost) {
  const frames: Frame[] = [];
  const socket = new WebSocket(`ws://127.0.0.1:${host.port}/ws`);
  sockets.add(socket);
  socket.on('message', (data) => frames.push(JSON.parse(data.toString())));
  await new Promise((resolve, reject) => socket.on('open', resolve).on('error', reject));
  socket.send(JSON.stringify({ type: 'hello', protocolVersion: 2 }));
  await eventually('the state frame', () => frames.length > 0);
  return { frames, socket };
}

/** Activates a conversation, by default a new one, and returns what a workbench can do with it. */
export async function openConversation(
  host: TestHost,
  existing?: Pick<CreatedConversation, 'id' | 'directory' | 'workspaceId'>,
) {
  const conversation = existing ?? (await createConversation(host));
  const { frames } = await watch(host);
  const path = `/api/conversations/${conversation.id}`;
  const { runtime } = await succeed(host, 'POST', `${path}/activate`, {});
  const sessionId: string = runtime.id;
  const events = (): JsonRecord[] =>
    frames.filter((frame) => frame.sessionId === sessionId).flatMap(({ event }) => (event ? [event] : []));
  const rpc = (command: JsonRecord) => succeed(host, 'POST', '/api/rpc', { sessionId, ...command });
  return {
    ...conversation,
    path,
    sessionId,
    pid: runtime.pid as number,
    frames,
    events,
    rpc,
    say: (message: string, more: JsonRecord = {}) =>
      rpc({ type: 'prompt', message, clientCommandId: randomUUID(), ...more }),
    /** Uploads a file for a message and returns its id. */
    async attach(name: string, content: string | Buffer = name, type = ''): Promise<string> {
      const form = new FormData();
      form.append('file', new File([Buffer.from(content)], name, { type }));
      const response = await fetch(`${host.url}${path}/attachments?source=picker`, {
        method: 'POST',
        headers: { 'X-Orbanquel-Protocol': '2' },
        body: form,
      });
      const { attachments } = (await response.json()) as { attachments: [{ id: string }] };
      return attachments[0].id;
    },
    /** Waits until this number of runs have ended since the conversation was opened. */
    settled: (runs = 1) =>
      eventually(`${runs} settled runs`, () => events().filter(({ type }) => type === 'agent_settled').length >= runs),
    snapshot: () => succeed(host, 'GET', `${path}/snapshot`),
  };
}

export type Talk = Awaited<ReturnType<typeof openConversation>>;

/** Returns the texts of a snapshot's messages, without thinking and tools. */
export function spoken({ snapshot }: { snapshot: { entries: JsonRecord[] } }): string[] {
  return snapshot.entries.flatMap(({ message }) => {
    const { role, content } = (message ?? {}) as { role?: string; content?: unknown };
    if (role !== 'user' && role !== 'assistant') return [];
    const parts = Array.isArray(content) ? (content as { text?: string }[]) : [{ text: String(content) }];
    return [`${role}: ${parts.map(({ text = '' }) => text).join('')}`];
  });
}

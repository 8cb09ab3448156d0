import { afterEach, expect } from 'vitest';
import { WebSocket as Socket } from 'ws';
import { createBrowserKernel } from '../../web/runtime/browser-kernel.ts';
import type { QueuedPrompt } from '../../web/runtime/conversation-store.ts';
import { createHostClient } from '../../web/runtime/host-client.ts';
import { reasoningText, visibleMessageText } from '../../web/runtime/transcript.ts';
import { WebSocketTransport } from '../../web/runtime/websocket-transport.ts';
import { eventually, type TestHost } from './host.ts';

const closings = new Set<() => void>();
/** What the host has sent and the workbench doesn't understand. It would show each as an error. */
const misunderstandings: string[] = [];
afterEach(() => {
  for (const close of closings) close();
  closings.clear();
  expect(misunderstandings.splice(0)).toEqual([]);
});

/**
 * The workbench without its views, in front of a running host: what a browser's window would hold.
 *
 *     const page = openWorkbench(host);
 *     await page.show(conversationId);
 *     await page.kernel.commands.agent.sendPrompt({ sessionId: conversationId, message: 'Hello' });
 */
export function openWorkbench(host: TestHost) {
  let current = host;
  let socket: Socket | undefined;
  const returned: QueuedPrompt[] = [];
  const transport = new WebSocketTransport(() => {
    socket = new Socket(`ws://127.0.0.1:${current.port}/ws`);
    return socket as unknown as WebSocket;
  });
  const client = createHostClient({
    fetch: (path, init) => fetch(current.url + path, init),
    transport,
    dispatch: (action) => kernel.dispatch(action),
    translate: (key) => key,
  });
  const kernel = createBrowserKernel({
    transport,
    http: client.hostFetch,
    returnPrompts: (_, prompts) => returned.push(...prompts),
  });
  const { session, conversation, runtime } = kernel.stores;
  runtime.subscribe(() => {
    const { lastError } = runtime.get();
    if (lastError?.category === 'protocol') misunderstandings.push(lastError.message);
  });
  client.startHostConnection();
  closings.add(() => {
    kernel.dispose();
    // This is how a host of another version closes the connection. The transport doesn't reconnect after that.
    socket?.emit('close', 4006, Buffer.alloc(0));
    socket?.terminate();
  });

  return {
    kernel,
    returned,
    /** Called when the host has started again, at another address. */
    moveTo(next: TestHost) {
      current = next;
    },
    connected: () => eventually('a connection', () => runtime.get().connection === 'connected'),
    /** Opens a conversation as the user does. It starts with its first prompt. */
    async show(id: string): Promise<void> {
      await eventually('a ready host', () => runtime.get().health?.dataState === 'ready');
      // A snapshot requested before the socket is open is requested again, and would arrive some time later.
      await this.connected();
      const view = await kernel.commands.session.loadSnapshot(id);
      if (view.session) kernel.dispatch({ type: 'session/created', session: view.session });
      kernel.dispatch({ type: 'session/activated', sessionId: id });
      const snapshot = await kernel.commands.session.loadSnapshot(id);
      kernel.dispatch({ type: 'session/snapshotReceived', sessionId: id, snapshot });
    },
    /** Returns what the user can read now, including the answer in progress. */
    read(id: string): string[] {
      const { snapshotEntries = [], live } = conversation.find(id) ?? {};
      const messages = snapshotEntries.flatMap(({ message }) => {
        if (message?.role === 'toolResult') return `${message.toolName}: ${visibleMessageText(message)}`;
        const thoughts = reasoningText(message);
        const text = visibleMessageText(message);
        return [...(thoughts ? [`thoughts: ${thoughts}`] : []), ...(text ? [`${message?.role}: ${text}`] : [])];
      });
      if (live?.streamingThinking) messages.push(`thoughts: ${live.streamingThinking}`);
      if (live?.streamingText) messages.push(`assistant: ${live.streamingText}`);
      return messages;
    },
    idle: (id: string) =>
      eventually('an idle conversation', () => !session.isStreaming(id) && !conversation.find(id)?.live.queued.length),
  };
}

import { i18n } from '../i18n/i18n.ts';
import { type BrowserKernel, createBrowserKernel } from './browser-kernel.ts';
import { composerDraftStore } from './composer-drafts.ts';
import type { QueuedPrompt } from './conversation-store.ts';
import { clearForeignFiles } from './foreign-files.ts';
import { createHostClient } from './host-client.ts';
import { WebSocketTransport } from './websocket-transport.ts';

/** The page's only kernel, and its connection to the host that served the page. */

const socketUrl = `${location.protocol === 'https:' ? 'wss:' : 'ws:'}//${location.host}/ws`;
const transport = new WebSocketTransport(() => new WebSocket(socketUrl));

let clearing: Promise<void> | undefined;
/** False while the browser is asking for the login, and after the user has declined. */
let mayRepeat = true;
let isConnected = false;
transport.subscribe(({ kind }) => {
  if (kind === 'message') return;
  const wasConnected = isConnected;
  isConnected = kind === 'connected';
  if (isConnected) {
    mayRepeat = true;
    return;
  }
  // From now on another host may answer, perhaps with another login.
  if (mayRepeat) clearing = undefined;
  if (!wasConnected)
    removeForeignFiles()
      .then(removeForeignCookies)
      .catch(() => {});
});

/**
 * A page on another port can set so many cookies for the socket's address alone that the host refuses it. The browser
 * obeys the order to delete them only in the answer to an ordinary request.
 */
async function removeForeignCookies(): Promise<void> {
  if (mayRepeat) await fetch('/ws', { cache: 'no-store' });
}

/** Removes what other programs have left in this browser, once for each host that answers this page. */
export function removeForeignFiles(): Promise<void> {
  if (clearing) return clearing;
  mayRepeat = false;
  clearing = clearForeignFiles().then(
    ({ isRefused }) => {
      mayRepeat = !isRefused;
    },
    (cause) => {
      mayRepeat = true;
      clearing = undefined;
      throw cause;
    },
  );
  return clearing;
}

const hostClient = createHostClient({
  fetch(path, init) {
    removeForeignFiles().catch(() => {});
    // Another program that used this port may have left answers in the browser's cache.
    return fetch(path, { ...init, cache: 'no-store' });
  },
  transport,
  dispatch: (action) => browserKernel.dispatch(action),
  translate: (key, values) => i18n.t(key, values),
});

export const browserKernel: BrowserKernel = createBrowserKernel({
  transport,
  http: hostClient.hostFetch,
  returnPrompts,
});

export const { startHostConnection, restartHostConnection, probeHostHealth } = hostClient;

/** Puts the prompts of an agent that has ended back into the message field, after what the user is writing there. */
function returnPrompts(conversationId: string, prompts: readonly QueuedPrompt[]): void {
  const texts = [composerDraftStore.getMessage(conversationId), ...prompts.map(({ message }) => message)];
  composerDraftStore.setMessage(conversationId, texts.filter(Boolean).join('\n\n'));

  const known = browserKernel.stores.session.get().attachmentsBySession[conversationId] ?? {};
  const attached = new Set(prompts.flatMap(({ attachmentIds = [] }) => attachmentIds));
  composerDraftStore.setPending(conversationId, (pending) => {
    const there = new Set(pending.map(({ attachment }) => attachment?.id));
    const returned = [...attached].flatMap((id) => (known[id] && !there.has(id) ? known[id] : []));
    const ready = returned.map((attachment) => ({
      localId: attachment.id,
      name: attachment.name,
      status: 'ready' as const,
      attachment,
    }));
    return [...pending, ...ready];
  });
}

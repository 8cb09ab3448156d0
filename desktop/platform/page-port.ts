import type { PagePort } from './platform.ts';

/** Messages from the page to the window. */
export type PageMessage =
  | { kind: 'request'; id: number; channel: string; argument?: unknown }
  | { kind: 'file'; id: number }
  | { kind: 'open'; address: string };

/** The object through which the window reaches the page. It is stored under the symbol of the line's name. */
export interface PageReceiver {
  settle(id: number, failure: string | null, value: unknown): void;
  push(channel: string, value: unknown): void;
  file(id: number): object | undefined;
}

export interface PageSetup {
  /** The name of the function that the browser adds to the page for us. */
  name: string;
  origin: string;
  /** Different each time the window loads an address. */
  load: string;
  storage: [key: string, value: string][];
}

/** This function runs in the page. It is passed there as text, so it can't use anything outside itself. */
export function installPagePort({ name, origin, load, storage }: PageSetup, expose: (port: PagePort) => void): void {
  const line = Reflect.get(window, name) as (message: string) => void;
  // Frames of other pages get the function as well. The window ignores their calls, and removing it here means that
  // they don't even find it.
  Reflect.deleteProperty(window, name);
  if (window !== window.top || location.origin !== origin) return;
  const send = (message: PageMessage) => line(JSON.stringify(message));

  // Local storage belongs to an address, and the host has a new one at every start.
  if (sessionStorage.getItem(name) !== load) {
    localStorage.clear();
    for (const [key, value] of storage) localStorage.setItem(key, value);
    sessionStorage.setItem(name, load);
  }

  let lastId = 0;
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void; file?: object }>();
  const listeners = new Map<string, Set<(value: unknown) => void>>();
  const receiver: PageReceiver = {
    settle(id, failure, value) {
      const request = waiting.get(id);
      waiting.delete(id);
      if (failure === null) request?.resolve(value);
      else request?.reject(new Error(failure));
    },
    push(channel, value) {
      for (const listener of listeners.get(channel) ?? []) listener(value);
    },
    file: (id) => waiting.get(id)?.file,
  };
  Object.defineProperty(window, Symbol.for(name), { value: receiver });

  expose({
    request: (channel, argument) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        waiting.set(lastId, { resolve, reject });
        send({ kind: 'request', id: lastId, channel, argument });
      }),
    subscribe(channel, listener) {
      // Wrapped in a new function, so that the same listener can subscribe twice.
      const own = (value: unknown) => listener(value);
      const registered = listeners.get(channel) ?? new Set();
      listeners.set(channel, registered.add(own));
      return () => registered.delete(own);
    },
    filePath: (file) =>
      new Promise((resolve, reject) => {
        lastId += 1;
        waiting.set(lastId, { resolve: (path) => resolve(String(path)), reject, file });
        send({ kind: 'file', id: lastId });
      }),
  });

  const openOutside = (address: string) => send({ kind: 'open', address: new URL(address, location.href).href });
  window.open = (address) => {
    if (address) openOutside(String(address));
    return null;
  };
  const followLink = (event: MouseEvent) => {
    const link = event.target instanceof Element ? event.target.closest('a') : null;
    if (!link?.href || link.download || event.defaultPrevented || event.button === 2) return;
    const opensWindow =
      link.target === '_blank' || event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!opensWindow && link.origin === origin) return;
    event.preventDefault();
    openOutside(link.href);
  };
  // These run after all listeners of the page itself, which may already have handled the click.
  window.addEventListener('click', followLink);
  window.addEventListener('auxclick', followLink);
}

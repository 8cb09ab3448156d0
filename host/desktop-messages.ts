import { randomUUID } from 'node:crypto';
import { asRecord, type JsonRecord } from '../contracts/common.ts';

/** The host's end of the message channel to the desktop shell. It exists only if the shell started the host. */

export interface DesktopMessage extends JsonRecord {
  /** Begins with "orbanquel-". */
  type: string;
  id?: string;
}

export interface DesktopMessageChannel {
  /** Returns the function that removes the listener. Every listener gets every message. */
  onMessage(listener: (message: DesktopMessage) => void): () => void;
  /** Throws if the shell is gone. */
  send(message: DesktopMessage): Promise<void>;
}

/**
 * The port that the shell's own process facility gives to a helper process. Ordinary child processes have a pipe
 * instead.
 */
interface ParentPort {
  on(event: 'message', listener: (event: { data: unknown }) => void): void;
  off(event: 'message', listener: (event: { data: unknown }) => void): void;
  postMessage(message: unknown): void;
}

export function desktopMessageChannel(): DesktopMessageChannel | undefined {
  const { parentPort } = process as { parentPort?: ParentPort };
  if (parentPort) {
    return {
      onMessage(listener) {
        const receive = (event: { data: unknown }) => deliver(event.data, listener);
        parentPort.on('message', receive);
        return () => parentPort.off('message', receive);
      },
      async send(message) {
        parentPort.postMessage(message);
      },
    };
  }
  if (!process.send) return undefined;
  return {
    onMessage(listener) {
      const receive = (message: unknown) => deliver(message, listener);
      process.on('message', receive);
      return () => process.off('message', receive);
    },
    // Without a callback, writing to a pipe that has just closed raises an error that nobody can catch.
    send: (message) =>
      new Promise((resolve, reject) => {
        if (!process.send) return reject(new Error('The desktop message channel is closed'));
        process.send(message, undefined, undefined, (error) => (error ? reject(error) : resolve()));
      }),
  };
}

/** Sends a request and returns the shell's answer to it, or nothing if none arrives in time. */
export async function askDesktopShell(
  channel: DesktopMessageChannel,
  request: { type: string } & JsonRecord,
  replyType: string,
  timeoutMs: number,
): Promise<DesktopMessage | undefined> {
  const id = randomUUID();
  let timer: NodeJS.Timeout | undefined;
  let removeListener = () => {};
  try {
    return await new Promise((resolve, reject) => {
      timer = setTimeout(() => resolve(undefined), timeoutMs);
      removeListener = channel.onMessage((message) => {
        if (message.type === replyType && message.id === id) resolve(message);
      });
      channel.send({ ...request, id }).catch(reject);
    });
  } finally {
    clearTimeout(timer);
    removeListener();
  }
}

function deliver(value: unknown, listener: (message: DesktopMessage) => void): void {
  const message = asRecord(value);
  if (typeof message?.type === 'string') listener(message as DesktopMessage);
}

import type { Readable, Writable } from 'node:stream';
import type { JsonRecord } from '../../contracts/common.ts';

export interface DevToolsEvent {
  method: string;
  /** The parameters that the browser's protocol defines for this method. */
  params: JsonRecord;
  /** The session of the page that this message concerns. */
  sessionId?: string;
}

interface Reply {
  id?: number;
  result?: JsonRecord;
  error?: { message: string };
}

/**
 * The connection to a browser that was started with `--remote-debugging-pipe`. Nobody else can reach this pipe, and the
 * browser ends as soon as it is closed.
 */
export class DevToolsPipe {
  private readonly input: Writable;
  private readonly waiting = new Map<number, { resolve(result: JsonRecord): void; reject(error: Error): void }>();
  private readonly listeners = new Set<(event: DevToolsEvent) => void>();
  private lastId = 0;
  private isClosed = false;

  constructor(input: Writable, output: Readable) {
    this.input = input;
    input.on('error', () => this.close());
    output.on('error', () => this.close());
    output.on('close', () => this.close());
    let rest = '';
    output.setEncoding('utf8').on('data', (text: string) => {
      const messages = (rest + text).split('\0');
      rest = messages.pop() ?? '';
      for (const message of messages) this.receive(JSON.parse(message));
    });
  }

  onEvent(listener: (event: DevToolsEvent) => void): void {
    this.listeners.add(listener);
  }

  /** Returns the result that the browser's protocol defines for the method. */
  send<Result = JsonRecord>(method: string, params: JsonRecord = {}, sessionId?: string): Promise<Result> {
    return new Promise((resolve, reject) => {
      if (this.isClosed) return reject(new Error('The browser has ended'));
      this.lastId += 1;
      this.waiting.set(this.lastId, { resolve: (result) => resolve(result as Result), reject });
      this.input.write(`${JSON.stringify({ id: this.lastId, method, params, sessionId })}\0`);
    });
  }

  private receive(message: Reply & DevToolsEvent): void {
    if (message.id === undefined) {
      for (const listener of this.listeners) listener(message);
      return;
    }
    const request = this.waiting.get(message.id);
    this.waiting.delete(message.id);
    if (message.error) request?.reject(new Error(message.error.message));
    else request?.resolve(message.result ?? {});
  }

  private close(): void {
    this.isClosed = true;
    for (const { reject } of this.waiting.values()) reject(new Error('The browser has ended'));
    this.waiting.clear();
  }
}

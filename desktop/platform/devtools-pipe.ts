import type { Readable, Writable } from 'node:stream';
import type { JsonRecord } from '../../contracts/common.ts';

export interface DevToolsEvent {
  method: string;
  /** As the browser's protocol describes them for this method. */
  params: JsonRecord;
  /** Of the page that it concerns. */
  sessionId?: string;
}

interface Reply {
  id?: number;
  result?: JsonRecord;
  error?: { message: string };
}

/**
 * Talks to a browser that was started with `--remote-debugging-pipe`: nobody else can reach this line, and the browser ends
 * as soon as it is cut.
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

  /** The result has the shape that the browser's protocol describes for the method. */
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

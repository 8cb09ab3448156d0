const LINE_FEED = 0x0a;

/**
 * Cuts a stream of bytes into lines and holds the unfinished last one, up to a limit: a program that never ends its line
 * can't fill the host's memory. Bytes are joined before they become text, so no character is torn apart.
 */
export class LineBuffer {
  private readonly limit: number;
  private held: Buffer[] = [];
  private heldBytes = 0;

  constructor(limit: number) {
    this.limit = limit;
  }

  /** The lines that the chunk completes. Nothing when it would pass the limit; it is dropped then with all that is held. */
  add(chunk: Buffer): string[] | undefined {
    if (this.heldBytes + chunk.length > this.limit) {
      this.take();
      return undefined;
    }
    const end = chunk.lastIndexOf(LINE_FEED);
    if (end < 0) {
      this.hold(chunk);
      return [];
    }
    this.hold(chunk.subarray(0, end));
    const lines = this.take().split(/\r?\n/);
    this.hold(chunk.subarray(end + 1));
    return lines;
  }

  /** What is held, which is held no longer. */
  take(): string {
    const text = Buffer.concat(this.held).toString('utf8');
    this.held = [];
    this.heldBytes = 0;
    return text;
  }

  private hold(bytes: Buffer): void {
    if (bytes.length === 0) return;
    this.held.push(bytes);
    this.heldBytes += bytes.length;
  }
}

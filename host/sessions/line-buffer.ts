const LINE_FEED = 0x0a;

/**
 * Splits a stream of bytes into lines and keeps the unfinished last one, up to a limit, so that a program that never
 * ends its line can't fill the host's memory. Bytes are joined before they are decoded, so no character is split.
 */
export class LineBuffer {
  private readonly limit: number;
  private held: Buffer[] = [];
  private heldBytes = 0;

  constructor(limit: number) {
    this.limit = limit;
  }

  /**
   * Returns the lines that are completed by this chunk. If the limit would be exceeded, it returns nothing and drops
   * the chunk together with everything it kept.
   */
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

  /** Returns the unfinished line and forgets it. */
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

import { createInterface, type Interface } from 'node:readline';
import { inputPrompt } from './terminal-language.ts';

const PROMPT = inputPrompt(process.stdout);

/**
 * Reads the lines that a person types or a script sends. The terminal is in editing mode only while a line is awaited.
 * In between it behaves as for any program, and Ctrl-C and Ctrl-Z do what they usually do.
 */
export class LineReader {
  private readonly reader: Interface;
  private readonly lines: AsyncIterator<string>;
  private readonly isTerminal = process.stdin.isTTY && process.stdout.isTTY;
  private isClosed = false;

  constructor(onInterrupt: () => void) {
    this.reader = createInterface({
      input: process.stdin,
      output: process.stdout,
      terminal: this.isTerminal,
      prompt: PROMPT,
    });
    // The iterator keeps lines that arrive before anybody asks for them.
    this.lines = this.reader[Symbol.asyncIterator]();
    this.reader.on('SIGINT', onInterrupt);
    // Ctrl-Z had sent the client to the background, and the prompt is no longer on the screen.
    this.reader.on('SIGCONT', () => this.reader.prompt(true));
    this.reader.on('close', () => {
      this.isClosed = true;
    });
  }

  /** Returns the next line, or nothing once the input has ended or the reader was closed. */
  async next(): Promise<string | undefined> {
    if (this.isClosed) process.stdout.write(PROMPT);
    else this.prompt();
    const { done, value } = await this.lines.next();
    if (!done) {
      if (!this.isClosed) this.pause();
      return value;
    }
    process.stdout.write('\n');
    return undefined;
  }

  close(): void {
    this.reader.close();
  }

  private prompt(): void {
    if (this.isTerminal) process.stdin.setRawMode(true);
    this.reader.prompt();
  }

  private pause(): void {
    this.reader.pause();
    if (this.isTerminal) process.stdin.setRawMode(false);
  }
}

import { createInterface, type Interface } from 'node:readline';
import { inputPrompt } from './terminal-language.ts';

const PROMPT = inputPrompt(process.stdout);

/**
 * The lines that a person types or a script sends. Only while one is awaited the terminal is edited in: in between it is
 * an ordinary one, where Ctrl-C and Ctrl-Z do what they do for any program.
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
    // Lines that come before they are asked for are kept.
    this.lines = this.reader[Symbol.asyncIterator]();
    this.reader.on('SIGINT', onInterrupt);
    // Back from the background, where Ctrl-Z had sent it.
    this.reader.on('SIGCONT', () => this.reader.prompt(true));
    this.reader.on('close', () => {
      this.isClosed = true;
    });
  }

  /** The next line, or nothing at the end of the input and when the reader was closed. */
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

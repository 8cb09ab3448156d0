/*
 * Runs one command line from its arguments to its exit code. runCli answers help and version by
 * itself and leaves the rest to runOnHost, which starts a host and stops it again however the work
 * ends. TerminalSession opens the conversation, sends the prompt from the command line and,
 * without --print, goes on to read lines. It also remembers whether a message is running, which
 * decides what an interrupt does. Failures that nobody handles on the way reach runCli, after the
 * host has been stopped.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../node/failure.ts';
import { ignoreOutputFailures } from '../node/output-failures.ts';
import { APPLICATION_ROOT, type CliHost, openSocket, rpc, startHost, stopHost } from './agent-host.ts';
import { CliError, EXIT, usageError } from './cli-error.ts';
import { type CliOptions, helpText, parseCliArgs } from './cli-options.ts';
import { type CliConversation, openConversation } from './conversation.ts';
import { LineReader } from './line-reader.ts';
import { DEFAULT_MODULES, moduleCatalog, moduleList, selectionLabel } from './module-selection.ts';
import { runPrompt } from './prompt-run.ts';
import { inTerminalLanguage } from './terminal-language.ts';
import { terminalText } from './terminal-text.ts';

/**
 * The command-line client: one conversation in a terminal, on an Agent Host of its own. The client itself keeps nothing
 * between runs; the conversation is stored with the user's others. The exit code tells how the run went.
 */
export async function runCli(argv: readonly string[] = process.argv.slice(2)): Promise<void> {
  ignoreOutputFailures();
  try {
    const options = parseCliArgs(argv);
    if (options.command === 'help') print(helpText(applicationVersion(), DEFAULT_MODULES));
    else if (options.command === 'version') console.log(applicationVersion());
    else await runOnHost(options);
  } catch (error) {
    process.stderr.write(`${failureText(error, 'orbanquel: ')}\n`);
    // Sets the code without calling process.exit, which could cut off output that is still being
    // written.
    process.exitCode = error instanceof CliError ? error.exitCode : EXIT.failed;
  }
}

async function runOnHost(options: CliOptions): Promise<void> {
  // Checked before the host starts, as is the prompt file below, so that a usage error doesn't
  // have to wait for a host or stop one.
  if (options.print && options.prompt === '') throw usageError('--print requires a prompt');
  const appendSystemPrompt = loadAppendSystemPrompt(options.appendSystemPromptFile);
  const host = await startHost();
  const terminal = new TerminalSession(host, options);
  const interrupt = () => terminal.interrupt();
  process.on('SIGINT', interrupt);
  // The program that read the answers has gone.
  process.stdout.on('error', interrupt);
  try {
    if (options.command === 'modules') console.log(moduleList(await moduleCatalog(host), options.json));
    else await terminal.converse(appendSystemPrompt);
  } finally {
    process.off('SIGINT', interrupt);
    // Runs after success and failure alike. The commands it returns are reported on standard
    // error, which keeps standard output clear for answers and JSON.
    for (const command of await stopHost(host)) {
      const ended = terminalText(`Ended with the conversation: ${command}`, process.stderr);
      process.stderr.write(`${inTerminalLanguage(ended, process.stderr)}\n`);
    }
  }
}

class TerminalSession {
  private readonly host: CliHost;
  private readonly options: CliOptions;
  /** Aborts the prompt that is running. */
  private running: AbortController | undefined;
  /**
   * Exists only once lines are being read; until then an interrupt has no reader to close.
   */
  private reader: LineReader | undefined;

  constructor(host: CliHost, options: CliOptions) {
    this.host = host;
    this.options = options;
  }

  /** Stops the agent's run if there is one, otherwise the whole client. */
  interrupt(): void {
    // Only the message is given up here. Its run settles in runPrompt, and an interactive
    // conversation then waits for the next line.
    if (this.running) {
      this.running.abort();
      return;
    }
    process.exitCode = EXIT.interrupted;
    this.host.cancelled.abort();
    // Makes the pending next() return undefined, which ends the loop in answerLines and lets
    // runOnHost stop the host.
    this.reader?.close();
  }

  async converse(appendSystemPrompt: string): Promise<void> {
    const { prompt, print, json, jsonl } = this.options;
    const conversation = await openConversation(this.host, this.options, appendSystemPrompt);
    // With --json or --jsonl the banner is left out altogether, even from standard error.
    if (!json && !jsonl) process.stderr.write(inTerminalLanguage(banner(conversation), process.stderr));
    // A failure here ends the client with an exit code. In answerLines, a failed message is only
    // shown and the conversation goes on.
    if (prompt) await this.say(conversation, prompt);
    if (!print) await this.answerLines(conversation);
  }

  private async answerLines(conversation: CliConversation): Promise<void> {
    const { model, modules, directory, sessionId } = conversation;
    const reader = new LineReader(() => this.interrupt());
    this.reader = reader;
    try {
      // Compares with undefined because an empty line is valid input, which is skipped, while
      // undefined means that the input has ended.
      for (let line = await reader.next(); line !== undefined; line = await reader.next()) {
        const text = line.trim();
        if (text === '/exit') break;
        if (text === '/abort') await rpc(this.host, { type: 'abort', sessionId });
        else if (text === '/modules') print(modules.map(selectionLabel).join('\n') || '(none)');
        else if (text === '/status') print(`Model: ${model}\nWorkspace: ${directory}`);
        else if (text) await this.say(conversation, text).catch((error) => console.error(failureText(error)));
      }
    } finally {
      reader.close();
    }
  }

  private async say({ sessionId }: CliConversation, text: string): Promise<void> {
    // Each message needs a new controller, since an aborted one stays aborted and would break off
    // the next run at once.
    this.running = new AbortController();
    try {
      const socket = await openSocket(this.host);
      await runPrompt(this.host, socket, sessionId, text, this.options, this.running.signal);
    } finally {
      // From now on an interrupt stops the whole client again, so this must happen after a failure
      // too.
      this.running = undefined;
    }
  }
}

function print(text: string): void {
  console.log(inTerminalLanguage(text, process.stdout));
}

function failureText(error: unknown, before = ''): string {
  return inTerminalLanguage(before + terminalText(messageOf(error), process.stderr), process.stderr);
}

function banner({ model, modules, directory }: CliConversation): string {
  return `Orbanquel ${applicationVersion()}
Model: ${model}
Modules: ${modules.map(selectionLabel).join(', ') || '(none)'}
Workspace: ${directory}

`;
}

function loadAppendSystemPrompt(file: string): string {
  // The parser makes a given path absolute, so an empty string can only mean that the option
  // wasn't used.
  if (file === '') return '';
  let text: string;
  try {
    text = readFileSync(file, 'utf8').trim();
  } catch {
    throw usageError(`Cannot read appended system prompt file: ${file}`);
  }
  // The text is already trimmed, so a file with nothing but blanks or line breaks is refused as
  // well.
  if (text === '') throw usageError(`Appended system prompt file is empty: ${file}`);
  return text;
}

function applicationVersion(): string {
  const description = JSON.parse(readFileSync(join(APPLICATION_ROOT, 'package.json'), 'utf8')) as { version: string };
  return description.version;
}

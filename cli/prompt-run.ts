import { randomUUID } from 'node:crypto';
import { on } from 'node:events';
import type { WebSocket } from 'ws';
import { asRecord, type JsonRecord, parseJsonRecord } from '../contracts/common.ts';
import { contentText } from '../contracts/content-text.ts';
import { isPiExtensionDialogRequest } from '../contracts/pi-rpc.ts';
import { messageOutcome } from '../contracts/run-feedback.ts';
import type { ConversationSnapshot } from '../contracts/workspace-index.ts';
import { messageOf } from '../node/failure.ts';
import { redactDiagnosticText } from '../node/redaction.ts';
import { type CliHost, jsonRequest, rpc } from './agent-host.ts';
import { CliError } from './cli-error.ts';
import type { CliOptions } from './cli-options.ts';
import { inTerminalLanguage } from './terminal-language.ts';
import { terminalText } from './terminal-text.ts';

const DEFAULT_RESPONSE_SECONDS = 1_000;
const LONGEST_TIMER_MS = 2 ** 31 - 1;
/** How long an aborted run may take to end. The agent promises to need less. */
const SETTLE_TIMEOUT_MS = 10_000;
const WORKBENCH_FRAMES = ['geo_interaction_updated', 'geo_screenshot_updated'];

/**
 * Sends one message and prints the answer as it arrives. The agent's run has ended when this returns or fails, so none
 * of its events can be mistaken for those of the next run. An interrupt aborts the run, which doesn't count as a
 * failure.
 */
export async function runPrompt(
  host: CliHost,
  socket: WebSocket,
  sessionId: string,
  prompt: string,
  options: CliOptions,
  interrupt: AbortSignal,
): Promise<void> {
  const output = new RunOutput(options);
  const listening = new AbortController();
  let failure: CliError | undefined;
  let timer = setTimeout(() => breakOff('Agent response timed out'), responseTimeoutMs());

  const breakOff = (reason?: string) => {
    if (reason) failure ??= new CliError(reason);
    clearTimeout(timer);
    timer = setTimeout(() => {
      failure ??= new CliError('Agent response timed out');
      listening.abort();
    }, SETTLE_TIMEOUT_MS);
    // Wait until the message is sent: before that, the agent has nothing to abort.
    sent.then(() => rpc(host, { type: 'abort', sessionId })).catch(() => {});
  };
  const settle = async () => {
    for await (const frame of sessionFrames(socket, sessionId, listening.signal)) {
      const event = frame.type === 'event' ? (asRecord(frame.event) ?? {}) : frame;
      output.show(frame, event);
      if (isPiExtensionDialogRequest(event) || WORKBENCH_FRAMES.includes(String(event.type))) {
        breakOff('This request requires interaction in the desktop workbench.');
      }
      if (event.type === 'agent_settled') return;
      if (event.type === 'live_session_closed') throw new CliError(`The agent has ended: ${event.reason}`);
    }
  };
  const settled = settle();
  const sent = rpc(host, { type: 'prompt', sessionId, message: prompt, clientCommandId: randomUUID() });

  const onInterrupt = () => breakOff();
  interrupt.addEventListener('abort', onInterrupt);
  if (interrupt.aborted) onInterrupt();

  try {
    await Promise.all([sent, settled]);
    if (failure) throw failure;
    output.finish(sessionId, await finalAnswer(host));
  } catch (error) {
    output.endLine();
    throw failure ?? error;
  } finally {
    clearTimeout(timer);
    listening.abort();
    interrupt.removeEventListener('abort', onInterrupt);
  }
}

/** Yields what the host reports about one live session, for as long as the connection lasts. */
async function* sessionFrames(socket: WebSocket, sessionId: string, signal: AbortSignal): AsyncGenerator<JsonRecord> {
  try {
    for await (const [data] of on(socket, 'message', { signal, close: ['close'] })) {
      const frame = parseJsonRecord(String(data));
      if (frame?.sessionId === sessionId) yield frame;
    }
  } catch (error) {
    throw new CliError(`Agent Host connection failed: ${messageOf(error)}`);
  }
  throw new CliError('Agent Host connection closed before the response completed');
}

function responseTimeoutMs(): number {
  const seconds = Number(process.env.ORBANQUEL_AGENT_RESPONSE_TIMEOUT_SECONDS);
  return Math.min((seconds > 0 ? seconds : DEFAULT_RESPONSE_SECONDS) * 1_000, LONGEST_TIMER_MS);
}

/** The last text of the run that has just ended. Only messages after the user's last one belong to that run. */
async function finalAnswer(host: CliHost): Promise<string> {
  const path = `/api/conversations/${host.conversationId}/snapshot`;
  const { snapshot } = await jsonRequest<ConversationSnapshot>(host, path);
  const messages = snapshot.entries
    .filter(({ type }) => type === 'message')
    .map(({ message }) => asRecord(message) ?? {});
  const run = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const answers = run.filter(({ role }) => role === 'assistant');
  const last = answers.at(-1);
  if (!last) throw new CliError('The agent ended without an answer.');
  const outcome = messageOutcome(last);
  if (outcome?.status === 'failed') throw new CliError(failureText(outcome.reason, last.errorMessage));
  return answers.map(({ content }) => contentText(content)).findLast(Boolean) ?? '';
}

function failureText(reason: string, errorMessage: unknown): string {
  if (reason === 'output_limit') return 'The response reached the output limit and is incomplete.';
  // Model servers quote the credentials they refuse.
  return redactDiagnosticText(String(errorMessage || `The model's provider failed (${reason}).`));
}

/** Answers go to standard output; everything else goes to standard error. */
class RunOutput {
  private readonly options: CliOptions;
  private hasText = false;
  private isInLine = false;

  constructor(options: CliOptions) {
    this.options = options;
  }

  show(frame: JsonRecord, event: JsonRecord): void {
    if (this.options.jsonl) console.log(JSON.stringify(frame));
    if (this.options.json || this.options.jsonl) return;
    const { type, delta } = asRecord(event.assistantMessageEvent) ?? {};
    if (event.type === 'message_update' && type === 'text_delta' && typeof delta === 'string') this.write(delta);
    if (event.type === 'message_start') this.endLine();
    if (event.type === 'tool_execution_start') {
      this.endLine();
      const parameters = this.options.verbose ? ` ${JSON.stringify(event.args ?? {})}` : '';
      const call = terminalText(`[tool] ${event.toolName ?? 'unknown'}${parameters}`, process.stderr);
      process.stderr.write(`${inTerminalLanguage(call, process.stderr)}\n`);
    }
  }

  /** An answer that was already shown while it arrived isn't printed again. */
  finish(sessionId: string, answer: string): void {
    if (this.options.json || this.options.jsonl) {
      console.log(JSON.stringify({ type: 'result', sessionId, answer }));
    } else {
      console.log(this.hasText ? '' : terminalText(answer, process.stdout));
    }
  }

  /** Makes sure that the next output starts on a new line. */
  endLine(): void {
    if (this.isInLine) this.write('\n');
  }

  private write(text: string): void {
    if (text === '') return;
    process.stdout.write(terminalText(text, process.stdout));
    this.hasText = true;
    this.isInLine = !text.endsWith('\n');
  }
}

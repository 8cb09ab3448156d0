import type { JsonRecord } from '../contracts/common.ts';
import type { ToolOutput } from '../contracts/extension.ts';
import type { MessageLog } from './message-log.ts';
import { type AssistantMessage, type ToolCallPart, toolCallsOf } from './messages.ts';
import { failedOutput, type Toolbox } from './toolbox.ts';

/** How long an aborted tool may take to return a result of its own. */
const GRACE_MS = 2_000;

export interface Answer {
  message: AssistantMessage;
  /** What is wrong with the arguments of a call, by the call's id. */
  faults: Map<string, string>;
}

/** Runs the tool calls of an answer, one after the other. Each call gets a result, whether it ran or not. */
export class ToolRunner {
  private readonly toolbox: Toolbox;
  private readonly log: MessageLog;
  private readonly announce: (event: JsonRecord) => void;
  private readonly hasNewMessage: () => boolean;

  /**
   * `hasNewMessage` returns true when the user has written something new. Calls that haven't started yet are then
   * skipped.
   */
  constructor(toolbox: Toolbox, log: MessageLog, announce: (event: JsonRecord) => void, hasNewMessage: () => boolean) {
    this.toolbox = toolbox;
    this.log = log;
    this.announce = announce;
    this.hasNewMessage = hasNewMessage;
  }

  async runAll({ message, faults }: Answer, signal: AbortSignal): Promise<void> {
    for (const call of toolCallsOf(message)) {
      const reason = this.reasonToSkip(message, faults.get(call.id), signal);
      if (reason === undefined) await this.run(call, signal);
      else this.log.addResult(call, failedOutput(reason));
    }
  }

  private reasonToSkip(message: AssistantMessage, fault: string | undefined, signal: AbortSignal): string | undefined {
    if (signal.aborted) return 'Cancelled by the user';
    if (message.stopReason === 'error') return 'Not run: the answer broke off';
    if (this.hasNewMessage()) return 'Skipped: a new message arrived';
    if (fault === undefined) return undefined;
    return message.stopReason === 'length'
      ? 'Not run: the answer reached its output limit in the middle of this call. Do the work in smaller pieces.'
      : `Not run: the arguments are not valid JSON (${fault})`;
  }

  private async run(call: ToolCallPart, signal: AbortSignal): Promise<void> {
    const names = { toolCallId: call.id, toolName: call.name };
    this.announce({ type: 'tool_execution_start', ...names, args: call.arguments });
    let isRunning = true;
    const progress = (partial: ToolOutput) => {
      if (!isRunning) return;
      const { isError: _, ...partialResult } = this.log.fitOutput(partial);
      this.announce({ type: 'tool_execution_update', ...names, partialResult });
    };
    const output = this.log.fitOutput(
      await withinGrace(this.toolbox.run(call, signal, progress), signal).finally(() => {
        isRunning = false;
      }),
    );
    const { isError = false, ...result } = output;
    this.announce({ type: 'tool_execution_end', ...names, result, isError });
    this.log.addResult(call, output);
  }
}

/** A tool that ignores the signal is abandoned. */
async function withinGrace(running: Promise<ToolOutput>, signal: AbortSignal): Promise<ToolOutput> {
  let timer: NodeJS.Timeout | undefined;
  let startTimer = () => {};
  const givenUp = new Promise<ToolOutput>((resolve) => {
    startTimer = () => {
      timer = setTimeout(() => resolve(failedOutput('Cancelled by the user')), GRACE_MS);
    };
  });
  signal.addEventListener('abort', startTimer);
  try {
    return await Promise.race([running, givenUp]);
  } finally {
    signal.removeEventListener('abort', startTimer);
    clearTimeout(timer);
  }
}

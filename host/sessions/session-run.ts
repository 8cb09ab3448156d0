import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { isPiExtensionDialogRequest } from '../../contracts/pi-rpc.ts';
import {
  messageOutcome,
  type RetryState,
  type RunOutcome,
  retryOutcome,
  retryState,
} from '../../contracts/run-feedback.ts';

/**
 * The state of a run that isn't in the history. With it, a client that joins in the middle sees the same as one that
 * was there from the start.
 */
export interface SessionRun {
  isStreaming: boolean;
  isCompacting: boolean;
  /** The part of the answer that has arrived. */
  streamingMessage: JsonRecord | undefined;
  retry: RetryState | undefined;
  /** Set if the last run ended without success. */
  runOutcome: RunOutcome | undefined;
  /** The newest event of each running tool, by the id of the call. */
  activeTools: ReadonlyMap<string, JsonRecord>;
  /** The agent's dialogs that are waiting for the user. */
  pendingExtensionUiRequests: ReadonlyMap<string, JsonRecord>;
}

/** Updates the run with one event of the agent. */
export function followRun(run: SessionRun, event: JsonRecord): void {
  const message = asRecord(event.message);
  const isAnswer = message?.role === 'assistant';
  switch (event.type) {
    case 'agent_start':
      run.isStreaming = true;
      run.runOutcome = undefined;
      break;
    case 'turn_start':
      run.isStreaming = true;
      break;
    case 'message_start':
      if (isAnswer) run.streamingMessage = message;
      break;
    case 'message_update': {
      const answer = message ?? asRecord(asRecord(event.assistantMessageEvent)?.partial);
      if (answer?.role === 'assistant') run.streamingMessage = answer;
      break;
    }
    case 'message_end':
      if (!isAnswer) break;
      run.streamingMessage = undefined;
      run.runOutcome = messageOutcome(message);
      break;
    case 'tool_execution_start':
    case 'tool_execution_update':
    case 'tool_execution_end':
      run.activeTools = withTool(run.activeTools, event);
      break;
    case 'auto_retry_start':
      run.runOutcome = undefined;
      run.retry = retryState(event);
      break;
    case 'auto_retry_end':
      run.retry = undefined;
      run.runOutcome = retryOutcome(event);
      break;
    case 'compaction_start':
    case 'auto_compaction_start':
      run.isCompacting = true;
      break;
    case 'compaction_end':
    case 'auto_compaction_end':
      run.isCompacting = false;
      break;
    case 'extension_ui_request':
      if (isPiExtensionDialogRequest(event) && typeof event.id === 'string' && event.id !== '') {
        run.pendingExtensionUiRequests = new Map(run.pendingExtensionUiRequests).set(event.id, event);
      }
      break;
    case 'agent_settled':
      run.isStreaming = false;
      run.streamingMessage = undefined;
      run.retry = undefined;
      run.activeTools = new Map();
      run.pendingExtensionUiRequests = new Map();
      break;
  }
}

function withTool(activeTools: SessionRun['activeTools'], event: JsonRecord): SessionRun['activeTools'] {
  const { type, toolCallId } = event;
  if (typeof toolCallId !== 'string') return activeTools;
  const tools = new Map(activeTools);
  if (type === 'tool_execution_end') tools.delete(toolCallId);
  // Clients that join later must still see this as a start.
  else tools.set(toolCallId, { ...tools.get(toolCallId), ...event, type: 'tool_execution_start' });
  return tools;
}

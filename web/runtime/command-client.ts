/*
 * Gathers the command groups into one client. The groups share one context, and with it the same
 * connection and the same `dispatch`; only the session commands also receive `fenced`, which wraps
 * their loads. Answers to an agent's questions are built here directly, from `commandData` and a
 * fresh command id.
 */
import { type AgentCommands, createAgentCommands } from './agent-commands.ts';
import {
  type CanvasCommands,
  type CitationCommands,
  createCanvasCommands,
  createCitationCommands,
  createGeoCommands,
  createReportCommands,
  createVideoCommands,
  type GeoCommands,
  type ReportCommands,
  type VideoCommands,
} from './capability-commands.ts';
import { type CommandContext, commandData } from './command-context.ts';
import { randomUuid } from './identity.ts';
import { createPlatformCommands, type PlatformCommands } from './platform-commands.ts';
import { createSessionCommands, type Fenced, type SessionCommands } from './session-commands.ts';

/** Everything that the page can ask its host to do. Each command fails with an `AppError`. */
export interface CommandClient {
  readonly agent: AgentCommands;
  readonly session: SessionCommands;
  readonly citation: CitationCommands;
  readonly video: VideoCommands;
  readonly geo: GeoCommands;
  readonly canvas: CanvasCommands;
  readonly report: ReportCommands;
  readonly platform: PlatformCommands;
  readonly extensionUi: ExtensionUiCommands;
}

export interface ExtensionUiCommands {
  /** Answers an agent's question. No `response` means that the user closed it. The question disappears at once. */
  respond(answer: {
    readonly sessionId?: string | null;
    readonly id: unknown;
    readonly response?: object;
  }): Promise<void>;
}

export function createCommandClient(context: CommandContext, fenced: Fenced): CommandClient {
  return {
    agent: createAgentCommands(context),
    session: createSessionCommands(context, fenced),
    citation: createCitationCommands(context),
    video: createVideoCommands(context),
    geo: createGeoCommands(context),
    canvas: createCanvasCommands(context),
    report: createReportCommands(context),
    platform: createPlatformCommands(context),
    extensionUi: {
      // The default applies only when `response` is left out, and it tells the host that the
      // question was cancelled.
      async respond({ sessionId, id, response = { cancelled: true } }) {
        // Happens before the request, so a failure rejects the promise but doesn't bring the
        // question back from here.
        context.dispatch({ type: 'extensionUi/resolved', sessionId, requestId: id });
        // A missing or null id leaves the field out of the command altogether.
        const conversation = sessionId ? { sessionId } : {};
        // `response` is spread first, so a field of the same name in it can't replace the
        // question's id, the command id or the conversation.
        await commandData(context, 'extension_ui_response', {
          ...response,
          id,
          clientCommandId: randomUuid(),
          ...conversation,
        });
      },
    },
  };
}

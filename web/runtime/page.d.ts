/*
 * Declares types only and runs nothing. Views read the kernel through stores, which share one
 * small contract of reading the current value and subscribing to changes, and act on it through
 * commands or `dispatch`. The records named `bySession`, like the others in the session state, are
 * keyed by conversation id, so a missing key means that nothing is known for that conversation.
 */
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import type { CitationDetail, CitationEnvelope } from '../../contracts/citation.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { AppError } from '../../contracts/errors.ts';

/*
 * What the views that stand already take from the page's kernel. The module itself takes this file's place.
 */

interface Readable<Value> {
  get(): Value;
  subscribe(listener: () => void): () => void;
}

interface RuntimeState {
  connection: 'disconnected' | 'connecting' | 'connected';
  lastError: AppError | null;
  health: JsonRecord | null;
}

interface ConversationView {
  id: string;
}

interface SessionState {
  sessions: ConversationView[];
  compactingBySession: Record<string, boolean>;
  /**
   * The outer key is the conversation's id and the inner one the attachment's.
   */
  attachmentsBySession: Record<string, Record<string, AttachmentRecord>>;
}

interface ExtensionUiState {
  current: { sessionId: string | null; request: JsonRecord } | null;
  queue: { sessionId: string | null; request: JsonRecord }[];
}

export declare const browserKernel: {
  readonly stores: {
    readonly runtime: Readable<RuntimeState>;
    /**
     * Maps a conversation's id to that of its running session; null or undefined means that it has
     * none.
     */
    readonly session: Readable<SessionState> & { liveSessionId(conversationId: string): string | null | undefined };
    readonly conversation: Readable<{ bySession: Record<string, object> }>;
    readonly toolExecution: Readable<{ bySession: Record<string, Record<string, object>> }>;
    readonly extensionUi: Readable<ExtensionUiState>;
  };
  readonly commands: {
    readonly citation: {
      list(
        conversationId: string,
        options?: { offset?: number; ids?: readonly string[]; signal?: AbortSignal },
      ): Promise<CitationEnvelope>;
      detail(conversationId: string, evidenceId: string, signal?: AbortSignal): Promise<CitationDetail>;
    };
    readonly extensionUi: {
      respond(answer: { sessionId?: string | null; id: unknown; response?: object }): Promise<void>;
    };
  };
  dispatch(action: { type: string } & JsonRecord): void;
};

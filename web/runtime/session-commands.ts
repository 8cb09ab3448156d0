/*
 * Carries out what the page asks of conversations, their files and attachments, and workspaces. A
 * command usually builds an address, waits for `requestAnswer`, and only then dispatches an
 * action, so a failed request leaves the stores as they were. Answers can arrive in another order
 * than their requests, so counters shared by the methods decide whether a list may still be shown.
 * Snapshots pass through `fenced`, which holds back the conversation's events while one loads.
 * Commands that end a session also dispatch its closing, without waiting for the socket to report
 * it.
 */
import { ATTACHMENT_TOO_LARGE, type AttachmentRecord, MAX_ATTACHMENT_BYTES } from '../../contracts/attachments.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import { appError } from '../../contracts/errors.ts';
import type { SessionMetadata } from '../../contracts/live-session.ts';
import type { ConversationRecord, CreateConversationInput, WorkspaceManifest } from '../../contracts/workspace.ts';
import type {
  ConversationSearchResult,
  LinkedConversationSnapshot,
  WorkspaceIndex,
} from '../../contracts/workspace-index.ts';
import { conversationUrl } from './addresses.ts';
import { type CommandContext, requestAnswer } from './command-context.ts';
import type { ConversationSnapshotView } from './conversation-snapshot.ts';
import { type ConversationView, projectConversation } from './conversation-view.ts';

export interface SessionCommands {
  list(): Promise<WorkspaceIndex>;
  searchHistory(query: string, signal?: AbortSignal): Promise<ConversationSearchResult[]>;
  /**
   * Dispatches nothing, so the caller has to bring the new conversation into view itself.
   */
  create(input: CreateConversationInput): Promise<ConversationView>;
  /** Starts the conversation's agent, calls `onReady`, then shows the conversation as it is by then. */
  activate(conversationId: string, body?: ActivationInput, onReady?: () => void): Promise<ConversationView | undefined>;
  rename(change: {
    readonly conversationId: string;
    readonly name: string;
    /**
     * Goes to the host together with the name, as the revision that the caller believes to be
     * current.
     */
    readonly expectedRevision: number;
  }): Promise<void>;
  /** Returns the titles of drawings that couldn't come along. */
  moveConversation(conversationId: string, body: JsonRecord): Promise<readonly string[]>;
  /** With `'end'`, loads only the newest entries, which is enough for a first look. */
  loadSnapshot(conversationId: string, part?: 'end'): Promise<ConversationSnapshotView>;
  listFiles(conversationId: string, path?: string): Promise<FileListing>;
  readFileContent(conversationId: string, path: string): Promise<FileContent>;
  /** Opens a file with the default program of the host's system. */
  openInSystem(conversationId: string, path: string): Promise<void>;
  listAttachments(conversationId: string): Promise<AttachmentRecord[]>;
  uploadAttachment(upload: {
    readonly sessionId: string;
    readonly file: File;
    readonly source: AttachmentRecord['source'];
  }): Promise<AttachmentRecord>;
  deleteAttachment(conversationId: string, attachmentId: string): Promise<void>;
  /** Ends the conversation's agent. A working agent is only ended if `stopCurrent` is set. */
  close(conversationId: string, stopCurrent?: boolean): Promise<void>;
  deleteConversation(conversationId: string, body: DeletionInput): Promise<void>;
  updateWorkspace(workspaceId: string, body: JsonRecord): Promise<void>;
  deleteWorkspace(workspaceId: string, body: DeletionInput): Promise<void>;
  deleteIsolatedWorkspace(workspaceId: string, body: DeletionInput): Promise<void>;
  /** Takes a workspace off the list whose folder is missing. */
  unlistWorkspace(workspaceId: string, stopCurrent?: boolean): Promise<void>;
  /** Requests a report about the storage inventory or, with a body, settles something in it. */
  migration<Answer = JsonRecord>(path?: string, body?: JsonRecord): Promise<Answer>;
}

export interface ActivationInput {
  readonly stopCurrent?: boolean;
  readonly confirmCurrentConfiguration?: JsonRecord;
}

/**
 * Sent to the host unchanged as the body of the request; none of these fields is checked here.
 */
export interface DeletionInput {
  readonly requestId: string;
  readonly expectedRevision: number;
  readonly confirm: boolean;
  readonly stopCurrent?: boolean;
}

export interface FileListing {
  /** The directory's path as resolved by the host. */
  readonly path: string;
  readonly items: readonly FileItem[];
}

interface FileItem {
  readonly name: string;
  readonly path: string;
  readonly isDirectory: boolean;
  /** In bytes; null for a directory. */
  readonly size: number | null;
  /** In milliseconds. */
  readonly mtime: number;
}

export interface FileContent {
  readonly content: string;
  readonly encoding: 'utf8' | 'base64';
  readonly size: number;
}

/** Loads a snapshot, and keeps the conversation's events until it is there. */
export type Fenced = (
  conversationId: string,
  load: () => Promise<ConversationSnapshotView>,
) => Promise<ConversationSnapshotView>;

interface ConversationAnswer {
  readonly conversation: ConversationRecord;
  readonly workspace: { readonly id: string; readonly path: string; readonly revision: number };
  readonly runtime: SessionMetadata | null;
}

/**
 * Counted after the spaces around the query have been removed.
 */
const SHORTEST_QUERY = 2;

export function createSessionCommands(context: CommandContext, fenced: Fenced): SessionCommands {
  const { dispatch, liveSessionId } = context;
  /** The number of the last index that was requested, and of the one that is shown. */
  let lastList = 0;
  // Stays at 0 until the first index is shown, and never falls.
  let shownList = 0;
  /** Rises with every change to a conversation's attachments. A list that was requested before is then out of date. */
  const attachmentTurns = new Map<string, number>();

  // Returns the new number, so a caller can keep it and see later whether another change has come
  // in between. The first turn of a conversation is 1.
  function nextTurn(conversationId: string): number {
    const turn = (attachmentTurns.get(conversationId) ?? 0) + 1;
    attachmentTurns.set(conversationId, turn);
    return turn;
  }

  /** The host has closed this session, but the frame that says so may arrive later. */
  function forgetRuntime(conversationId: string): void {
    const bound = liveSessionId(conversationId);
    // Without a bound session, the store has nothing to close, and no action is sent.
    if (bound) dispatch({ type: 'session/runtimeClosed', liveSessionId: bound });
  }

  function loadSnapshot(conversationId: string, part?: 'end'): Promise<ConversationSnapshotView> {
    // The request is handed over as a function, so that `fenced` decides when it starts and can
    // hold back events before that. An event that arrived in between could otherwise be missing
    // from the snapshot.
    return fenced(conversationId, async () => {
      // With `'end'` the address ends in `/snapshot?part=end`, otherwise in `/snapshot`.
      const path = `${conversationUrl(conversationId)}/snapshot${part ? `?${new URLSearchParams({ part })}` : ''}`;
      const answer = await requestAnswer<LinkedConversationSnapshot>(context, path, { conversationId });
      const { snapshot, conversation, workspace, runtime, resourceLinks, hostGeneration, revision } = answer;
      const session = { ...projectConversation(conversation, workspace, runtime), resourceLinks };
      // The members after the spread win over any of the same name in `snapshot`. `sessionId`
      // holds the conversation's id here, not that of the running session.
      return { ...snapshot, hostGeneration, revision, sessionId: conversationId, session };
    });
  }

  // Only waits for the host to accept the change and dispatches nothing. A caller that wants to
  // see the result has to load the index again.
  async function changeWorkspace(path: string, method: string, body: object): Promise<void> {
    await requestAnswer(context, path, { method, body });
  }

  return {
    loadSnapshot,
    async list() {
      lastList += 1;
      // Kept in a constant of its own, because `lastList` may rise while the request is under way.
      const mine = lastList;
      const index = await requestAnswer<WorkspaceIndex>(context, '/api/workspaces');
      // An answer that was overtaken by a later one lacks what has been created since.
      if (mine > shownList) {
        // Suppose that requests 1 and 2 are under way. If 2 is answered first, `shownList` becomes
        // 2, and 1 is no longer shown because 1 > 2 is false. If 1 comes first, it is shown and
        // then replaced by 2. A request that fails leaves `shownList` alone, so it can't suppress
        // an older answer.
        shownList = mine;
        dispatch({ type: 'session/indexReceived', index });
      }
      // An overtaken caller still gets its own answer, even though the store didn't take it.
      return index;
    },
    async searchHistory(query, signal) {
      const q = query.trim();
      // The query "a " is one character long once trimmed, so it gives an empty list without a
      // request.
      if (q.length < SHORTEST_QUERY) return [];
      const path = `/api/conversations/search?${new URLSearchParams({ q })}`;
      return (await requestAnswer<{ results: ConversationSearchResult[] }>(context, path, { signal })).results;
    },
    async create(body) {
      const { conversation, manifest, directory } = await requestAnswer<{
        conversation: ConversationRecord;
        manifest: WorkspaceManifest;
        directory: string;
      }>(context, '/api/conversations', { method: 'POST', body });
      // The host names the folder separately, so it is put in as the `path` that the projection
      // gets with the workspace. The null says that no agent runs yet.
      return projectConversation(conversation, { ...manifest, path: directory }, null);
    },
    async activate(conversationId, body = {}, onReady = () => {}) {
      const path = `${conversationUrl(conversationId)}/activate`;
      const answer = await requestAnswer<{ runtime: SessionMetadata }>(context, path, {
        method: 'POST',
        body,
        conversationId,
      });
      // The runtime is dispatched before the snapshot is requested. If loading then fails, the
      // call fails, but the store still knows about the running agent.
      dispatch({ type: 'session/runtimeReceived', runtime: answer.runtime });
      // `loadSnapshot` enters `fenced` before `onReady` runs, so events that `onReady` sets off
      // fall inside the fence. Awaiting the snapshot here would make `onReady` wait for it.
      const loading = loadSnapshot(conversationId);
      onReady();
      const snapshot = await loading;
      dispatch({ type: 'session/snapshotReceived', sessionId: conversationId, snapshot });
      return snapshot.session;
    },
    // The id belongs in the address, so it is split off, and the body keeps only the name and the
    // expected revision.
    async rename({ conversationId, ...body }) {
      await requestAnswer(context, conversationUrl(conversationId), { method: 'PATCH', body, conversationId });
      // Carries only the id and the new name, and only once the host has accepted the change.
      dispatch({ type: 'session/updated', session: { id: conversationId, sessionName: body.name } });
    },
    async moveConversation(conversationId, body) {
      const path = `${conversationUrl(conversationId)}/move`;
      const options = { method: 'POST', body, conversationId };
      const answer = await requestAnswer<ConversationAnswer & { stayed?: string[] }>(context, path, options);
      // This must come before the update below. `answer.runtime` may describe a new session, and
      // looking up the bound one afterwards could find and close that instead of the old one.
      forgetRuntime(conversationId);
      const session = projectConversation(answer.conversation, answer.workspace, answer.runtime);
      dispatch({ type: 'session/updated', session });
      // When the host doesn't mention `stayed`, every drawing has come along.
      return answer.stayed ?? [];
    },
    listFiles(conversationId, path) {
      // Only an undefined path leaves out the query. An empty one is still sent, as `?path=`.
      const query = path === undefined ? '' : `?${new URLSearchParams({ path })}`;
      return requestAnswer(context, `${conversationUrl(conversationId)}/files${query}`, { conversationId });
    },
    readFileContent(conversationId, path) {
      const query = new URLSearchParams({ path });
      return requestAnswer(context, `${conversationUrl(conversationId)}/files/content?${query}`, { conversationId });
    },
    async openInSystem(conversationId, path) {
      const url = `${conversationUrl(conversationId)}/open`;
      await requestAnswer(context, url, { method: 'POST', body: { path }, conversationId });
    },
    async listAttachments(conversationId) {
      // The turn is taken before the request. If this list has turn 1 and an upload finishes
      // meanwhile, the turn becomes 2, and the answer is returned but not dispatched, since it may
      // lack the new file. A second call of this method overtakes the first in the same way, even
      // if the second one fails.
      const turn = nextTurn(conversationId);
      const path = `${conversationUrl(conversationId)}/attachments`;
      const answer = await requestAnswer<{ attachments?: AttachmentRecord[] }>(context, path, { conversationId });
      const attachments = answer.attachments ?? [];
      if (attachmentTurns.get(conversationId) === turn) {
        dispatch({ type: 'session/attachmentsReceived', sessionId: conversationId, attachments });
      }
      return attachments;
    },
    async uploadAttachment({ sessionId: conversationId, file, source }) {
      // Over a slow line, the host's refusal would come after minutes, and a proxy's says nothing.
      if (file.size > MAX_ATTACHMENT_BYTES) {
        // A file of exactly `MAX_ATTACHMENT_BYTES` still passes.
        const fault = { code: 'attachment_too_large', message: ATTACHMENT_TOO_LARGE };
        throw appError({ ...fault, category: 'session', sessionId: conversationId, retryable: false });
      }
      const body = new FormData();
      body.append('file', file, file.name);
      const path = `${conversationUrl(conversationId)}/attachments?${new URLSearchParams({ source })}`;
      const answer = await requestAnswer<{ attachments?: AttachmentRecord[] }>(context, path, {
        method: 'POST',
        body,
        conversationId,
      });
      // One file is sent for each request, so only the first record counts. An answer without one
      // is treated as a failed upload.
      const attachment = answer?.attachments?.[0];
      if (!attachment) {
        const fault = { code: 'attachment_upload_invalid_response', message: '附件上传响应无效' };
        throw appError({ ...fault, category: 'transport', sessionId: conversationId, retryable: false });
      }
      // Raised only after success and before the dispatch, so a list requested earlier can't
      // replace the attachments with a state from before this upload.
      nextTurn(conversationId);
      dispatch({ type: 'session/attachmentAdded', sessionId: conversationId, attachment });
      return attachment;
    },
    async deleteAttachment(conversationId, attachmentId) {
      // Encoding keeps an id with a slash or question mark within one segment of the path.
      const path = `${conversationUrl(conversationId)}/attachments/${encodeURIComponent(attachmentId)}`;
      await requestAnswer(context, path, { method: 'DELETE', conversationId });
      // Without a new turn, a list that was requested before the deletion could bring the
      // attachment back.
      nextTurn(conversationId);
      dispatch({ type: 'session/attachmentRemoved', sessionId: conversationId, attachmentId });
    },
    async close(conversationId, stopCurrent = false) {
      const path = `${conversationUrl(conversationId)}/close`;
      await requestAnswer(context, path, { method: 'POST', body: { stopCurrent }, conversationId });
      // Runs only if the host has agreed to close. When it refuses, the store keeps its session.
      forgetRuntime(conversationId);
    },
    deleteConversation: (conversationId, body) => changeWorkspace(conversationUrl(conversationId), 'DELETE', body),
    updateWorkspace: (workspaceId, body) => changeWorkspace(workspaceUrl(workspaceId), 'PATCH', body),
    deleteWorkspace: (workspaceId, body) => changeWorkspace(`${workspaceUrl(workspaceId)}/delete`, 'POST', body),
    unlistWorkspace: (workspaceId, stopCurrent = false) =>
      changeWorkspace(`${workspaceUrl(workspaceId)}/unlist`, 'POST', { stopCurrent }),
    deleteIsolatedWorkspace: (workspaceId, body) =>
      changeWorkspace(`${workspaceUrl(workspaceId)}/migration/delete`, 'POST', body),
    // Whether there is a body decides between reading and changing: only undefined means reading,
    // so even an empty object is sent with POST.
    migration: (path = '/api/migration', body) =>
      requestAnswer(context, path, body === undefined ? {} : { method: 'POST', body }),
  };
}

function workspaceUrl(workspaceId: string): string {
  return `/api/workspaces/${encodeURIComponent(workspaceId)}`;
}

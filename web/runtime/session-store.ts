/*
 * Keeps one immutable state with the opened conversations, their live sessions and the workspace
 * index. Its public methods compute the next state, largely through the pure functions at the
 * bottom, and hand it to `change`, which leaves the store alone when the same object comes back.
 * That is why several of those functions return their input when nothing differs, and why
 * `shareUnchanged` keeps equal parts identical. A conversation and its live session point at each
 * other, through the runtime's `conversationId` and the view's `liveSessionId`, so adding or
 * removing a runtime also updates the view.
 */
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import type {
  GeoInteractionRequest,
  GeoInteractionResponse,
  GeoScreenshotRequest,
} from '../../contracts/geo-interaction.ts';
import { parsePiMessageQueue } from '../../contracts/pi-rpc.ts';
import type { WorkspaceIndex, WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import type { ConversationSnapshotView, GeoInteractionState } from './conversation-snapshot.ts';
import type { ConversationView, LiveRuntime } from './conversation-view.ts';
import { createStore } from './create-store.ts';
import { shareUnchanged } from './share-unchanged.ts';

export interface SessionState {
  /** The conversations that the user has opened, oldest first. */
  readonly sessions: readonly ConversationView[];
  /** By the live session's id. */
  readonly runtimes: Readonly<Record<string, LiveRuntime>>;
  readonly workspaces: readonly WorkspaceIndexEntry[];
  readonly indexLoaded: boolean;
  /** Whether something of an earlier version that belongs to no workspace keeps conversations closed. */
  readonly hasLooseSources: boolean;
  readonly activeSessionId: string | null;
  /**
   * Kept beside the views' own `isStreaming`: views and lists copy their flag here, while
   * `setStreaming` and snapshots write here directly. A missing entry counts as false.
   */
  readonly streamingBySession: Readonly<Record<string, boolean>>;
  readonly compactingBySession: Readonly<Record<string, boolean>>;
  /**
   * The outer key is the conversation's id, the inner one the attachment's, so adding an
   * attachment with a known id replaces it.
   */
  readonly attachmentsBySession: Readonly<Record<string, Readonly<Record<string, AttachmentRecord>>>>;
  /** Rises with every change to a conversation's attachments. */
  readonly attachmentRevisionBySession: Readonly<Record<string, number>>;
  readonly geoInteractionBySession: Readonly<Record<string, GeoInteractionState>>;
}

/**
 * A member that is present but undefined differs from an absent one: the first overwrites the
 * known value, the second leaves it alone.
 */
export type ConversationUpdate = Partial<ConversationView> & { readonly id: string };

const NOTHING_QUEUED = { steering: [], followUp: [] };

/** The members of the state that have an entry for each conversation. */
const BY_CONVERSATION = [
  'streamingBySession',
  'compactingBySession',
  'attachmentsBySession',
  'attachmentRevisionBySession',
  'geoInteractionBySession',
] as const;

/** The opened conversations, their live sessions, and all workspaces. */
export class SessionStore {
  private readonly store = createStore<SessionState>({
    sessions: [],
    runtimes: {},
    workspaces: [],
    indexLoaded: false,
    hasLooseSources: false,
    activeSessionId: null,
    streamingBySession: {},
    compactingBySession: {},
    attachmentsBySession: {},
    attachmentRevisionBySession: {},
    geoInteractionBySession: {},
  });
  /**
   * Only reading and subscribing are handed out, so changes from outside have to go through the
   * methods. Both fields need `store` to be initialized first.
   */
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;

  find(id: string | null | undefined): ConversationView | undefined {
    return this.get().sessions.find((view) => view.id === id);
  }

  conversationForRuntime(liveSessionId: string): string | null {
    return this.get().runtimes[liveSessionId]?.conversationId ?? null;
  }

  liveSessionId(id: string): string | null {
    return this.find(id)?.liveSessionId ?? null;
  }

  isStreaming(id: string): boolean {
    return this.get().streamingBySession[id] === true;
  }

  isCompacting(id: string): boolean {
    return this.get().compactingBySession[id] === true;
  }

  indexReceived(index: WorkspaceIndex): void {
    this.change((state) => {
      // Workspaces equal to the former ones stay the same objects, although the index arrives as a
      // whole.
      const workspaces = shareUnchanged(state.workspaces, index.workspaces);
      const opened = new Set(state.sessions.map(({ id }) => id));
      // Only opened conversations take over their record, name and place from the index. The
      // others stay listed under their workspace without becoming a view.
      const updates = workspaces.flatMap(({ id: workspaceId, path: cwd, revision, conversations }) => {
        const place = { workspaceId, cwd, workspaceRevision: revision ?? undefined };
        return conversations.flatMap(({ record }) =>
          opened.has(record.id) ? { id: record.id, record, sessionName: record.name, ...place } : [],
        );
      });
      // Unreadable files that name no folder may belong to other programs.
      const hasLooseSources = index.sources.some(
        ({ error, protectedPaths, histories }) => error && protectedPaths.length + histories.length > 0,
      );
      return updates.reduce(withView, { ...state, workspaces, indexLoaded: true, hasLooseSources });
    });
  }

  /**
   * Returns the opened conversations that were deleted since the last index, without those whose workspace is out of
   * reach.
   */
  deletedSince({ workspaces }: WorkspaceIndex): string[] {
    // Compares with the index that is still stored, so this has to be called before
    // `indexReceived` gets the new one. Afterwards both sets of ids would be equal and nothing
    // would count as deleted.
    const { sessions, workspaces: former } = this.get();
    const ids = (list: readonly WorkspaceIndexEntry[]) =>
      new Set(list.flatMap(({ conversations }) => conversations.map(({ record }) => record.id)));
    const [before, now] = [ids(former), ids(workspaces)];
    const unreadable = new Set(workspaces.flatMap(({ id, availability }) => (availability === 'ready' ? [] : id)));
    // If a and b are open and were both indexed, and the new index has only a, the result is b. If
    // b's workspace is listed but not ready, the result is empty. A workspace that is no longer
    // listed at all doesn't protect its conversations.
    return sessions
      .filter(({ id, workspaceId }) => before.has(id) && !now.has(id) && !unreadable.has(workspaceId ?? ''))
      .map(({ id }) => id);
  }

  runtimeReceived(runtime: LiveRuntime): void {
    this.change((state) => withRuntime(state, runtime));
  }

  /** Returns the conversation that the live session belonged to. */
  runtimeClosed(liveSessionId: string, endedPrograms?: readonly string[]): string | null {
    // Must be read before the change, which removes the entry that names the conversation.
    const conversationId = this.conversationForRuntime(liveSessionId);
    this.change((state) => withoutRuntime(state, liveSessionId, endedPrograms));
    return conversationId;
  }

  runtimesReceived(runtimes: readonly LiveRuntime[]): void {
    // The list is taken as complete: a known live session that it lacks counts as closed.
    const listed = new Set(runtimes.map(({ id }) => id));
    this.change((state) => {
      const closed = Object.keys(state.runtimes).filter((id) => !listed.has(id));
      // Closing comes first, so a conversation that moved to a new session is reset before the new
      // runtime is merged in. The other way round, `withRuntime` would already have dropped the
      // old entry, and the reset would be skipped. The inner arrow function keeps `reduce` from
      // passing its index as `endedPrograms`.
      return runtimes.reduce(
        withRuntime,
        closed.reduce((former, id) => withoutRuntime(former, id), state),
      );
    });
  }

  listReceived(sessions: readonly ConversationView[]): void {
    const flags = (key: 'isStreaming' | 'isCompacting') =>
      Object.fromEntries(sessions.map((view) => [view.id, view[key] === true]));
    this.change((state) => {
      // Each change of attachments also writes a revision, so the ids of the revisions cover those
      // of the attachments. The two flag records need no such search because they are rebuilt from
      // the list.
      const gone = Object.keys({ ...state.attachmentRevisionBySession, ...state.geoInteractionBySession }).filter(
        (id) => !sessions.some((view) => view.id === id),
      );
      const kept = gone.reduce(withoutEntries, state);
      const isActiveListed = sessions.some(({ id }) => id === state.activeSessionId);
      return {
        ...kept,
        sessions,
        streamingBySession: flags('isStreaming'),
        compactingBySession: flags('isCompacting'),
        activeSessionId: isActiveListed ? state.activeSessionId : null,
      };
    });
  }

  /**
   * Changes an opened conversation. One that the page doesn't know is opened only if the update says whether its agent
   * runs.
   */
  upsert(view: ConversationUpdate): void {
    // It is the presence of `liveSessionId` that decides, so null opens an unknown conversation as
    // well.
    this.change((state) => withView(state, view));
  }

  closed(id: string): void {
    this.change((state) => {
      // Goes by the conversation rather than by the view's `liveSessionId`, so no runtime that
      // points to the closed conversation is left behind.
      const runtimes = Object.values(state.runtimes).filter((runtime) => runtime.conversationId !== id);
      return {
        ...withoutEntries(state, id),
        sessions: state.sessions.filter((view) => view.id !== id),
        runtimes: Object.fromEntries(runtimes.map((runtime) => [runtime.id, runtime])),
        activeSessionId: state.activeSessionId === id ? null : state.activeSessionId,
      };
    });
  }

  activated(activeSessionId: string | null): void {
    this.change((state) => (state.activeSessionId === activeSessionId ? state : { ...state, activeSessionId }));
  }

  setStreaming(id: string, isStreaming: boolean): void {
    this.change((state) => withEntry(state, 'streamingBySession', id, isStreaming));
  }

  setCompacting(id: string, isCompacting: boolean): void {
    this.change((state) => withEntry(state, 'compactingBySession', id, isCompacting));
  }

  setAttachments(id: string, attachments: readonly AttachmentRecord[]): void {
    this.changeAttachments(id, () => Object.fromEntries(attachments.map((attachment) => [attachment.id, attachment])));
  }

  addAttachment(id: string, attachment: AttachmentRecord): void {
    this.changeAttachments(id, (attachments) => ({ ...attachments, [attachment.id]: attachment }));
  }

  removeAttachment(id: string, attachmentId: string): void {
    this.changeAttachments(id, ({ [attachmentId]: _, ...others }) => others);
  }

  applySnapshot(id: string, snapshot: ConversationSnapshotView): void {
    const { session, isStreaming, isCompacting, geoInteraction } = snapshot;
    // A snapshot without a readable queue empties the known one instead of keeping it.
    const piQueue = parsePiMessageQueue(session?.piQueue) ?? NOTHING_QUEUED;
    this.change((state) => {
      let next = state;
      // `id` and `piQueue` come last so that they win over the session's members. Without a
      // session, an opened conversation still gets its queue updated.
      if (session || this.find(id)) next = withView(next, { ...session, id, piQueue });
      // Follows `withView`, so the snapshot's own flags win over those inside its session.
      if (isStreaming !== undefined) next = withEntry(next, 'streamingBySession', id, isStreaming);
      if (isCompacting !== undefined) next = withEntry(next, 'compactingBySession', id, isCompacting);
      if (geoInteraction) return withEntry(next, 'geoInteractionBySession', id, geoInteraction);
      // A snapshot without map state removes the entry, unlike the flags above, which stay when
      // they are undefined.
      const { [id]: _, ...others } = next.geoInteractionBySession;
      return { ...next, geoInteractionBySession: others };
    });
  }

  /**
   * Called when the agent asks the user to do something on the map. Without a request, the last one has been settled.
   */
  geoInteractionUpdated(id: string, request?: GeoInteractionRequest, response?: GeoInteractionResponse): void {
    // The waiting request is taken out in every case, then replaced by a new one or followed by
    // its response. A waiting screenshot request is not touched.
    this.changeGeo(id, ({ waitingRequest: _, ...state }) => {
      if (request) return { ...state, waitingRequest: request };
      return response ? { ...state, lastResponse: response } : state;
    });
  }

  /** Called when the agent asks for a picture of the map. Without a request, the one with this id has been settled. */
  geoScreenshotUpdated(id: string, request?: GeoScreenshotRequest, requestId?: string): void {
    this.changeGeo(id, (state) => {
      const { waitingScreenshotRequest: waiting, ...others } = state;
      if (request) return { ...others, waitingScreenshotRequest: request };
      // A late notice must not clear a newer request: while b waits, settling a changes nothing,
      // whereas settling b, or giving no id, removes it.
      return requestId !== undefined && waiting && waiting.requestId !== requestId ? state : others;
    });
  }

  private changeGeo(id: string, change: (state: GeoInteractionState) => GeoInteractionState): void {
    this.change((state) => {
      const geo = change(state.geoInteractionBySession[id] ?? { contextCount: 0 });
      return withEntry(state, 'geoInteractionBySession', id, geo);
    });
  }

  private changeAttachments(
    id: string,
    change: (attachments: Readonly<Record<string, AttachmentRecord>>) => Record<string, AttachmentRecord>,
  ): void {
    this.change((state) => {
      const next = withEntry(state, 'attachmentsBySession', id, change(state.attachmentsBySession[id] ?? {}));
      // The first change gives 1, the next 2. It rises even if the attachments end up the same,
      // for example after removing an unknown id.
      return withEntry(next, 'attachmentRevisionBySession', id, (state.attachmentRevisionBySession[id] ?? 0) + 1);
    });
  }

  private change(change: (state: SessionState) => SessionState): void {
    const state = this.get();
    const next = change(state);
    // Compares by identity, so a function that returns a fresh but equal object still reaches the
    // store.
    if (next !== state) this.store.set(next);
  }
}

function withEntry<Key extends (typeof BY_CONVERSATION)[number]>(
  state: SessionState,
  key: Key,
  id: string,
  entry: SessionState[Key][string],
): SessionState {
  // Entries are compared by identity too: an equal flag returns the same state, while a new object
  // counts as a change.
  return state[key][id] === entry ? state : { ...state, [key]: { ...state[key], [id]: entry } };
}

function withoutEntries(state: SessionState, id: string): SessionState {
  const kept = BY_CONVERSATION.map((key) => {
    const { [id]: _, ...others } = state[key] as Record<string, unknown>;
    return [key, others];
  });
  // Drops the conversation from all the records at once. A new record in the state that is keyed
  // by conversation has to join `BY_CONVERSATION`, or its entries would outlive the conversation.
  return { ...state, ...Object.fromEntries(kept) };
}

function withView(state: SessionState, update: ConversationUpdate): SessionState {
  const { id } = update;
  const known = state.sessions.find((view) => view.id === id);
  if (!id || (!known && !('liveSessionId' in update))) return state;
  // Gives back `known` itself if the update brings nothing new, and then the list of sessions
  // stays the same object.
  const merged = shareUnchanged(known, { ...known, ...update });
  let next = state;
  if (!known) next = { ...state, sessions: [...state.sessions, merged] };
  else if (merged !== known) {
    next = { ...state, sessions: state.sessions.map((view) => (view === known ? merged : view)) };
  }
  // An update without the member leaves the flag as it is. One that has it as undefined sets it to
  // false.
  if ('isStreaming' in update) next = withEntry(next, 'streamingBySession', id, update.isStreaming === true);
  if ('isCompacting' in update) next = withEntry(next, 'compactingBySession', id, update.isCompacting === true);
  return next;
}

/** Live sessions without a conversation don't concern the page. */
function withRuntime(state: SessionState, runtime: LiveRuntime): SessionState {
  const { id, conversationId, workspaceId } = runtime;
  if (!conversationId || !workspaceId) return state;
  // A conversation has at most one runtime: if s1 serves c1 and s2 arrives for c1, s1 is dropped.
  // An earlier entry of the same session is dropped here too and put back below, merged with the
  // new data.
  const others = Object.values(state.runtimes).filter((other) => other.conversationId !== conversationId);
  const known = state.runtimes[id];
  const merged = shareUnchanged(known, { ...known, ...runtime });
  const runtimes = { ...Object.fromEntries(others.map((other) => [other.id, other])), [id]: merged };
  // The runtime's `id` names the live session, so it moves to `liveSessionId` and the
  // conversation's id takes its place. As `liveSessionId` is present, this opens a conversation
  // that isn't open yet.
  return withView(
    { ...state, runtimes: shareUnchanged(state.runtimes, runtimes) },
    { ...runtime, id: conversationId, conversationId, liveSessionId: id },
  );
}

function withoutRuntime(
  state: SessionState,
  liveSessionId: string,
  endedPrograms: readonly string[] = [],
): SessionState {
  const { [liveSessionId]: closed, ...runtimes } = state.runtimes;
  // An unknown session gives back the same state, so a repeated notice of closing changes nothing.
  if (!closed) return state;
  const view = state.sessions.find(({ id }) => id === closed.conversationId);
  // The conversation may have started another session meanwhile.
  if (view?.liveSessionId !== liveSessionId) return { ...state, runtimes };
  // The view stays open without its session. Each member that depends on the session has to be
  // overwritten explicitly, even with undefined, because merging keeps whatever the update leaves
  // out.
  return withView(
    { ...state, runtimes },
    {
      id: view.id,
      liveSessionId: null,
      isStreaming: false,
      isCompacting: false,
      capabilities: undefined,
      resolvedSessionPlan: undefined,
      pendingExtensionUiRequests: [],
      piQueue: NOTHING_QUEUED,
      backgroundCommands: [],
      endedPrograms,
    },
  );
}

import type { RetryState, RunOutcome } from '../../contracts/run-feedback.ts';
import type { ConversationSnapshotView } from './conversation-snapshot.ts';
import { createStore } from './create-store.ts';
import {
  appendEntryOnce,
  type ContentPart,
  contentParts,
  reasoningDurationMs,
  streamedReasoning,
  streamedText,
  type TranscriptEntry,
  type TranscriptMessage,
  visibleMessageText,
} from './transcript.ts';

/** A prompt of the user, with everything attached to it. */
export interface SentPrompt {
  readonly message: string;
  readonly attachmentIds?: readonly string[];
  readonly geoContextIds?: readonly string[];
  readonly canvasContextIds?: readonly string[];
}

/**
 * A prompt that waits in the page until the agent is free. Its command id ensures that the agent takes it only once,
 * however often it is sent.
 */
export interface QueuedPrompt extends SentPrompt {
  readonly clientCommandId: string;
  /** Why it couldn't be sent. */
  readonly failure?: string;
}

/** What is shown of a run before it is part of the transcript. */
export interface LiveOverlay {
  readonly active: boolean;
  readonly runId: string | null;
  readonly runStartedAt: number | null;
  readonly retry: RetryState | null;
  /** How the last run ended, unless it succeeded. */
  readonly outcome: RunOutcome | null;
  /** A prompt that the agent has accepted but not yet reported as a message. */
  readonly optimisticPrompt: SentPrompt | null;
  readonly streamingText: string;
  readonly streamingThinking: string;
  readonly thinkingStartedAt: number | null;
  /** Set once the answer's first word arrives. */
  readonly thinkingDurationMs: number | null;
  readonly queued: readonly QueuedPrompt[];
}

export interface ConversationState {
  /** In order, without duplicates. */
  readonly snapshotEntries: readonly TranscriptEntry[];
  /** Whether the entries before `firstPlace` have loaded, too. */
  readonly isWhole: boolean;
  /** Where the entries begin that were loaded first. */
  readonly firstPlace: number;
  readonly live: LiveOverlay;
}

const NO_LIVE: LiveOverlay = {
  active: false,
  runId: null,
  runStartedAt: null,
  retry: null,
  outcome: null,
  optimisticPrompt: null,
  streamingText: '',
  streamingThinking: '',
  thinkingStartedAt: null,
  thinkingDurationMs: null,
  queued: [],
};
const NO_CONVERSATION: ConversationState = { snapshotEntries: [], isWhole: true, firstPlace: 0, live: NO_LIVE };
/** Stands in for an entry that hasn't loaded yet, so that later entries keep their places. */
const NOT_YET_THERE: TranscriptEntry = {};
const NO_STREAM = { streamingText: '', streamingThinking: '', thinkingStartedAt: null, thinkingDurationMs: null };

/**
 * The transcripts, and what is being streamed into them. Adding a piece of text costs the same however long the
 * transcript is.
 */
export class ConversationStore {
  private readonly store = createStore<{ readonly bySession: Readonly<Record<string, ConversationState>> }>({
    bySession: {},
  });
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;
  private readonly now: () => number;

  constructor(now: () => number = Date.now) {
    this.now = now;
  }

  find(id: string): ConversationState | undefined {
    return this.get().bySession[id];
  }

  /** How often the user has sent this text, not counting entries older than the first ones that were loaded. */
  countUserMessages(id: string, text: string): number {
    return userMessages(this.find(id) ?? NO_CONVERSATION, text).length;
  }

  retryStarted(id: string, retry: RetryState): void {
    this.changeLive(id, () => ({ retry, outcome: null }));
  }

  retryEnded(id: string, outcome: RunOutcome | null): void {
    this.changeLive(id, () => ({ retry: null, outcome }));
  }

  streamStarted(id: string, runId: string): void {
    this.changeLive(id, ({ active, runStartedAt }) => ({
      runId,
      runStartedAt: (active ? runStartedAt : null) ?? this.now(),
      active: true,
      retry: null,
      outcome: null,
    }));
  }

  messageStarted(id: string, message: TranscriptMessage | undefined): void {
    if (message?.role === 'assistant') {
      this.changeLive(id, () => ({ ...NO_STREAM, thinkingStartedAt: message.startedAt ?? this.now() }));
    } else if (message?.role === 'user') {
      this.change(id, ({ snapshotEntries, live }) => {
        const { optimisticPrompt: prompt } = live;
        const isPrompt = prompt !== null && sameText(prompt, visibleMessageText(message));
        const arrived = isPrompt ? withPromptIds(message, prompt) : message;
        return {
          snapshotEntries: appendEntryOnce(snapshotEntries, { type: 'message', message: arrived }),
          live: isPrompt ? { ...live, optimisticPrompt: null } : live,
        };
      });
    }
  }

  streamDelta(id: string, channel: 'text' | 'thinking', delta: string): void {
    this.changeLive(id, (live) =>
      channel === 'thinking'
        ? { streamingThinking: live.streamingThinking + delta }
        : { streamingText: live.streamingText + delta, thinkingDurationMs: this.thinkingDuration(live) },
    );
  }

  streamCompleted(id: string, message: TranscriptMessage | undefined): void {
    if (!message) return;
    const isAnswer = message.role === 'assistant';
    this.change(id, ({ snapshotEntries, live }) => {
      const whole = isAnswer ? withStreamed(message, live, this.thinkingDuration(live)) : message;
      return {
        snapshotEntries: appendEntryOnce(snapshotEntries, { type: 'message', message: whole }),
        live: isAnswer ? { ...live, ...NO_STREAM } : live,
      };
    });
  }

  streamEnded(id: string): void {
    const { active, runId, retry, streamingText, streamingThinking } = this.find(id)?.live ?? NO_LIVE;
    if (!active && !runId && !retry && !streamingText && !streamingThinking) return;
    this.change(id, (state) => {
      const { optimisticPrompt, queued, outcome } = state.live;
      return {
        snapshotEntries: this.foldOverlay(state, state.snapshotEntries),
        live: { ...NO_LIVE, optimisticPrompt, queued, outcome },
      };
    });
  }

  /** Adds streamed text whose final message never arrived to the entries, because no history contains it. */
  foldOverlay({ live }: ConversationState, entries: readonly TranscriptEntry[]): readonly TranscriptEntry[] {
    const { streamingText, streamingThinking } = live;
    if (!streamingText && !streamingThinking) return entries;
    // Compare only the newest message, because an earlier answer may have had the same text.
    const newest = entries.findLast(
      ({ message }) => message?.role === 'assistant' || message?.role === 'user',
    )?.message;
    const isThere =
      newest?.role === 'assistant' &&
      streamedText(newest).includes(streamingText) &&
      streamedReasoning(newest).includes(streamingThinking);
    if (isThere) return entries;
    const durationMs = this.thinkingDuration(live) ?? undefined;
    const content: ContentPart[] = [];
    if (streamingThinking) content.push({ type: 'thinking', thinking: streamingThinking, durationMs });
    if (streamingText) content.push({ type: 'text', text: streamingText });
    return appendEntryOnce(entries, { type: 'message', message: { role: 'assistant', content, isUnfinished: true } });
  }

  appendEntry(id: string, entry: TranscriptEntry): void {
    this.change(id, (state) => ({ ...state, snapshotEntries: appendEntryOnce(state.snapshotEntries, entry) }));
  }

  /**
   * Called when the agent has accepted a prompt. Usually its message has arrived by then. That is the case if there are
   * more messages with this text than `earlierCount`, their number when the prompt was sent.
   */
  promptSent(id: string, prompt: SentPrompt, earlierCount: number): void {
    this.change(id, (state) => {
      const { snapshotEntries, live } = state;
      const arrived = userMessages(state, prompt.message)[earlierCount];
      if (!arrived?.message) return { snapshotEntries, live: { ...live, optimisticPrompt: prompt } };
      const message = withPromptIds(arrived.message, prompt);
      const isWhole = message === arrived.message;
      return {
        snapshotEntries: isWhole
          ? snapshotEntries
          : snapshotEntries.map((entry) => (entry === arrived ? { ...entry, message } : entry)),
        live: { ...live, optimisticPrompt: null },
      };
    });
  }

  /** A prompt that is already queued keeps its place. */
  promptQueued(id: string, prompt: QueuedPrompt): void {
    this.changeLive(id, ({ queued }) => {
      const place = queued.findIndex(({ clientCommandId }) => clientCommandId === prompt.clientCommandId);
      return { queued: place < 0 ? [...queued, prompt] : queued.with(place, prompt) };
    });
  }

  removeQueued(id: string, clientCommandId: string): void {
    this.changeLive(id, ({ queued }) => ({
      queued: queued.filter((prompt) => prompt.clientCommandId !== clientCommandId),
    }));
  }

  /** Empties the queue and returns what was in it. */
  queueDrained(id: string): readonly QueuedPrompt[] {
    const { queued } = this.find(id)?.live ?? NO_LIVE;
    if (queued.length > 0) this.changeLive(id, () => ({ queued: [] }));
    return queued;
  }

  hydrate(id: string, snapshot: ConversationSnapshotView): void {
    const { entries = [], earlierEntries = 0 } = snapshot;
    const snapshotEntries = [...Array<TranscriptEntry>(earlierEntries).fill(NOT_YET_THERE), ...entries];
    this.change(id, ({ firstPlace, live: { queued, runStartedAt } }) => ({
      snapshotEntries,
      isWhole: earlierEntries === 0,
      firstPlace: earlierEntries || Math.min(firstPlace, snapshotEntries.length),
      live: {
        ...NO_LIVE,
        active: snapshot.isStreaming === true,
        runStartedAt: snapshot.isStreaming ? runStartedAt : null,
        retry: snapshot.retry ?? null,
        outcome: snapshot.outcome ?? null,
        streamingText: streamedText(snapshot.streamingMessage),
        streamingThinking: streamedReasoning(snapshot.streamingMessage),
        queued,
      },
    }));
  }

  dropSession(id: string): void {
    const { [id]: dropped, ...others } = this.get().bySession;
    if (dropped) this.store.set({ bySession: others });
  }

  private changeLive(id: string, change: (live: LiveOverlay) => Partial<LiveOverlay>): void {
    this.change(id, (state) => ({ ...state, live: { ...state.live, ...change(state.live) } }));
  }

  private change(id: string, change: (state: ConversationState) => Partial<ConversationState>): void {
    const { bySession } = this.get();
    const state = bySession[id] ?? NO_CONVERSATION;
    this.store.set({ bySession: { ...bySession, [id]: { ...state, ...change(state) } } });
  }

  private thinkingDuration({ thinkingDurationMs, thinkingStartedAt }: LiveOverlay): number | null {
    if (thinkingDurationMs !== null || thinkingStartedAt === null) return thinkingDurationMs;
    return Math.max(0, this.now() - thinkingStartedAt);
  }
}

function userMessages({ snapshotEntries, firstPlace }: ConversationState, text: string): TranscriptEntry[] {
  return snapshotEntries
    .slice(firstPlace)
    .filter(({ message }) => message?.role === 'user' && sameText({ message: text }, visibleMessageText(message)));
}

function sameText({ message }: SentPrompt, visibleText: string): boolean {
  return message.trimEnd() === visibleText;
}

/** Messages from the agent don't name what the user attached. */
function withPromptIds(message: TranscriptMessage, prompt: SentPrompt): TranscriptMessage {
  if (message.attachmentIds || message.geoContextIds || message.canvasContextIds) return message;
  const { attachmentIds, geoContextIds, canvasContextIds } = prompt;
  const ids = Object.entries({ attachmentIds, geoContextIds, canvasContextIds }).filter(([, list]) => list?.length);
  return ids.length > 0 ? { ...message, ...Object.fromEntries(ids) } : message;
}

/** Returns the answer with everything that was streamed, in case its final message contains less. */
function withStreamed(message: TranscriptMessage, live: LiveOverlay, thinkingMs: number | null): TranscriptMessage {
  const { streamingText: text, streamingThinking: thinking } = live;
  let whole = message;
  if (text.length > streamedText(whole).length) whole = withOnly(whole, { type: 'text', text });
  if (thinking.length > streamedReasoning(whole).length) whole = withOnly(whole, { type: 'thinking', thinking });

  const durationMs = reasoningDurationMs(message) ?? thinkingMs;
  const parts = contentParts(whole);
  const first = parts.find(({ type }) => type === 'thinking');
  if (!first || durationMs === null || first.durationMs === durationMs) return whole;
  return { ...whole, content: parts.map((part) => (part === first ? { ...part, durationMs } : part)) };
}

/** Replaces all parts of one type by a single part, and keeps the others. */
function withOnly(message: TranscriptMessage, whole: ContentPart): TranscriptMessage {
  const parts = contentParts(message);
  const first = parts.find(({ type }) => type === whole.type);
  if (!first) return { ...message, content: [whole, ...parts] };
  const content = parts.flatMap((part) => {
    if (part === first) return { ...part, ...whole };
    return part.type === whole.type ? [] : part;
  });
  return { ...message, content };
}

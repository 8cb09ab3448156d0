import { randomUUID } from 'node:crypto';
import { type JsonRecord, parseJsonRecord } from '../contracts/common.ts';
import { messageOf } from '../node/failure.ts';
import { type AssistantMessage, TAGGED, type ToolCallPart } from './messages.ts';
import { isUnfinished, onlyObjectIn, parsePartialObject } from './partial-json.ts';
import { TaggedThoughts, type TextPiece } from './tagged-thoughts.ts';
import type { AnswerSink, ToolCallDelta } from './wire/protocol.ts';

/**
 * Builds an assistant message from the pieces that stream in, and announces it as it grows. Every update carries the
 * whole message so far, so pieces are collected for a moment before the next one, and the longer the message, the
 * longer the wait. Only the first piece of each kind is announced at once. The delta of an update is exactly what was
 * added since the previous one.
 */

const SHORTEST_PAUSE_MS = 40;
/** Keeps the updates of a very long answer below about 2.5 million characters a second. */
const CHARACTERS_A_MS = 2_500;

/**
 * What the pieces waiting for the next update belong to: the text, the reasoning, or the arguments of one tool call.
 */
type Channel = 'text_delta' | 'thinking_delta' | number;

export class AnswerBuilder implements AnswerSink {
  readonly message: AssistantMessage;
  private readonly announce: (event: JsonRecord) => void;
  /** The tool calls by the index that the server gives them, with the JSON text of their arguments so far. */
  private readonly calls = new Map<number, { part: ToolCallPart; argumentText: string }>();
  private pending: { channel: Channel; delta: string } | undefined;
  private timer: NodeJS.Timeout | undefined;
  private readonly begunChannels = new Set<Channel>();
  private readonly tags = new TaggedThoughts();
  private length = 0;
  private hasBegun = false;
  private isHeld: boolean;

  /** If the message is held, nobody hears of it before `release`. */
  constructor(message: AssistantMessage, announce: (event: JsonRecord) => void, isHeld = false) {
    this.message = message;
    this.announce = announce;
    this.isHeld = isHeld;
  }

  /** Announces the message, unless its first piece has done so. */
  release(): void {
    const wasHeld = this.isHeld;
    if (wasHeld) {
      this.endText();
      this.flush();
    }
    this.isHeld = false;
    this.begin();
    if (!wasHeld) return;
    for (const part of this.message.content) {
      if (part.type === 'text') this.update({ type: 'text_delta', delta: part.text });
      else if (part.type === 'thinking') this.update({ type: 'thinking_delta', delta: part.thinking });
      else this.update({ type: 'toolcall_start', ...this.callMembers(part), delta: '' });
    }
  }

  private begin(): void {
    if (this.hasBegun || this.isHeld) return;
    this.hasBegun = true;
    this.announce({ type: 'message_start', message: this.message });
  }

  get isBegun(): boolean {
    return this.hasBegun;
  }

  /** Whether there is nothing in it that answers the user, only thoughts at most. */
  get isEmpty(): boolean {
    this.endText();
    return !this.message.content.some((part) => part.type === 'toolCall' || (part.type === 'text' && part.text.trim()));
  }

  /** Whether the answer ends in the middle of a tool call. Not every server says so. */
  get isCut(): boolean {
    return [...this.calls.values()].some(({ argumentText }) => isUnfinished(argumentText));
  }

  text(delta: string, { phase }: { phase?: string } = {}): void {
    this.addPieces(this.tags.read(delta));
    if (phase === undefined) return;
    this.endText();
    const last = this.message.content.at(-1);
    if (last?.type === 'text') last.phase = phase;
  }

  thinking(delta: string, origin: { field?: string; signature?: string }): void {
    this.endText();
    this.addThinking(delta, origin);
  }

  toolCall(index: number, delta: ToolCallDelta): void {
    let call = this.calls.get(index);
    if (!call) {
      this.endText();
      this.flush();
      this.begin();
      const part: ToolCallPart = { type: 'toolCall', id: newCallId(), name: delta.name ?? '', arguments: {} };
      if (delta.id !== undefined && !this.hasServerId(delta.id)) part.serverId = delta.id;
      call = { part, argumentText: '' };
      this.calls.set(index, call);
      this.message.content.push(part);
      this.update({ type: 'toolcall_start', ...this.callMembers(part), delta: '' });
    }
    if (delta.signature !== undefined) call.part.signature = delta.signature;
    if (delta.argumentText) {
      this.gather(index, delta.argumentText);
      call.argumentText += delta.argumentText;
    }
  }

  /**
   * Announces what is still waiting and ends the tool calls. For calls whose arguments can't be used, it returns the
   * fault by the id of the call.
   */
  finish(): Map<string, string> {
    this.endText();
    this.flush();
    const faults = new Map<string, string>();
    for (const { part, argumentText } of this.calls.values()) {
      try {
        part.arguments = readArguments(argumentText);
      } catch (error) {
        faults.set(part.id, messageOf(error));
      }
      this.update({ type: 'toolcall_end', ...this.callMembers(part), delta: '' });
    }
    return faults;
  }

  /** Adds what might have become a tag. */
  private endText(): void {
    this.addPieces(this.tags.end());
  }

  private addPieces(pieces: readonly TextPiece[]): void {
    for (const { kind, text } of pieces) {
      if (kind === 'words') this.addWords(text);
      else if (kind === 'thoughts') this.addThinking(text, { field: TAGGED });
      else this.takeWordsForThoughts();
    }
  }

  private addWords(delta: string): void {
    this.gather('text_delta', delta);
    const last = this.message.content.at(-1);
    if (last?.type === 'text' && last.phase === undefined) last.text += delta;
    else this.message.content.push({ type: 'text', text: delta });
  }

  private addThinking(delta: string, origin: { field?: string; signature?: string }): void {
    this.gather('thinking_delta', delta);
    const last = this.message.content.at(-1);
    // A signature ends the reasoning that it belongs to, so what comes next starts a new part.
    if (last?.type === 'thinking' && last.signature === undefined) {
      last.thinking += delta;
      Object.assign(last, origin);
    } else {
      this.message.content.push({ type: 'thinking', thinking: delta, ...origin });
    }
  }

  /** Announces the message again from its start, because all that was shown as its text belongs elsewhere. */
  private takeWordsForThoughts(): void {
    this.flush();
    const { content } = this.message;
    const words = content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('');
    content.splice(0, content.length, ...content.filter(({ type }) => type !== 'text'));
    this.hasBegun = false;
    this.begin();
    this.addThinking(words, { field: TAGGED });
  }

  /**
   * Must be called before the delta is added to the message, so that an update for another channel goes out without it.
   */
  private gather(channel: Channel, delta: string): void {
    this.begin();
    if (this.pending && this.pending.channel !== channel) this.flush();
    this.pending ??= { channel, delta: '' };
    this.pending.delta += delta;
    this.length += delta.length;
    const pause = this.begunChannels.has(channel) ? Math.max(SHORTEST_PAUSE_MS, this.length / CHARACTERS_A_MS) : 0;
    this.begunChannels.add(channel);
    this.timer ??= setTimeout(() => this.flush(), pause);
  }

  private flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    if (!this.pending) return;
    const { channel, delta } = this.pending;
    this.pending = undefined;
    const call = typeof channel === 'number' ? this.calls.get(channel) : undefined;
    if (!call) {
      this.update({ type: channel, delta });
    } else {
      call.part.arguments = parsePartialObject(call.argumentText);
      this.update({ type: 'toolcall_delta', ...this.callMembers(call.part), delta });
    }
  }

  private hasServerId(id: string): boolean {
    return [...this.calls.values()].some(({ part }) => part.serverId === id);
  }

  private callMembers(part: ToolCallPart): JsonRecord {
    return { contentIndex: this.message.content.indexOf(part), toolCall: part };
  }

  private update(assistantMessageEvent: JsonRecord): void {
    if (this.isHeld) return;
    this.announce({ type: 'message_update', message: this.message, assistantMessageEvent });
  }
}

/**
 * The host replays or refuses a call whose id it has seen, and model servers do repeat ids, so every call gets a new
 * one. Some servers accept no more than 40 characters.
 */
function newCallId(): string {
  return `call_${randomUUID().replaceAll('-', '')}`;
}

/** Some servers send an empty text for a tool without arguments. Others encode the arguments twice. */
function readArguments(text: string): JsonRecord {
  if (text.trim() === '') return {};
  const value = parseJsonRecord(text) ?? onlyObjectIn(text) ?? JSON.parse(text);
  if (typeof value === 'string') return readArguments(value);
  if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new Error('not a JSON object');
  return value as JsonRecord;
}

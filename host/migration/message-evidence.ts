import { ATTACHMENT_CONTEXT_BEGIN, ATTACHMENT_CONTEXT_END } from '../../contracts/attachments.ts';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { contentText } from '../../contracts/content-text.ts';
import { type GeoInteractionResponse, parseGeoInteractionResponseStructured } from '../../contracts/geo-interaction.ts';
import { messageText } from '../../contracts/message-text.ts';
import { thinkingKey } from '../util/thinking-key.ts';

/**
 * The evidence in the messages of one history about private records. Earlier versions kept these for all conversations
 * of a folder together. Only complete evidence counts: a text or an id that is merely mentioned proves nothing.
 */

interface UserMessage {
  text: string;
  timestamp: string | undefined;
  attachmentIds: ReadonlySet<unknown>;
  /** The trimmed lines of the block that names attached files. */
  attachmentLines: ReadonlySet<string>;
  canvasIds: ReadonlySet<unknown>;
  geoIds: ReadonlySet<unknown>;
}

/** The time of a run was taken a little after the agent had written its result. */
const TIMING_DELAY_MS = 1_000;
const CONTEXT_ID = /(?:canvas_context_|geoctx_)[A-Za-z0-9_-]+/g;

export class MessageEvidence {
  readonly conversationId: string;
  private readonly userMessages: UserMessage[] = [];
  private readonly responses: GeoInteractionResponse[] = [];
  private readonly thoughts = new Set<string>();
  /** By the id of the call: the time at which it was first made, and the time of its last result. */
  private readonly toolCalls = new Map<unknown, number>();
  private readonly toolResults = new Map<unknown, number>();
  private firstTime = Number.POSITIVE_INFINITY;
  private lastTime = Number.NEGATIVE_INFINITY;

  constructor(conversationId: string) {
    this.conversationId = conversationId;
  }

  /** Takes the next row of the history and stores only the parts that can prove something. */
  take(row: JsonRecord): void {
    const message = row.type === 'message' ? asRecord(row.message) : undefined;
    if (!message) return;
    if (message.role === 'user') this.userMessages.push(userMessage(message));
    this.responses.push(...mapResponses(message));
    if (message.role === 'assistant' && hasPart(message, 'thinking')) this.thoughts.add(thinkingKey(message));
    this.noteTimes(message, timeOf(message));
  }

  private noteTimes({ role, toolCallId, content }: JsonRecord, time: number): void {
    if (!Number.isFinite(time)) return;
    this.firstTime = Math.min(this.firstTime, time);
    this.lastTime = Math.max(this.lastTime, time);
    if (role === 'toolResult') {
      this.toolResults.set(toolCallId, Math.max(time, this.toolResults.get(toolCallId) ?? time));
    }
    if (role !== 'assistant') return;
    for (const part of partsOf(content)) {
      if (part?.type !== 'toolCall') continue;
      this.toolCalls.set(part.id, Math.min(time, this.toolCalls.get(part.id) ?? time));
    }
  }

  hasUserMessage(test: (message: UserMessage) => boolean): boolean {
    return this.userMessages.some(test);
  }

  hasMapResponse(test: (response: GeoInteractionResponse) => boolean): boolean {
    return this.responses.some(test);
  }

  /** Whether the whole period lies within the conversation. */
  covers(startedAt: number, endedAt: number): boolean {
    return startedAt >= this.firstTime && endedAt <= this.lastTime + TIMING_DELAY_MS;
  }

  hasThought(key: string): boolean {
    return this.thoughts.has(key);
  }

  /** Whether the call was made before it started to run, and answered after it had ended. */
  hasRun(toolCallId: string, startedAt: number, endedAt: number): boolean {
    const calledAt = this.toolCalls.get(toolCallId);
    const answeredAt = this.toolResults.get(toolCallId);
    return (
      calledAt !== undefined &&
      answeredAt !== undefined &&
      calledAt <= startedAt &&
      answeredAt + TIMING_DELAY_MS >= endedAt
    );
  }
}

function userMessage(message: JsonRecord): UserMessage {
  const text = contentText(message.content);
  return {
    text: messageText(message.content),
    timestamp: message.timestamp === undefined ? undefined : String(message.timestamp),
    attachmentIds: new Set(Array.isArray(message.attachmentIds) ? message.attachmentIds : []),
    attachmentLines: new Set(
      stretch(text, ATTACHMENT_CONTEXT_BEGIN, ATTACHMENT_CONTEXT_END)
        .split(/\r?\n/)
        .map((line) => line.trim()),
    ),
    canvasIds: contextIds(message.canvasContextIds, text, '[Canvas context]', '[/Canvas context]'),
    geoIds: contextIds(message.geoContextIds, text, '[Geo context]', '[/Geo context]'),
  };
}

function contextIds(own: unknown, text: string, begin: string, end: string): ReadonlySet<unknown> {
  return new Set([...(Array.isArray(own) ? own : []), ...(stretch(text, begin, end).match(CONTEXT_ID) ?? [])]);
}

/** Returns the text between the last `begin` and the first `end` after it. */
function stretch(text: string, begin: string, end: string): string {
  const start = text.lastIndexOf(begin);
  const stop = start < 0 ? -1 : text.indexOf(end, start);
  return stop < 0 ? '' : text.slice(start + begin.length, stop);
}

/** Returns the user's answers on the map, as the tool that asked for them returned them. */
function mapResponses({ role, toolName, details, content }: JsonRecord): GeoInteractionResponse[] {
  if (role !== 'toolResult' || toolName !== 'request_geo_input') return [];
  const candidates = [
    asRecord(asRecord(details)?.result)?.response,
    ...partsOf(content).map((part) =>
      part?.type === 'text' ? parseJsonRecord(String(part.text))?.response : undefined,
    ),
  ];
  return candidates.flatMap((candidate) => parseGeoInteractionResponseStructured(candidate).value ?? []);
}

function partsOf(content: unknown): (JsonRecord | undefined)[] {
  return Array.isArray(content) ? content.map(asRecord) : [];
}

function hasPart({ content }: JsonRecord, type: string): boolean {
  return partsOf(content).some((part) => part?.type === type);
}

/** In milliseconds since the epoch, or NaN if the message has no time. */
function timeOf({ timestamp }: JsonRecord): number {
  return typeof timestamp === 'number' ? timestamp : Date.parse(String(timestamp));
}

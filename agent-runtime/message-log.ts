import type { JsonRecord } from '../contracts/common.ts';
import type { ImagePart, TextPart, ToolOutput } from '../contracts/extension.ts';
import type { History } from './history.ts';
import type { AssistantMessage, Message, ToolCallPart, ToolResultMessage, UserMessage } from './messages.ts';
import { interruptedText, openToolCalls } from './model-context.ts';
import { failedOutput } from './toolbox.ts';
import { limitOutput } from './tools/output-limit.ts';

/**
 * The limits for the pictures in one message, in bytes of Base64, and for its details. Rows and events must stay small.
 */
const LONGEST_PICTURES = 1024 * 1024;
const LONGEST_DETAILS = 2 * 1024 * 1024;

export interface AcceptedMessage {
  text: string;
  images: ImagePart[];
}

/**
 * Writes messages to the history and then sends them to the host, in this order. Pictures that are too large for both
 * go without their data, which is kept here for requests to the model.
 */
export class MessageLog {
  private readonly history: History;
  private readonly announce: (event: JsonRecord) => void;
  private readonly pictures = new WeakMap<object, string>();
  private isClosed = false;

  constructor(history: History, announce: (event: JsonRecord) => void) {
    this.history = history;
    this.announce = announce;
  }

  pictureData(part: ImagePart): string | undefined {
    return part.data ?? this.pictures.get(part);
  }

  userMessage({ text, images }: AcceptedMessage): UserMessage {
    const parts: (TextPart | ImagePart)[] = [{ type: 'text', text }, ...images];
    return {
      role: 'user',
      content: images.length === 0 ? text : this.withSmallPictures(parts),
      timestamp: this.history.nextMessageTime(),
    };
  }

  addUser(message: UserMessage): void {
    this.store(message);
    this.announceUser(message);
  }

  announceUser(message: UserMessage): void {
    this.announce({ type: 'message_start', message });
    this.announce({ type: 'message_end', message });
  }

  addAnswer(message: AssistantMessage): void {
    this.store(message);
    this.announceEnd(message);
  }

  addResult(call: ToolCallPart, output: ToolOutput): void {
    this.announceEnd(this.storeResult(call, output));
  }

  /**
   * Stores results for those calls of the last answer that a sudden end left without one. Otherwise such a call would
   * appear to run for ever, and model servers would refuse the conversation.
   */
  storeMissingResults(): void {
    for (const call of openToolCalls(this.history.entries)) {
      this.storeResult(call, failedOutput(interruptedText(call)));
    }
  }

  /** Returns the output in a form that can be stored and sent. */
  fitOutput(output: ToolOutput): ToolOutput {
    const content = this.withSmallPictures(limitOutput(output.content));
    if (output.details !== undefined && Buffer.byteLength(JSON.stringify(output.details) ?? '') > LONGEST_DETAILS) {
      return { ...failedOutput('The result is too large to be passed on'), content };
    }
    return { ...output, content };
  }

  /** Makes sure that everything is on the disk. From then on nothing is stored or announced. */
  close(): void {
    this.isClosed = true;
    this.history.flush();
  }

  private storeResult(call: ToolCallPart, { content, details, isError = false }: ToolOutput): ToolResultMessage {
    return this.store({
      role: 'toolResult',
      toolCallId: call.id,
      toolName: call.name,
      content,
      ...(details === undefined ? {} : { details }),
      isError,
      timestamp: this.history.nextMessageTime(),
    });
  }

  store<Stored extends Message>(message: Stored): Stored {
    if (this.isClosed) throw new ClosedError();
    this.history.append('message', { message });
    return message;
  }

  private announceEnd(message: Message): void {
    this.announce({ type: 'message_end', message });
  }

  private withSmallPictures(parts: (TextPart | ImagePart)[]): (TextPart | ImagePart)[] {
    let room = LONGEST_PICTURES;
    return parts.map((part) => {
      if (part.type !== 'image' || part.data === undefined) return part;
      if (part.data.length <= room) {
        room -= part.data.length;
        return part;
      }
      const reduced: ImagePart = { type: 'image', mimeType: part.mimeType };
      this.pictures.set(reduced, part.data);
      return reduced;
    });
  }
}

/** Ends a run whose conversation has been closed. */
export class ClosedError extends Error {
  constructor() {
    super('The conversation is closed');
  }
}

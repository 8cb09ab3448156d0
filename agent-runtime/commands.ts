/*
 * Turns each record from the host into a call on the conversation, the model selection, the
 * extensions or the history, and sends the outcome back through `send`. A table built once in the
 * constructor maps a command's type to its handler; `run` looks it up, waits if it returns a
 * promise, and wraps its data or its error in the answer. Handlers report a failure by throwing.
 * Apart from one flag about the history file, the state lives in the objects that are passed in.
 */
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import type { ImagePart } from '../contracts/extension.ts';
import { parseThinkingLevel } from '../contracts/model-spec.ts';
import { messageOf } from '../node/failure.ts';
import type { Conversation } from './conversation.ts';
import type { Dialogs } from './dialogs.ts';
import type { Extensions } from './extension-loader.ts';
import type { History } from './history.ts';
import type { AcceptedMessage } from './message-log.ts';
import type { ModelSelection } from './model-selection.ts';
import { runningCommands } from './shells.ts';
import type { Skill } from './skills.ts';

/**
 * The host's commands. Each gets one answer; a failed one has `success` false and an error message for people. Only the
 * reply to a dialog is not answered. No command waits for another, so the state can be requested at any time.
 */

export interface CommandParts {
  conversation: Conversation;
  history: History;
  models: ModelSelection;
  extensions: Extensions;
  dialogs: Dialogs;
  skills: readonly Skill[];
  /** Exactly as the host wrote it, because the host would take any other spelling for another file. */
  historyFile: string | undefined;
  send: (record: object) => void;
}

/** What a handler returns becomes the `data` of the answer. */
type Handler = (command: JsonRecord) => JsonRecord | void | Promise<void>;

export class Commands {
  private readonly parts: CommandParts;
  private readonly handlers: Map<string, Handler>;
  /**
   * Becomes true with the first `get_state` and never goes back, so only that answer can carry
   * `sessionFile`.
   */
  private hasNamedHistory = false;

  constructor(parts: CommandParts) {
    this.parts = parts;
    const { conversation, models } = parts;
    // Handlers get the members as the host sent them, of unknown type, so each has to check or
    // convert what it uses. `abort` and `compact` hand on what the conversation returns; if that
    // is a promise, their answer waits for it.
    this.handlers = new Map<string, Handler>([
      ['get_state', () => this.state()],
      ['prompt', (command) => this.prompt(command)],
      ['steer', (command) => this.accept(command, 'steering')],
      ['follow_up', (command) => this.accept(command, 'followUp')],
      ['abort', () => conversation.abort()],
      ['compact', () => conversation.compact()],
      ['set_auto_compaction', ({ enabled }) => this.setAutoCompaction(enabled)],
      ['set_model', ({ provider, modelId }) => this.modelAfter(() => models.select(String(provider), String(modelId)))],
      ['cycle_model', () => this.modelAfter(() => models.selectNext())],
      ['set_thinking_level', ({ level }) => this.setLevel(level)],
      ['cycle_thinking_level', () => this.nextLevel()],
      ['get_session_stats', () => ({ tokens: conversation.tokenTotals, ...this.contextUsage() })],
      ['get_commands', () => ({ commands: this.list() })],
      ['set_session_name', ({ name }) => this.setName(name)],
    ]);
  }

  async run(command: JsonRecord): Promise<void> {
    const type = String(command.type);
    if (type === 'extension_ui_response') {
      this.parts.dialogs.answer(command);
      return;
    }
    // The host's own id goes back unchanged, because a command that waits for a promise can be
    // overtaken by the answer to a later one.
    const answer = { type: 'response', id: command.id, command: type };
    try {
      const handler = this.handlers.get(type);
      if (!handler) throw new Error(`Unknown command: ${type}`);
      // The call stands inside the `try`, so an error thrown at once and a rejected promise both
      // end as a failed answer.
      const result = handler(command);
      // A result that isn't a promise is answered before anything else can happen.
      const data = result instanceof Promise ? await result : result;
      this.parts.send({ ...answer, success: true, ...(data ? { data } : {}) });
    } catch (error) {
      this.parts.send({ ...answer, success: false, error: messageOf(error) });
    }
  }

  private state(): JsonRecord {
    const { conversation, models, historyFile } = this.parts;
    // The host reads the whole file again whenever it gets the name, so it gets it only once.
    const file = this.hasNamedHistory || historyFile === undefined ? {} : { sessionFile: historyFile };
    this.hasNamedHistory = true;
    return {
      isStreaming: conversation.isStreaming,
      isCompacting: conversation.isCompacting,
      pendingMessageCount: conversation.pendingMessageCount,
      runningCommands: runningCommands(),
      autoCompactionEnabled: conversation.autoCompaction,
      model: models.record,
      thinkingLevel: models.level,
      ...file,
      ...this.contextUsage(),
    };
  }

  private prompt(command: JsonRecord): void | Promise<void> {
    // Only a message of a single line can name a command. "/plan next week" gives the name "plan"
    // and the argument "next week"; "/plan" alone gives an empty argument. The dot matches no line
    // break, so the same words followed by a second line don't match and count as an ordinary
    // message.
    const [, name = '', argument = ''] = /^\/(\S+)(?: (.*))?$/.exec(String(command.message)) ?? [];
    const extensionCommand = this.parts.extensions.commands.get(name);
    // Skills aren't looked up here, although `list` names them: "/" and a skill's name goes to the
    // conversation as plain text.
    if (!extensionCommand) return this.accept(command, 'followUp');
    return extensionCommand.run(argument);
  }

  private accept(command: JsonRecord, kind: 'steering' | 'followUp'): void {
    // What the conversation returns is dropped, so success tells that the message was taken, not
    // that the agent has replied.
    this.parts.conversation.accept(readMessage(command), kind);
  }

  private setAutoCompaction(enabled: unknown): void {
    // Anything but the boolean true turns it off, even the text "true" or a missing member.
    this.parts.conversation.autoCompaction = enabled === true;
  }

  private modelAfter(change: () => void): JsonRecord {
    // The change comes first, since the answer reports what is selected afterwards. If it throws,
    // `run` sends the error instead.
    change();
    return { model: this.parts.models.record, thinkingLevel: this.parts.models.level };
  }

  private setLevel(value: unknown): JsonRecord {
    const level = parseThinkingLevel(value);
    if (!level) throw new Error(`Unknown thinking level: ${String(value)}`);
    this.parts.models.setLevel(level);
    return { level: this.parts.models.level };
  }

  private nextLevel(): JsonRecord {
    this.parts.models.setNextLevel();
    return { level: this.parts.models.level };
  }

  private setName(name: unknown): void {
    // Trimming serves this check only: a name of mere spaces is refused, but " Plan " is stored
    // with its spaces.
    if (typeof name !== 'string' || name.trim() === '') throw new Error('The name is empty');
    if (!this.parts.history.isStored) throw new Error('The history has not begun yet');
    this.parts.history.append('session_info', { name, explicit: true });
  }

  private contextUsage(): JsonRecord {
    const { contextUsage } = this.parts.conversation;
    return contextUsage ? { contextUsage } : {};
  }

  /**
   * Extension commands come before skills, and a name that both use is listed twice.
   */
  private list(): JsonRecord[] {
    return [
      ...[...this.parts.extensions.commands].map(([name, { description, path }]) => ({
        name,
        description,
        source: 'extension',
        sourceInfo: { path, scope: 'module' },
      })),
      ...this.parts.skills.map(({ name, description, path }) => ({
        name,
        description,
        source: 'skill',
        sourceInfo: { path, scope: 'module' },
      })),
    ];
  }
}

/**
 * One bad image fails the whole message, since this throws before the conversation gets anything.
 * If `images` isn't an array, it counts as none.
 */
function readMessage({ message, images }: JsonRecord): AcceptedMessage {
  if (typeof message !== 'string') throw new Error('message must be a text');
  return {
    text: message,
    images: (Array.isArray(images) ? images : []).flatMap((item): ImagePart[] => {
      const image = asRecord(item);
      if (typeof image?.data !== 'string' || typeof image.mimeType !== 'string')
        throw new Error('An image has no data');
      return [{ type: 'image', data: image.data, mimeType: image.mimeType }];
    }),
  };
}

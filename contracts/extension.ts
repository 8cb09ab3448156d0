import type { JsonRecord } from './common.ts';
import type { ModelRecord, ThinkingLevel } from './model-library.ts';

/**
 * What the agent runtime offers to extensions. An extension is an ES module (`.mjs`) inside a module package. The
 * runtime imports it by its path and calls its default export once:
 *
 *     const activate: ActivateExtension = (host) => {
 *       host.registerTool({ name: 'count_stations', description: '…', parameters: contract.input, run });
 *     };
 *     export default activate;
 *
 * Extensions are loaded in the order of the command line. If one of them fails, that is reported, and the
 * others still work. `console` is safe to use: it writes to the runtime's log.
 */
export type ActivateExtension = (host: ExtensionHost) => void | Promise<void>;

export interface ExtensionHost {
  /** The workspace directory. */
  readonly cwd: string;
  /** The path of the extension's own file, as given on the command line. */
  readonly path: string;
  /** Offers a tool to the model. The tool is active from the start. If the name is taken, the first owner keeps it. */
  registerTool(tool: ToolDefinition): void;
  /**
   * The command runs when the user's message is `/<name>`, alone or followed by a space and an argument on the same
   * line.
   */
  registerCommand(name: string, command: CommandDefinition): void;
  /** Returns every registered tool, the built-in ones first. */
  tools(): ToolState[];
  /** From its next request on, the model is offered exactly the named tools. Unknown names are ignored. */
  setActiveTools(names: string[]): void;
  /** Returns the rows of the conversation's history in order, without the file's header. */
  branch(): HistoryEntry[];
  /** Appends a row of type "custom", announces it and returns the row's id. */
  appendCustom(customType: string, data: unknown): string;
  /**
   * The listener is called once, when all extensions are loaded and before the first command is answered. It must not
   * wait for the user or the host.
   */
  onStart(listener: () => void | Promise<void>): void;
  /** The listener is called after a change of the registered or active tools, the model or the thinking level. */
  onChange(listener: (what: 'tools' | 'model' | 'thinking') => void | Promise<void>): void;
  model(): ModelRecord | null;
  thinkingLevel(): ThinkingLevel;
  /** Reads the model configuration and the credentials again. If they can't be used, it throws with the reason. */
  reloadModels(): Promise<void>;
  readonly ui: ExtensionUi;
}

/** Dialogs return null if the user closes them, their time runs out or the run ends. */
export interface ExtensionUi {
  /** An option may be written as "label — description". The user may also answer with a text of their own. */
  select(request: DialogRequest & { options: string[]; prefill?: string }): Promise<string | null>;
  confirm(request: DialogRequest): Promise<boolean | null>;
  input(request: DialogRequest & { placeholder?: string; prefill?: string }): Promise<string | null>;
  /** Like `input`, but with several lines. */
  editor(request: DialogRequest & { prefill?: string }): Promise<string | null>;
  notify(message: string, type?: string): void;
  setStatus(key: string, text: string): void;
  /** Replaces the text in the user's message field. */
  setEditorText(text: string): void;
}

export interface DialogRequest {
  title: string;
  message?: string;
  /** In milliseconds. */
  timeout?: number;
}

export interface ToolDefinition {
  name: string;
  description: string;
  /** A JSON Schema of type "object". `run` never gets arguments that don't match it. */
  parameters: JsonRecord;
  /** Rules for using this tool. They are part of the system prompt while the tool is active. */
  promptGuidelines?: string[];
  /** If this throws, the result is a failure with the error's message. */
  run(call: ToolCall): Promise<ToolOutput> | ToolOutput;
}

export interface ToolCall {
  /** Unique in the whole conversation. */
  id: string;
  input: JsonRecord;
  /** Aborted when the user stops the run. The call then has 2 s to return its result. */
  signal: AbortSignal;
  /** Shows a preliminary result. It may be called as often as needed. */
  progress(partial: ToolOutput): void;
}

export interface ToolOutput {
  /** The part that the model reads. */
  content: (TextPart | ImagePart)[];
  /** The part that the workbench and the host read. It is never sent to the model. */
  details?: unknown;
  isError?: boolean;
}

export interface TextPart {
  type: 'text';
  text: string;
}

export interface ImagePart {
  type: 'image';
  /** In Base64. Absent from stored rows if the picture was too large to keep. */
  data?: string;
  mimeType: string;
}

export interface CommandDefinition {
  description: string;
  run(argument: string): Promise<void> | void;
}

export interface ToolState {
  name: string;
  description: string;
  parameters: JsonRecord;
  promptGuidelines?: string[];
  /** The path of the extension's file, or "<builtin>" for the runtime's own tools. */
  sourcePath: string;
  active: boolean;
}

/** A row of the history file. Its other members depend on `type`. */
export interface HistoryEntry extends JsonRecord {
  type: string;
  id: string;
  parentId: string | null;
  /** ISO 8601, in UTC. */
  timestamp: string;
}

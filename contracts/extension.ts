import type { JsonRecord } from './common.ts';
import type { ModelRecord, ThinkingLevel } from './model-library.ts';

/**
 * What the agent runtime offers to extensions. An extension is an ES module (`.mjs`) inside a module package; the runtime
 * imports it by its path and calls its default export once:
 *
 *     const activate: ActivateExtension = (host) => {
 *       host.registerTool({ name: 'count_stations', description: '…', parameters: contract.input, run });
 *     };
 *     export default activate;
 *
 * Extensions are loaded in the order of the command line. A failure while one is loaded is reported and leaves the others
 * working. `console` is safe to use: it writes to the runtime's log.
 */
export type ActivateExtension = (host: ExtensionHost) => void | Promise<void>;

export interface ExtensionHost {
  /** The workspace directory. */
  readonly cwd: string;
  /** The extension's own file, as the command line names it. */
  readonly path: string;
  /** Offers a tool to the model, active from the start. A name that is taken keeps its first owner. */
  registerTool(tool: ToolDefinition): void;
  /** Runs when the user's message is `/<name>`, alone or followed by a blank and an argument on the same line. */
  registerCommand(name: string, command: CommandDefinition): void;
  /** Every registered tool, the built-in ones first. */
  tools(): ToolState[];
  /** Exactly the named tools are offered to the model from its next request on; unknown names are ignored. */
  setActiveTools(names: string[]): void;
  /** The rows of the conversation's history in order, without the file's header. */
  branch(): HistoryEntry[];
  /** Appends a row of type "custom" and announces it. Gives the row's id. */
  appendCustom(customType: string, data: unknown): string;
  /** Called once, when every extension is loaded and before the first command is answered: wait for nobody in it. */
  onStart(listener: () => void | Promise<void>): void;
  /** Called after the registered or active tools, the model or the thinking level changed. */
  onChange(listener: (what: 'tools' | 'model' | 'thinking') => void | Promise<void>): void;
  model(): ModelRecord | null;
  thinkingLevel(): ThinkingLevel;
  /** Reads the model configuration and the credentials again; fails with the reason when they can't be used. */
  reloadModels(): Promise<void>;
  readonly ui: ExtensionUi;
}

/** Dialogs give null when the user closes them, when their time is over and when the run ends. */
export interface ExtensionUi {
  /** An option may be written "label — description". The user may also answer with a text of their own. */
  select(request: DialogRequest & { options: string[]; prefill?: string }): Promise<string | null>;
  confirm(request: DialogRequest): Promise<boolean | null>;
  input(request: DialogRequest & { placeholder?: string; prefill?: string }): Promise<string | null>;
  /** As `input`, with several lines. */
  editor(request: DialogRequest & { prefill?: string }): Promise<string | null>;
  notify(message: string, type?: string): void;
  setStatus(key: string, text: string): void;
  /** Replaces what stands in the user's message field. */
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
  /** A JSON Schema of type "object"; arguments that do not fit never reach `run`. */
  parameters: JsonRecord;
  /** Rules for the model that concern this tool; part of the system prompt while the tool is active. */
  promptGuidelines?: string[];
  /** A thrown error becomes a failed result with the error's message. */
  run(call: ToolCall): Promise<ToolOutput> | ToolOutput;
}

export interface ToolCall {
  /** Unique in the whole conversation. */
  id: string;
  input: JsonRecord;
  /** Fires when the user stops the run. The call then has 2 s to give its result. */
  signal: AbortSignal;
  /** Shows a result so far. Call it as often as you like. */
  progress(partial: ToolOutput): void;
}

export interface ToolOutput {
  /** What the model reads. */
  content: (TextPart | ImagePart)[];
  /** What the workbench and the host read; never sent to the model. */
  details?: unknown;
  isError?: boolean;
}

export interface TextPart {
  type: 'text';
  text: string;
}

export interface ImagePart {
  type: 'image';
  /** Base64. Absent in stored rows whose picture was too large to keep. */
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
  /** The extension's file; "<builtin>" for the tools of the runtime itself. */
  sourcePath: string;
  active: boolean;
}

/** A row of the history file. Its further members depend on `type`. */
export interface HistoryEntry extends JsonRecord {
  type: string;
  id: string;
  parentId: string | null;
  /** ISO 8601, UTC. */
  timestamp: string;
}

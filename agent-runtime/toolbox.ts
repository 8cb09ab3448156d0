import type { Ajv, ValidateFunction } from 'ajv';
import type { JsonRecord } from '../contracts/common.ts';
import type { ToolCall, ToolDefinition, ToolOutput, ToolState } from '../contracts/extension.ts';
import type { ToolCallPart } from './messages.ts';

/** Every tool of the conversation. A call never throws: whatever goes wrong is a result that the model can read. */
export class Toolbox {
  private readonly tools = new Map<string, RegisteredTool>();
  private readonly changed: () => void;
  private validator: Promise<Ajv> | undefined;

  constructor(changed: () => void) {
    this.changed = changed;
  }

  /** Gives false when the name is taken; the first owner keeps it. */
  register(definition: ToolDefinition, sourcePath: string): boolean {
    if (this.tools.has(definition.name)) return false;
    this.tools.set(definition.name, { definition, sourcePath, isActive: true, validate: undefined });
    this.changed();
    return true;
  }

  list(): ToolState[] {
    return [...this.tools.values()].map(({ definition, sourcePath, isActive }) => ({
      name: definition.name,
      description: definition.description,
      parameters: definition.parameters,
      ...(definition.promptGuidelines ? { promptGuidelines: definition.promptGuidelines } : {}),
      sourcePath,
      active: isActive,
    }));
  }

  setActive(names: readonly string[]): void {
    let hasChanged = false;
    for (const tool of this.tools.values()) {
      const isActive = names.includes(tool.definition.name);
      hasChanged ||= isActive !== tool.isActive;
      tool.isActive = isActive;
    }
    if (hasChanged) this.changed();
  }

  async run(part: ToolCallPart, signal: AbortSignal, progress: ToolCall['progress']): Promise<ToolOutput> {
    const tool = this.tools.get(part.name);
    if (!tool?.isActive) {
      const state = tool ? 'is not active' : 'does not exist';
      const active = [...this.tools.values()]
        .filter(({ isActive }) => isActive)
        .map(({ definition }) => definition.name);
      return failedOutput(`The tool "${part.name}" ${state}. Active tools: ${active.join(', ')}`);
    }
    try {
      const input = structuredClone(part.arguments);
      const fault = await this.findFault(tool, input);
      if (fault !== undefined) return failedOutput(`The arguments do not fit "${part.name}": ${fault}`);
      const output: ToolOutput | undefined = await tool.definition.run({ id: part.id, input, signal, progress });
      return Array.isArray(output?.content) ? output : failedOutput(`The tool "${part.name}" gave no result`);
    } catch (error) {
      return failedOutput(error instanceof Error ? error.message : String(error));
    }
  }

  /** Converts texts that stand for numbers and the like, which small models often send, and tells what still does not fit. */
  private async findFault(tool: RegisteredTool, input: JsonRecord): Promise<string | undefined> {
    this.validator ??= import('ajv').then(({ Ajv }) => new Ajv({ strict: false, allErrors: true, coerceTypes: true }));
    const validator = await this.validator;
    tool.validate ??= validator.compile(tool.definition.parameters);
    return tool.validate(input) ? undefined : validator.errorsText(tool.validate.errors, { dataVar: 'arguments' });
  }
}

interface RegisteredTool {
  definition: ToolDefinition;
  sourcePath: string;
  isActive: boolean;
  validate: ValidateFunction | undefined;
}

export function textOutput(text: string, details?: unknown): ToolOutput {
  return { content: [{ type: 'text', text }], ...(details === undefined ? {} : { details }) };
}

export function failedOutput(text: string): ToolOutput {
  return { ...textOutput(text), isError: true };
}

import type { Ajv, ErrorObject, ValidateFunction } from 'ajv';
import type { JsonRecord } from '../contracts/common.ts';
import type { ToolCall, ToolDefinition, ToolOutput, ToolState } from '../contracts/extension.ts';
import { messageOf } from '../node/failure.ts';
import type { ToolCallPart } from './messages.ts';

/**
 * All tools of the conversation. Running one never throws: whatever goes wrong becomes a result that the model can
 * read.
 */
export class Toolbox {
  private readonly tools = new Map<string, RegisteredTool>();
  private readonly changed: () => void;
  private readonly validators: { exact?: Promise<Ajv>; lenient?: Promise<Ajv> } = {};

  constructor(changed: () => void) {
    this.changed = changed;
  }

  /** Returns false if the name is taken. The first owner keeps it. */
  register(definition: ToolDefinition, sourcePath: string): boolean {
    if (this.tools.has(definition.name)) return false;
    this.tools.set(definition.name, { definition, sourcePath, isActive: true });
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
      const state = tool ? 'is switched off. Enable its module first' : 'does not exist';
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
      return failedOutput(messageOf(error));
    }
  }

  /**
   * Converts what many models send: texts that should be numbers, lists and the like, and null for whatever they leave
   * out. Returns what still doesn't fit.
   */
  private async findFault(tool: RegisteredTool, input: JsonRecord): Promise<string | undefined> {
    for (;;) {
      const nulls = await this.misplacedNulls(tool, input);
      if (nulls.length > 0) return nulls.map(faultOf).join(', ');
      const validate = await this.validatorOf(tool, 'lenient');
      if (validate(input)) return undefined;
      const errors = validate.errors ?? [];
      const unpacked = errors.filter(({ keyword, instancePath }) => keyword === 'type' && unpack(input, instancePath));
      if (unpacked.length === 0) return errors.map(faultOf).join(', ');
    }
  }

  /**
   * Leaves out each null that the schema doesn't allow, and returns those that can't be left out, because they are in a
   * list. The conversion would turn all of them into empty texts and zeros.
   */
  private async misplacedNulls(tool: RegisteredTool, input: JsonRecord): Promise<ErrorObject[]> {
    if (!JSON.stringify(input).includes('null')) return [];
    const validate = await this.validatorOf(tool, 'exact');
    validate(input);
    const nulls = (validate.errors ?? []).filter(({ instancePath }) => {
      const { parent, name } = placeOf(input, instancePath);
      return parent[name] === null;
    });
    return nulls.filter(({ instancePath }) => {
      const { parent, name } = placeOf(input, instancePath);
      if (!Array.isArray(parent)) delete parent[name];
      return Array.isArray(parent);
    });
  }

  private async validatorOf(tool: RegisteredTool, kind: 'exact' | 'lenient'): Promise<ValidateFunction> {
    const options = { strict: false, allErrors: true, coerceTypes: kind === 'lenient' };
    this.validators[kind] ??= import('ajv').then(({ Ajv }) => new Ajv(options));
    tool[kind] ??= (await this.validators[kind]).compile(tool.definition.parameters);
    return tool[kind];
  }
}

function placeOf(input: JsonRecord, pointer: string): { parent: JsonRecord; name: string } {
  const names = pointer.split('/').map((name) => name.replaceAll('~1', '/').replaceAll('~0', '~'));
  const name = names.pop() ?? '';
  const parent = names.slice(1).reduce<unknown>((value, member) => (value as JsonRecord)[member], input);
  return { parent: parent as JsonRecord, name };
}

/** Replaces a text that contains JSON with the object or list in it. Returns false if the text contains none. */
function unpack(input: JsonRecord, pointer: string): boolean {
  const { parent, name } = placeOf(input, pointer);
  const text = parent[name];
  if (typeof text !== 'string') return false;
  try {
    const value: unknown = JSON.parse(text);
    if (typeof value !== 'object' || value === null) return false;
    parent[name] = value;
    return true;
  } catch {
    return false;
  }
}

function faultOf({ instancePath, message, params }: ErrorObject): string {
  const { allowedValues, allowedValue, additionalProperty } = params as Record<string, unknown>;
  const details = Array.isArray(allowedValues) ? allowedValues.join(', ') : (allowedValue ?? additionalProperty);
  return `arguments${instancePath} ${message}${details === undefined ? '' : `: ${details}`}`;
}

interface RegisteredTool {
  definition: ToolDefinition;
  sourcePath: string;
  isActive: boolean;
  exact?: ValidateFunction;
  /** Converts what it can. */
  lenient?: ValidateFunction;
}

export function textOutput(text: string, details?: unknown): ToolOutput {
  return { content: [{ type: 'text', text }], ...(details === undefined ? {} : { details }) };
}

export function failedOutput(text: string): ToolOutput {
  return { ...textOutput(text), isError: true };
}

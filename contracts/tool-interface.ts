import { asRecord, type JsonRecord } from './common.ts';
import { anyText, finite, matching, members, oneOf, text } from './parser-kit.ts';

/** The contract file of one agent tool: who offers it under which name, what it takes and what its results carry. */
export interface ToolInterfaceContract extends JsonRecord {
  moduleId: string;
  toolId: string;
  /** The tool's name for the model. */
  piName: string;
  /** The version of what the tool means: changes with every other answer to the same input. */
  semanticVersion: string;
  /** Callers with the same major version understand each other. */
  contractVersion: string;
  /** The JSON Schema of the input, given to the model as it stands. */
  input: JsonRecord & { type: 'object' };
  output: JsonRecord & { protocol: string; detailsKind: string; version: string | number };
}

const name = text(200);

const isContract = members({
  input: members({ type: oneOf(['object']) }),
  output: members({
    protocol: anyText,
    detailsKind: anyText,
    version: (value) => anyText(value) ?? finite()(value),
  }),
  moduleId: name,
  toolId: name,
  piName: name,
  semanticVersion: name,
  contractVersion: matching(/^\d+\.\d+\.\d+$/, Number.POSITIVE_INFINITY),
});

/** The record as it came: what else a package says of its tool is handed on. */
export function parseToolInterfaceContract(value: unknown): ToolInterfaceContract | undefined {
  return isContract(value) && (asRecord(value) as ToolInterfaceContract);
}

import { asRecord, type JsonRecord } from './common.ts';
import { anyText, finite, matching, members, oneOf, text } from './parser-kit.ts';

/** The contract file of one agent tool: its module, its name, its input and the form of its results. */
export interface ToolInterfaceContract extends JsonRecord {
  moduleId: string;
  toolId: string;
  /** The name under which the model knows the tool. */
  piName: string;
  /** The version of the tool's meaning. It changes whenever the same input gives a different answer. */
  semanticVersion: string;
  /** Versions with the same major number are compatible. */
  contractVersion: string;
  /** The JSON Schema of the input, given to the model as it is. */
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

/** Returns the record unchanged, because everything else that a package says about its tool is passed on. */
export function parseToolInterfaceContract(value: unknown): ToolInterfaceContract | undefined {
  return isContract(value) && (asRecord(value) as ToolInterfaceContract);
}

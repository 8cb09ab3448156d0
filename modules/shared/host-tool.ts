import type { JsonRecord } from '../../contracts/common.ts';
import type { ExtensionHost, ToolCall, ToolOutput } from '../../contracts/extension.ts';
import type { ToolInterfaceContract } from '../../contracts/tool-interface.ts';
import { callHost, type HostAnswer, type HostFailure, type HostService } from './host-call.ts';
import { readContract, registerTool } from './tool-contract.ts';

/** A service of the host as the tools of one module see it. */
export interface ToolService extends HostService {
  /** The kind of the details of a failed result. */
  errorKind: string;
  /** What to do about a failure, by its code, where its message doesn't say so. */
  advice?: Readonly<Record<string, string>>;
}

export interface HostToolOptions {
  contractFile: string;
  /** Below `/api/internal/`. */
  route: string;
  /** Runs before the call and gives members to add to its input, or the failure that ends it. */
  prepare?: (call: ToolCall, send: SendToHost) => Promise<HostAnswer>;
  /** Members of the details beside those of the answer. */
  details?: (answer: JsonRecord) => JsonRecord;
  /** What the model reads of the answer; all of it without this. */
  text?: (answer: JsonRecord) => unknown;
  /** Whether another tool tells what became of a call when it is given the call's id. */
  isRecorded?: true;
}

export type SendToHost = (route: string, input: JsonRecord) => Promise<HostAnswer>;

/** Offers tools whose work is done by the host. */
export function registerHostTool(host: ExtensionHost, service: ToolService, options: HostToolOptions): void {
  const contract = readContract(host, options.contractFile);
  registerTool(host, contract, async (call) => {
    const send: SendToHost = (route, input) => callHost(service, route, envelope(contract, call, input), call.signal);
    const prepared = (await options.prepare?.(call, send)) ?? { ok: true, body: {} };
    const answer = prepared.ok ? await send(options.route, { ...call.input, ...prepared.body }) : prepared;
    if (answer.ok) return success(contract, answer.body, options);
    // What was reserved can still be asked for when the connection broke.
    const operation = prepared.ok ? operationOf(prepared.body) : {};
    return failed(service, options, call, { ...operation, ...answer.failure });
  });
}

function operationOf({ operationId }: JsonRecord): Pick<HostFailure, 'operationId'> {
  return typeof operationId === 'string' ? { operationId } : {};
}

function envelope({ contractVersion }: ToolInterfaceContract, { id }: ToolCall, input: JsonRecord): JsonRecord {
  return { ...input, toolCallId: id, contractVersion };
}

function success({ output }: ToolInterfaceContract, answer: JsonRecord, options: HostToolOptions): ToolOutput {
  const { toolCallId: _, ...members } = answer;
  return {
    content: [{ type: 'text', text: JSON.stringify(options.text?.(members) ?? members) }],
    details: { ...members, ...options.details?.(members), kind: output.detailsKind },
  };
}

function failed(
  { errorKind, advice = {} }: ToolService,
  { isRecorded }: HostToolOptions,
  { id }: ToolCall,
  error: HostFailure,
): ToolOutput {
  const { message, ...others } = error;
  const known = isRecorded && error.commit === 'unknown' ? { ...others, toolCallId: id } : others;
  const facts = Object.entries(known).map(([name, value]) => `${name}: ${value}`);
  const lines = [message, advice[error.code], facts.join(', ')];
  return {
    content: [{ type: 'text', text: lines.filter(Boolean).join('\n') }],
    details: { kind: errorKind, error },
    isError: true,
  };
}

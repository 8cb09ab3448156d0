import type { JsonRecord } from '../../contracts/common.ts';
import type { ExtensionHost, ToolCall, ToolOutput } from '../../contracts/extension.ts';
import type { ToolInterfaceContract } from '../../contracts/tool-interface.ts';
import { callHost, type HostAnswer, type HostFailure, type HostService } from './host-call.ts';
import { readContract, registerTool } from './tool-contract.ts';

/** A service of the host, as the tools of one module use it. */
export interface ToolService extends HostService {
  /** The kind of details in a failed result. */
  errorKind: string;
  /** Advice on failures by their code, for those whose message gives none. */
  advice?: Readonly<Record<string, string>>;
}

export interface HostToolOptions {
  contractFile: string;
  /** Relative to `/api/internal/`. */
  route: string;
  /** Runs before the call. Returns members to add to its input, or the failure that ends it. */
  prepare?: (call: ToolCall, send: SendToHost) => Promise<HostAnswer>;
  /** Returns members of the details in addition to those of the answer. */
  details?: (answer: JsonRecord) => JsonRecord;
  /** Returns the part of the answer that the model reads. By default, it reads everything. */
  text?: (answer: JsonRecord) => unknown;
  /** Whether another tool can report what became of a call, by the id of the call. */
  isRecorded?: true;
}

export type SendToHost = (route: string, input: JsonRecord) => Promise<HostAnswer>;

/**
 * Registers a tool whose work is done by the host:
 *
 *     const activate: ActivateExtension = (host) =>
 *       registerHostTool(host, SERVICE, { contractFile: 'tool-contract.json', route: 'signals/show' });
 */
export function registerHostTool(host: ExtensionHost, service: ToolService, options: HostToolOptions): void {
  const contract = readContract(host, options.contractFile);
  registerTool(host, contract, async (call) => {
    const send: SendToHost = (route, input) => callHost(service, route, envelope(contract, call, input), call.signal);
    const prepared = (await options.prepare?.(call, send)) ?? { ok: true, body: {} };
    const answer = prepared.ok ? await send(options.route, { ...call.input, ...prepared.body }) : prepared;
    if (answer.ok) return success(contract, answer.body, options);
    // A reserved operation can still be looked up after the connection has broken.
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

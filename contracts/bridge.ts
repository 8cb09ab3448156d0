import { parseRuntimeCapabilities, type RuntimeCapabilities, runtimeCapabilities } from './capabilities.ts';
import { asRecord, type JsonRecord } from './common.ts';
import { type ContractDiagnostic, diagnostic, type ParseResult } from './diagnostic.ts';
import {
  anyText,
  boolean,
  type Findings,
  integer,
  list,
  listOf,
  parseFirst,
  present,
  record,
  text,
} from './parser-kit.ts';
import { acceptRevision, type RevisionAcceptance } from './revision.ts';
import { BRIDGE_ENVELOPE_SCHEMA_VERSION } from './version.ts';

/**
 * The manifest that the agent's web bridge writes into the history after each change: the tools that the agent actually
 * has, its model and what the runtime can do. The newest revision applies.
 */

export const PI_WEB_BRIDGE_ENTRY = 'pi-web-bridge';

export interface PiWebBridgeTool {
  name: string;
  description: string;
  parameters?: unknown;
  promptGuidelines?: string[];
  sourceInfo?: unknown;
  active: boolean;
}

export interface PiWebBridgeEnvelope {
  schemaVersion: number;
  revision: number;
  /** The model is kept with all its members. */
  model: (JsonRecord & { provider: string; id: string }) | null;
  thinkingLevel: string;
  tools: PiWebBridgeTool[];
  capabilities: RuntimeCapabilities;
}

export function parsePiWebBridgeEnvelopeStructured(value: unknown): ParseResult<PiWebBridgeEnvelope> {
  return parseFirst((findings) => {
    const envelope = record(value, 'envelope', findings, {
      code: 'invalid_type',
      message: 'Envelope must be an object.',
    });
    const received = envelope.raw('schemaVersion');
    if (received !== BRIDGE_ENVELOPE_SCHEMA_VERSION) {
      envelope.fail('schemaVersion', {
        code: 'unknown_schema_version',
        message: `Unsupported schemaVersion ${JSON.stringify(received)}; expected ${BRIDGE_ENVELOPE_SCHEMA_VERSION}.`,
      });
    }
    const revision = envelope.required('revision', integer(1), {
      code: 'out_of_range',
      message: 'revision must be a positive integer.',
    });
    const thinkingLevel = envelope.required('thinkingLevel', text(), {
      code: 'invalid_type',
      message: 'thinkingLevel must be a non-empty string.',
    });
    const tools = envelope.required('tools', list, { code: 'invalid_type', message: 'tools must be an array.' });
    const model = asRecord(envelope.raw('model')) ?? null;
    if (model && !isModel(model)) {
      // This is reported without stopping the parser, so that a malformed tool is reported too.
      findings.list.push(
        diagnostic({
          code: 'unsupported_value',
          path: 'envelope.model',
          message: 'model.provider and model.id must be strings when model is provided.',
        }),
      );
    }
    const capabilities = envelope.has('capabilities')
      ? findings.adopt(parseRuntimeCapabilities(envelope.raw('capabilities')))
      : runtimeCapabilities();
    const parsedTools = tools.map((tool, index) => parseTool(tool, `envelope.tools[${index}]`, findings));
    if (model && !isModel(model)) return undefined;
    return {
      schemaVersion: BRIDGE_ENVELOPE_SCHEMA_VERSION,
      revision,
      model,
      thinkingLevel,
      tools: parsedTools,
      capabilities,
    };
  });
}

function isModel(model: JsonRecord): model is JsonRecord & { provider: string; id: string } {
  return typeof model.provider === 'string' && typeof model.id === 'string';
}

function parseTool(value: unknown, path: string, findings: Findings<never>): PiWebBridgeTool {
  const tool = record(value, path, findings, { code: 'invalid_type', message: 'Tool entry must be an object.' });
  const name = tool.required('name', text(), { code: 'missing_required_field', message: 'Tool name is required.' });
  const description = tool.required('description', anyText, {
    code: 'invalid_type',
    message: 'Tool description must be a string.',
  });
  const active = tool.required('active', boolean, {
    code: 'invalid_type',
    message: 'Tool active must be a boolean.',
  });
  return {
    name,
    description,
    ...present({
      parameters: tool.raw('parameters'),
      promptGuidelines: listOf(anyText)(tool.raw('promptGuidelines')),
      sourceInfo: tool.raw('sourceInfo'),
    }),
    active,
  };
}

export function parsePiWebBridgeEnvelope(value: unknown): PiWebBridgeEnvelope | undefined {
  return parsePiWebBridgeEnvelopeStructured(value).value;
}

/**
 * Returns the envelope that applies: the first valid one with the highest revision among the entries of a history
 * branch.
 */
export function latestPiWebBridgeEnvelopeStructured(entries: readonly unknown[]): ParseResult<PiWebBridgeEnvelope> {
  const candidates = entries
    .map(asRecord)
    .filter((entry) => entry?.type === 'custom' && entry.customType === PI_WEB_BRIDGE_ENTRY);
  let best: PiWebBridgeEnvelope | undefined;
  const diagnostics: ContractDiagnostic[] = [];
  for (const candidate of candidates) {
    const { value, diagnostics: findings } = parsePiWebBridgeEnvelopeStructured(candidate?.data);
    if (value && (!best || value.revision > best.revision)) best = value;
    if (asRecord(candidate?.data)) diagnostics.push(...findings);
  }
  if (best) return { ok: true, value: best, diagnostics: [] };
  if (diagnostics.length === 0) {
    diagnostics.push(
      diagnostic({
        code: 'missing_required_field',
        path: 'entries',
        message:
          candidates.length === 0
            ? 'No pi-web-bridge envelope present in supplied entries.'
            : 'No valid pi-web-bridge envelope was found.',
      }),
    );
  }
  return { ok: false, value: undefined, diagnostics };
}

export function latestPiWebBridgeEnvelope(entries: readonly unknown[]): PiWebBridgeEnvelope | undefined {
  return latestPiWebBridgeEnvelopeStructured(entries).value;
}

export function acceptBridgeRevision(
  previous: number | PiWebBridgeEnvelope | null | undefined,
  next: PiWebBridgeEnvelope,
): RevisionAcceptance {
  return acceptRevision('bridge', typeof previous === 'object' ? previous?.revision : previous, next.revision);
}

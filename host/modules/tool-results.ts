/*
 * Judges from a recorded tool message whether the tool did its work. `confirmsExecution` first
 * matches the message with the contract, then looks up a check by tool id and hands it the
 * details. The checks rely on the contract parsers, or compare a few members where a short look is
 * enough. Nothing is stored between calls, and whatever doesn't fit counts as unconfirmed.
 */
import {
  parseCadDrawResultStructured,
  parseCadInspectResultStructured,
  parseCadVerifyResultStructured,
} from '../../contracts/cad/cad.ts';
import { parseCanvasContext, parseCanvasPresentation } from '../../contracts/canvas.ts';
import { parseCitationEnvelope } from '../../contracts/citation.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { parseVisualizationEnvelope, RESOURCE_ID_RE } from '../../contracts/geo.ts';
import {
  parseGeoClientContextStructured,
  parseGeoInteractionResponseStructured,
} from '../../contracts/geo-interaction.ts';
import { SHA256_RE } from '../../contracts/session-plan.ts';
import { parseSpatialAnalysisResultStructured } from '../../contracts/spatial.ts';
import type { ToolInterfaceContract } from '../../contracts/tool-interface.ts';

/** Whether a tool result in the history proves that the tool has worked. */

type Confirms = (details: JsonRecord) => boolean;

/**
 * Failed and cancelled operations are included: the question is whether the execution tool
 * reported a state, not whether the operation went well.
 */
const EXECUTION_STATES = ['running', 'succeeded', 'failed', 'cancelled', 'unknown'];

/**
 * The key is the contract's tool id, not the name under which the agent calls the tool. A tool
 * without an entry is never confirmed, so a new tool needs one here. `String` turns a missing
 * member into the word "undefined", which none of the lists contains.
 */
const CONFIRMATIONS = new Map<string, Confirms>([
  ['capabilities.manage', ({ action }) => ['discover', 'inspect', 'enable', 'status'].includes(String(action))],
  ['citation.resolve', ({ citations }) => parseCitationEnvelope(citations) !== undefined],
  ['cad.draw', ({ result }) => parseCadDrawResultStructured(result).ok],
  ['cad.inspect', ({ result }) => parseCadInspectResultStructured(result).ok],
  ['cad.verify', ({ result }) => parseCadVerifyResultStructured(result).ok],
  ['cad.execution', (details) => isExecution(details, EXECUTION_STATES)],
  ['spatial.analyze', isSpatialResult],
  ['spatial.execution', (details) => isExecution(details, ['prepared', ...EXECUTION_STATES])],
  ['module.package', ({ action, installed }) => action === 'inspect' || (action === 'install' && installed === true)],
  ['canvas.present', ({ canvas }) => parseCanvasPresentation(canvas) !== undefined],
  ['canvas.inspect', ({ contexts }) => isFilledList(contexts, (context) => parseCanvasContext(context) !== undefined)],
  [
    'geo.present',
    ({ visualization, canvas }) =>
      parseVisualizationEnvelope(visualization) !== undefined && parseCanvasPresentation(canvas) !== undefined,
  ],
  ['geo.publish', ({ resource }) => isGeoResource(asRecord(resource))],
  ['geo.inspect', ({ result }) => isGeoInspection(asRecord(result))],
  ['geo.request', ({ result }) => parseGeoInteractionResponseStructured(asRecord(result)?.response).ok],
  ['geo.screenshot', ({ result }) => isScreenshot(asRecord(result))],
  [
    'interaction.ask',
    ({ interactionId, status }) =>
      typeof interactionId === 'string' && ['answered', 'cancelled'].includes(String(status)),
  ],
]);

/**
 * An entry without a message becomes an empty record and fails at the role. A result marked as an
 * error proves nothing, whatever its details say.
 */
export function confirmsExecution({ message }: JsonRecord, { piName, toolId, output }: ToolInterfaceContract): boolean {
  const { role, toolName, isError, details: value } = asRecord(message) ?? {};
  if (role !== 'toolResult' || toolName !== piName || isError) return false;
  const details = asRecord(value);
  if (!details) return false;
  // The execution tool may also deliver a finished analysis. This has to come before the general
  // lookup, whose check for this tool demands an operation id and a state instead of a result.
  if (toolId === 'spatial.execution' && details.kind === 'brelk-spatial-analysis') return isSpatialResult(details);
  // Comparing with true also turns the undefined of an unlisted tool into a refusal.
  return details.kind === output.detailsKind && CONFIRMATIONS.get(toolId)?.(details) === true;
}

function isSpatialResult({ result }: JsonRecord): boolean {
  return parseSpatialAnalysisResultStructured(result).ok;
}

/**
 * With an operation id, the state "prepared" is enough for `spatial.execution` but not for
 * `cad.execution`, because the caller supplies the list.
 */
function isExecution({ operationId, state }: JsonRecord, states: readonly string[]): boolean {
  return typeof operationId === 'string' && states.includes(String(state));
}

/**
 * The length matters because `every` is true for an empty list, which would confirm an inspection
 * that returned nothing.
 */
function isFilledList(value: unknown, isAccepted: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.length > 0 && value.every(isAccepted);
}

/**
 * The default stands in for a value that is no record, since destructuring undefined would throw.
 * A feature count of 0 is accepted, but 2.5 or the text "3" is not.
 */
function isGeoResource({ resourceId, sha256, featureCount }: JsonRecord = {}): boolean {
  return (
    typeof resourceId === 'string' &&
    RESOURCE_ID_RE.test(resourceId) &&
    typeof sha256 === 'string' &&
    SHA256_RE.test(sha256) &&
    Number.isInteger(featureCount)
  );
}

/**
 * Finding no context is a complete answer too. Unlike `canvas.inspect`, an "ok" with an empty list
 * also passes here, but one malformed context refuses the whole result.
 */
function isGeoInspection({ status, contexts }: JsonRecord = {}): boolean {
  if (status === 'no_geo_context') return true;
  return (
    status === 'ok' &&
    Array.isArray(contexts) &&
    contexts.every((context) => parseGeoClientContextStructured(context).ok)
  );
}

/**
 * An empty image file is no proof, so 0 bytes are refused, and so is NaN, which is not greater
 * than 0.
 */
function isScreenshot({ status, relativePath, bytes }: JsonRecord = {}): boolean {
  return status === 'captured' && typeof relativePath === 'string' && typeof bytes === 'number' && bytes > 0;
}

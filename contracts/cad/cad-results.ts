import { type CanvasPresentation, parseCanvasPresentationStructured } from '../canvas.ts';
import type { ContractDiagnostic, ParseResult } from '../diagnostic.ts';
import { boolean, type Fields, fault, parse, record } from '../parser-kit.ts';
import { CAD_PROTOCOL, CAD_VERSION } from '../version.ts';
import {
  type CadCheck,
  type CadDiagnostic,
  type CadDrawingRef,
  type CadPlan,
  type CadPreview,
  type CadSourceRef,
  parseChecks,
  parseDiagnosticList,
  parseDrawingRef,
  parsePlan,
  parsePreview,
  parseSourceRefs,
} from './cad-records.ts';
import { checkProtocol, rejectUnknown } from './cad-validation.ts';

/** The CAD engine's answers to a drawing request and to a verification. */

export interface CadDrawResult {
  protocol: typeof CAD_PROTOCOL;
  version: typeof CAD_VERSION;
  /** If false, nothing is committed. */
  ok: boolean;
  dryRun: boolean;
  drawing?: CadDrawingRef;
  plan?: CadPlan;
  preview?: CadPreview;
  checks?: CadCheck[];
  sourceRefs?: CadSourceRef[];
  /** Shows the committed revision. The host adds it. */
  canvas?: CanvasPresentation;
  warnings: CadDiagnostic[];
  diagnostics: CadDiagnostic[];
}

export interface CadVerifyResult {
  protocol: typeof CAD_PROTOCOL;
  version: typeof CAD_VERSION;
  /** Whether the drawing passed. */
  ok: boolean;
  checks: CadCheck[];
  preview?: CadPreview;
  diagnostics: CadDiagnostic[];
}

const DRAW_OPTIONAL = ['drawing', 'plan', 'preview', 'checks', 'sourceRefs', 'canvas'] as const;
export const RESULT_KEYS = ['protocol', 'version', 'ok', 'dryRun', ...DRAW_OPTIONAL, 'warnings', 'diagnostics'];

export function parseCadDrawResultStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CadDrawResult> {
  return parse((findings) => {
    const result = record(value, 'cad', findings, fault('invalid_type', 'CAD draw result must be an object.'));
    if (!result) return undefined;
    const head = checkProtocol(result, CAD_PROTOCOL, CAD_VERSION);
    rejectUnknown(result, RESULT_KEYS);
    const outcome = {
      ok: requiredBoolean(result, 'ok'),
      dryRun: requiredBoolean(result, 'dryRun'),
      drawing: result.checkOptional('drawing', parseDrawingRef),
      plan: result.checkOptional('plan', parsePlan),
      preview: result.checkOptional('preview', parsePreview),
      checks: result.checkOptional('checks', parseChecks),
      sourceRefs: result.checkOptional('sourceRefs', parseSourceRefs),
    };
    const lists = {
      warnings: result.check('warnings', parseDiagnosticList),
      diagnostics: result.check('diagnostics', parseDiagnosticList),
    };
    const canvas = result.has('canvas')
      ? parseCanvasPresentationStructured(result.raw('canvas'), findings.list).value
      : undefined;
    return result.complete({ ...head, ...outcome, canvas, ...lists }, DRAW_OPTIONAL);
  }, diagnostics);
}

export function parseCadVerifyResultStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CadVerifyResult> {
  return parse((findings) => {
    const result = record(value, 'cad', findings, fault('invalid_type', 'CAD verify result must be an object.'));
    if (!result) return undefined;
    const head = checkProtocol(result, CAD_PROTOCOL, CAD_VERSION);
    const preview = result.checkOptional('preview', parsePreview);
    const accepted = result.complete(
      {
        ...head,
        ok: boolean(result.raw('ok')),
        checks: result.check('checks', parseChecks),
        preview,
        diagnostics: result.check('diagnostics', parseDiagnosticList),
      },
      ['preview'],
    );
    return accepted ?? findings.report(fault('invalid_type', 'Invalid CAD verify result.'), result.path, value);
  }, diagnostics);
}

function requiredBoolean(result: Fields, key: string): boolean | undefined {
  return result.required(key, boolean, fault('invalid_type', `${key} must be a boolean.`));
}

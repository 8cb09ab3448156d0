/*
 * Checks the two requests that ask about a drawing, one to inspect it and one to verify it. Both
 * follow the same path: make sure of a record, check the protocol pair, refuse unknown members,
 * settle which drawing is meant, then read the remaining options and fill in defaults. Rules that
 * tie two members together are checked after those members have been read. Without a usable
 * drawing reference neither function returns a request.
 */
import type { ContractDiagnostic, ParseResult } from '../diagnostic.ts';
import { complete, type Fields, fault, oneOf, parse, present, record, rule } from '../parser-kit.ts';
import { CAD_PROTOCOL, CAD_VERSION } from '../version.ts';
import { type CadSelector, parseSelector } from './cad-operations.ts';
import { type CadPreviewOptions, parsePreviewOptions } from './cad-preview-options.ts';
import { CAD_MAX_HANDLES } from './cad-types.ts';
import {
  checkProtocol,
  optionalBoolean,
  optionalInteger,
  optionalText,
  parseFileId,
  parsePath,
  parseStringList,
  rejectUnknown,
} from './cad-validation.ts';

/** The questions that the agent can ask about a drawing: what it contains, and whether it follows a set of rules. */

/** A managed drawing, or any DXF file in the workspace. */
export type CadInputRef = { fileId: string; path?: never } | { path: string; fileId?: never };

/**
 * This list is the source of both the type and the check at run time, so a section added here is
 * accepted by both. The length limit of `include` is a separate number and has to grow with it.
 */
const INSPECT_SECTIONS = [
  'summary',
  'layers',
  'entities',
  'blocks',
  'units',
  'extents',
  'textStyles',
  'geometry',
] as const;
export type CadInspectSection = (typeof INSPECT_SECTIONS)[number];

export type CadInspectRequest = CadInputRef & {
  protocol: typeof CAD_PROTOCOL;
  version: typeof CAD_VERSION;
  include: CadInspectSection[];
  selector?: CadSelector;
  limit: number;
  /** The `nextCursor` of an earlier result. */
  cursor?: string;
};

/**
 * A new policy belongs here, and also in the fault message of the verify parser, which spells the
 * names out.
 */
const VERIFY_POLICIES = ['basic', 'traffic-v1', 'strict'] as const;
export type CadVerifyPolicy = (typeof VERIFY_POLICIES)[number];

export type CadVerifyRequest = CadInputRef & {
  protocol: typeof CAD_PROTOCOL;
  version: typeof CAD_VERSION;
  /** The revision of a managed drawing. Without it, the current one is used. */
  revision?: number;
  policy: CadVerifyPolicy;
  previewOptions?: CadPreviewOptions;
  exportPreview?: boolean;
};

const parseSection = rule(oneOf(INSPECT_SECTIONS), fault('unsupported_value', 'Unsupported inspect include value.'));

export function parseCadInspectRequestStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CadInspectRequest> {
  return parse((findings) => {
    const request = record(value, 'cad', findings, fault('invalid_type', 'CAD inspect request must be an object.'));
    if (!request) return undefined;
    const head = checkProtocol(request, CAD_PROTOCOL, CAD_VERSION);
    rejectUnknown(request, ['protocol', 'version', 'fileId', 'path', 'include', 'selector', 'limit', 'cursor']);
    const input = parseInputRef(request);
    // Only an absent `include` falls back to the summary. One that is present but unreadable stays
    // undefined and makes the request incomplete. The limit of 8 equals the number of sections.
    const include: CadInspectSection[] | undefined = request.has('include')
      ? request.check('include', parseStringList(8, parseSection))
      : ['summary'];
    const selector = request.checkOptional('selector', parseSelector);
    // Without a limit the largest allowed page is used, so the comparison below always has a
    // number.
    const limit = optionalInteger(request, 'limit', 1) ?? CAD_MAX_HANDLES;
    const cursor = optionalText(request, 'cursor', 160);
    // Too large a limit is reported, but the value is not cut down and the remaining checks still
    // run.
    if (limit > CAD_MAX_HANDLES) {
      request.fail('limit', fault('out_of_range', `limit must be <= ${CAD_MAX_HANDLES}.`));
    }
    const accepted = complete({ include, selector, limit, cursor }, ['selector', 'cursor']);
    // Both parts must exist. If the drawing reference or the options failed, the result is
    // undefined, and the findings say why.
    return input && accepted && { ...head, ...input, ...accepted };
  }, diagnostics);
}

export function parseCadVerifyRequestStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CadVerifyRequest> {
  return parse((findings) => {
    const request = record(value, 'cad', findings, fault('invalid_type', 'CAD verify request must be an object.'));
    if (!request) return undefined;
    const head = checkProtocol(request, CAD_PROTOCOL, CAD_VERSION);
    rejectUnknown(request, [
      'protocol',
      'version',
      'fileId',
      'path',
      'revision',
      'policy',
      'exportPreview',
      'previewOptions',
    ]);
    const input = parseInputRef(request);
    const revision = optionalInteger(request, 'revision');
    const exportPreview = optionalBoolean(request, 'exportPreview');
    const previewOptions = request.checkOptional('previewOptions', parsePreviewOptions);
    // Options for a preview make sense only if one is exported, so an absent `exportPreview` is
    // refused just like false. `has` is used so that the rule also applies when the options
    // themselves were unreadable.
    if (request.has('previewOptions') && exportPreview !== true) {
      request.fail('previewOptions', fault('invalid_type', 'previewOptions requires exportPreview=true.'));
    }
    const unknownPolicy = fault('unsupported_value', 'policy must be basic, traffic-v1 or strict.');
    // An unsupported policy is reported and then replaced by `basic`, as an absent one is; the
    // finding is what tells the two apart.
    const policy = request.optional('policy', oneOf(VERIFY_POLICIES), unknownPolicy) ?? 'basic';
    // Revisions belong to managed drawings, so a number given with a plain path has nothing to
    // refer to.
    if (request.has('revision') && !request.has('fileId')) {
      request.fail('revision', fault('invalid_type', 'revision requires fileId.'));
    }
    const preview = present({ previewOptions, exportPreview });
    return input && { ...head, ...input, ...present({ revision }), policy, ...preview };
  }, diagnostics);
}

function parseInputRef(request: Fields): CadInputRef | undefined {
  // The two answers are equal when both members are present or both are absent, so one comparison
  // refuses both cases. The finding carries the path of the request because no single member is to
  // blame.
  if (request.has('fileId') === request.has('path')) {
    const message = 'Exactly one of fileId or path is required.';
    request.findings.add({ code: 'invalid_type', path: request.path, message });
    return undefined;
  }
  // From here on exactly one of the two is present, so the last return can rely on `fileId`.
  if (request.has('path')) return request.complete({ path: request.check('path', parsePath('.dxf')) });
  return request.complete({ fileId: request.check('fileId', parseFileId) });
}

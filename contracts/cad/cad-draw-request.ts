import type { ContractDiagnostic, ParseResult } from '../diagnostic.ts';
import { type Fields, fault, oneOf, parse, record } from '../parser-kit.ts';
import { CAD_PROTOCOL, CAD_VERSION } from '../version.ts';
import { type CadOperation, type CadTarget, parseLayerMap, parseOperations, parseTarget } from './cad-operations.ts';
import type { CadUnits } from './cad-types.ts';
import {
  checkProtocol,
  optionalBoolean,
  optionalText,
  parseFileId,
  parseLayerName,
  parsePath,
  parseSha256,
  parseStringList,
  parseUnits,
  rejectUnknown,
  requiredInteger,
  requiredText,
} from './cad-validation.ts';

/**
 * The drawings that the agent can request. Requests are strict: unknown members are refused, and defaults are filled
 * in. The parser also accepts its own results, because a request is stored and read back before the engine runs.
 */

interface CadDrawRequestBase {
  protocol: typeof CAD_PROTOCOL;
  version: typeof CAD_VERSION;
  /** Whether to show only what would happen, without committing anything. */
  dryRun: boolean;
  exportPreview?: boolean;
}

/** Creates a drawing from geographic data. */
export interface CadFromGeoJsonRequest extends CadDrawRequestBase {
  kind: 'from-geojson';
  fileId?: string;
  sourcePath: string;
  sourceCrs: string;
  target: CadTarget;
  units: 'm';
  layerKey?: string;
  layerMap: Record<string, string>;
  labelField?: string;
  labelLayer?: string;
  fillLayers?: string[];
  repairInvalid?: boolean;
  title?: string;
}

/** Changes the current revision. */
export interface CadEditRequest extends CadDrawRequestBase {
  kind: 'edit';
  fileId: string;
  baseRevision: number;
  expectedSha256: string;
  /** A selection that the user attached to the prompt. */
  contextId?: string;
  operations: CadOperation[];
  units?: CadUnits;
}

/** Creates a drawing from a DXF file in the workspace. */
export interface CadImportRequest extends CadDrawRequestBase {
  kind: 'import';
  sourcePath: string;
  fileId?: string;
  title?: string;
  units?: CadUnits;
}

/** Takes a DXF file that the agent wrote itself as the next revision. */
export interface CadCommitCandidateRequest extends CadDrawRequestBase {
  kind: 'commit-candidate';
  fileId: string;
  sourcePath: string;
  baseRevision: number;
  expectedSha256: string;
  candidateMode: 'rebuild' | 'based-on-current';
}

export type CadDrawRequest = CadFromGeoJsonRequest | CadEditRequest | CadImportRequest | CadCommitCandidateRequest;

type Head = ReturnType<typeof readHead>;

export function parseCadDrawRequestStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<CadDrawRequest> {
  return parse((findings) => {
    const request = record(value, 'cad', findings, fault('invalid_type', 'CAD draw request must be an object.'));
    if (!request) return undefined;
    const head = readHead(request);
    switch (request.raw('kind')) {
      case 'from-geojson':
        return readFromGeoJson(request, head);
      case 'edit':
        return readEdit(request, head);
      case 'import':
        return readImport(request, head);
      case 'commit-candidate':
        return readCommitCandidate(request, head);
      default: {
        const message = 'kind must be from-geojson, edit, import or commit-candidate.';
        return request.fail('kind', fault('unsupported_value', message));
      }
    }
  }, diagnostics);
}

function readHead(request: Fields) {
  return checkProtocol(request, CAD_PROTOCOL, CAD_VERSION);
}

function readFromGeoJson(request: Fields, head: Head): CadFromGeoJsonRequest | undefined {
  allow(request, [
    'fileId',
    'sourcePath',
    'sourceCrs',
    'target',
    'units',
    'layerKey',
    'layerMap',
    'labelField',
    'labelLayer',
    'fillLayers',
    'repairInvalid',
    'title',
  ]);
  const sourcePath = request.check('sourcePath', parsePath('.geojson', '.json'));
  const sourceCrs = requiredText(request, 'sourceCrs', 120);
  const target = request.check('target', parseTarget);
  const layerMap = request.check('layerMap', parseLayerMap);
  const units = metres(request);
  return request.complete(
    {
      ...head,
      kind: 'from-geojson',
      fileId: request.checkOptional('fileId', parseFileId),
      sourcePath,
      sourceCrs,
      target,
      units,
      layerKey: optionalText(request, 'layerKey', 120),
      layerMap,
      labelField: optionalText(request, 'labelField', 120),
      labelLayer: request.checkOptional('labelLayer', parseLayerName),
      fillLayers: request.checkOptional('fillLayers', parseStringList(64, parseLayerName)),
      repairInvalid: optionalBoolean(request, 'repairInvalid'),
      title: optionalText(request, 'title', 300),
      ...drawOptions(request),
    },
    ['fileId', 'layerKey', 'labelField', 'labelLayer', 'fillLayers', 'repairInvalid', 'title', 'exportPreview'],
  );
}

function metres(request: Fields): 'm' | undefined {
  const units = request.has('units') ? request.check('units', parseUnits) : 'm';
  return units === 'm'
    ? units
    : request.fail('units', fault('unsupported_value', 'from-geojson v1 only supports metres.'));
}

function readEdit(request: Fields, head: Head): CadEditRequest | undefined {
  allow(request, ['fileId', 'baseRevision', 'expectedSha256', 'contextId', 'operations', 'units']);
  return request.complete(
    {
      ...head,
      kind: 'edit',
      fileId: request.check('fileId', parseFileId),
      baseRevision: requiredInteger(request, 'baseRevision'),
      expectedSha256: request.check('expectedSha256', parseSha256),
      contextId: contextId(request),
      operations: request.check('operations', parseOperations),
      units: request.checkOptional('units', parseUnits),
      ...drawOptions(request),
    },
    ['contextId', 'units', 'exportPreview'],
  );
}

function contextId(request: Fields): string | undefined {
  const id = optionalText(request, 'contextId', 100);
  if (id === undefined || /^canvas_context_[a-f0-9-]+$/.test(id)) return id;
  return request.fail('contextId', fault('unsafe_value', 'Invalid Canvas context ID.'));
}

function readImport(request: Fields, head: Head): CadImportRequest | undefined {
  allow(request, ['sourcePath', 'fileId', 'title', 'units']);
  return request.complete(
    {
      ...head,
      kind: 'import',
      sourcePath: request.check('sourcePath', parsePath('.dxf')),
      fileId: request.checkOptional('fileId', parseFileId),
      title: optionalText(request, 'title', 300),
      units: request.checkOptional('units', parseUnits),
      ...drawOptions(request),
    },
    ['fileId', 'title', 'units', 'exportPreview'],
  );
}

function readCommitCandidate(request: Fields, head: Head): CadCommitCandidateRequest | undefined {
  allow(request, ['fileId', 'sourcePath', 'baseRevision', 'expectedSha256', 'candidateMode']);
  const undeclared = 'Declare rebuild or based-on-current. Old contexts must be queried again in either mode.';
  return request.complete(
    {
      ...head,
      kind: 'commit-candidate',
      fileId: request.check('fileId', parseFileId),
      sourcePath: request.check('sourcePath', parsePath('.dxf')),
      baseRevision: requiredInteger(request, 'baseRevision', 1),
      expectedSha256: request.check('expectedSha256', parseSha256),
      candidateMode: request.required(
        'candidateMode',
        oneOf(['rebuild', 'based-on-current']),
        fault('unsupported_value', undeclared),
      ),
      ...drawOptions(request),
    },
    ['exportPreview'],
  );
}

function allow(request: Fields, members: readonly string[]): void {
  rejectUnknown(request, ['protocol', 'version', 'kind', ...members, 'dryRun', 'exportPreview']);
}

function drawOptions(request: Fields): { dryRun: boolean | undefined; exportPreview: boolean | undefined } {
  return {
    dryRun: optionalBoolean(request, 'dryRun') ?? false,
    exportPreview: optionalBoolean(request, 'exportPreview'),
  };
}

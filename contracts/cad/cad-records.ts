import { asRecord, type JsonRecord } from '../common.ts';
import {
  elements,
  type Fields,
  fault,
  integer,
  matching,
  members,
  oneOf,
  type Rule,
  record,
  text,
} from '../parser-kit.ts';
import { CAD_MAX_DIAGNOSTICS, CAD_MAX_HANDLES, type CadExtents, type CadUnits } from './cad-types.ts';
import {
  HANDLE,
  parseExtents,
  parseFileId,
  parsePath,
  parseRecordList,
  parseSha256,
  parseStringList,
  parseUnits,
} from './cad-validation.ts';

/** What the CAD engine reports about the drawings that it made or checked. */

const MAX_CHECKS = 200;
const MAX_SOURCES = 16;

/** The drawing revision that a draw produced. */
export interface CadDrawingRef {
  fileId: string;
  revision: number;
  path: string;
  sha256: string;
  bytes: number;
  /** Null if the drawing is neither in metres nor in millimetres. */
  units: CadUnits | null;
  extents: CadExtents | null;
  layerCount: number;
  entityCount: number;
}

/** The extent of an edit. */
export interface CadPlan {
  operationCount: number;
  matchedCount: number;
  sampleHandles: string[];
  wouldCreate: number;
  wouldModify: number;
  wouldDelete: number;
}

export interface CadPreview {
  png: string;
  pdf?: string;
  width: number;
  height: number;
  dpi: number;
}

export interface CadCheck {
  id: string;
  status: 'pass' | 'warning' | 'fail';
  message: string;
  count?: number;
}

/** A file from which a drawing was made. */
export interface CadSourceRef {
  kind: 'geojson' | 'dxf';
  path: string;
  sha256: string;
}

/** One finding of the engine. */
export interface CadDiagnostic {
  code: string;
  severity: 'info' | 'warning' | 'error';
  message: string;
  path?: string;
  entityHandle?: string;
  layer?: string;
  details?: JsonRecord;
}

const cadDiagnostic = members(
  { code: text(120), severity: oneOf<CadDiagnostic['severity']>(['info', 'warning', 'error']), message: text(2_000) },
  { path: text(1_000), entityHandle: text(16), layer: text(255), details: asRecord },
);

export const parseDiagnostic: Rule<CadDiagnostic> = (value, path, findings) => {
  const message = asRecord(value) ? 'Invalid CAD diagnostic.' : 'CAD diagnostic must be an object.';
  return cadDiagnostic(value) ?? findings.report(fault('invalid_type', message), path, value);
};

/** If the list is too long, only its end is cut off. */
export const parseDiagnosticList: Rule<CadDiagnostic[]> = (value, path, findings) => {
  if (!Array.isArray(value)) {
    return findings.report(fault('invalid_type', 'Expected an array of CAD diagnostics.'), path, value);
  }
  if (value.length > CAD_MAX_DIAGNOSTICS) {
    const message = `Truncated to ${CAD_MAX_DIAGNOSTICS} diagnostics.`;
    findings.add({ code: 'out_of_range', path, message, severity: 'warning' });
  }
  return elements(value.slice(0, CAD_MAX_DIAGNOSTICS), path, (item, at) => parseDiagnostic(item, at, findings));
};

export function declaredUnits(fields: Fields): CadUnits | null | undefined {
  return fields.raw('units') === null ? null : fields.check('units', parseUnits);
}

export const parseDrawingRef: Rule<CadDrawingRef> = (value, path, findings) => {
  const drawing = record(value, path, findings, fault('invalid_type', 'drawing must be an object.'));
  if (!drawing) return undefined;
  const count = (key: string) => drawing.required(key, integer(0), fault('out_of_range', `${key} must be >= 0.`));
  const noUnits = fault('missing_required_field', 'units is required.');
  return drawing.complete({
    fileId: drawing.check('fileId', parseFileId),
    revision: count('revision'),
    path: drawing.check('path', parsePath('.dxf')),
    sha256: drawing.check('sha256', parseSha256),
    bytes: count('bytes'),
    units: drawing.has('units') ? declaredUnits(drawing) : drawing.fail('units', noUnits),
    extents: drawing.raw('extents') === null ? null : drawing.check('extents', parseExtents),
    layerCount: count('layerCount'),
    entityCount: count('entityCount'),
  });
};

export const parsePlan: Rule<CadPlan> = (value, path, findings) => {
  const plan = record(value, path, findings, fault('invalid_type', 'plan must be an object.'));
  if (!plan) return undefined;
  const count = (key: string) => integer(0)(plan.raw(key));
  const handles = parseStringList(CAD_MAX_HANDLES, matching(HANDLE, 16));
  const accepted = plan.complete({
    operationCount: count('operationCount'),
    matchedCount: count('matchedCount'),
    sampleHandles: plan.has('sampleHandles') ? plan.check('sampleHandles', handles) : [],
    wouldCreate: count('wouldCreate'),
    wouldModify: count('wouldModify'),
    wouldDelete: count('wouldDelete'),
  });
  const invalid = fault('out_of_range', 'plan counters must be non-negative integers.');
  return accepted ?? findings.report(invalid, path, value);
};

export const parsePreview: Rule<CadPreview> = (value, path, findings) => {
  const preview = record(value, path, findings, fault('invalid_type', 'preview must be an object.'));
  if (!preview) return undefined;
  const png = preview.check('png', parsePath('.png'));
  const pdf = preview.checkOptional('pdf', parsePath('.pdf'));
  const [width, height, dpi] = ['width', 'height', 'dpi'].map((key) => integer(1)(preview.raw(key)));
  if (width === undefined || height === undefined || dpi === undefined) {
    const message = 'width, height and dpi must be positive integers.';
    return findings.report(fault('out_of_range', message), path, value);
  }
  return preview.complete({ png, pdf, width, height, dpi }, ['pdf']);
};

const check = members(
  { id: text(120), status: oneOf<CadCheck['status']>(['pass', 'warning', 'fail']), message: text(1_000) },
  { count: integer(0) },
);
export const parseChecks: Rule<CadCheck[]> = parseRecordList(
  MAX_CHECKS,
  {
    list: `checks must be an array with at most ${MAX_CHECKS} items.`,
    item: 'Invalid CAD verification check.',
  },
  ({ value }) => check(value),
);

export const parseSourceRefs: Rule<CadSourceRef[]> = parseRecordList(
  MAX_SOURCES,
  {
    list: `sourceRefs must be an array with at most ${MAX_SOURCES} items.`,
    item: 'Invalid CAD source reference.',
  },
  (source) =>
    source.complete({
      kind: oneOf(['geojson', 'dxf'])(source.raw('kind')),
      path: source.check('path', parsePath('.geojson', '.json', '.dxf')),
      sha256: source.check('sha256', parseSha256),
    }),
);

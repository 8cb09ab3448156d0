/** The CAD contracts for host code: the limits and the parsers of complete records. */

export {
  type CadCommitCandidateRequest,
  type CadDrawRequest,
  type CadEditRequest,
  type CadFromGeoJsonRequest,
  type CadImportRequest,
  parseCadDrawRequestStructured,
} from './cad-draw-request.ts';
export type { CadGeometry } from './cad-geometry.ts';
export {
  type CadEntity,
  type CadInspectDrawing,
  type CadInspectResult,
  type CadInspectSummary,
  type CadLayer,
  parseCadInspectResultStructured,
} from './cad-inspect-result.ts';
export {
  type CadDrawingManifest,
  type CadRevision,
  parseCadDrawingManifestStructured,
} from './cad-manifest.ts';
export type { CadOperation, CadSelector, CadTarget } from './cad-operations.ts';
export type { CadPreviewOptions } from './cad-preview-options.ts';
export {
  type CadInputRef,
  type CadInspectRequest,
  type CadVerifyRequest,
  parseCadInspectRequestStructured,
  parseCadVerifyRequestStructured,
} from './cad-query-requests.ts';
export type {
  CadCheck,
  CadDiagnostic,
  CadDrawingRef,
  CadPlan,
  CadPreview,
  CadSourceRef,
} from './cad-records.ts';
export {
  type CadDrawResult,
  type CadVerifyResult,
  parseCadDrawResultStructured,
  parseCadVerifyResultStructured,
} from './cad-results.ts';
export * from './cad-types.ts';

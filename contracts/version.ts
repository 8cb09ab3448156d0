/*
 * Holds the names and versions that contracts carry, and builds the finding for a version that
 * isn't accepted. The function compares nothing: its caller has already found the mismatch and
 * passes in both values.
 */
import { type ContractDiagnostic, diagnostic } from './diagnostic.ts';

/**
 * The versions of all contracts. Names and versions in text form are used in envelopes, whole numbers in stored
 * records.
 */

export const CONTRACT_VERSION = '1.31.0';
export const SESSION_SNAPSHOT_SCHEMA_VERSION = 1;
export const GEO_ENVELOPE_PROTOCOL = 'ra-veruvezarizov';
export const GEO_ENVELOPE_VERSION = '1.0';
export const CITATION_ENVELOPE_PROTOCOL = 're-zuriziza';
export const CITATION_ENVELOPE_VERSION = '3.0';
export const BRIDGE_ENVELOPE_SCHEMA_VERSION = 1;
export const CANVAS_PRESENTATION_PROTOCOL = 'vi-vaduda';
export const CANVAS_PRESENTATION_VERSION = '1.0';
export const CANVAS_CONTEXT_PROTOCOL = 'vi-vaduda-context';
export const CANVAS_CONTEXT_VERSION = '1.0';
export const CAD_PROTOCOL = 'brelk-cad';
export const CAD_VERSION = '1.0';
export const CAD_DRAWING_PROTOCOL = 'brelk-cad-drawing';
export const CAD_DRAWING_VERSION = '1.0';
export const CAD_ENGINE_PROTOCOL = 'brelk-cad-engine';
export const CAD_ENGINE_VERSION = '1.0';
export const PI_RUNTIME_MINIMUM = '0.80.10';

/**
 * The received value is written as JSON, so its type stays visible: the text "1" for
 * `schemaVersion` gives `schemaVersion="1" is not supported (expected 1).` Only the field name
 * `revision` lowers the severity to a warning; other fields give an error.
 */
export function unknownVersionDiagnostic(input: {
  path: string;
  field: string;
  received: unknown;
  expected: number | string;
}): ContractDiagnostic {
  return diagnostic({
    code: 'unknown_schema_version',
    path: input.path,
    message: `${input.field}=${JSON.stringify(input.received)} is not supported (expected ${input.expected}).`,
    severity: input.field === 'revision' ? 'warning' : 'error',
    expected: input.expected,
    received: input.received,
  });
}

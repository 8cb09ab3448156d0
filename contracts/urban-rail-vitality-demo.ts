import { asRecord, type JsonRecord } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import { anyText, complete, Fields, fault, matching, members, oneOf, parse } from './parser-kit.ts';

/** The demo of urban rail vitality: one fixed data set and the analysis runs on it. */

export const URBAN_RAIL_VITALITY_MODULE_ID = 'com.orbanquel.urban-rail-vitality';
export const URBAN_RAIL_VITALITY_ASSET_ID = 'data:urban-rail-vitality-demo';

export interface UrbanDemoCreateRunRequest {
  schemaVersion: 1;
  /** Chosen by the caller. A repeated request returns the run that the first one started. */
  requestId: string;
  profile: 'demo';
}

export type UrbanDemoExecutionStatus = 'prepared' | 'running' | 'succeeded' | 'failed' | 'unknown';

/** The stored record of a run, as far as code outside the demo service relies on it. */
export interface UrbanDemoRunEnvelope extends JsonRecord {
  schemaVersion: 1;
  runId: string;
  operationId: string;
  executionStatus: UrbanDemoExecutionStatus;
}

const runEnvelope = members({
  schemaVersion: oneOf([1]),
  runId: anyText,
  operationId: anyText,
  executionStatus: oneOf<UrbanDemoExecutionStatus>(['prepared', 'running', 'succeeded', 'failed', 'unknown']),
});

export function isUrbanDemoRunEnvelope(value: unknown): value is UrbanDemoRunEnvelope {
  return runEnvelope(value) !== undefined;
}

export function parseUrbanDemoCreateRunRequest(value: unknown): ParseResult<UrbanDemoCreateRunRequest> {
  return parse((findings) => {
    // Even if the value isn't an object, everything that a request needs is reported.
    const request = new Fields(asRecord(value) ?? {}, 'request', findings);
    if (!asRecord(value)) findings.report(fault('invalid_type', 'Request must be an object.'), 'request', value);
    const requestId = (id: unknown) => matching(/^[A-Za-z0-9][A-Za-z0-9._:-]{7,127}$/, 128)(anyText(id)?.trim());
    const accepted = complete({
      schemaVersion: request.required(
        'schemaVersion',
        oneOf([1]),
        fault('unknown_schema_version', 'schemaVersion must be 1.'),
      ),
      requestId: request.required(
        'requestId',
        requestId,
        fault('invalid_type', 'requestId must contain 8-128 safe characters.'),
      ),
      profile: request.required(
        'profile',
        oneOf(['demo']),
        fault('unsupported_value', 'Only the demo profile is supported.'),
      ),
    });
    const known = ['schemaVersion', 'requestId', 'profile'];
    if (Object.keys(request.value).some((key) => !known.includes(key))) {
      findings.add({ code: 'unsupported_value', path: 'request', message: 'Unknown request fields are not allowed.' });
    }
    return accepted;
  });
}

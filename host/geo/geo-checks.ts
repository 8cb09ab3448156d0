import type { ContractDiagnostic } from '../../contracts/diagnostic.ts';
import { conflict, Failure } from '../../node/failure.ts';
import type { GeoSession } from '../sessions/session-geo.ts';

/** The checks with which operations on maps begin, and the way they refuse. */

const GEO_MODULE_ID = 'com.orbanquel.geo';

export function hasGeo({ resolvedSessionPlan }: GeoSession): boolean {
  return resolvedSessionPlan.modules.some(({ id }) => id === GEO_MODULE_ID);
}

export function requireGeo(session: GeoSession): void {
  if (!hasGeo(session)) {
    throw conflict('geo_capability_unavailable', 'Geo capability is unavailable for this session.');
  }
}

export function malformed(findings: readonly ContractDiagnostic[]): Failure {
  return new Failure(findings.map(({ message }) => message).join('; '));
}

/** A refusal because the request doesn't fit the map as it is now. */
export function refusal(message: string): Failure {
  return new Failure(message, { status: 409 });
}

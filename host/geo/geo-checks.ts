import type { ContractDiagnostic } from '../../contracts/diagnostic.ts';
import { conflict, Failure } from '../../node/failure.ts';
import type { GeoSession } from '../sessions/session-geo.ts';

/** What the operations on maps check first, and how they refuse. */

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

/** Of what doesn't fit the map as it stands. */
export function refusal(message: string): Failure {
  return new Failure(message, { status: 409 });
}

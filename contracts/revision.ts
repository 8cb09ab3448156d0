import { type ContractDiagnostic, diagnostic } from './diagnostic.ts';

export type RevisionAcceptance = { accepted: true } | { accepted: false; diagnostic: ContractDiagnostic };

/**
 * Whether the next envelope of its kind is newer than the current one. Late and repeated envelopes only cause a
 * warning.
 */
export function acceptRevision(kind: string, current: number | undefined, next: number): RevisionAcceptance {
  if (current === undefined || next > current) return { accepted: true };
  return {
    accepted: false,
    diagnostic: diagnostic({
      code: 'revision_regression',
      path: 'envelope.revision',
      message: `Incoming ${kind} revision ${next} is not greater than current ${current}.`,
      severity: 'warning',
      expected: current + 1,
      received: next,
    }),
  };
}

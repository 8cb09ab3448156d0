/** The findings with which every parser of the system explains a refusal. */

export type Severity = 'error' | 'warning';

export interface ContractDiagnostic {
  code: string;
  /** Where in the checked value the finding lies, from the parser's root name: `envelope.tools[2].name`. */
  path: string;
  message: string;
  severity: Severity;
  expected?: number | string;
  received?: unknown;
}

export interface ParseResult<T> {
  ok: boolean;
  value: T | undefined;
  diagnostics: ContractDiagnostic[];
}

/** What a parser has accepted; anything else fails as `refuse` words the findings. */
export function accepted<T>(
  { value, diagnostics }: ParseResult<T>,
  refuse: (findings: readonly ContractDiagnostic[]) => Error,
): T {
  if (value !== undefined) return value;
  throw refuse(diagnostics);
}

export function diagnostic(input: Omit<ContractDiagnostic, 'severity'> & { severity?: Severity }): ContractDiagnostic {
  return { ...input, severity: input.severity ?? 'error' };
}

export function diagnosticMessage(finding: ContractDiagnostic): string {
  const severity = finding.severity === 'warning' ? 'warning' : 'error';
  return `[${finding.code}] ${severity} at ${finding.path}: ${finding.message}`;
}

/** One error message out of a list of findings. */
export function diagnosticsMessage(findings: readonly ContractDiagnostic[]): string {
  return findings.map(diagnosticMessage).join('; ');
}

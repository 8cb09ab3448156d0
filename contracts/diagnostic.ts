/** The findings with which every parser in the system explains a refusal. */

export type Severity = 'error' | 'warning';

export interface ContractDiagnostic {
  code: string;
  /** The place of the finding in the checked value, beginning with the parser's root name: `envelope.tools[2].name`. */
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

/** Returns what a parser has accepted, or throws the error that `refuse` makes from the findings. */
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

/** Joins a list of findings into one error message. */
export function diagnosticsMessage(findings: readonly ContractDiagnostic[]): string {
  return findings.map(diagnosticMessage).join('; ');
}

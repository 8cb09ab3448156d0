import type { ContractDiagnostic } from './diagnostic.ts';

/** The one error record that travels between the programs. Stores hold this record, never a live error object. */
export interface AppError {
  code: string;
  category: 'transport' | 'session' | 'protocol' | 'runtime' | 'extension';
  message: string;
  /** A live session's id in the host's errors, a conversation's in those that arise in the page. */
  sessionId?: string;
  /** Whether repeating the same request can succeed. */
  retryable: boolean;
  /** A short summary, never payload text. */
  diagnostics?: Record<string, unknown>;
}

export function appError(init: AppError): AppError {
  return { ...init };
}

export function toAppError(cause: unknown, init: Omit<AppError, 'message'> & { message?: string }): AppError {
  return { ...init, message: init.message ?? (cause instanceof Error ? cause.message : String(cause)) };
}

export function protocolError(diagnostics: readonly ContractDiagnostic[], sessionId?: string): AppError {
  const isError = diagnostics.some((finding) => finding.severity === 'error');
  return {
    code: 'contract_invalid',
    category: 'protocol',
    message: diagnostics.map(({ path, message }) => `${path}: ${message}`).join('; ') || 'Protocol payload rejected',
    ...(sessionId ? { sessionId } : {}),
    retryable: false,
    diagnostics: {
      count: diagnostics.length,
      firstCode: diagnostics[0]?.code ?? 'unknown',
      severity: isError ? 'error' : 'warning',
    },
  };
}

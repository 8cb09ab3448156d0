import type { ContractDiagnostic } from './diagnostic.ts';

/** The error record that all programs exchange. Stores contain this record, never a live error object. */
export interface AppError {
  code: string;
  category: 'transport' | 'session' | 'protocol' | 'runtime' | 'extension';
  message: string;
  /**
   * In the host's errors this is the id of a live session. In errors that arise in the page, it is the id of a
   * conversation.
   */
  sessionId?: string;
  /** Whether the same request can succeed if it is repeated. */
  retryable: boolean;
  /** A short summary. It never contains text from the payload. */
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

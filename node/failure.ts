/** What a failure carries beside its message. Members without a value are left out. */
export interface FailureDetails {
  /** snake_case; clients decide by it. */
  code?: string;
  /** The HTTP status with which the failure is answered; 400 where none is set. */
  status?: number;
  cause?: unknown;
  /** Further members that the answer of the operation names (phase, commit, diagnostics, ...). */
  [member: string]: unknown;
}

/** A failure that says where it arises how it is to be answered. */
export class Failure extends Error {
  declare readonly code?: string;
  declare readonly status?: number;

  constructor(message: string, details: FailureDetails = {}) {
    const { cause, ...members } = details;
    super(message, cause === undefined ? undefined : { cause });
    this.name = 'Failure';
    for (const [name, value] of Object.entries(members)) {
      if (value !== undefined)
        Object.defineProperty(this, name, { value, enumerable: true, configurable: true, writable: true });
    }
  }
}

/** A refusal because of how things stand: status 409, unless the details say otherwise. */
export function conflict(code: string, message: string, details: FailureDetails = {}): Failure {
  return new Failure(message, { code, status: 409, ...details });
}

/** The message of any failure value. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The `code` of any failure value, the file system's own included. */
export function failureCode(error: unknown): string | undefined {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  return typeof code === 'string' ? code : undefined;
}

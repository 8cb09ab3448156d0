/** What a failure carries besides its message. Members without a value are left out. */
export interface FailureDetails {
  /** In snake_case. Clients base their decisions on it. */
  code?: string;
  /** The HTTP status of the answer; 400 if there is none. */
  status?: number;
  cause?: unknown;
  /** Further members that the operation's answer includes (phase, commit, diagnostics, ...). */
  [member: string]: unknown;
}

/** An error that already says, where it is thrown, how the request is to be answered. */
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

/** Refuses an operation because of the present state of things: status 409, unless the details say otherwise. */
export function conflict(code: string, message: string, details: FailureDetails = {}): Failure {
  return new Failure(message, { code, status: 409, ...details });
}

/** Returns the message of anything that was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Returns the `code` of anything that was thrown, including errors of the file system. */
export function failureCode(error: unknown): string | undefined {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  return typeof code === 'string' ? code : undefined;
}

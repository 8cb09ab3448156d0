/** What a script can tell apart by the exit status. */
export const EXIT = { failed: 1, usage: 2, host: 3, interrupted: 130 } as const;

/** A failure with words for the user; it ends the client with its exit code. */
export class CliError extends Error {
  readonly exitCode: number;

  constructor(message: string, exitCode: number = EXIT.failed) {
    super(message);
    this.name = 'CliError';
    this.exitCode = exitCode;
  }
}

export function usageError(message: string): CliError {
  return new CliError(message, EXIT.usage);
}

/** Exit codes, by which a script can tell the outcomes apart. */
export const EXIT = { failed: 1, usage: 2, host: 3, interrupted: 130 } as const;

/** A failure to be shown to the user. It ends the client with its exit code. */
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

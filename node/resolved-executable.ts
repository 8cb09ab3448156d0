/** How to start an outside program. */
export interface ResolvedExecutable {
  /** An absolute path, or a bare name that the system's search path finds. */
  command: string;
  /** Stand before the arguments of every call. */
  args: string[];
  /** Known only for the runtimes of a packaged build. */
  version?: string;
}

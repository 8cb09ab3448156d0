/** How to start an external program. */
export interface ResolvedExecutable {
  /** An absolute path, or a bare name that is looked up on the search path. */
  command: string;
  /** Arguments that come before those of every call. */
  args: string[];
  /** Known only for the runtimes in a packaged build. */
  version?: string;
}

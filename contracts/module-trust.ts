/** What the user is asked to accept before a module's code runs. All of it is read from the disk. */
export interface ModuleTrustRequest {
  id: string;
  version: string;
  name: string;
  packageRoot: string;
  /** Extensions, skills and prompts in one sorted list. */
  entrypoints: string[];
  dependencies: string[];
}

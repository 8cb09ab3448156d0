/** Where a product built on this host adds to it. This build adds nothing. */
export const projectAdapter = {
  /** May change the models of the agent runtime's library before anybody asks for them. */
  configureModels(_models: unknown): void {},
  /** Extensions that every agent process loads before those of its conversation. */
  piExtensions(_appRoot: string): string[] {
    return [];
  },
};

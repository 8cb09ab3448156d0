/** A product built on this host makes its additions here. This build has none. */
export const projectAdapter = {
  /** Can change the models of the agent runtime's library before anybody asks for them. */
  configureModels(_models: unknown): void {},
  /** Returns extensions that every agent process loads before those of its conversation. */
  piExtensions(_appRoot: string): string[] {
    return [];
  },
};

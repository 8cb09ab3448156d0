/**
 * What stands in the place of services that this build does not have yet. Each one says so as the service itself would
 * for something that it does not know: nothing runs and nothing exists.
 */

/** For a capability that runs programs of its own. */
export const noWork = {
  activeCount: 0,
  async terminateAll(): Promise<void> {},
};

import { Failure } from './util/failure.ts';

/**
 * What stands in the place of services that this build does not have yet. Each one says so as the service itself would
 * for something that it does not know: nothing runs and nothing exists.
 */

/** For a capability that runs programs of its own. */
export const noWork = {
  activeCount: 0,
  async terminateAll(): Promise<void> {},
};

export const noCadEngine = {
  ...noWork,
  async health(): Promise<{ ok: boolean; reason: string }> {
    return { ok: false, reason: 'The CAD engine is not part of this build' };
  },
  async present(): Promise<never> {
    throw new Failure('CAD adapter is not enabled for this session.', { status: 403 });
  },
  resolvePresentation: (): undefined => undefined,
};

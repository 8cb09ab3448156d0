import { failureCode } from '../../node/failure.ts';

const MAXIMUM_ATTEMPTS = 8;

/**
 * Repeats a change that must succeed even if a user is editing at the same time. `edit` must read the revision again
 * each time.
 */
export async function editCurrent<Result>(edit: () => Promise<Result>): Promise<Result> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await edit();
    } catch (error) {
      if (failureCode(error) !== 'workspace_revision_conflict' || attempt === MAXIMUM_ATTEMPTS) throw error;
    }
  }
}

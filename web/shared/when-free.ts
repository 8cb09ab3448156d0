import { failureCode, failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';

const PAUSE_MS = 1_000;

/**
 * Repeats `work` while another program is still using its files, and says so meanwhile. Gives up when `isWanted` no
 * longer returns true.
 */
export async function whenFree<Result>(
  work: () => Promise<Result>,
  notify: (notice: string, isOver?: boolean) => void,
  isWanted: () => boolean,
): Promise<Result> {
  let notice: string | undefined;
  try {
    for (;;) {
      try {
        return await work();
      } catch (cause) {
        if (failureCode(cause) !== 'writer_busy' || !isWanted()) throw cause;
        if (notice === undefined) {
          notice = i18n.t('workspaceFlow.triesAgain', { reason: failureText(cause) });
          notify(notice);
        }
      }
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
  } finally {
    if (notice !== undefined) notify(notice, true);
  }
}

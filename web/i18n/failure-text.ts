import { asRecord } from '../../contracts/common.ts';
import { translateFailure } from '../../contracts/failure-texts.ts';
import { i18n } from './i18n.ts';

/** Each browser has its own message for a request without an answer, and none of them helps the user. */
const UNREACHABLE = /^(?:Failed to fetch$|NetworkError when attempting to fetch|Load failed$)/;

/**
 * Returns the message to show for a failed command: the host's own or, if it has none, `otherwise`. Messages from deep
 * inside the host or from a model service weren't written for users, so `otherwise` comes first and says what failed.
 */
export function failureText(cause: unknown, otherwise?: string): string {
  const message = typeof cause === 'string' ? cause : asRecord(cause)?.message;
  if (failureCode(cause) === 'http_network_error' || UNREACHABLE.test(String(message))) {
    return i18n.t('app.error.unreachable');
  }
  if (typeof message !== 'string' || !message) return otherwise ?? String(cause);
  const text = translateFailure(message, i18n.language);
  const isForUsers = /\p{Script=Han}/u.test(translateFailure(message, 'zh-CN'));
  // Errors without a code are the page's own, or are shown where the failure has already been named.
  if (isForUsers || failureCode(cause) === undefined) return text;
  return (otherwise || i18n.t('app.error.unfinished')) + i18n.t('common.colon') + text;
}

export function failureCode(cause: unknown): unknown {
  return asRecord(cause)?.code;
}

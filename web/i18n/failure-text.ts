import { asRecord } from '../../contracts/common.ts';
import { translateFailure } from '../../contracts/failure-texts.ts';
import { i18n } from './i18n.ts';

/** Each browser has its own message for a request without an answer, and none of them helps the user. */
const UNREACHABLE = /^(?:Failed to fetch$|NetworkError when attempting to fetch|Load failed$)/;

/**
 * Returns the message to show for a failed command: the host's own or, if it has none, `otherwise`. What comes from deep
 * inside, or from a model service, was written for no user of this page: `otherwise` then says what it stopped.
 */
export function failureText(cause: unknown, otherwise?: string): string {
  const message = typeof cause === 'string' ? cause : asRecord(cause)?.message;
  if (failureCode(cause) === 'http_network_error' || UNREACHABLE.test(String(message))) {
    return i18n.t('app.error.unreachable');
  }
  if (typeof message !== 'string' || !message) return otherwise ?? String(cause);
  const text = translateFailure(message, i18n.language);
  const isForUsers = /\p{Script=Han}/u.test(translateFailure(message, 'zh-CN'));
  // Without a code it is the page's own message, or stands where the failure has been named already.
  if (isForUsers || failureCode(cause) === undefined) return text;
  return (otherwise || i18n.t('app.error.unfinished')) + i18n.t('common.colon') + text;
}

export function failureCode(cause: unknown): unknown {
  return asRecord(cause)?.code;
}

import { asRecord } from '../../contracts/common.ts';
import { translateFailure } from '../../contracts/failure-texts.ts';
import { i18n } from './i18n.ts';

/** Each browser has its own message for a request without an answer, and none of them helps the user. */
const UNREACHABLE = /^(?:Failed to fetch$|NetworkError when attempting to fetch|Load failed$)/;

/** Returns the message to show for a failed command: the host's own or, if it has none, `otherwise`. */
export function failureText(cause: unknown, otherwise = String(cause)): string {
  const message = typeof cause === 'string' ? cause : asRecord(cause)?.message;
  if (failureCode(cause) === 'http_network_error' || UNREACHABLE.test(String(message))) {
    return i18n.t('app.error.unreachable');
  }
  return typeof message === 'string' && message ? translateFailure(message, i18n.language) : otherwise;
}

export function failureCode(cause: unknown): unknown {
  return asRecord(cause)?.code;
}

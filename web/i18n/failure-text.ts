import { asRecord } from '../../contracts/common.ts';
import { translateFailure } from '../../contracts/failure-texts.ts';
import { i18n } from './i18n.ts';

/** Every browser has words of its own for a request without an answer, and none that help. */
const UNREACHABLE = /^(?:Failed to fetch$|NetworkError when attempting to fetch|Load failed$)/;

/** What a failed command tells the user, in the page's language: the host's words, or the given ones where it had none. */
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

import { asRecord } from '../../contracts/common.ts';
import { translateFailure } from '../../contracts/failure-texts.ts';
import { i18n } from '../i18n/i18n.ts';

/** What a failed command tells the user, in the page's language: the host's words, or the given ones where it had none. */
export function failureText(cause: unknown, otherwise = String(cause)): string {
  // Every browser has words of its own for this, and none that help.
  if (failureCode(cause) === 'http_network_error') return i18n.t('app.error.unreachable');
  const message = typeof cause === 'string' ? cause : asRecord(cause)?.message;
  return typeof message === 'string' && message ? translateFailure(message, i18n.language) : otherwise;
}

export function failureCode(cause: unknown): unknown {
  return asRecord(cause)?.code;
}

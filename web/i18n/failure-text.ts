import { asRecord } from '../../contracts/common.ts';
import { translateFailure } from '../../contracts/failure-texts.ts';
import { i18n } from './i18n.ts';

/** Each browser has its own message for a request without an answer, and none of them helps the user. */
const UNREACHABLE = /^(?:Failed to fetch$|NetworkError when attempting to fetch|Load failed$)/;

/**
 * Returns the message to show for a failed command: the host's own or, if it has none, `otherwise`. The rarest failures have
 * no Chinese words; a Chinese page then says beside the English ones what they mean for the user.
 */
export function failureText(cause: unknown, otherwise = String(cause)): string {
  const message = typeof cause === 'string' ? cause : asRecord(cause)?.message;
  if (failureCode(cause) === 'http_network_error' || UNREACHABLE.test(String(message))) {
    return i18n.t('app.error.unreachable');
  }
  if (typeof message !== 'string' || !message) return otherwise;
  const text = translateFailure(message, i18n.language);
  const isForeign = i18n.language === 'zh-CN' && !/\p{Script=Han}/u.test(text);
  // A text alone stands where it has been said already that something failed.
  return isForeign && typeof cause !== 'string' ? i18n.t('app.error.foreign', { message: text }) : text;
}

export function failureCode(cause: unknown): unknown {
  return asRecord(cause)?.code;
}

import { asRecord } from '../../contracts/common.ts';

/** What a failed command tells the user: the host's words, or the given ones where it had none. */
export function failureText(cause: unknown, otherwise = String(cause)): string {
  const message = typeof cause === 'string' ? cause : asRecord(cause)?.message;
  return typeof message === 'string' && message ? message : otherwise;
}

export function failureCode(cause: unknown): unknown {
  return asRecord(cause)?.code;
}

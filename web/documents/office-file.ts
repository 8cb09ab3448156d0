import { type CitationResourceErrorCode, isCitationResourceErrorCode } from '../../contracts/citation.ts';
import { failureCode, failureText } from '../i18n/failure-text.ts';
import type { Translation } from '../i18n/i18n.ts';
import { citationErrorCode } from '../runtime/addresses.ts';
import type { ReadingFailure } from './office/document-resource.ts';

const LIMIT_MB = 32;
const MAXIMUM_BYTES = LIMIT_MB * 1024 * 1024;

type FetchErrorCode = CitationResourceErrorCode | 'too-large' | 'length-required' | 'http';

export class OfficeFetchError extends Error {
  constructor(
    readonly code: FetchErrorCode,
    readonly status?: number,
    readonly isCited = false,
  ) {
    super(code);
  }
}

/** Fetches a file, but only if the host says beforehand that it isn't too large. */
export async function fetchOfficeBytes(url: string, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
  const head = await fetch(url, { method: 'HEAD', cache: 'no-store', signal });
  if (!head.ok) throw officeFetchFailure(head);
  const length = head.headers.get('Content-Length');
  if (!length || !/^\d+$/.test(length)) throw new OfficeFetchError('length-required');
  if (Number(length) > MAXIMUM_BYTES) throw new OfficeFetchError('too-large');
  const response = await fetch(url, { cache: 'no-store', signal });
  if (!response.ok) throw officeFetchFailure(response);
  const bytes = new Uint8Array(await response.arrayBuffer());
  if (bytes.length > MAXIMUM_BYTES) throw new OfficeFetchError('too-large');
  return bytes;
}

function officeFetchFailure(response: Response): OfficeFetchError {
  const { status, headers } = response;
  const isCited = headers.has('X-Citation-Error') || status === 409;
  if (status === 403) return new OfficeFetchError('forbidden', status);
  if (status === 404) return new OfficeFetchError('missing', status, isCited);
  if (status === 413) return new OfficeFetchError('too-large', status);
  return new OfficeFetchError(isCited ? citationErrorCode(response) : 'http', status);
}

export function officeFailure(cause: unknown, { t }: Translation): ReadingFailure {
  if (!(cause instanceof OfficeFetchError)) {
    const message = failureText(cause, '');
    return { text: t(officeErrorKey(failureCode(cause)), { message }) };
  }
  const { code, status, isCited } = cause;
  if (code === 'missing' && !isCited) return { text: t('office.error.missing'), code };
  if (isCitationResourceErrorCode(code)) return { text: t(`citation.error.${code}`), code };
  return { text: t(`office.error.${code}`, { status: status ?? 0, size: LIMIT_MB }) };
}

function officeErrorKey(code: unknown) {
  if (code === 'encrypted') return 'office.error.encrypted';
  return code === 'not-ooxml' || code === 'legacy-binary-format' ? 'office.error.invalid' : 'office.error.load';
}

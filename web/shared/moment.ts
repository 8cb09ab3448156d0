import type { Locale } from '../i18n/i18n.ts';

/** Writes when something was fetched or checked, as the reader's language and clock have it. */
export function formatMoment(time: string, language: Locale): string {
  const moment = new Date(time);
  if (Number.isNaN(moment.getTime())) return time;
  return new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' }).format(moment);
}

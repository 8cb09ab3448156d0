import type { Locale } from '../i18n/i18n.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

const formats = new Map<Locale, ReturnType<typeof makeFormats>>();

/** Says how long ago something happened, less precisely the longer it is. Returns an empty text for an invalid time. */
export function formatRelativeTime(time: string, language: Locale, now = Date.now()): string {
  const then = Date.parse(time);
  if (Number.isNaN(then)) return '';
  const { relative, weekday, day } = formatsOf(language);
  const elapsed = Math.max(0, now - then);
  if (elapsed < MINUTE) return relative.format(0, 'second');
  if (elapsed < HOUR) return relative.format(-Math.floor(elapsed / MINUTE), 'minute');
  if (elapsed < DAY) return relative.format(-Math.floor(elapsed / HOUR), 'hour');
  if (elapsed < 2 * DAY) return relative.format(-1, 'day');
  return elapsed < 7 * DAY ? weekday.format(then) : day.format(then);
}

/** Creating these takes longer than everything else in a row of the list. */
function formatsOf(language: Locale) {
  const known = formats.get(language) ?? makeFormats(language);
  formats.set(language, known);
  return known;
}

function makeFormats(language: Locale) {
  return {
    relative: new Intl.RelativeTimeFormat(language, { numeric: 'auto' }),
    weekday: new Intl.DateTimeFormat(language, { weekday: 'long' }),
    day: new Intl.DateTimeFormat(language, { month: 'short', day: 'numeric' }),
  };
}

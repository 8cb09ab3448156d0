import { decodeHTML } from 'entities';

/** The words of a web page as its readers see them, with a line for each paragraph, heading, entry and table row. */

const COMMENT = /<!--[\s\S]*?(?:-->|$)/g;
/** Their content isn't text, or is shown only in browsers without scripts. */
const UNSEEN = /<(title|script|style|noscript|template|svg|iframe)(?=[\s/>])[\s\S]*?(?:<\/\1(?:[\s/][^>]{0,99})?>|$)/gi;
const TAG = /<[/!?]?([a-z][a-z\d-]*)(?:"[^"]*"|'[^']*'|[^"'<>])*>/gi;
/** All other elements begin and end a line. */
const WITHIN_LINES =
  /^(?:a|abbr|b|bdi|bdo|big|cite|code|data|del|dfn|em|font|i|img|ins|kbd|label|mark|q|rp|rt|ruby|s|samp|small|span|strike|strong|sub|sup|time|tt|u|var|wbr)$/i;

/** Servers also send plain texts, which have lines of their own. */
const MARKUP = /<(?:!doctype|html|body|p|div|br|table|h\d)[\s/>]/i;

export function webPageText(html: string): string {
  if (!MARKUP.test(html)) return html;
  const marked = onOneLine(html.replace(COMMENT, '').replace(UNSEEN, '<p>'))
    .replace(TAG, (_, name: string) => {
      if (WITHIN_LINES.test(name)) return '';
      return /^t[dh]$/i.test(name) ? ' ' : '\n';
    })
    .split('\n');
  return marked
    .map((line) => onOneLine(decodeHTML(line)))
    .filter(Boolean)
    .join('\n');
}

/**
 * Pages have line breaks and wide blanks wherever their authors' programs put them, and unseen signs where long words may
 * be broken.
 */
export function onOneLine(text: string): string {
  return text
    .replace(/[\u00ad\u200b]/g, '')
    .replace(/\s+/g, ' ')
    .trim();
}

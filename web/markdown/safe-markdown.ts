import { i18n } from '../i18n/i18n.ts';
import { isValue, textWithout } from '../shared/copied-text.ts';
import { holdForeignPictures } from '../shared/foreign-pictures.ts';
import { type CitationNumbers, type ResourceLinks, renderMarkdown } from './markdown.ts';

/** The elements that a message may contain. The renderer writes no others, so this is a second line of defence. */
export const MARKDOWN_ALLOWED_TAGS = new Set(
  (
    'A BLOCKQUOTE BR BUTTON CODE DEL DIV EM H1 H2 H3 H4 H5 H6 HR IMG INPUT LABEL LI OL P PRE SPAN STRONG SUB SUP ' +
    'TABLE TBODY TD TH THEAD TR UL'
  ).split(' '),
);

/** What stays on one line in a table: a few letters, dates, and numbers with their units. */
const SHORT_CELL = /^(?:.{0,4}|\W{0,3}\d[\d\s.,:/±–-]{0,16}\D{0,6})$/;
/** Addresses and words like these may be broken, or they would push the other columns out of view. */
const LONG_WORD = /\S{17}/;
/** Browsers may break these after any letter. */
const CHINESE_WORD = /\p{Script=Han}{2}/u;

const anything = /^/;
const evidenceId = /^[\w.:-]{1,180}$/;
const evidenceIds = /^[\w.:-]+(?:,[\w.:-]+)*$/;

/** The allowed attributes, each with a pattern for its value. */
export const MARKDOWN_ALLOWED_ATTRIBUTES = new Map<string, RegExp>([
  ['alt', anything],
  ['aria-label', anything],
  ['class', anything],
  ['checked', anything],
  ['colspan', /^\d{1,3}$/],
  ['data-citation-id', evidenceId],
  ['data-citation-ids', evidenceIds],
  ['disabled', anything],
  ['href', /^(?:https?:|mailto:)/i],
  ['rel', anything],
  ['rowspan', /^\d{1,3}$/],
  ['src', /^(?:https?:|data:image\/)/i],
  ['start', /^\d{1,9}$/],
  ['style', anything],
  ['target', anything],
  ['type', anything],
  ['value', /^\d{1,9}$/],
]);

/** Returns a message's text as HTML in the page's language. */
export function messageHtml(markdown: string, numbers?: CitationNumbers, resourceLinks: ResourceLinks = {}): string {
  const links = Object.entries(resourceLinks).map(([link, address]) => [link, new URL(address, location.origin).href]);
  return renderMarkdown(markdown, numbers, undefined, i18n.language, Object.fromEntries(links));
}

/** Returns a message's HTML as elements that are safe to insert into the page. */
export function safeContent(html: string): DocumentFragment {
  const { content } = safeTemplate(html);
  holdForeignPictures(content);
  return content;
}

/**
 * Returns the renderer's HTML as elements that are safe to insert. The content of a template is inert, so nothing in it
 * loads or runs.
 */
export function safeTemplate(html: string): HTMLTemplateElement {
  const template = document.createElement('template');
  template.innerHTML = html;
  for (const element of template.content.querySelectorAll('*')) {
    if (MARKDOWN_ALLOWED_TAGS.has(element.tagName)) removeStrangeAttributes(element);
    else element.replaceWith(element.textContent);
    if (element.tagName === 'TD') {
      const text = textWithout(element, '.citation-group');
      element.classList.toggle('is-short', SHORT_CELL.test(text));
      element.classList.toggle('has-long-word', LONG_WORD.test(text));
      element.classList.toggle('is-value', isValue(text));
    }
    if (element.tagName === 'TH') element.classList.toggle('is-chinese', CHINESE_WORD.test(element.textContent));
  }
  return template;
}

function removeStrangeAttributes(element: Element): void {
  for (const { name, value } of [...element.attributes]) {
    if (!MARKDOWN_ALLOWED_ATTRIBUTES.get(name.toLowerCase())?.test(value.trim())) element.removeAttribute(name);
  }
}

import { CITATION_MARKER_RE, FENCED_BLOCK } from '../../contracts/citation-compiler.ts';
import { escapeHtml } from '../shared/escape-html.ts';

/**
 * Turns Markdown from the agent and the user into HTML. The whole text is escaped before any markup is added, so the
 * text itself can't create elements.
 */

/** The numbers under which a message cites its sources, by evidence id. */
export type CitationNumbers = ReadonlyMap<string, number>;
/** Returns the address from which an image is loaded, or nothing. */
type ImageResolver = (target: string) => string | undefined;
/** Link targets in old histories, with the addresses that serve those files now. */
export type ResourceLinks = Readonly<Record<string, string>>;

interface Context {
  readonly numbers: CitationNumbers | null;
  readonly resolveImage: ImageResolver | undefined;
  readonly language: string;
  readonly links: ResourceLinks;
}

/*
 * Control characters stand for parts that are set aside during rendering. They are first removed from the text, so that
 * no text can contain them.
 */
const CONTROL = /[\0-\x05]/g;
const CODE_BLOCK = /\0(\d+)\0/g;
const ASIDE = /\x01(\d+)\x02/g;
const MARKS = '*_~';
const MASKS = '\x03\x04\x05';

const BLOCK_OR_GAP = new RegExp(String.raw`${FENCED_BLOCK.source}|\n(?:[ \t]*\n)+`, 'gm');
const FENCE_PARTS = /^([ \t]*)`{3,}([^\n]*)\n([\s\S]*?)`{3,}$/;
const TABLE_SEPARATOR = /^(?=.*\|)\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)*\|?$/;
const BAR = /(?<!\\)\|/;

/** What stands in the brackets of images and links, such as "Flow [veh/h]". */
const NAME = String.raw`(?:[^[\]]|\[[^[\]]*\](?!\())`;
/**
 * Addresses may contain pairs of brackets. Those with a single one are limited in length. Otherwise, searching long lines
 * for their ends would take too long.
 */
const TARGET = String.raw`\(((?:[^()]|\([^()]*\))+|[^)]{1,2000})\)`;
/**
 * An address ends at characters that it can't contain, and at Chinese punctuation, because Chinese text has no space in
 * between.
 */
const ADDRESS = String.raw`https?:\/\/(?![.,;:!?)])(?:(?!&(?:quot|lt|gt);)[^\s<\x01，。；：！？、）】》」”])+`;
const BARE_ADDRESS = new RegExp(ADDRESS, 'g');
const IMAGE = new RegExp(String.raw`!\[(${NAME}*)\]${TARGET}`, 'g');
/** A target may be followed by a title in quotes. */
const TITLE = /(?<=\S)\s+(?:"[^"]*"|'[^']*')\s*$/;
/** The only markup from HTML that texts for readers contain all the time: line breaks, "m<sup>2</sup>" and blanks. */
const LINE_BREAK = /&lt;br\s*\/?&gt;/gi;
const RAISED_OR_LOWERED = /&lt;(\/?su[bp])&gt;/gi;
/** An image as HTML writes it, after escaping. */
const IMAGE_TAG = /&lt;img\s(?:(?!&[lg]t;).)+&gt;/gi;
const LAYOUT = '(?:center|details|div|figcaption|figure|font|kbd|mark|p|small|span|summary|u)';
const ATTRIBUTE = String.raw`\s+[\w-]+=(?:&quot;(?:(?!&quot;).)*&quot;|'[^']*'|[\w#%]+)`;
/** Tags around captions, pictures and coloured words, which say nothing by themselves. */
const LAYOUT_TAG = new RegExp(String.raw`&lt;(?:\/${LAYOUT}|${LAYOUT}(?:${ATTRIBUTE})*)\s*&gt;`, 'gi');
const BOLD_OR_ITALIC_TAG = /&lt;(\/?)(b|strong|em|i)&gt;/gi;
/** "&deg;" and "&#176;", after escaping. */
const CHARACTER_NAME = /&amp;(?=(?:#\d{2,6}|#x[\da-f]{2,5}|[a-z]{2,8}\d{0,2});)/gi;
/**
 * A backslash that says that the next character is no markup, as in "snake\_case" and "\* estimated", or that the line
 * ends here. In paths, it stands between names.
 */
const ESCAPED = /(?<!(?:[A-Za-z]:|\\)\\\S{0,200})(?<!\\)\\([*_~#%+\-.!|[\]]|&(?:amp|lt|gt);|$)/g;
const FOOTNOTE = /\[\^(\d{1,3}|[a-z]\w{0,30})\]/gi;
const LINK_TARGET = new RegExp(String.raw`\]${TARGET}`, 'g');
const LINK_OR_ADDRESS = new RegExp(String.raw`\[(${NAME}+)\]${TARGET}|(?<!["']|&quot;)${ADDRESS}`, 'g');
/**
 * The ASCII part of an address. Chinese text may follow without a space, and the addresses of files never contain any.
 */
const PLAIN_ADDRESS = /^[!-~\x03-\x05]+/;
/** Emphasis marks within an address. Those at its end may close an emphasis around it. */
const INNER_MARKS = /(?<![*_~])(?:_+|\*)(?=[!-)+-/:-@[-^`{-~]*[\p{L}\p{N}])/gu;

/**
 * Bold text directly before or after letters, as in "**45**km/h", or "LOS**C**级". Powers and notes
 * never look like this.
 */
const BOLD_PART =
  /(?<![A-Za-z0-9)\]*])\*\*(?=[\p{L}\p{N}\p{Sc}±≥≤~+−\-（(“《【&])([^*]{1,200})(?<!\s)\*\*(?![*\d])|(?<=[A-Za-z0-9])\*\*([\p{L}\p{N}.,%]{1,50})\*\*(?![*A-Za-z0-9(])/gu;

/** Marks that don't mean emphasis, as in identifiers, products, powers and file patterns. */
const PLAIN_MARKS = [
  // `__init__.py`, `self.__dict__`, `__len__()`
  /(?<=[\p{L}\p{N}_][./])__[\p{L}\p{N}_]+__|__[\p{L}\p{N}_]{1,100}__(?=\(|[./][\p{L}\p{N}_])/gu,
  // `3*4`, `x**2`, `(a+b)*2*(c+d)`
  /(?<=[A-Za-z0-9])\*+(?=[A-Za-z0-9])|(?<=[A-Za-z0-9)\]])\*(?=[A-Za-z0-9(])/g,
  // `*p<0.05, **p<0.01`, `***, ** and * mean`, `0.45*/0.38**`
  /\*{1,3}(?=p\s?(?:&lt;|=|≤)\s?[\d.]+%?(?![\d.%]*\*))|(?<=^|[\s(（]|(?<!\*)注[：:]|>[：:])\*{1,3}(?:(?:\s?[,、，]\s?(?:and\s)?|\s?(?:and|和|与)\s?)\*{1,3})+(?!\*)|(?<=\d)\*{1,3}(?=\/)/gi,
  // `车位数=面积*数量*系数`
  /(?<=[=＝][^，。；;]{0,100}[\p{Script=Han}）)])\*(?=[\p{Script=Han}（(])/gu,
  // `data/*.csv`, `roads_*`, `*_v2.csv`, `*/x`, `src/**/*.ts`
  /(?<!\*)\*(?=\.\w)|\*(?<=(?<!\w)[A-Za-z0-9]\w*_\*)|(?<!\S)\*(?=\/\S|_\w*\.\w)|(?<=\/)\*+(?=\/)|\*\*(?=\/\*)/g,
];
/** Longer than any real emphasis. Without a limit, searching long lines of data would take too long. */
const EMPHASISED = '.{1,2000}?';
const EMPHASIS: [RegExp, string][] = [
  [asterisks(3), '<strong><em>$1</em></strong>'],
  [asterisks(2), '<strong>$1</strong>'],
  [underscores(2), '<strong>$1</strong>'],
  [asterisks(1), '<em>$1</em>'],
  [underscores(1), '<em>$1</em>'],
  [/~~(.+?)~~/g, '<del>$1</del>'],
];

/**
 * Matches emphasis with asterisks. Chinese text has no spaces around them. An asterisk before punctuation belongs to
 * the preceding word, as in the notes to a table.
 */
function asterisks(count: 1 | 2 | 3): RegExp {
  const [before, after] = count === 1 ? [String.raw`(?<!\*)`, String.raw`(?!\*)`] : ['', ''];
  const marks = `${before}\\*{${count}}${after}`;
  const isNote = String.raw`(?<=[^\s*]\*{${count}})[,;:!?)\]，。；：！？、）】》」]`;
  return new RegExp(String.raw`${marks}(?!\s|${isNote})(${EMPHASISED})(?<!\s)${marks}`, 'g');
}

/** Matches emphasis with underscores, but only at word boundaries, because identifiers also contain them. */
function underscores(count: 1 | 2): RegExp {
  const letter = String.raw`[\p{L}\p{N}_]`;
  return new RegExp(
    String.raw`(?<!${letter})_{${count}}(?![\s_])(${EMPHASISED})(?<![\s_])_{${count}}(?!${letter})`,
    'gu',
  );
}

const LEGACY_RESOURCE =
  /^\/api\/(?:live-sessions|sessions|session-history|file|files|file-content|file-preview|export)(?:\/|$)/;

export function renderMarkdown(
  markdown: string | undefined,
  /** Null until it is known what the text cites. */
  numbers: CitationNumbers | null = new Map(),
  resolveImage?: ImageResolver,
  language = 'zh-CN',
  links: ResourceLinks = {},
): string {
  if (!markdown) return '';
  const context = { numbers, resolveImage, language, links };
  const blocks: CodeBlock[] = [];
  const lines = markdown
    .replace(/\r\n?/g, '\n')
    .replace(CONTROL, '')
    .replace(FENCED_BLOCK, (written) => {
      const [, indent = '', info = '', code = ''] = FENCE_PARTS.exec(written) ?? [];
      const text = indent ? code.replace(new RegExp(`^[ \\t]{1,${indent.length}}`, 'gm'), '') : code;
      // Some texts have more than the language here, such as a file name, or put the language in braces.
      const [fenceLanguage = ''] = /[^\s{},]+/.exec(info) ?? [];
      blocks.push({ language: escapeHtml(fenceLanguage), code: escapeHtml(text.replace(/\n$/, '')) });
      return `\0${blocks.length - 1}\0`;
    })
    .split('\n');
  // A code block that begins in the middle of a line stays within that line.
  return renderLines(lines, blocks, context).replace(CODE_BLOCK, (_, index) => `<code>${blocks[index]?.code}</code>`);
}

interface CodeBlock {
  readonly language: string;
  readonly code: string;
}

/** Lines that are more than text, within a quote. */
const STRUCTURE = /^\s*(?:#{1,6}\s|[*+-]\s|\d+\.\s|>|\|.*\|)/;
const MAXIMUM_DEPTH = 5;
/** Browsers count no further in lists than some billions. */
const HIGHEST_NUMBER = 999_999_999;

/** Many write "1." before every item. Only numbers that skip or go back have a meaning, as in "measures 7, 3 and 12". */
export function isCountedOn(number: number, before: number): boolean {
  return number === before || number === before + 1 || number > HIGHEST_NUMBER;
}

/**
 * In German, a number before a month is a day: "1. April" below "1. Januar" isn't the second item. But
 * "August-Bebel-Straße" is a street.
 */
const DAY =
  /^\s*\d\d?\.\s+(?:Januar|Jänner|Februar|März|April|Mai|Juni|Juli|August|September|Oktober|November|Dezember)\b(?!-)/;

function renderLines(lines: readonly string[], blocks: readonly CodeBlock[], context: Context, depth = 0): string {
  const html: string[] = [];
  /** The open lists. Each stands in the last item of the one before it. */
  const lists: { readonly kind: 'ul' | 'ol'; indent: number; number: number }[] = [];
  let quote: string[] | undefined;
  const inline = (text: string) => renderInline(text, context);
  // Each line is a block of its own, so that the browser lays out only the last one of a growing quote again.
  const quotedLine = (line: string) => `<div>${inline(line) || '<br>'}</div>`;

  function closeLists(left = 0) {
    for (const { kind } of lists.splice(left).reverse()) html.push(`</li></${kind}>`);
  }
  function closeQuote() {
    if (!quote) return;
    const inner = withCalloutName(quote);
    // Reports only: the quotes of a growing message are drawn line by line.
    const isStructured = context.resolveImage && depth < MAXIMUM_DEPTH && inner.some((line) => STRUCTURE.test(line));
    const content = isStructured ? renderLines(inner, blocks, context, depth + 1) : inner.map(quotedLine).join('');
    html.push(`<blockquote>${content}</blockquote>`);
    quote = undefined;
  }
  /** Leaves the item open for a list within it. Otherwise, the items after that list would get wrong numbers. */
  function addItem(kind: 'ul' | 'ol', line: string, opening: string, item: string, number = 0) {
    const indent = line.replaceAll('\t', '    ').search(/\S/);
    // Items of one list needn't stand exactly below each other.
    const depth = lists.filter((list) => indent > list.indent + 1).length;
    closeLists(depth + 1);
    const list = lists[depth];
    const isCounted = list?.kind !== kind || isCountedOn(number, list.number);
    if (!isCounted || DAY.test(line)) item = item.replace('>', ` value="${number}">`);
    if (list?.kind === kind) {
      list.indent = indent;
      html.push('</li>');
      list.number = number;
    } else {
      closeLists(depth);
      lists.push({ kind, indent, number });
      // After an empty line, a list still belongs to the item above it.
      html.push(depth === 0 && indent > 1 ? opening.replace('>', ' style="margin-left:1.5em">') : opening);
    }
    html.push(item);
  }
  function addBlock(block: string) {
    closeLists();
    html.push(block);
  }

  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] ?? '';
    const quoted = /^[ \t]*> ?(.*)$/.exec(line);
    if (quoted) {
      closeLists();
      quote ??= [];
      quote.push(quoted[1] ?? '');
      continue;
    }
    closeQuote();

    const block = blocks[Number(/^\0(\d+)\0$/.exec(line.trim())?.[1])];
    if (block) {
      addBlock(
        `<div class="code-block-wrapper"><div class="code-block-header"><span>${block.language || 'code'}</span></div>` +
          `<pre><code>${block.code}</code></pre></div>`,
      );
      continue;
    }
    if (context.resolveImage && TABLE_TAG.test(line)) {
      const end = lines.findIndex((row, at) => at >= index && /<\/table>/i.test(row));
      const rows = lines.slice(index, end < 0 ? lines.length : end + 1);
      addBlock(renderTableTags(rows.join(' '), inline));
      index += rows.length - 1;
      continue;
    }
    if (BAR.test(line) && TABLE_SEPARATOR.test(lines[index + 1]?.trim() ?? '')) {
      const isOpen = !line.trimStart().startsWith('|');
      const end = lines.findIndex(
        (row, at) => at > index + 1 && !(isOpen ? BAR.test(row) : row.trimStart().startsWith('|')),
      );
      const rows = lines.slice(index, end < 0 ? lines.length : end);
      addBlock(renderTable(rows, inline));
      index += rows.length - 1;
      continue;
    }
    if (/^(?:-{3,}|\*{3,}|_{3,}|-(?: -){2,}|\*(?: \*){2,})\s*$/.test(line)) {
      addBlock('<hr>');
      continue;
    }
    const [, hashes, heading] = /^(#{1,6})\s+(.+)$/.exec(line) ?? [];
    if (hashes && heading) {
      addBlock(`<h${hashes.length}>${inline(heading)}</h${hashes.length}>`);
      continue;
    }
    const [, mark, task] = /^\s*[*+-]\s+\[([ xX])\]\s+(.+)$/.exec(line) ?? [];
    if (mark && task) {
      const box = `<input type="checkbox" disabled${mark === ' ' ? '' : ' checked'}>`;
      const item = `<li class="task-list-item"><label>${box} ${inline(task)}</label>`;
      addItem('ul', line, '<ul class="task-list">', item);
      continue;
    }
    const [, bullet] = /^\s*[*+-]\s+(.+)$/.exec(line) ?? [];
    if (bullet) {
      addItem('ul', line, '<ul>', `<li>${inline(bullet)}`);
      continue;
    }
    const [, number, numbered] = /^\s*(\d+)\.\s+(.+)$/.exec(line) ?? [];
    if (numbered) {
      addItem('ol', line, numberedListFrom(Number(number)), `<li>${inline(numbered)}`, Number(number));
      continue;
    }
    closeLists();
    const text = inline(line);
    if (text.trim()) html.push(`<p>${text}</p>`);
  }
  closeLists();
  closeQuote();
  return html.join('');
}

/**
 * Splits a text where nothing continues into the next line, so that the chunks render like the whole text. While a text
 * is still being written, its unfinished code block counts as complete.
 */
export function markdownChunks(markdown: string, isGrowing = false): string[] {
  const written = markdown.replaceAll('\r\n', '\n');
  const text = isGrowing ? closeFence(written) : written;
  const chunks: string[] = [];
  let start = 0;
  for (const { 0: found, index } of text.matchAll(BLOCK_OR_GAP)) {
    if (found.includes('`')) continue;
    chunks.push(text.slice(start, index));
    start = index + found.length;
  }
  return [...chunks, text.slice(start)].filter((chunk) => chunk.trim());
}

function closeFence(text: string): string {
  const [, fence] = /^[ \t]*(`{3,})[^`\n]*\n/m.exec(text.replace(FENCED_BLOCK, '')) ?? [];
  // Hide the first line of a code block until it is complete.
  return fence ? `${text}\n${fence}` : text.replace(/(^|\n)[ \t]*`{3,}[^`\n]*$/, '$1');
}

/** The kinds of quotes that begin with "[!NOTE]", in the two languages of reports. */
const CALLOUTS: Readonly<Record<string, readonly [chinese: string, english: string]>> = {
  note: ['说明', 'Note'],
  tip: ['提示', 'Tip'],
  important: ['重要', 'Important'],
  warning: ['警告', 'Warning'],
  caution: ['注意', 'Caution'],
};

function withCalloutName([first = '', ...rest]: readonly string[]): string[] {
  const [, kind = '', title = ''] = /^\[!(\w+)\][+-]?\s*(.*)$/.exec(first) ?? [];
  const [chinese, english] = CALLOUTS[kind.toLowerCase()] ?? [];
  if (!english) return [first, ...rest];
  const name = /\p{Script=Han}/u.test(title + rest.join('')) ? chinese : english;
  return [`**${title || name}**`, ...rest];
}

/** Text between items starts a new list, whose numbering continues as written. */
function numberedListFrom(number: number): string {
  return number === 1 || number > HIGHEST_NUMBER ? '<ol>' : `<ol start="${number}">`;
}

function renderTable([header = '', separator = '', ...rows]: string[], inline: (text: string) => string): string {
  const alignments = separator
    .split('|')
    .map((piece) => piece.trim())
    .filter(Boolean)
    .map((piece) => (piece.endsWith(':') ? (piece.startsWith(':') ? 'center' : 'right') : 'left'));
  const columns = cellsOf(header, alignments.length);
  function renderRow(texts: readonly string[], cell: 'th' | 'td'): string {
    const cells = texts.map(
      (text, column) => `<${cell} style="text-align:${alignments[column] ?? 'left'}">${inline(text)}</${cell}>`,
    );
    return `<tr>${cells.join('')}</tr>`;
  }
  return (
    `<div class="table-wrapper"><table><thead>${renderRow(columns, 'th')}</thead>` +
    `<tbody>${rows.map((row) => renderRow(cellsOf(row, columns.length), 'td')).join('')}</tbody></table></div>`
  );
}

/** Where a report's table has merged cells, it is written as HTML. */
const TABLE_TAG = /^\s*(?:<(?:div|center|p)\b[^>]*>\s*)?<table\b/i;

function renderTableTags(source: string, inline: (text: string) => string): string {
  const [, before = '', inner = '', after = ''] =
    /^(.*?<table\b[^>]*>(?:(?!<tr\b).)*)(.*?)(?:<\/table>(.*))?$/is.exec(source) ?? [];
  const rows = inner.split(/<tr\b[^>]*>/i).slice(1);
  const renderRow = (row: string) =>
    [...row.matchAll(/<(t[hd])\b([^>]*)>(.*?)(?=<\/?t(?:[hdr]|head|body|foot)\b|$)/gis)].map(
      ([, cell = '', attributes = '', text = '']) => {
        const spans = attributes.match(/\b(?:col|row)span\s*=\s*["']?\d{1,3}/gi) ?? [];
        const written = spans.map((span) => ` ${span.replace(/\s*=\s*["']?/, '="').toLowerCase()}"`);
        return `<${cell.toLowerCase()}${written.join('')}>${inline(text.trim())}</${cell.toLowerCase()}>`;
      },
    );
  const outside = (text: string) => {
    const words = text.replace(/<\/?(?:table|caption|colgroup|col|thead|tbody)\b[^>]*>/gi, '').trim();
    return inline(words).trim() && `<p>${inline(words)}</p>`;
  };
  const body = rows.map((row) => `<tr>${renderRow(row).join('')}</tr>`).join('');
  return `${outside(before)}<div class="table-wrapper"><table><tbody>${body}</tbody></table></div>${outside(after)}`;
}

/**
 * Splits a row into cells. A bar within code also separates cells unless there would then be too many, because some
 * texts write code across cells.
 */
function cellsOf(row: string, columns: number): string[] {
  const line = row
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '');
  const cells = line.split(BAR);
  const isCodeCut = cells.length > columns;
  const whole = isCodeCut ? line.replace(/`[^`]+`/g, (code) => code.split(BAR).join('\\|')).split(BAR) : cells;
  return whole.map((cell) => cell.replaceAll('\\|', '|').trim());
}

function renderInline(source: string, context: Context): string {
  const { numbers, resolveImage, language, links } = context;
  const asides: { html: string; source: string }[] = [];
  function setAside(html: string, written: string): string {
    asides.push({ html, source: written });
    return `\x01${asides.length - 1}\x02`;
  }
  /** Returns a text as it was written, without markup, for attributes and look-ups. */
  function plain(escaped: string): string {
    return unescapeHtml(
      unmask(escaped.replace(ASIDE, (_, index) => asides[index]?.source ?? '')).replace(CODE_BLOCK, ''),
    );
  }
  function currentAddress(written: string): string {
    const target = written.replace(TITLE, '');
    return (Object.hasOwn(links, target) && links[target]) || target;
  }
  function anchor(address: string, text: string): string {
    return `<a href="${escapeHtml(address)}" target="_blank" rel="noopener">${text}</a>`;
  }

  function image(written: string, alternative: string, escapedTarget: string): string {
    const target = plain(escapedTarget);
    const known = currentAddress(target);
    const address = resolveImage ? resolveImage(known) : known;
    if (address && isSafeLinkTarget(address, true)) {
      const alt = escapeHtml(plain(alternative));
      return setAside(`<img src="${escapeHtml(address)}" alt="${alt}" class="inline-image">`, written);
    }
    return isLegacyResourceLink(target) ? `${alternative} (${refusal(language)})` : alternative;
  }

  let html = escapeHtml(source)
    .replace(/`([^`]+)`/g, (written, code) => setAside(`<code>${code}</code>`, written))
    .replace(LINE_BREAK, (written) => setAside('<br>', written))
    .replace(RAISED_OR_LOWERED, (written, tag: string) => setAside(`<${tag.toLowerCase()}>`, written))
    .replaceAll('&amp;nbsp;', '\xa0')
    .replace(ESCAPED, (_, character: string) =>
      MARKS.includes(character) ? mask(character) : setAside(character, character),
    )
    .replace(CHARACTER_NAME, '&')
    .replace(CITATION_MARKER_RE, (written) => setAside(renderCitation(written, numbers, language), written))
    .replace(IMAGE_TAG, (written) => {
      const attribute = (name: string) => new RegExp(`\\s${name}=(&quot;|')(.*?)\\1`, 'i').exec(written)?.[2];
      const target = resolveImage && attribute('src');
      return target ? image(written, attribute('alt') ?? '', target) : written;
    })
    .replace(BOLD_OR_ITALIC_TAG, (written, end: string, name: string) =>
      resolveImage ? setAside(`<${end}${/^[bs]/i.test(name) ? 'strong' : 'em'}>`, '') : written,
    )
    // Reports only: in a conversation, people may ask about a tag.
    .replace(LAYOUT_TAG, (written) => (resolveImage ? '' : written))
    .replace(IMAGE, image)
    // Marks within an address belong to it and never mean emphasis.
    .replace(LINK_TARGET, mask)
    .replace(BARE_ADDRESS, (address) => address.replace(INNER_MARKS, mask))
    .replace(FOOTNOTE, (written, name: string) => setAside(`<sup>[${name}]</sup>`, written))
    .replace(BOLD_PART, (_, before = '', after = '') => `<strong>${before || after}</strong>`);

  for (const pattern of PLAIN_MARKS) html = html.replace(pattern, mask);
  for (const [pattern, markup] of EMPHASIS) html = html.replace(pattern, markup);

  return unmask(
    html.replace(LINK_OR_ADDRESS, (written, text?: string, target?: string) => {
      const [bare, rest] = text ? [written, ''] : withoutStop(written);
      const address = currentAddress(plain(target ?? bare));
      if (isLegacyResourceLink(address)) {
        return text ? `${text} (${refusal(language)})` : bare.replace(PLAIN_ADDRESS, refusal(language)) + rest;
      }
      return !text || isSafeLinkTarget(address) ? anchor(address, text ?? bare) + rest : text;
    }),
  ).replace(ASIDE, (_, index) => asides[index]?.html ?? '');
}

/** Separates a bare address from the punctuation after it, and from a closing bracket that it didn't open. */
function withoutStop(written: string): [address: string, rest: string] {
  let end = written.length;
  let surplus = written.split(')').length - written.split('(').length;
  for (;;) {
    const last = written.charAt(end - 1);
    const isStop = last === ';' ? !written.endsWith('&amp;', end) : /[.,:!?]/.test(last);
    if (!isStop && !(last === ')' && surplus > 0)) return [written.slice(0, end), written.slice(end)];
    if (!isStop) surplus -= 1;
    end -= 1;
  }
}

function mask(text: string): string {
  return text.replace(/[*_~]/g, (mark) => MASKS[MARKS.indexOf(mark)] ?? mark);
}

function unmask(text: string): string {
  return text.replace(/[\x03-\x05]/g, (character) => MARKS[MASKS.indexOf(character)] ?? character);
}

/** Shows one button for each source. Further evidence from the same source shares it. */
function renderCitation(marker: string, numbers: CitationNumbers | null, language: string): string {
  if (!numbers) return '<span class="citation-group"><span class="citation-waiting">…</span></span>';
  const isEnglish = language === 'en-US';
  const written = marker.slice('[[cite:'.length, -']]'.length).split(',');
  const ids = [...new Set(written.map((id) => id.trim()))];
  const shown = new Set<number>();
  const parts = ids.map((id) => {
    const number = numbers.get(id);
    if (number === undefined) {
      return `<span class="citation-unavailable">${isEnglish ? 'Citation unavailable' : '引用不可用'}</span>`;
    }
    if (shown.has(number)) return '';
    shown.add(number);
    const label = `${isEnglish ? 'View citation' : '查看引用'} ${number}`;
    return (
      `<button type="button" class="citation-marker" data-citation-id="${id}" data-citation-ids="${ids.join(',')}"` +
      ` aria-label="${label}">[${number}]</button>`
    );
  });
  return `<span class="citation-group">${parts.join('')}</span>`;
}

function refusal(language: string): string {
  return language.startsWith('zh') ? '旧资源链接不可用' : 'Legacy resource unavailable';
}

function unescapeHtml(text: string): string {
  return text.replaceAll('&quot;', '"').replaceAll('&gt;', '>').replaceAll('&lt;', '<').replaceAll('&amp;', '&');
}

/** Earlier versions served files without checking who may read them. Their addresses must not be used any more. */
export function isLegacyResourceLink(address: string): boolean {
  const base = address.startsWith('/api/') ? 'http://localhost' : undefined;
  if (!URL.canParse(address, base)) return false;
  const { hostname, origin, pathname } = new URL(address, base);
  const isHere = ['localhost', '127.0.0.1', '[::1]'].includes(hostname) || origin === globalThis.location?.origin;
  return isHere && LEGACY_RESOURCE.test(pathname);
}

export function isSafeLinkTarget(address: string, isImage = false): boolean {
  const allowed = isImage ? /^(?:https?:|data:image\/)/i : /^(?:https?:|mailto:)/i;
  return allowed.test(address.trim()) && !isLegacyResourceLink(address);
}

import { CITATION_MARKER_RE, FENCED_BLOCK } from '../../contracts/citation-compiler.ts';
import { escapeHtml } from '../shared/escape-html.ts';

/**
 * Markdown of the agent and the user as HTML. The whole text is escaped before any markup is added, so no element of
 * the result comes from the text itself.
 */

/** Evidence id to the number under which a message cites its source. */
export type CitationNumbers = ReadonlyMap<string, number>;
/** The address to load for an image as it is written, or nothing. */
type ImageResolver = (target: string) => string | undefined;
/** Link targets of old histories, each with the address that serves the file today. */
export type ResourceLinks = Readonly<Record<string, string>>;

interface Context {
  readonly numbers: CitationNumbers;
  readonly resolveImage: ImageResolver | undefined;
  readonly language: string;
  readonly links: ResourceLinks;
}

/*
 * Control characters stand for what is set aside while the rest is worked on. They are taken out of the text first, so
 * nobody can write one.
 */
const CONTROL = /[\0-\x05]/g;
const CODE_BLOCK = /\0(\d+)\0/g;
const ASIDE = /\x01(\d+)\x02/g;
const MARKS = '*_~';
const MASKS = '\x03\x04\x05';

const BLOCK_OR_GAP = new RegExp(String.raw`${FENCED_BLOCK.source}|\n(?:[ \t]*\n)+`, 'gm');
const FENCE_PARTS = /^([ \t]*)```([^\n]*)\n([\s\S]*)```$/;
const TABLE_SEPARATOR = /^\|?\s*:?-+:?\s*(?:\|\s*:?-+:?\s*)+\|?$/;
const BAR = /(?<!\\)\|/;

/** Addresses may hold brackets in pairs. */
const TARGET = String.raw`\(((?:[^()]|\([^()]*\))+|[^)]+)\)`;
/** Characters that no address may hold end it, and the stops of a Chinese sentence, which no blank sets apart. */
const ADDRESS = String.raw`https?:\/\/(?![.,;:!?)])(?:(?!&(?:quot|lt|gt);)[^\s<\x01，。；：！？、）】》」”])+`;
const BARE_ADDRESS = new RegExp(ADDRESS, 'g');
const IMAGE = new RegExp(String.raw`!\[([^[\]]*)\]${TARGET}`, 'g');
const LINK_TARGET = new RegExp(String.raw`\]${TARGET}`, 'g');
const LINK_OR_ADDRESS = new RegExp(String.raw`\[([^[\]]+)\]${TARGET}|(?<!["']|&quot;)${ADDRESS}`, 'g');
/** Chinese goes on without a blank after an address; the addresses of files never held any. */
const PLAIN_ADDRESS = /^[!-~\x03-\x05]+/;
/** Marks with more of the same address after them; the others may end an emphasis around it. */
const INNER_MARKS = /(?<![*_~])(?:_+|\*)(?=[!-)+-/:-@[-^`{-~]*[\p{L}\p{N}])/gu;

/** Marks that are only characters: those of names in programs, of products and powers, and of patterns for files. */
const PLAIN_MARKS = [
  // `__init__.py`, `self.__dict__`, `__len__()`
  /(?<=[\p{L}\p{N}_][./])__[\p{L}\p{N}_]+__|__[\p{L}\p{N}_]{1,100}__(?=\(|[./][\p{L}\p{N}_])/gu,
  // `3*4`, `x**2`, `(a+b)*2*(c+d)`
  /(?<=[A-Za-z0-9])\*+(?=[A-Za-z0-9])|(?<=[A-Za-z0-9)\]])\*(?=[A-Za-z0-9(])/g,
  // `data/*.csv`, `roads_*`, `*_v2.csv`, `*/x`, `src/**/*.ts`
  /(?<!\*)\*(?=\.\w)|\*(?<=(?<!\w)[A-Za-z0-9]\w*_\*)|(?<!\S)\*(?=\/\S|_\w*\.\w)|(?<=\/)\*+(?=\/)|\*\*(?=\/\*)/g,
];
/** Longer than any emphasis; a search without an end would take its time in data on one line. */
const EMPHASISED = '.{1,2000}?';
const EMPHASIS: [RegExp, string][] = [
  [asterisks(3), '<strong><em>$1</em></strong>'],
  [asterisks(2), '<strong>$1</strong>'],
  [underscores(2), '<strong>$1</strong>'],
  [asterisks(1), '<em>$1</em>'],
  [underscores(1), '<em>$1</em>'],
  [/~~(.+?)~~/g, '<del>$1</del>'],
];

/** Chinese sets no blanks around them. An asterisk before a stop belongs to the word before it, as in a table's notes. */
function asterisks(count: 1 | 2 | 3): RegExp {
  const [before, after] = count === 1 ? [String.raw`(?<!\*)`, String.raw`(?!\*)`] : ['', ''];
  const marks = `${before}\\*{${count}}${after}`;
  const isNote = String.raw`(?<=[^\s*]\*{${count}})[,;:!?)\]，。；：！？、）】》」]`;
  return new RegExp(String.raw`${marks}(?!\s|${isNote})(${EMPHASISED})(?<!\s)${marks}`, 'g');
}

/** Only at the edge of a word: names hold them too. */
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
  numbers: CitationNumbers = new Map(),
  resolveImage?: ImageResolver,
  language = 'zh-CN',
  links: ResourceLinks = {},
): string {
  if (!markdown) return '';
  const context = { numbers, resolveImage, language, links };
  const blocks: { language: string; code: string }[] = [];
  const lines = markdown
    .replaceAll('\r\n', '\n')
    .replace(CONTROL, '')
    .replace(FENCED_BLOCK, (written) => {
      const [, indent = '', info = '', code = ''] = FENCE_PARTS.exec(written) ?? [];
      const text = indent ? code.replace(new RegExp(`^[ \\t]{1,${indent.length}}`, 'gm'), '') : code;
      // Some write more than the language there, such as a file's name, or the language in braces.
      const [fenceLanguage = ''] = /[^\s{},]+/.exec(info) ?? [];
      blocks.push({ language: escapeHtml(fenceLanguage), code: escapeHtml(text.replace(/\n$/, '')) });
      return `\0${blocks.length - 1}\0`;
    })
    .split('\n');

  const html: string[] = [];
  let list: 'ul' | 'ol' | undefined;
  let quote: string[] | undefined;
  const inline = (text: string) => renderInline(text, context);

  function closeList() {
    if (list) html.push(`</${list}>`);
    list = undefined;
  }
  function closeQuote() {
    if (quote) html.push(`<blockquote>${quote.map(inline).join('<br>')}</blockquote>`);
    quote = undefined;
  }
  function addItem(kind: 'ul' | 'ol', opening: string, item: string) {
    if (list !== kind) {
      closeList();
      html.push(opening);
      list = kind;
    }
    html.push(item);
  }
  function addBlock(block: string) {
    closeList();
    html.push(block);
  }

  for (let index = 0; index < lines.length; index++) {
    const line = lines[index] ?? '';
    const quoted = /^> ?(.*)$/.exec(line);
    if (quoted) {
      closeList();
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
    if (isTableRow(line) && TABLE_SEPARATOR.test(lines[index + 1]?.trim() ?? '')) {
      const end = lines.findIndex((row, at) => at > index + 1 && !isTableRow(row));
      const rows = lines.slice(index, end < 0 ? lines.length : end);
      addBlock(renderTable(rows, inline));
      index += rows.length - 1;
      continue;
    }
    if (/^(?:-{3,}|\*{3,}|_{3,})\s*$/.test(line)) {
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
      addItem('ul', '<ul class="task-list">', `<li class="task-list-item"><label>${box} ${inline(task)}</label></li>`);
      continue;
    }
    const [, bullet] = /^\s*[*+-]\s+(.+)$/.exec(line) ?? [];
    if (bullet) {
      addItem('ul', '<ul>', `<li>${inline(bullet)}</li>`);
      continue;
    }
    const [, number, numbered] = /^\s*(\d+)\.\s+(.+)$/.exec(line) ?? [];
    if (numbered) {
      addItem('ol', numberedListFrom(Number(number)), `<li>${inline(numbered)}</li>`);
      continue;
    }
    closeList();
    if (line.trim()) html.push(`<p>${inline(line)}</p>`);
  }
  closeList();
  closeQuote();
  // A fence that began in the middle of a line stays there.
  return html.join('').replace(CODE_BLOCK, (_, index) => `<code>${blocks[index]?.code}</code>`);
}

/**
 * Cuts a text where nothing goes on into the next line: rendered one by one, the chunks give what the whole text does.
 * In a text that is still being written, the code block that it is in counts as finished.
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
  const isOpen = /^[ \t]*```[^`\n]*\n/m.test(text.replace(FENCED_BLOCK, ''));
  // The first line of a fence says nothing until it is whole.
  return isOpen ? `${text}\n\`\`\`` : text.replace(/(^|\n)[ \t]*```[^`\n]*$/, '$1');
}

/** Text between items starts a new list, which goes on counting where the text's own numbers do. */
function numberedListFrom(number: number): string {
  return number === 1 || number > 999_999_999 ? '<ol>' : `<ol start="${number}">`;
}

function isTableRow(line: string): boolean {
  const row = line.trim();
  return row.startsWith('|') && row.endsWith('|');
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

/** A bar in code is part of it only where the row would have too many cells otherwise: some write code across cells. */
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
  /** The text as it was written, for attributes and look-ups: no markup gets into them. */
  function plain(escaped: string): string {
    return unescapeHtml(
      unmask(escaped.replace(ASIDE, (_, index) => asides[index]?.source ?? '')).replace(CODE_BLOCK, ''),
    );
  }
  function currentAddress(target: string): string {
    return (Object.hasOwn(links, target) && links[target]) || target;
  }
  function anchor(address: string, text: string): string {
    return `<a href="${escapeHtml(address)}" target="_blank" rel="noopener">${text}</a>`;
  }

  let html = escapeHtml(source)
    .replace(/`([^`]+)`/g, (written, code) => setAside(`<code>${code}</code>`, written))
    .replace(CITATION_MARKER_RE, (written) => setAside(renderCitation(written, numbers, language), written))
    .replace(IMAGE, (written, alternative: string, escapedTarget: string) => {
      const target = plain(escapedTarget);
      const known = currentAddress(target);
      const address = resolveImage ? resolveImage(known) : known;
      if (address && isSafeLinkTarget(address, true)) {
        const alt = escapeHtml(plain(alternative));
        return setAside(`<img src="${escapeHtml(address)}" alt="${alt}" class="inline-image">`, written);
      }
      return isLegacyResourceLink(target) ? `${alternative} (${refusal(language)})` : alternative;
    })
    // The marks of an address are part of it, never emphasis.
    .replace(LINK_TARGET, mask)
    .replace(BARE_ADDRESS, (address) => address.replace(INNER_MARKS, mask));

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

/** A bare address, and what stands behind it in its sentence: a stop, and a bracket that it didn't open. */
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

/** One button a source: evidence of a source that has its button already shares it. */
function renderCitation(marker: string, numbers: CitationNumbers, language: string): string {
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
      ` aria-label="${label}">${number}</button>`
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

/** Earlier versions served files without asking to whom they belong; addresses of theirs must not be called again. */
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

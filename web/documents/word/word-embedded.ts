import { OFFICE_RESOURCE_LIMITS, openArchive } from '../office/office-archive.ts';
import { attributeIn, childOf, readXml } from '../office/office-xml.ts';
import { WordWriter } from './word-writer.ts';

/**
 * Inserts the text of whole documents that are embedded in a Word file: web pages, plain text and other Word files.
 * Only text is taken over, so nothing in them can run or load anything. In place of everything else, a note says that
 * something is missing.
 */

export interface EmbeddedDocument {
  /** The media type. */
  readonly type: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
}

const WORD_FILE = /wordprocessingml|ms-word\.(?:document|template)/i;

export async function insertEmbedded(
  root: Element,
  load: (relation: string) => Promise<EmbeddedDocument | undefined>,
): Promise<void> {
  let room = OFFICE_RESOURCE_LIMITS.entryBytes;
  for (const place of [...root.getElementsByTagNameNS('*', 'altChunk')]) {
    const relation = attributeIn(place, 'id') ?? '';
    const embedded = room > 0 ? await load(relation) : undefined;
    const writer = new WordWriter(place);
    const blocks = (embedded && (await blocksOf(embedded, writer))) ?? [writer.note()];
    room -= (embedded?.bytes.length ?? 0) + blocks.reduce((sum, { textContent }) => sum + textContent.length, 0);
    place.replaceWith(...blocks);
  }
}

async function blocksOf(embedded: EmbeddedDocument, writer: WordWriter): Promise<Element[] | undefined> {
  try {
    if (WORD_FILE.test(embedded.type)) {
      const { documentElement } = await readXml(await openArchive(embedded.bytes), 'word/document.xml');
      const body = childOf(documentElement, 'body');
      return body && writer.blocksOfFile(body);
    }
    const text = readText(embedded);
    return text && writer.blocksOf(text);
  } catch {
    // The rest of the file can be read even if this document is damaged.
    return undefined;
  }
}

/** Returns the body of a web page that has the document's text, unless the document is of another kind. */
function readText({ type, bytes }: EmbeddedDocument): Element | undefined {
  if (/^text\/plain/i.test(type)) {
    const page = document.implementation.createHTMLDocument();
    const text = page.createElement('pre');
    text.textContent = decode(bytes, type);
    page.body.append(text);
    return page.body;
  }
  const html = /^(?:multipart\/related|message\/rfc822)/i.test(type) ? pageIn(bytes) : { type, bytes };
  if (!html || !/^(?:text\/html|application\/xhtml)/i.test(html.type)) return undefined;
  return new DOMParser().parseFromString(decode(html.bytes, html.type), 'text/html').body;
}

function decode(bytes: Uint8Array, type: string): string {
  const start = binary(bytes.subarray(0, 2_000));
  const mark = { '\xff\xfe': 'utf-16le', '\xfe\xff': 'utf-16be' }[start.slice(0, 2)];
  const [, charset = 'utf-8'] = /charset\s*=\s*["']?([\w-]+)/i.exec(`${type}\n${start}`) ?? [];
  try {
    return new TextDecoder(mark ?? charset).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes);
  }
}

/** Returns one character for each byte. */
function binary(bytes: Uint8Array): string {
  let text = '';
  for (const byte of bytes) text += String.fromCharCode(byte);
  return text;
}

/** Returns the web page from a mail-like archive, in which some programs embed it together with its pictures. */
function pageIn(bytes: Uint8Array): EmbeddedDocument | undefined {
  const archive = binary(bytes);
  const [, boundary = ''] = /boundary\s*=\s*"?([^";\r\n]+)/i.exec(archive) ?? [];
  for (const part of boundary ? archive.split(`--${boundary}`).slice(1) : []) {
    const end = /\r?\n\r?\n/.exec(part);
    const head = part.slice(0, end?.index);
    const [, type] = /^content-type:\s*(text\/html.*)/im.exec(head) ?? [];
    if (!end || !type) continue;
    let body = part.slice(end.index + end[0].length);
    if (/^content-transfer-encoding:\s*base64/im.test(head)) body = atob(body);
    else if (/^content-transfer-encoding:\s*quoted-printable/im.test(head)) {
      body = body
        .replace(/=\r?\n/g, '')
        .replace(/=([\da-f]{2})/gi, (_, code) => String.fromCharCode(Number.parseInt(code, 16)));
    }
    return { type, bytes: Uint8Array.from(body, (sign) => sign.charCodeAt(0)) };
  }
  return undefined;
}

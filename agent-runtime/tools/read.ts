import { isAscii } from 'node:buffer';
import { createReadStream } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import type { ToolDefinition, ToolOutput } from '../../contracts/extension.ts';
import { encodingOf, type TextEncoding } from '../../contracts/text-encoding.ts';
import { LARGEST_PICTURE, oversizeOf, pictureType } from '../../node/picture.ts';
import { failedOutput, textOutput } from '../toolbox.ts';
import { resolvePath, SAMPLE_BYTES, startOf } from './files.ts';
import { LONGEST_TEXT } from './output-limit.ts';
import type { SeenFiles } from './seen-files.ts';

/** Nearly every text in another Asian encoding can be decoded as GB18030 too. */
const GUESS =
  'Not in UTF-8: read as GB18030, which is a guess. If it makes no sense, read the file with a script that names another encoding, such as Big5, Shift-JIS or EUC-KR.';

export function readTool(cwd: string, seen: SeenFiles, seesPictures: () => boolean): ToolDefinition {
  return {
    name: 'read',
    // The model may change between two requests.
    get description() {
      const what = seesPictures() ? 'a text file or a picture (PNG, JPEG, GIF, WebP)' : 'a text file';
      return `Reads ${what}. A text comes as it stands, up to 50,000 characters at once; go on with "offset". Read other binary formats with a script.`;
    },
    parameters: {
      type: 'object',
      properties: {
        path: { type: 'string', description: 'Absolute, or relative to the workspace directory' },
        offset: { type: 'integer', minimum: 1, description: 'The first line to read, counted from 1' },
        limit: { type: 'integer', minimum: 1, description: 'How many lines to read at most' },
      },
      required: ['path'],
    },
    run: async ({ input }) => {
      const path = resolvePath(cwd, input.path);
      const { size } = await regularFile(path);
      const start = await startOf(path);
      const details = seen.mark(path);
      const mimeType = pictureType(start);
      if (mimeType) return { ...(await readPicture(path, size, mimeType, seesPictures())), details };
      const encoding = encodingOf(start);
      if (!encoding && isPrintable(start)) {
        return failedOutput(`${path} is a text in an unknown encoding. Read it with a script that names one.`);
      }
      if (!encoding) return failedOutput(`${path} is a binary file of ${size} bytes. Read it with a script.`);
      const { offset = 1, limit = Number.POSITIVE_INFINITY } = input;
      return { ...(await readLines(path, encoding, Number(offset), Number(limit))), details };
    },
  };
}

async function regularFile(path: string) {
  const status = await stat(path);
  if (status.isDirectory()) throw new Error(`${path} is a folder. List it with "ls".`);
  // A pipe or a device may never end.
  if (!status.isFile()) throw new Error(`${path} is not a regular file`);
  return status;
}

/** Whether the bytes contain no control characters other than those found in texts, such as line ends. */
function isPrintable(bytes: Buffer): boolean {
  return !/[^\t\n\f\r\x1b\x20-\xff]/.test(bytes.toString('latin1'));
}

async function readPicture(path: string, size: number, mimeType: string, isSeen: boolean): Promise<ToolOutput> {
  if (!isSeen) return failedOutput(`${path} is a picture, and this model reads text only.`);
  const refuse = (reason: string) =>
    failedOutput(
      `${path} ${reason}. Make a smaller copy and read that. With Pillow, call ImageOps.exif_transpose first, or a photo loses its rotation.`,
    );
  if (size > LARGEST_PICTURE) return refuse(`has ${size} bytes`);
  const picture = await readFile(path);
  const oversize = oversizeOf(picture);
  if (oversize) return refuse(oversize);
  return {
    content: [
      { type: 'text', text: path },
      { type: 'image', data: picture.toString('base64'), mimeType },
    ],
  };
}

/** Reads only as far as necessary, because a table may have gigabytes. */
async function readLines(path: string, begun: TextEncoding, first: number, count: number): Promise<ToolOutput> {
  let encoding = begun;
  let decoder = new TextDecoder(encoding);
  let isPlain = encoding === 'utf-8';
  let text = '';
  let line = 1;
  let hasMore = false;
  reading: for await (const bytes of createReadStream(path, { highWaterMark: SAMPLE_BYTES })) {
    // The first letters beyond ASCII tell the encoding, wherever they come.
    if (isPlain && !isAscii(bytes as Buffer)) {
      isPlain = false;
      encoding = encodingOf(bytes as Buffer) ?? encoding;
      decoder = new TextDecoder(encoding);
    }
    const chunk = decoder.decode(bytes as Buffer, { stream: true });
    for (let position = 0; position < chunk.length; ) {
      hasMore = line >= first + count || text.length > LONGEST_TEXT;
      if (hasMore) break reading;
      const lineEnd = chunk.indexOf('\n', position);
      const end = lineEnd < 0 ? chunk.length : lineEnd + 1;
      if (line >= first) text += chunk.slice(position, end);
      if (lineEnd >= 0) line += 1;
      position = end;
    }
  }
  if (text === '') {
    return line === 1 && !hasMore ? textOutput('[Empty file]') : failedOutput(`${path} ends before line ${first}`);
  }

  const notes = encoding === 'gb18030' ? [GUESS] : [];
  if (text.length > LONGEST_TEXT) {
    const lastLineEnd = text.lastIndexOf('\n', LONGEST_TEXT - 1) + 1;
    if (lastLineEnd === 0) notes.push(`Line ${first} is longer than this and cut. Read it with a script.`);
    text = text.slice(0, lastLineEnd || LONGEST_TEXT);
    hasMore = true;
  }
  if (hasMore) {
    const next = first + Math.max(1, text.split('\n').length - 1);
    notes.push(`The file goes on. Continue with offset ${next}.`);
  }
  return textOutput(notes.length > 0 ? `${text.trimEnd()}\n\n[${notes.join(' ')}]` : text);
}

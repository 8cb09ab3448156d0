/*
 * Follows attachments from the upload of a multipart form through listing, lookup and deletion to
 * their link with messages and their move to another workspace. The helpers form and filePart
 * build a body as text, inChunks cuts it into buffers, and upload passes it on as a request. The
 * tests then compare the returned records with what is on the disk. Each test starts with an empty
 * workspace.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { MAX_ATTACHMENT_BYTES } from '../../contracts/attachments.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { conversationAttachmentIds, copySessionAttachments } from './attachment-copies.ts';
import {
  type AttachmentMessageRef,
  applyAttachmentMessageRefs,
  readAttachmentMessageRefs,
  recordAttachmentMessageRefs,
} from './attachment-message-refs.ts';
import type { UploadRequest } from './multipart-upload.ts';
import {
  attachmentFilePath,
  deleteSessionAttachment,
  listSessionAttachments,
  resolveSessionAttachments,
  saveUploadedAttachments,
} from './session-attachments.ts';

/**
 * Uploads, message references and the move all use this id, which is how the attachments of the
 * conversation are found again.
 */
const conversation = 'conv_00000000-0000-0000-0000-000000000001';
let root: string;
let directory: string;

// The workspace is a subfolder of the root, so that tests can place a secret file or other
// workspaces beside it, outside its bounds.
beforeEach(() => {
  root = temporaryFolder();
  directory = join(root, 'a');
  mkdirSync(directory);
});

/** Builds a form from texts, each of which is one part with its headers. */
function form(...parts: string[]): string {
  // The closing delimiter has no line break after it. Cutting off the last two characters
  // therefore leaves a plain --B, which is a body that stops too early.
  return `${parts.map((part) => `--B\r\n${part}\r\n`).join('')}--B--`;
}

/**
 * The type is a whole header line with its line break. An empty one leaves the header out, and the
 * blank line before the content remains.
 */
function filePart(name: string, content: string, type = 'Content-Type: text/plain\r\n'): string {
  return `Content-Disposition: form-data; name="file"; filename="${name}"\r\n${type}\r\n${content}`;
}

/**
 * Cuts between bytes, not characters, so that a size of 1 also splits the Chinese letters of a
 * file name. An empty body yields nothing, and the loop ends at once although its step is 0.
 */
async function* inChunks(body: string, size = body.length): AsyncGenerator<Buffer> {
  const bytes = Buffer.from(body);
  for (let start = 0; start < bytes.length; start += size) yield bytes.subarray(start, start + size);
}

function upload(body: AsyncIterable<Buffer>, type = 'multipart/form-data; boundary=B', into = directory) {
  const request: UploadRequest = {
    headers: { 'content-type': type },
    [Symbol.asyncIterator]: () => body[Symbol.asyncIterator](),
  };
  return saveUploadedAttachments(into, request, 'drop', conversation);
}

/**
 * Folders are left out at every depth, so an empty attachment folder goes unnoticed here.
 */
function storedFiles(): string[] {
  return readdirSync(directory, { recursive: true, withFileTypes: true }).flatMap((entry) =>
    entry.isFile() ? entry.name : [],
  );
}

test.each([1, 7, 100_000])('files arrive complete in chunks of %d bytes, each under a safe name', async (size) => {
  // The content imitates the delimiter: it has a lower-case b after the dashes, and its end looks
  // like the start of the real delimiter that follows. A parser that ignores case or drops a
  // partial match would damage it.
  const content = 'a\r\n--b\r\n-';
  // The first part has no file name and yields no record. The second loses its Windows folders,
  // and its colon and question mark become dashes. The third has neither a name nor a type and
  // gets the defaults.
  const body = form(
    'Content-Disposition: form-data; name="note"\r\n\r\nno file',
    filePart('C:\\Daten\\路网: 早高峰?.CSV', content),
    filePart('', '', ''),
  );
  const records = await upload(inChunks(`preamble${body}\r\nepilogue`, size));
  expect(records).toMatchObject([
    { name: '路网- 早高峰-.CSV', mimeType: 'text/plain', size: content.length, kind: 'table', source: 'drop' },
    { name: 'attachment', mimeType: 'application/octet-stream', size: 0, kind: 'other' },
  ]);
  expect(listSessionAttachments(directory)).toEqual(records);
  const [first] = resolveSessionAttachments(
    directory,
    records.map(({ id }) => id),
  );
  expect(first && readFileSync(attachmentFilePath(directory, first), 'utf8')).toBe(content);
});

// The quoted boundary is accepted, as that body fails only for having no file. The 70,000
// characters contain no end of the headers, so the parser has to give up by itself. The 21 files
// are one more than allowed.
test.each([
  ['text/plain', '', 'Expected multipart/form-data upload'],
  [`multipart/form-data; boundary=${'B'.repeat(201)}`, '', 'Multipart boundary is too large'],
  ['multipart/form-data; boundary="B"', '--B--', 'No file was provided'],
  ['multipart/form-data; boundary=B', form(filePart('a', 'b')).slice(0, -2), 'Incomplete multipart upload'],
  ['multipart/form-data; boundary=B', `${form(filePart('a', 'b')).slice(0, -2)}xx`, 'Malformed multipart boundary'],
  ['multipart/form-data; boundary=B', `--B\r\n${'x'.repeat(70_000)}`, 'Multipart headers are too large'],
  ['multipart/form-data; boundary=B', form(...Array(21).fill(filePart('a', ''))), 'Upload exceeds the 20 file limit'],
])("a body of the type %s that isn't an upload leaves nothing behind", async (type, body, message) => {
  await expect(upload(inChunks(body, 1_000), type)).rejects.toThrow(message);
  expect(storedFiles()).toEqual([]);
});

test('one byte too many refuses an upload with all its files, once the client has sent everything', async () => {
  // This becomes true only when the reader asks for more after the last piece, which shows that
  // the rest was consumed despite the refusal.
  let isRead = false;
  async function* body() {
    yield Buffer.from(`--B\r\n${filePart('small', 'x')}\r\n--B\r\n${filePart('large', '')}`);
    // The same block is sent 50 times and brings the file up to the limit. The exclamation mark
    // after it is the one byte too many.
    const block = Buffer.alloc(MAX_ATTACHMENT_BYTES / 50);
    for (let count = 0; count < 50; count += 1) yield block;
    yield Buffer.from('!\r\n--B--');
    isRead = true;
  }
  await expect(upload(body())).rejects.toMatchObject({ status: 413 });
  // The third value shows that no empty attachment folder remains either, which storedFiles
  // wouldn't reveal.
  expect([isRead, storedFiles(), readdirSync(join(directory, 'attachments'))]).toEqual([true, [], []]);
});

test('a file that was replaced by a link out of the workspace is no longer an attachment', async () => {
  const [record] = await upload(inChunks(form(filePart('a.txt', 'x'))));
  if (!record) throw new Error('Nothing was stored');
  const file = join(directory, record.relativePath);
  rmSync(file);
  writeFileSync(join(root, 'secret'), '');
  symlinkSync(join(root, 'secret'), file);
  expect(listSessionAttachments(directory)).toEqual([]);
  expect(() => attachmentFilePath(directory, record)).toThrow('symlinks are not allowed');
  // Here the path in the record itself leads out of the workspace, which is refused for another
  // reason than the link.
  expect(() => attachmentFilePath(directory, { ...record, relativePath: '../secret' })).toThrow('escapes');
  expect(() => resolveSessionAttachments(directory, [record.id])).toThrow('does not belong to this session');
  // Deleting must not fail or follow the link, so the secret still exists afterwards.
  deleteSessionAttachment(directory, record.id);
  expect(existsSync(join(root, 'secret'))).toBe(true);
});

test('messages with the same text keep their own attachments, which then can’t be deleted', async () => {
  const [first, second] = await upload(inChunks(form(filePart('a', ''), filePart('b', ''))));
  if (!first || !second) throw new Error('Nothing was stored');
  recordAttachmentMessageRefs(directory, conversation, { text: 'see', timestamp: 1, attachmentIds: [first.id] });
  recordAttachmentMessageRefs(directory, conversation, { text: 'see', timestamp: 2, attachmentIds: [second.id] });
  // This repeats the previous call exactly and must not add a third reference.
  recordAttachmentMessageRefs(directory, conversation, { text: 'see', timestamp: 2, attachmentIds: [second.id] });
  const refs = readAttachmentMessageRefs(directory, conversation);
  expect(refs).toHaveLength(2);
  // The text was recorded without this block, so it has to be ignored when a message is matched by
  // its text.
  const block = '\n\n<!-- orbanquel-attachment-context -->\nx\n<!-- /orbanquel-attachment-context -->';
  const idsOf = (...messages: [timestamp: number, text: string][]) => {
    const entries = messages.map(([timestamp, text]) => ({
      message: { role: 'user', timestamp, content: [{ type: 'text', text }] },
    }));
    return applyAttachmentMessageRefs(entries, refs).map(
      ({ message }) => (message as AttachmentMessageRef).attachmentIds,
    );
  };
  // The times 1 and 2 match exactly and use up both references, so the third message gets none.
  // Below, a message with the same time of 3 gets the first reference, because there it is still
  // free.
  expect(idsOf([1, 'see'], [2, 'see'], [3, 'see'])).toEqual([[first.id], [second.id], undefined]);
  // In a history of an earlier version, the time of the message may be a different one.
  expect(idsOf([3, `see${block}`], [4, 'other'])).toEqual([[first.id], undefined]);
  expect(() => deleteSessionAttachment(directory, first.id)).toThrow('already used');
});

test('a conversation takes its attachments along, even if the first attempt was interrupted', async () => {
  const target = join(root, 'b');
  mkdirSync(target);
  const records = await upload(inChunks(form(filePart('a', 'A'), filePart('b', 'B'), filePart('gone', ''))));
  const [first, second, gone] = records;
  if (!first || !second || !gone) throw new Error('Nothing was stored');
  // The file of this upload is lost before the move. The copying must get by without it, and
  // neither workspace lists it afterwards.
  rmSync(join(directory, gone.relativePath));
  const ids = conversationAttachmentIds(directory, conversation);
  // Imitates an interrupted attempt: the target has the first file with the right content, but
  // nothing else of the conversation.
  mkdirSync(join(target, 'attachments', first.id), { recursive: true });
  writeFileSync(join(target, first.relativePath), 'A');
  await copySessionAttachments(directory, target, ids);
  // The second run finds everything in place and must neither fail nor add duplicates.
  await copySessionAttachments(directory, target, ids);
  expect(listSessionAttachments(target)).toEqual([first, second]);
  expect(listSessionAttachments(directory)).toEqual([first, second]);

  const other = join(root, 'c');
  mkdirSync(join(other, 'attachments', second.id), { recursive: true });
  // The target holds "changed" where the source has "B". The copying has to stop with an error and
  // leave that file as it is.
  writeFileSync(join(other, second.relativePath), 'changed');
  await expect(copySessionAttachments(directory, other, ids)).rejects.toThrow('conflicts with the moved conversation');
  expect(readFileSync(join(other, second.relativePath), 'utf8')).toBe('changed');
});

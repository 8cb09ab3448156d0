import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { dirname, extname, join, resolve } from 'node:path';
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { CONVERSATION_ID } from '../../contracts/workspace.ts';
import { Failure } from '../../node/failure.ts';
import { relativePosixPath } from '../../node/path.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { cutFileName } from '../util/file-name.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { conversationStatePath } from '../util/workspace-metadata.ts';
import {
  ATTACHMENT_ID_RE,
  acquireAttachmentLease,
  assertNotSymlink,
  attachmentsFolder,
  createAttachmentsFolder,
  ensureWithin,
  readIndex,
  resolveReadyAttachment,
  writeIndex,
} from './attachment-index.ts';
import { usedAttachments } from './attachment-message-refs.ts';
import { createStagingFolder } from './attachment-staging.ts';
import { parseMultipart, type ReceivedFile, type UploadRequest } from './multipart-upload.ts';

/**
 * The files that users attach to their messages. They belong to the workspace, so every conversation in it can use
 * them. Once a message has used a file, the file stays.
 */

const MAXIMUM_NAME = 240;

const IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'svg', 'ico'];
const TABLE_EXTENSIONS = ['csv', 'tsv', 'xlsx', 'xls', 'ods'];
const ARCHIVE_EXTENSIONS = ['zip', 'tar', 'gz', '7z', 'rar'];
const DOCUMENT_EXTENSIONS = ['doc', 'docx', 'ppt', 'pptx', 'rtf', 'odt'];

/** Stores all files of an upload, or none of them. */
export async function saveUploadedAttachments(
  directory: string,
  request: UploadRequest,
  source: AttachmentRecord['source'],
  conversationId: string,
): Promise<AttachmentRecord[]> {
  conversationStatePath({ cwd: directory, conversationId }); // Throws for a temporary conversation.
  createAttachmentsFolder(directory);
  const staging = createStagingFolder(directory);
  try {
    const files = await parseMultipart(request, staging);
    if (files.length === 0) throw new Failure('No file was provided');
    return takeIn(directory, files, { source, sourceConversationId: conversationId });
  } finally {
    await removeWhenFree(staging);
  }
}

/** Moves received files into place and adds them to the index, without a pause in which others could write it. */
function takeIn(
  directory: string,
  files: readonly ReceivedFile[],
  origin: Pick<AttachmentRecord, 'source' | 'sourceConversationId'>,
): AttachmentRecord[] {
  const release = acquireAttachmentLease(directory);
  const folders: string[] = [];
  try {
    const index = readIndex(directory);
    const records = files.map((file): AttachmentRecord => {
      const id = `att_${randomBytes(8).toString('hex')}`;
      const folder = join(attachmentsFolder(directory), id);
      mkdirSync(folder, { mode: 0o700 });
      folders.push(folder);
      const name = safeName(file.name);
      renameWhenFreeSync(file.path, join(folder, name));
      const { mimeType, size, sha256 } = file;
      return {
        id,
        name,
        relativePath: relativePosixPath(directory, join(folder, name)),
        mimeType,
        size,
        sha256,
        kind: kindFor(name, mimeType),
        ...origin,
        status: 'ready',
        createdAt: new Date().toISOString(),
      };
    });
    writeIndex(directory, { ...index, attachments: [...index.attachments, ...records] });
    return records;
  } catch (error) {
    for (const folder of folders) rmSync(folder, { recursive: true, force: true });
    throw error;
  } finally {
    release();
  }
}

/** Returns the attachments whose file exists, in the order in which they were uploaded. */
export function listSessionAttachments(directory: string): AttachmentRecord[] {
  return readIndex(directory).attachments.filter((record) => isReady(directory, record));
}

function isReady(directory: string, record: AttachmentRecord): boolean {
  try {
    return resolveReadyAttachment(directory, record) !== '';
  } catch {
    return false;
  }
}

/** Returns the path of the attachment's file. */
export function attachmentFilePath(directory: string, record: AttachmentRecord): string {
  return resolveReadyAttachment(directory, record);
}

/** Returns the records for these ids in the same order. Throws if one of them isn't an attachment of the workspace. */
export function resolveSessionAttachments(directory: string, ids: readonly unknown[]): AttachmentRecord[] {
  // A damaged list of attachments only concerns messages that have some.
  if (ids.length === 0) return [];
  const records = new Map(readIndex(directory).attachments.map((record) => [record.id, record]));
  return ids.map((id) => {
    if (typeof id !== 'string' || !ATTACHMENT_ID_RE.test(id)) throw new Failure('Invalid attachment id');
    const record = records.get(id);
    if (record && isReady(directory, record)) return record;
    throw new Failure('Attachment does not belong to this session', { status: 403 });
  });
}

export function deleteSessionAttachment(directory: string, id: string): void {
  const attachments = attachmentsFolder(directory);
  assertNotSymlink(attachments);
  const release = acquireAttachmentLease(directory);
  try {
    const index = readIndex(directory);
    const record = index.attachments.find((candidate) => candidate.id === id);
    if (!record) throw new Failure('Attachment not found', { status: 404 });
    if (isUsed(directory, id)) {
      throw new Failure('Attachment is already used by a conversation message', { status: 409 });
    }
    const folder = dirname(resolve(directory, record.relativePath));
    ensureWithin(attachments, folder);
    assertNotSymlink(folder);
    rmSync(folder, { recursive: true, force: true });
    writeIndex(directory, { ...index, attachments: index.attachments.filter((other) => other.id !== id) });
  } finally {
    release();
  }
}

function isUsed(directory: string, id: string): boolean {
  const conversations = join(resolve(directory), '.brelk', 'conversations');
  assertNotSymlink(conversations);
  if (!existsSync(conversations)) return false;
  // If the records of a conversation are damaged, it may use any attachment.
  return readdirSync(conversations)
    .filter((name) => CONVERSATION_ID.test(name))
    .some((name) => usedAttachments(directory, name)?.includes(id) ?? true);
}

export function safeName(name: string): string {
  const last = name.split(/[\\/]+/).findLast((component) => component !== '') ?? '';
  const safe = last
    .normalize('NFKC')
    .replace(/[\0-\x1f\x7f]/g, '')
    .replace(/[\\/:*?"<>|]/g, '-')
    .trim()
    // Programs on Windows leave out such characters at the end of a name, and then don't find the file.
    .replace(/[\s.]+$/, '');
  if (safe === '') return 'attachment';
  const ending = extname(safe);
  return cutFileName(safe, MAXIMUM_NAME, ending.length <= 16 ? ending : '');
}

function kindFor(name: string, mimeType: string): AttachmentRecord['kind'] {
  const extension = extname(name).slice(1).toLowerCase();
  const isOne = (extensions: string[]) => extensions.includes(extension);
  if (mimeType.startsWith('image/') || isOne(IMAGE_EXTENSIONS)) return 'image';
  if (mimeType === 'application/pdf' || extension === 'pdf') return 'pdf';
  if (mimeType.includes('spreadsheet') || mimeType === 'text/csv' || isOne(TABLE_EXTENSIONS)) return 'table';
  if (/zip|compressed/.test(mimeType) || isOne(ARCHIVE_EXTENSIONS)) return 'archive';
  return mimeType.startsWith('text/') || isOne(DOCUMENT_EXTENSIONS) ? 'document' : 'other';
}

/*
 * Collects the attachment ids of a conversation and brings their files and index records from one
 * workspace directory to another. Files go first, through a staging folder, and the records follow
 * together in one index write. An interruption in between leaves files without records, which a
 * repeated run compares by hash and then records. The target index is consulted twice, before the
 * copying and again under the lease, and a conflicting record stops the work each time.
 */
import { existsSync, mkdirSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { sha256File } from '../../node/asset-integrity.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import {
  type AttachmentIndex,
  acquireAttachmentLease,
  assertNotSymlink,
  createAttachmentsFolder,
  ensureWithin,
  readIndex,
  resolveReadyAttachment,
  writeIndex,
} from './attachment-index.ts';
import { usedAttachments } from './attachment-message-refs.ts';
import { createStagingFolder } from './attachment-staging.ts';

/** The attachments that a conversation takes along when it moves to another workspace. */

/** Returns every attachment that the conversation uploaded or that its messages used, each once. */
export function conversationAttachmentIds(directory: string, conversationId: string): string[] {
  const uploaded = readIndex(directory).attachments.filter((record) => record.sourceConversationId === conversationId);
  const used = usedAttachments(directory, conversationId) ?? [];
  // Uploads a and b with used b and c give a, b, c.
  return [...new Set([...uploaded.map(({ id }) => id), ...used])];
}

/**
 * Copies the attachments with their records. The source workspace keeps its own. If this is interrupted, it can be
 * repeated.
 */
export async function copySessionAttachments(
  sourceDirectory: string,
  targetDirectory: string,
  ids: readonly string[],
): Promise<void> {
  if (ids.length === 0) return;
  const wanted = new Set(ids);
  const present = readIndex(targetDirectory);
  const missing = readIndex(sourceDirectory).attachments.filter(
    (record) => wanted.delete(record.id) && !isRecorded(present, record),
  );
  const staging = createStagingFolder(targetDirectory);
  const copied: AttachmentRecord[] = [];
  try {
    for (const record of missing) {
      const file = sourceFile(sourceDirectory, record);
      if (file === undefined) continue;
      await copyInto(targetDirectory, record, file, join(staging, record.id));
      copied.push({ ...record, sourceConversationId: record.sourceConversationId ?? null });
    }
  } finally {
    // This also runs when a copy fails. Files already moved to their destination stay, but no
    // record is added for them.
    await removeWhenFree(staging);
  }
  addRecords(targetDirectory, copied);
}

/** Returns nothing if somebody has removed the file, because then there is nothing to take along. */
function sourceFile(directory: string, record: AttachmentRecord): string | undefined {
  try {
    return resolveReadyAttachment(directory, record);
  } catch (error) {
    if (failureCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Copies the file completely or not at all, and never replaces another file. */
async function copyInto(
  directory: string,
  { relativePath }: AttachmentRecord,
  file: string,
  staged: string,
): Promise<void> {
  const folder = createAttachmentsFolder(directory);
  const destination = resolve(directory, relativePath);
  ensureWithin(folder, destination);
  assertNotSymlink(dirname(destination));
  if (!existsSync(destination)) await copyFile(file, staged);
  // Checked again because another process may have created the file during the copy. An existing
  // file is accepted only if its hash equals the source's.
  if (!existsSync(destination)) {
    mkdirSync(dirname(destination), { recursive: true, mode: 0o700 });
    renameWhenFreeSync(staged, destination);
  } else if (sha256File(destination) !== sha256File(file)) {
    throw new Failure('Attachment target file conflicts with the moved conversation.', { status: 409 });
  }
}

function addRecords(directory: string, records: readonly AttachmentRecord[]): void {
  if (records.length === 0) return;
  const release = acquireAttachmentLease(directory);
  try {
    // The index is read again under the lease, since it may have changed while files were copied.
    // Writing the earlier copy back would lose those changes.
    const index = readIndex(directory);
    const added = records.filter((record) => !isRecorded(index, record));
    writeIndex(directory, { ...index, attachments: [...index.attachments, ...added] });
  } finally {
    release();
  }
}

/**
 * Not a plain test: an id recorded with another hash or path throws, so false means that the id is
 * free.
 */
function isRecorded({ attachments }: AttachmentIndex, { id, sha256, relativePath }: AttachmentRecord): boolean {
  const record = attachments.find((candidate) => candidate.id === id);
  if (record && (record.sha256 !== sha256 || record.relativePath !== relativePath)) {
    throw new Failure('Attachment identity conflicts with the target workspace.', { status: 409 });
  }
  return record !== undefined;
}

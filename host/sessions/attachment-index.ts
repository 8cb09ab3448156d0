import { lstatSync, mkdirSync, realpathSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { conflict, Failure } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { isSamePath, isWithin } from '../../node/path.ts';
import { acquireWriteLease, type WriteLease } from '../../node/write-lease.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';

/**
 * The list of files that users have uploaded into a workspace, and the check that a recorded file is really the one on
 * the disk.
 */

export const ATTACHMENT_ID_RE = /^att_[a-z0-9]{12,32}$/;
const INDEX_VERSION = 1;

export interface AttachmentIndex {
  version: typeof INDEX_VERSION;
  /** In the order in which they were uploaded. */
  attachments: AttachmentRecord[];
}

/** Returns the folder in which each attachment has a folder of its own. */
export function attachmentsFolder(directory: string): string {
  return join(resolve(directory), 'attachments');
}

export function createAttachmentsFolder(directory: string): string {
  const folder = attachmentsFolder(directory);
  assertNotSymlink(folder);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}

/** Protects the index, and also what the workspace's conversations record about their attachments. */
export function acquireAttachmentLease(directory: string): WriteLease {
  return acquireWriteLease(indexFile(directory));
}

export function readIndex(directory: string): AttachmentIndex {
  const index = readJsonObject(indexFile(directory), { version: INDEX_VERSION, attachments: [] });
  if ('messageRefs' in index) {
    throw conflict('workspace_migration_required', 'Attachment associations require workspace migration.');
  }
  if (index.version !== INDEX_VERSION || !Array.isArray(index.attachments)) {
    throw new Failure('Unsupported or corrupt attachment index', { status: 409 });
  }
  return { version: INDEX_VERSION, attachments: index.attachments };
}

export function writeIndex(directory: string, index: AttachmentIndex): void {
  writeJsonAtomic(indexFile(directory), index);
}

function indexFile(directory: string): string {
  assertNotSymlink(join(resolve(directory), '.brelk'));
  return workspaceMetadataPath(directory, '.brelk/attachments.json');
}

/** Returns the real path of the attachment's file after checking that it is in the attachments folder. */
export function resolveReadyAttachment(directory: string, record: AttachmentRecord): string {
  if (!ATTACHMENT_ID_RE.test(record.id) || record.status !== 'ready') {
    throw new Failure('Attachment is not available', { status: 404 });
  }
  const folder = attachmentsFolder(directory);
  const file = resolve(directory, record.relativePath);
  ensureWithin(folder, file);
  const realFolder = realpathSync(folder);
  ensureWithin(realpathSync(directory), realFolder);
  if (lstatSync(file).isSymbolicLink()) throw new Failure('Attachment symlinks are not allowed', { status: 403 });
  ensureWithin(realFolder, realpathSync(dirname(file)));
  const realFile = realpathSync(file);
  ensureWithin(realFolder, realFile);
  if (!statSync(realFile).isFile()) throw new Failure('Attachment is not a file', { status: 404 });
  return realFile;
}

/** Throws unless `target` is strictly inside `root`. */
export function ensureWithin(root: string, target: string): void {
  if (isWithin(root, target) && !isSamePath(root, target)) return;
  throw new Failure('Attachment path escapes the session directory', { status: 403 });
}

export function assertNotSymlink(path: string): void {
  if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw new Failure('Attachment storage symlinks are not allowed', { status: 403 });
  }
}

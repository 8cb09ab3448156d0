import { createHash } from 'node:crypto';
import { closeSync, createReadStream, openSync, readFileSync, readSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { isWithin } from './path.ts';

const BLOCK_BYTES = 64 * 1024;
const ENTRY = /^([0-9a-f]{64})\s+\*?(.+)$/i;

/** Reads through one fixed block, so that memory use doesn't depend on the size of the file. */
export function sha256File(path: string): string {
  const digest = createHash('sha256');
  const block = Buffer.allocUnsafe(BLOCK_BYTES);
  const file = openSync(path, 'r');
  try {
    for (let length = readSync(file, block); length > 0; length = readSync(file, block)) {
      digest.update(block.subarray(0, length));
    }
  } finally {
    closeSync(file);
  }
  return digest.digest('hex');
}

/** Like `sha256File`, but lets other work go on in between. A running host uses this for files of any size. */
export async function hashFile(path: string): Promise<string> {
  const digest = createHash('sha256');
  for await (const block of createReadStream(path, { highWaterMark: BLOCK_BYTES })) digest.update(block);
  return digest.digest('hex');
}

/**
 * Checks every file named in the integrity file (which has the format of `sha256sum`) and returns how many there were.
 * Files that it doesn't name aren't looked at.
 */
export async function verifyChecksumFile(assetRoot: string, integrityFile: string): Promise<number> {
  let count = 0;
  for (const { name, target, digest } of checksumEntries(assetRoot, integrityFile)) {
    if ((await hashFile(target)) !== digest) throw new Error(`Asset integrity mismatch: ${name}`);
    count += 1;
  }
  return count;
}

interface ChecksumEntry {
  /** The name as written in the integrity file. */
  name: string;
  target: string;
  digest: string;
}

/** Yields one entry at a time, so that the first faulty line is always the one reported, whatever is wrong with it. */
function* checksumEntries(assetRoot: string, integrityFile: string): Generator<ChecksumEntry> {
  const root = resolve(assetRoot);
  const list = resolve(integrityFile);
  if (!isWithin(root, list) || !isFile(list)) throw new Error(`Asset integrity file is missing: ${list}`);
  const lines = readFileSync(list, 'utf8')
    .split(/\r?\n/)
    .filter((line) => line.trim() !== '');
  if (lines.length === 0) throw new Error(`Asset integrity file is empty: ${list}`);
  for (const line of lines) {
    const [, digest, name] = ENTRY.exec(line) ?? [];
    if (!digest || !name) throw new Error(`Invalid asset integrity entry: ${line}`);
    const target = resolve(dirname(list), name);
    if (!isWithin(root, target) || !isFile(target)) {
      throw new Error(`Asset integrity target is missing or unsafe: ${name}`);
    }
    yield { name, target, digest: digest.toLowerCase() };
  }
}

export function isFile(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isFile() ?? false;
}

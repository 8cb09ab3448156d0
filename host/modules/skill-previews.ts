/*
 * Reads a bounded part of each skill file and takes a name and a description from it. Paths are
 * checked twice against the real package folder, once as written and once after links are
 * followed. A problem with one file becomes an error entry for that file, so the result has one
 * entry for each path, in the given order.
 */
import { closeSync, fstatSync, openSync, readSync, realpathSync } from 'node:fs';
import { createRequire } from 'node:module';
import { basename, resolve } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import type { SkillFilePreview } from '../../contracts/platform-overview.ts';
import { Failure } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';

/** Returns the beginning of a module's skill files, for people who want to know what the agent will read. */

export const SKILL_PREVIEW_BYTES = 48 * 1024;

/** Used to load a library that isn't needed at the start of the host. */
const require = createRequire(import.meta.url);

/**
 * Matches only at the very start of the text and ends at the first closing line. The inner group
 * is optional, so two "---" lines with nothing between them match too.
 */
const FRONT_MATTER = /^---\r?\n(?:([\s\S]*?)\r?\n)?---(?:\r?\n|$)/;

export function previewSkillFiles(packageRoot: string, entryPaths: readonly string[]): SkillFilePreview[] {
  let root: string;
  try {
    root = realpathSync(packageRoot);
  } catch {
    return entryPaths.map((entryPath) => failed(entryPath, '技能包目录无法读取'));
  }
  return entryPaths.map((entryPath) => {
    const file = resolve(root, entryPath);
    // This check comes before the disk is touched, so a path such as "../secret.md" is refused
    // whether or not the file exists.
    if (!isWithin(root, file)) return failed(entryPath, '技能文件路径无效');
    try {
      return preview(root, entryPath, realpathSync(file));
    } catch {
      return failed(entryPath, '技能文件无法读取');
    }
  });
}

function preview(root: string, entryPath: string, file: string): SkillFilePreview {
  // A link inside the package can still point elsewhere, which shows only in the real path. The
  // caller turns the error into an entry for an unreadable file.
  if (!isWithin(root, file)) throw new Failure('A link leads out of the package');
  const { content, truncated } = readBeginning(file);
  const description = descriptionOf(content);
  // Front matter is removed first, because a YAML comment looks like a heading. Without a heading,
  // the file name is used.
  const [, heading] = /^#\s+(\S.*)$/m.exec(content.replace(FRONT_MATTER, '')) ?? [];
  return {
    entryPath,
    name: heading?.trim() ?? basename(file),
    ...(description !== undefined && { description }),
    content,
    truncated,
  };
}

function readBeginning(file: string): { content: string; truncated: boolean } {
  const handle = openSync(file, 'r');
  try {
    const { size } = fstatSync(handle);
    // A file of 60,000 bytes gives a buffer of 49,152 and counts as truncated. The cut is by
    // bytes, so a character of several bytes at the end may be decoded as a replacement character.
    const beginning = Buffer.alloc(Math.min(size, SKILL_PREVIEW_BYTES));
    const length = readSync(handle, beginning);
    return { content: beginning.toString('utf8', 0, length), truncated: size > SKILL_PREVIEW_BYTES };
  } finally {
    closeSync(handle);
  }
}

function descriptionOf(content: string): string | undefined {
  try {
    const [, frontMatter = ''] = FRONT_MATTER.exec(content) ?? [];
    const { parse } = require('yaml') as typeof import('yaml');
    const { description } = asRecord(parse(frontMatter)) ?? {};
    // YAML may give a number or a list here, and "description: 5" counts as no description.
    return typeof description === 'string' ? description.trim() : undefined;
  } catch {
    // Invalid YAML costs only the description, and the content is still shown.
    return undefined;
  }
}

function failed(entryPath: string, error: string): SkillFilePreview {
  return { entryPath, name: basename(entryPath), error };
}

import { readFileSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { parse } from 'yaml';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import { messageOf } from '../node/failure.ts';

export interface Skill {
  name: string;
  description: string;
  path: string;
}

/** Reads what each skill file says about itself. Files that can't be read are reported and left out. */
export function readSkills(paths: readonly string[]): Skill[] {
  return paths.flatMap((path) => {
    try {
      const frontMatter = /^---\r?\n([\s\S]*?)\r?\n---/.exec(readFileSync(path, 'utf8'))?.[1] ?? '';
      const members = membersOf(frontMatter);
      return {
        name: textOf(members?.name) || basename(dirname(path)),
        description: textOf(members?.description),
        path,
      };
    } catch (error) {
      console.error(`Skill not loaded: ${path}: ${messageOf(error)}`);
      return [];
    }
  });
}

/** A colon in a text without quotes makes the YAML invalid, and authors overlook that. */
function membersOf(frontMatter: string): JsonRecord | undefined {
  try {
    return asRecord(parse(frontMatter));
  } catch {
    return Object.fromEntries([...frontMatter.matchAll(/^(\w+): *(.*)$/gm)].map(([, name, text]) => [name, text]));
  }
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

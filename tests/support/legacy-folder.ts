import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { frozenPlan } from './workspaces.ts';

/**
 * Task folders as earlier versions left them: one set of private records for all conversations of a folder.
 *
 *     const directory = writeLegacyFolder({ tasks, sessions }, 'Junction', [[asked('Count them', 5)]]);
 */

export const upload = {
  id: 'att_0123456789ab',
  relativePath: 'attachments/a.csv',
  sha256: 'a'.repeat(64),
  name: 'a.csv',
};

/** Returns a row of a history. */
export function asked(text: string, timestamp: number, others: object = {}): object {
  return { type: 'message', id: randomUUID(), message: { role: 'user', content: text, timestamp, ...others } };
}

/** Returns the folder. Every list of rows becomes a history of its own. */
export function writeLegacyFolder(
  { tasks, sessions }: { tasks: string; sessions: string },
  name: string,
  histories: readonly object[][],
): string {
  const directory = join(tasks, name);
  writeFile(join(directory, '.brelk/workspace-owner.json'), { version: 1, workspace: directory, parent: tasks });
  writeFile(join(directory, '.brelk/resolved-session-plan.json'), frozenPlan(directory));
  writeFile(join(directory, '.brelk/attachments.json'), {
    version: 1,
    attachments: [upload],
    messageRefs: [{ text: 'Count them', timestamp: 5, attachmentIds: [upload.id] }],
  });
  for (const [index, rows] of histories.entries()) {
    const header = { type: 'session', id: `h${index}`, cwd: directory, timestamp: '2026-01-02T03:04:05.000Z' };
    const lines = [header, ...rows].map((row) => `${JSON.stringify(row)}\n`);
    writeFile(join(sessions, `${name}-${index}.jsonl`), lines.join(''));
  }
  return directory;
}

/** Creates missing folders, and writes everything except texts as JSON. */
export function writeFile(file: string, content: unknown): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content));
}

/*
 * Checks what `History` leaves on the disk by reading the file back. The path is set anew before
 * each test. The first test creates the file in this process, while the second appends in a child
 * program, because its file size limit holds for a whole process.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { startSourceProgram } from '../tests/support/source-program.ts';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { History } from './history.ts';

let folder: string;
let file: string;
beforeEach(() => {
  folder = temporaryFolder();
  file = join(folder, 'history.jsonl');
});

/**
 * The text after the last line break is dropped, which is empty when the last row is complete.
 */
const rows = () =>
  readFileSync(file, 'utf8')
    .split('\n')
    .slice(0, -1)
    .map((line) => JSON.parse(line));

it("begins with the first user message, complete, and never replaces somebody else's file", () => {
  const history = new History(file, folder);
  history.append('custom', { customType: 'early' });
  expect(existsSync(file)).toBe(false);
  history.append('message', { message: { role: 'user', content: 'Hello', timestamp: 1 } });
  expect(rows().map(({ type }) => type)).toEqual(['session', 'custom', 'message']);
  expect(readdirSync(folder)).toEqual(['history.jsonl']);

  // The constructor must run before the file exists, or it would open the file instead of planning
  // to create it.
  const late = new History(join(folder, 'other.jsonl'), folder);
  writeFileSync(join(folder, 'other.jsonl'), 'mine');
  expect(() => late.append('message', { message: { role: 'user', content: 'Hello', timestamp: 1 } })).toThrow('EEXIST');
  expect(readFileSync(join(folder, 'other.jsonl'), 'utf8')).toBe('mine');
});

it('removes a row that a full disk has cut short, and goes on when there is room again', async () => {
  // With XFSZ ignored, the oversized write fails with an error code instead of the signal ending
  // the program.
  const program = startSourceProgram(
    `const { History } = await load('agent-runtime/history.ts');
     const history = new History(process.argv.at(-1), '/');
     history.append('message', { message: { role: 'user', content: 'Hello', timestamp: 1 } });
     try {
       history.append('custom', { data: 'x'.repeat(100_000) });
     } catch (error) {
       say(error.code);
     }
     history.append('custom', { data: 'small' });
     say('done');`,
    // Like a full disk, a limit on the size of files makes a write fail in the middle.
    { args: [file], shell: "trap '' XFSZ; ulimit -f 16" },
  );
  expect([await program.heard(), await program.heard()]).toEqual(['EFBIG', 'done']);
  // The session and message rows have no `data`. A remnant of the cut row would have run into the
  // next one and made `JSON.parse` throw.
  expect(rows().map(({ data }) => data)).toEqual([undefined, undefined, 'small']);
  // The failed row never became an entry, so the next one continues from the message.
  expect(rows()[2].parentId).toBe(rows()[1].id);
});

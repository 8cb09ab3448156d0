/*
 * Checks with real files in a temporary folder that a write of JSON takes effect as a whole or not
 * at all, and that the bytes before it survive in a `.bak` file. Writers that get killed or may
 * not write a byte run as programs of their own, so that the test itself goes on. The last test is
 * about changes that read, wait and then write, which `mutateJson` has to put in a row.
 */
import { chmodSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeEach, describe, expect, test } from 'vitest';
import { startSourceProgram } from '../tests/support/source-program.ts';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { mutateJson, readJsonObject, writeJsonAtomic } from './json-storage.ts';
import { acquireWriteLease } from './write-lease.ts';

const STORAGE = `const storage = await load('node/json-storage.ts'); const [, path] = process.argv;`;

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

describe('a file', () => {
  test('is whole after its writer was killed at any moment, and its backup holds the version before', async () => {
    const killWriters = async (file: string) => {
      for (let round = 0; round < 3; round += 1) {
        // The long padding stretches each write, so that a kill is more likely to hit the middle
        // of one. From an empty folder, the first word comes after version 3, when a backup
        // already exists.
        const writer = startSourceProgram(
          `${STORAGE} const padding = 'x'.repeat(300_000); let version = storage.readJsonObject(path).version ?? 0;
          for (;;) { version += 1; storage.writeJsonAtomic(path, { version, padding }); if (version % 3 === 0) say(version); }`,
          { args: [file] },
        );
        await writer.heard();
        await delay(Math.random() * 10);
        await writer.kill();
        const version = Number(readJsonObject(file).version);
        // After a finished write, version 7 has 6 as its backup. If the kill comes when the backup
        // is renewed but the file isn't yet replaced, both hold 7.
        expect([version, version - 1]).toContain(readJsonObject(`${file}.bak`).version);
      }
    };
    await Promise.all(['a', 'b', 'c', 'd', 'e', 'f'].map((name) => killWriters(join(folder, name))));
  });

  test('keeps its previous bytes in the backup, even those that a person typed', () => {
    const file = join(folder, 'new', 'settings.json');
    writeJsonAtomic(file, { a: [1] });
    expect(readFileSync(file, 'utf8')).toBe('{\n  "a": [\n    1\n  ]\n}\n');
    // A first write has nothing to keep, so it leaves no backup.
    expect(readdirSync(join(folder, 'new'))).toEqual(['settings.json']);
    writeJsonAtomic(file, { b: 2 }, 'compact');
    expect(readFileSync(file, 'utf8')).toBe('{"b":2}');
    expect(readFileSync(`${file}.bak`, 'utf8')).toBe('{\n  "a": [\n    1\n  ]\n}\n');

    // This is how the Windows editor may save it.
    writeFileSync(file, '\ufeff{ "typed":true }');
    chmodSync(file, 0o644);
    // The byte order mark isn't JSON, yet this write must accept the file and keep the mark in the
    // backup.
    writeJsonAtomic(file, { c: 3 });
    // This changes the existing file instead of replacing it, so a backup that shared its data
    // would change, too.
    writeFileSync(file, '{ "typed": "in place" }');
    expect(readFileSync(`${file}.bak`, 'utf8')).toBe('\ufeff{ "typed":true }');
    expect(readdirSync(join(folder, 'new')).sort()).toEqual(['settings.json', 'settings.json.bak']);
  });

  test.each(['[]', 'null', '3', '{"a":', ''])('that holds %j is refused and left as it is', (content) => {
    const file = join(folder, 'settings.json');
    writeFileSync(file, content);
    const damage = expect.objectContaining({ code: 'metadata_corrupt', status: 409 });
    expect(() => readJsonObject(file)).toThrow(damage);
    // A write looks at the present content as well. Otherwise it would replace what a person might
    // still repair.
    expect(() => writeJsonAtomic(file, {})).toThrow(damage);
    expect(readFileSync(file, 'utf8')).toBe(content);
    expect(readdirSync(folder)).toEqual(['settings.json']);
  });

  test('of a workspace that was moved away leaves its place free', () => {
    // Not even `project` exists. The missing folder `new` was created above, but here that would
    // put a nearly empty workspace in the old place.
    const file = join(folder, 'project', '.brelk', 'conversations', 'record.json');
    const missing = expect.objectContaining({ code: 'workspace_missing' });
    expect(() => writeJsonAtomic(file, {})).toThrow(missing);
    expect(() => acquireWriteLease(file)).toThrow(missing);
    expect(readdirSync(folder)).toEqual([]);
  });

  test('stays as it was on a full disk, with no trace of the attempt or its lease', async () => {
    const file = join(folder, 'state.json');
    writeJsonAtomic(file, { version: 1 });
    // With this limit a file can still be created, but its first byte fails. So an empty leftover
    // is what could remain.
    const writer = startSourceProgram(
      `${STORAGE} const leases = await load('node/write-lease.ts');
      const codeOf = (step) => { try { step(); return 'done'; } catch (error) { return error.code; } };
      say([codeOf(() => storage.writeJsonAtomic(path, { version: 2 })), codeOf(() => leases.acquireWriteLease(path))]);`,
      { args: [file], shell: 'ulimit -f 0' },
    );
    expect(await writer.heard()).toEqual(['EFBIG', 'EFBIG']);
    expect(readJsonObject(file)).toEqual({ version: 1 });
    // The backup comes from the failed attempt, because the first write makes none.
    expect(readdirSync(folder).sort()).toEqual(['state.json', 'state.json.bak']);
  });
});

test('changes of one file run one after the other, even after a failed one', async () => {
  const file = join(folder, 'count.json');
  const increase = async () => {
    const count = Number(readJsonObject(file).count ?? 0);
    // The pause lets others in between reading and writing. Without a queue, all three would read
    // 0 and the count would end at 1.
    await delay(1);
    writeJsonAtomic(file, { count: count + 1 });
  };
  const failing = mutateJson(file, () => Promise.reject(new Error('no')));
  const others = [1, 2, 3].map(() => mutateJson(file, increase));
  await expect(failing).rejects.toThrow('no');
  await Promise.all(others);
  expect(readJsonObject(file)).toEqual({ count: 3 });
});

import { randomUUID } from 'node:crypto';
import { chmodSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { beforeEach, describe, expect, test } from 'vitest';
import { startSourceProgram } from '../tests/support/source-program.ts';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { acquireWriteLease, assertHostWriter, mutateJson, readJsonObject, writeJsonAtomic } from './json-storage.ts';

const STORAGE = `const storage = await load('node/json-storage.ts'); const [, path] = process.argv;`;

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

describe('a file', () => {
  test('is whole after its writer was killed at any moment, and its backup holds the version before', async () => {
    const killWriters = async (file: string) => {
      for (let round = 0; round < 3; round += 1) {
        const writer = startSourceProgram(
          `${STORAGE} const padding = 'x'.repeat(300_000); let version = storage.readJsonObject(path).version ?? 0;
          for (;;) { version += 1; storage.writeJsonAtomic(path, { version, padding }); if (version % 3 === 0) say(version); }`,
          { args: [file] },
        );
        await writer.heard();
        await delay(Math.random() * 10);
        await writer.kill();
        const version = Number(readJsonObject(file).version);
        expect([version, version - 1]).toContain(readJsonObject(`${file}.bak`).version);
      }
    };
    await Promise.all(['a', 'b', 'c', 'd', 'e', 'f'].map((name) => killWriters(join(folder, name))));
  });

  test('keeps its previous bytes in the backup, even those that a person typed', () => {
    const file = join(folder, 'new', 'settings.json');
    writeJsonAtomic(file, { a: [1] });
    expect(readFileSync(file, 'utf8')).toBe('{\n  "a": [\n    1\n  ]\n}\n');
    expect(readdirSync(join(folder, 'new'))).toEqual(['settings.json']);
    writeJsonAtomic(file, { b: 2 }, 'compact');
    expect(readFileSync(file, 'utf8')).toBe('{"b":2}');
    expect(readFileSync(`${file}.bak`, 'utf8')).toBe('{\n  "a": [\n    1\n  ]\n}\n');

    // This is how the Windows editor may save it.
    writeFileSync(file, '\ufeff{ "typed":true }');
    chmodSync(file, 0o644);
    writeJsonAtomic(file, { c: 3 });
    writeFileSync(file, '{ "typed": "in place" }');
    expect(readFileSync(`${file}.bak`, 'utf8')).toBe('\ufeff{ "typed":true }');
    expect(readdirSync(join(folder, 'new')).sort()).toEqual(['settings.json', 'settings.json.bak']);
  });

  test.each(['[]', 'null', '3', '{"a":', ''])('that holds %j is refused and left as it is', (content) => {
    const file = join(folder, 'settings.json');
    writeFileSync(file, content);
    const damage = expect.objectContaining({ code: 'metadata_corrupt', status: 409 });
    expect(() => readJsonObject(file)).toThrow(damage);
    expect(() => writeJsonAtomic(file, {})).toThrow(damage);
    expect(readFileSync(file, 'utf8')).toBe(content);
    expect(readdirSync(folder)).toEqual(['settings.json']);
  });

  test('of a workspace that was moved away leaves its place free', () => {
    const file = join(folder, 'project', '.brelk', 'conversations', 'record.json');
    const missing = expect.objectContaining({ code: 'workspace_missing' });
    expect(() => writeJsonAtomic(file, {})).toThrow(missing);
    expect(() => acquireWriteLease(file)).toThrow(missing);
    expect(readdirSync(folder)).toEqual([]);
  });

  test('stays as it was on a full disk, with no trace of the attempt or its lease', async () => {
    const file = join(folder, 'state.json');
    writeJsonAtomic(file, { version: 1 });
    const writer = startSourceProgram(
      `${STORAGE} const codeOf = (step) => { try { step(); return 'done'; } catch (error) { return error.code; } };
      say([codeOf(() => storage.writeJsonAtomic(path, { version: 2 })), codeOf(() => storage.acquireWriteLease(path))]);`,
      { args: [file], shell: 'ulimit -f 0' },
    );
    expect(await writer.heard()).toEqual(['EFBIG', 'EFBIG']);
    expect(readJsonObject(file)).toEqual({ version: 1 });
    expect(readdirSync(folder).sort()).toEqual(['state.json', 'state.json.bak']);
  });
});

describe('a lease', () => {
  const busy = expect.objectContaining({ code: 'writer_busy', status: 409 });

  test('has one holder among all processes and is taken over once that one is gone', async () => {
    const target = join(folder, 'host');
    const holder = startSourceProgram(
      `${STORAGE} storage.acquireWriteLease(path); say('held'); setInterval(() => {}, 1000);`,
      { args: [target] },
    );
    await holder.heard();
    expect(() => acquireWriteLease(target)).toThrow(busy);
    expect(() => assertHostWriter(folder)).toThrow(busy);
    await expect(mutateJson(join(folder, 'settings.json'), () => 'written')).rejects.toEqual(busy);
    await holder.kill();

    const release = acquireWriteLease(target);
    release.assertOwned();
    assertHostWriter(folder);
    expect(() => acquireWriteLease(target)).toThrow(busy);
    release();
    expect(() => release.assertOwned()).toThrow(busy);
    const next = acquireWriteLease(target);
    release();
    next.assertOwned();
    next();
    expect(readdirSync(folder)).toEqual([]);
  });

  const nonce = randomUUID();
  const ownerOf = (pid: number, members: object = {}) => JSON.stringify({ pid, nonce, ...members });
  const anotherBoot = { bootId: 'the boot before' };
  const hourAgo = new Date(Date.now() - 3_600_000);
  const inAnHour = new Date(Date.now() + 3_600_000);
  const named = `owner.${nonce}.json`;

  test.each<{ lock: string; files: Record<string, string>; time?: Date; isTaken: boolean }>([
    { lock: 'of a live process', files: { [named]: ownerOf(process.ppid) }, isTaken: false },
    {
      lock: 'of another boot',
      files: { [named]: ownerOf(process.ppid, anotherBoot) },
      isTaken: process.platform !== 'win32',
    },
    { lock: 'of an earlier process with our id', files: { [named]: ownerOf(process.pid) }, isTaken: true },
    { lock: 'under the older name', files: { 'owner.json': ownerOf(process.pid) }, isTaken: true },
    { lock: 'under the older name, alive', files: { 'owner.json': ownerOf(process.ppid) }, isTaken: false },
    { lock: 'just being made', files: {}, isTaken: false },
    { lock: 'never finished', files: {}, time: hourAgo, isTaken: true },
    { lock: 'never finished before the clock was set back', files: {}, time: inAnHour, isTaken: true },
    { lock: 'with an owner written in part', files: { [named]: ownerOf(1).slice(0, 9) }, time: hourAgo, isTaken: true },
    { lock: 'with an owner never written', files: { [named]: '' }, time: hourAgo, isTaken: true },
    {
      lock: 'with two owners',
      files: { [named]: ownerOf(process.pid), 'owner.json': '' },
      time: hourAgo,
      isTaken: false,
    },
    {
      lock: 'with another name',
      files: { [`owner.${randomUUID()}.json`]: ownerOf(process.pid) },
      time: hourAgo,
      isTaken: false,
    },
    { lock: 'without a process id', files: { [named]: ownerOf(0) }, time: hourAgo, isTaken: false },
  ])('finds the lock $lock: taken over $isTaken', ({ files, time, isTaken }) => {
    const target = join(folder, 'index.json');
    const lock = `${target}.orbanquel-lock`;
    mkdirSync(lock);
    for (const [name, content] of Object.entries(files)) {
      writeFileSync(join(lock, name), content);
      if (time) utimesSync(join(lock, name), time, time);
    }
    if (time) utimesSync(lock, time, time);
    if (isTaken) {
      acquireWriteLease(target)();
      expect(readdirSync(folder)).toEqual([]);
    } else {
      expect(() => acquireWriteLease(target)).toThrow(busy);
      expect(readdirSync(lock).sort()).toEqual(Object.keys(files).sort());
    }
  });
});

test('changes of one file run one after the other, even after a failed one', async () => {
  const file = join(folder, 'count.json');
  const increase = async () => {
    const count = Number(readJsonObject(file).count ?? 0);
    await delay(1);
    writeJsonAtomic(file, { count: count + 1 });
  };
  const failing = mutateJson(file, () => Promise.reject(new Error('no')));
  const others = [1, 2, 3].map(() => mutateJson(file, increase));
  await expect(failing).rejects.toThrow('no');
  await Promise.all(others);
  expect(readJsonObject(file)).toEqual({ count: 3 });
});

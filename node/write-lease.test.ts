/*
 * Tests leases with real locks on disk. Child processes play a holder that is killed and one that
 * was asleep. Other tests write a lock by hand, as some holder might have left it, and then see
 * whether `acquireWriteLease` takes it over or refuses it with `writer_busy`. Each test gets its
 * own folder, so an empty folder at the end shows that neither a lock nor a prepared one was left
 * behind.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { startSourceProgram } from '../tests/support/source-program.ts';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { mutateJson } from './json-storage.ts';
import { ownProcess } from './lease-owner.ts';
import { acquireWriteLease, assertHostWriter } from './write-lease.ts';

const STORAGE = `const storage = await load('node/write-lease.ts'); const [, path] = process.argv;`;

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

describe('a lease', () => {
  const busy = expect.objectContaining({ code: 'writer_busy', status: 409 });

  test('has one holder among all processes and is taken over once that one is gone', async () => {
    const target = join(folder, 'host');
    // The child never releases its lease, so the lock is still there after the kill and has to be
    // reclaimed.
    const holder = startSourceProgram(
      `${STORAGE} storage.acquireWriteLease(path); say('held'); setInterval(() => {}, 1000);`,
      { args: [target] },
    );
    // Without this wait, the test could be faster than the child and get the lease itself.
    await holder.heard();
    expect(() => acquireWriteLease(target)).toThrow(busy);
    // Looks at the same lock, since `host.orbanquel-lock` in this folder is the one that `target`
    // leads to. The next line shows that a change to another file in the folder is refused too.
    expect(() => assertHostWriter(folder)).toThrow(busy);
    await expect(mutateJson(join(folder, 'settings.json'), () => 'written')).rejects.toEqual(busy);
    await holder.kill();

    const release = acquireWriteLease(target);
    release.assertOwned();
    assertHostWriter(folder);
    // The same process is refused as well, because the nonce in the lock is among those it still
    // holds.
    expect(() => acquireWriteLease(target)).toThrow(busy);
    release();
    expect(() => release.assertOwned()).toThrow(busy);
    const next = acquireWriteLease(target);
    // The nonce of this lease has already left the held leases, so a second release does nothing
    // and the lock of `next` stays.
    release();
    next.assertOwned();
    next();
    expect(readdirSync(folder)).toEqual([]);
  });

  test.each(['when it looks for its lease', 'once its drive is back'])(
    'that was taken over during sleep keeps its holder from writing %s',
    async (moment) => {
      // The child replaces `setInterval` before it loads the module, so it can call `giveSigns`
      // itself. Moving the clock by 60 s exceeds the 15 s after which `assertNotReplaced` looks at
      // the disk, and deleting the lock stands for the takeover. In the drive case, a write is
      // tried while the folder is away. The file can't be found then, so `checkedAt` stays old and
      // the next write looks again. `wakeUp` isn't awaited, so the last write depends on its own
      // look at the disk.
      const program = startSourceProgram(
        `const { renameSync, rmSync } = await import('node:fs');
        const [, agent, moment] = process.argv;
        const { now } = Date;
        let wakeUp;
        globalThis.setInterval = (giveSigns) => { wakeUp = giveSigns; return { unref() {} }; };
        const { acquireWriteLease, assertNotReplaced } = await load('node/write-lease.ts');
        acquireWriteLease(agent + '/host', () => {});
        const write = () => {
          try { assertNotReplaced(); return 'written'; } catch ({ code }) { return code; }
        };
        Date.now = () => now() + 60_000;
        rmSync(agent + '/host.orbanquel-lock', { recursive: true });
        if (moment.includes('drive')) { renameSync(agent, agent + '.away'); write(); }
        wakeUp();
        if (moment.includes('drive')) renameSync(agent + '.away', agent);
        say(write());`,
        { args: [join(folder, 'agent'), moment] },
      );
      expect(await program.heard()).toBe('writer_busy');
    },
  );

  const nonce = randomUUID();
  const here = ownProcess();
  // `pid` and `nonce` come last so that they replace those in `members`, such as the `pid` that
  // `here` brings along.
  const ownerOf = (pid: number, members: object = {}) => JSON.stringify({ ...members, pid, nonce });
  const anotherBoot = { bootId: 'the boot before' };
  // This time and the next are both further from now than `UNFINISHED_LOCK_MS`, which is 10 s, so
  // a file with either of them counts as settled.
  const hourAgo = new Date(Date.now() - 3_600_000);
  const inAnHour = new Date(Date.now() + 3_600_000);
  // The name and the content carry the same nonce. The case with another name breaks this rule and
  // is refused, however old the lock is.
  const named = `owner.${nonce}.json`;

  // `process.ppid` stands for another process that is alive. `process.pid` stands for one that is
  // gone: the id is ours, but we don't hold the nonce. An owner written in part is `{"pid":1,`,
  // which isn't JSON and is cleared once it has settled. The one without a process id is complete
  // JSON, so it's kept even after an hour.
  test.each<{ lock: string; files: Record<string, string>; time?: Date; isTaken: boolean }>([
    { lock: 'of a live process', files: { [named]: ownerOf(process.ppid) }, isTaken: false },
    {
      lock: 'of another boot',
      files: { [named]: ownerOf(process.ppid, anotherBoot) },
      isTaken: process.platform !== 'win32',
    },
    ...(process.platform === 'linux'
      ? [
          { lock: 'whose id now belongs to a thread', files: { [named]: ownerOf(ownThread()) }, isTaken: true },
          {
            lock: 'whose id now belongs to a later process',
            files: { [named]: ownerOf(1, { ...here, start: '1' }) },
            isTaken: true,
          },
          {
            lock: 'of an earlier version, as before',
            files: { [named]: ownerOf(process.ppid, { startedAt: 1 }) },
            isTaken: true,
          },
          {
            lock: 'copied from a running host',
            files: { [named]: ownerOf(process.ppid, { ...here, folder: 1 }) },
            isTaken: true,
          },
        ]
      : []),
    { lock: 'of an earlier process with our id', files: { [named]: ownerOf(process.pid) }, isTaken: true },
    { lock: 'under the older name', files: { 'owner.json': ownerOf(process.pid) }, isTaken: true },
    { lock: 'under the older name, alive', files: { 'owner.json': ownerOf(process.ppid) }, isTaken: false },
    {
      lock: 'with what a file manager has left in it',
      files: { [named]: ownerOf(process.pid), [`._${named}`]: '', '.DS_Store': '' },
      isTaken: true,
    },
    { lock: 'that was just being given back', files: {}, isTaken: true },
    { lock: 'with an owner just being written', files: { [named]: '' }, isTaken: false },
    { lock: 'never finished before the clock was set back', files: { [named]: '' }, time: inAnHour, isTaken: true },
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
    // Comes after the files, because creating them renews the time of the folder.
    if (time) utimesSync(lock, time, time);
    if (isTaken) {
      // Takes the lease and releases it at once. The folder is empty afterwards only if everything
      // from the old lock went as well.
      acquireWriteLease(target)();
      expect(readdirSync(folder)).toEqual([]);
    } else {
      expect(() => acquireWriteLease(target)).toThrow(busy);
      // A refused attempt must leave the lock as it was, with the same files under the same names.
      expect(readdirSync(lock).sort()).toEqual(Object.keys(files).sort());
    }
  });

  test('held by an earlier version is refused with the id of its holder', () => {
    const lock = join(folder, 'host.orbanquel-lock');
    mkdirSync(lock);
    writeFileSync(join(lock, named), ownerOf(process.ppid));
    // Both ways of being refused must name the holder, so that the caller can tell the user which
    // process it is.
    for (const attempt of [() => acquireWriteLease(join(folder, 'host')), () => assertHostWriter(folder)]) {
      expect(attempt).toThrow(expect.objectContaining({ holder: { pid: process.ppid, isElsewhere: false } }));
    }
  });

  test('elsewhere is taken over after half a minute without a sign, and then all others of the same holder', () => {
    // Only `performance` is faked, because the silence is measured with it. `Date` and the times
    // of files remain real.
    vi.useFakeTimers({ toFake: ['performance'] });
    // Each lock has its own nonce, but all of them share the life `a`, which marks them as locks
    // of one holder. The foreign `machineId` means that its process can't be seen from here.
    const leaveLock = (name: string) => {
      const nonce = randomUUID();
      const lock = join(folder, `${name}.orbanquel-lock`);
      const file = join(lock, `owner.${nonce}.json`);
      mkdirSync(lock);
      writeFileSync(
        file,
        JSON.stringify({ ...here, machine: 'lab-3', machineId: 'another', bootId: '1', nonce, life: 'a' }),
      );
      return file;
    };
    const sign = leaveLock('host');
    const isRefused = () => expect(() => acquireWriteLease(join(folder, 'host'))).toThrow(/on lab-3/);
    // The first attempt only notes the sign and starts the count at 0 s.
    isRefused();
    vi.advanceTimersByTime(29_000);
    // A new time on the owner file is a sign of life, so the next attempt, at 29 s, starts the
    // count again. The 5 s ahead make sure that the time differs from the one the file got when it
    // was written.
    utimesSync(sign, new Date(), new Date(Date.now() + 5_000));
    isRefused();
    vi.advanceTimersByTime(29_000);
    // At 58 s the silence has lasted 29 s, just short of the 30 s needed. Two seconds later it has
    // lasted 31 s, and the lock is taken over.
    isRefused();
    vi.advanceTimersByTime(2_000);
    acquireWriteLease(join(folder, 'host'))();
    leaveLock('settings.json');
    // Succeeds at the first attempt, without any waiting, because the takeover above recorded the
    // life `a` as ended.
    acquireWriteLease(join(folder, 'settings.json'))();
    vi.useRealTimers();
  });
});

/** Returns the id of a thread of this process. */
function ownThread(): number {
  // Linux lists the threads of a process here, and the main one has the id of the process itself.
  // Any other entry is an id that is in use but belongs to no process.
  return Number(readdirSync('/proc/self/task').find((id) => Number(id) !== process.pid));
}

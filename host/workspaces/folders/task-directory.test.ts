/*
 * Checks on a real disk how task directories are named, how their origin is proved, how they are
 * removed and how mounts are noticed. Folders and their records are made under a shared root that
 * is set before each test, and the answer or refusal of the origin check becomes a boolean. The
 * test of origin writes to the same folder several times, so the order of its steps matters.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts';
import { pathInside } from '../../util/path-bytes.ts';
import { assertNothingMounted } from './mounted-folders.ts';
import { provenTaskDirectory, removeTaskDirectory, safeDirectoryName, taskDirectoryPrefix } from './task-directory.ts';

let root: string;

beforeEach(() => {
  root = temporaryFolder();
  mkdirSync(join(root, 'sessions'));
});

// With 78 characters of three bytes, a name takes 234 bytes. The stamp and its hyphen add 16 and
// "-999" adds 4, which makes 254, while a 79th character would make 257. The emoji counts as two
// UTF-16 units, so it would end at 81 and is dropped whole.
test.each([
  [' 早高峰 / 分析 ', '早高峰---分析'],
  ['a: b  c', 'a--b-c'],
  ['..', 'untitled'],
  ['Counts of …', 'Counts-of'],
  ['   ', 'untitled'],
  ['a'.repeat(81), 'a'.repeat(80)],
  // A disk allows names of 255 bytes, and "-999" may be added if the name is taken.
  ['路'.repeat(80), '路'.repeat(78)],
  [`${'a'.repeat(79)}😀`, 'a'.repeat(79)],
])('a workspace called %j lies in a folder named %j', (name, expected) => {
  expect(safeDirectoryName(name)).toBe(expected);
  expect(taskDirectoryPrefix(name)).toMatch(/^\d{8}-\d{6}-/);
});

/**
 * A second call for the same name overwrites that record but leaves records under other file
 * names.
 */
function makeDirectory(name: string, record?: object, file = 'workspace-owner.json'): string {
  const directory = join(root, 'tasks', name);
  mkdirSync(join(directory, '.brelk'), { recursive: true });
  if (record) writeFileSync(join(directory, '.brelk', file), JSON.stringify(record));
  return directory;
}

function proved(directory: string, sessionsDirectory = join(root, 'sessions')): boolean {
  const surroundings = { sessionsDirectory, taskParents: ['', join(root, 'tasks')] };
  try {
    return provenTaskDirectory(directory, surroundings) === directory;
  } catch (error) {
    // Only a refusal counts as false. Another error, such as one from unreadable JSON, fails the
    // test.
    expect(error).toMatchObject({ status: 409 });
    return false;
  }
}

test('only a directory that the application created is removed', () => {
  const name = '20260816-080000-a';
  const directory = join(root, 'tasks', name);
  const owner = { version: 1, workspace: directory, parent: dirname(directory) };
  const plan = { schemaVersion: 3, platform: { name: 'Orbanquel Agent' }, workspace: directory };
  makeDirectory(name, owner);
  expect(proved(directory)).toBe(true);
  expect(proved(directory, join(directory, 'sessions'))).toBe(false);
  // Each change breaks one condition of the marker. With root as parent, the relative path is
  // tasks/20260816-080000-a, which differs from the folder's own name.
  for (const change of [{ directoryOwnership: 'external' }, { parent: root }, { workspace: root }, { version: 2 }]) {
    makeDirectory(name, { ...owner, ...change });
    expect(proved(directory), JSON.stringify(change)).toBe(false);
  }
  expect(proved(makeDirectory('20260816-080000-moved', owner))).toBe(false);
  expect(proved(makeDirectory('20260816-080000-'))).toBe(false);
  expect(proved(makeDirectory('project', { ...owner, workspace: join(root, 'tasks', 'project') }))).toBe(false);
  // The link itself is examined, not its target, so it doesn't count as a directory.
  symlinkSync(directory, join(root, 'tasks', '20260816-080001'));
  expect(proved(join(root, 'tasks', '20260816-080001'))).toBe(false);

  const earlier = '20200816-080000';
  const earlierPlan = { ...plan, workspace: join(root, 'tasks', earlier) };
  expect(proved(makeDirectory(earlier))).toBe(false);
  // There is no owner marker here, so the plan decides, together with the place under a task
  // parent.
  expect(proved(makeDirectory(earlier, earlierPlan, 'resolved-session-plan.json'))).toBe(true);
  expect(proved(join(root, 'absent'))).toBe(false);
});

test('a directory is removed with everything in it, except what its links lead to', async () => {
  const directory = makeDirectory('20260816-080000', {});
  mkdirSync(join(root, 'kept'));
  writeFileSync(join(root, 'kept', 'file'), '');
  symlinkSync(join(root, 'kept'), join(directory, 'link'));
  mkdirSync(join(directory, 'a', 'b'), { recursive: true });
  if (process.platform === 'linux') {
    // "Counts" in the encoding of a Chinese Windows.
    const folder = pathInside(directory, Buffer.from('bcc6cafd', 'hex'));
    // These bytes aren't valid UTF-8. Decoded to a string and back, the name would no longer
    // match, so removal must pass names on as bytes.
    mkdirSync(folder);
    writeFileSync(pathInside(folder, Buffer.from('bcc6', 'hex')), '');
  }
  await removeTaskDirectory(directory);
  expect([existsSync(directory), existsSync(join(root, 'kept', 'file'))]).toEqual([false, true]);
});

test.runIf(process.platform === 'linux')('a directory with something mounted in it is recognised', async () => {
  await expect(assertNothingMounted('/proc')).rejects.toThrow('mounted here: /proc');
  await assertNothingMounted(root);
});

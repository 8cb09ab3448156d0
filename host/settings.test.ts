/*
 * Checks how settings are put together from flags, environment variables, the settings file and
 * defaults, how a single one is saved, and which listening addresses are refused. The tables go
 * through `read`, which turns a short description of the sources into a fresh agent folder and the
 * resulting settings. The refusal cases pass those settings on to the host check, so they depend
 * on the parsing as well.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { parseArgs, readBrelkSettings, validateHostAccess, writeBrelkSetting } from './settings.ts';

const root = temporaryFolder();
let directories = 0;

interface Sources {
  flags?: string;
  environment?: NodeJS.ProcessEnv;
  /**
   * The value of the `brelk` section. If it is undefined, no file is written at all, whereas null
   * is written and makes an invalid section.
   */
  stored?: unknown;
  isDesktop?: boolean;
}

/**
 * Flags are split at single spaces, so no value in a test may contain one. Each call takes the
 * next number as its folder, so no case sees another's file.
 */
function read({ flags = '', environment = {}, stored, isDesktop = false }: Sources) {
  const agentDir = join(root, String(directories++));
  mkdirSync(agentDir);
  if (stored !== undefined) writeFileSync(join(agentDir, 'settings.json'), JSON.stringify({ brelk: stored }));
  return readBrelkSettings({
    agentDir,
    flags: parseArgs(flags.split(' ')),
    environment,
    isDesktop,
    home: '/home/zhang',
    scenarioDir: '/data/scenario',
  });
}

test.each<[string, Sources, object]>([
  ['defaults', {}, { port: 3001, host: '127.0.0.1', projectsDir: '', authEnabled: undefined, remoteAccess: false }],
  [
    'a flag before a variable before the file',
    { flags: '--port 1', environment: { BRELK_PORT: '2', BRELK_HOST: 'b' }, stored: { port: 3, host: 'c', user: 'd' } },
    { port: 1, host: 'b', user: 'd' },
  ],
  ['a switch is never the value of a flag', { flags: '--port --open', stored: { port: '4' } }, { port: 4 }],
  ['port 0 as text asks for any port, the number does not', { stored: { port: '0' } }, { port: 0 }],
  ['the number 0', { stored: { port: 0 } }, { port: 3001 }],
  [
    'remote access is never switched on by accident',
    { environment: { BRELK_REMOTE: 'true' }, stored: { remoteAccess: 'true' } },
    { remoteAccess: false },
  ],
  ['a password without quotes still counts', { stored: { user: 'a', pass: 1234 } }, { user: 'a', pass: '1234' }],
  ['the home directory', { flags: '--projects-dir ~/work' }, { projectsDir: '/home/zhang/work' }],
  ['modules', { stored: { enabledModuleIds: ['com.a', 'b c', 5, ''] } }, { enabledModuleIds: ['com.a'] }],
  [
    'the desktop decides where it listens',
    { flags: '--host 0.0.0.0 --port 80', isDesktop: true },
    { port: 0, host: '127.0.0.1', projectsDir: '/data/scenario' },
  ],
])('settings: %s', (_, sources, expected) => {
  // Only the members named in a row are compared. In the second row each source wins once: port 1
  // from the flag, host `b` from the variable, and user `d` from the file.
  expect(read(sources)).toMatchObject(expected);
});

test("refuses a section that isn't an object, and never overwrites it", () => {
  expect(() => read({ stored: null })).toThrow('Invalid brelk settings');
  // The folder of the failed read above: its number was taken and its file written before the
  // error was thrown.
  expect(writeBrelkSetting(join(root, String(directories - 1)), 'authEnabled', true)).toBe(false);
});

test('saves one setting and keeps the rest of the file', () => {
  const agentDir = join(root, 'shared');
  mkdirSync(agentDir);
  const file = join(agentDir, 'settings.json');
  // Has foreign members both beside the section and inside it, because saving must keep both.
  writeFileSync(file, JSON.stringify({ theme: { name: 'dark' }, brelk: { user: 'a', other: [1] } }));
  expect(writeBrelkSetting(agentDir, 'authEnabled', false)).toBe(true);
  // An exact comparison, so that a lost or an additional member fails too.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({
    theme: { name: 'dark' },
    brelk: { user: 'a', other: [1], authEnabled: false },
  });
});

const login = { user: 'a', pass: 'b' };
test.each<[string, object | undefined, string | undefined]>([
  ['--host ::1', undefined, undefined],
  ['--host localhost', undefined, 'Non-loopback listening requires --remote'],
  ['--host 0.0.0.0', login, 'Non-loopback listening requires --remote'],
  ['--host 0.0.0.0 --remote', undefined, 'Non-loopback listening requires --remote'],
  // The login stays on all the same.
  ['--host 0.0.0.0 --remote', { ...login, authEnabled: false }, undefined],
  ['--remote', undefined, 'Authentication is required while --remote'],
  ['--remote', login, undefined],
])('listening with %s and %j is refused with %j', (flags, stored, refusal) => {
  // Wrapped in a function so that `expect` can catch the error. Without an expected refusal it is
  // called directly, and an error fails the test.
  const check = () => validateHostAccess(read({ flags, stored }));
  if (refusal) expect(check).toThrow(refusal);
  else check();
});

/*
 * Checks where the data folder lies on each platform and which folders follow it when variables
 * move them. Environment and platform are passed as arguments, so the machine's own settings play
 * no part.
 */
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { resolveAppPaths } from './app-paths.ts';

/**
 * On Windows, `resolve` adds a drive letter, which the absolute results have too.
 */
const HOME = resolve('/home/me');

test.each([
  ['darwin', {}, '.orbanquel/traffic-agent'],
  ['win32', { APPDATA: '' }, 'AppData/Roaming/Orbanquel/traffic-agent'],
  ['win32', { APPDATA: join(HOME, 'Roamed') }, 'Roamed/Orbanquel/traffic-agent'],
  ['linux', {}, '.config/orbanquel-traffic-agent'],
  ['linux', { XDG_CONFIG_HOME: join(HOME, 'conf') }, 'conf/orbanquel-traffic-agent'],
])('on %s with %j the data lies in %s', (platform, environment, expected) => {
  const { userDataDir, piAgentDir, sessionsDir } = resolveAppPaths({ HOME, ...environment }, platform);
  expect([userDataDir, piAgentDir]).toEqual([join(HOME, expected), join(HOME, expected)]);
  expect(sessionsDir).toBe(join(HOME, expected, 'sessions'));
});

test("the agent's and the user's folders can be moved separately, and all paths are absolute", () => {
  // `logsDir` follows the data folder but `sessionsDir` follows the agent's, and `resourcesDir`
  // falls back to the application's root.
  const paths = resolveAppPaths({ BRELK_USER_DATA_DIR: 'data', PI_CODING_AGENT_DIR: 'agent', BRELK_APP_ROOT: 'app' });
  expect(paths).toMatchObject({
    resourcesDir: resolve('app'),
    logsDir: resolve('data/logs'),
    piAgentDir: resolve('agent'),
    sessionsDir: resolve('agent/sessions'),
  });
});

import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { platformDataRoot } from './host-platform.ts';

/** Where the application and a user's data lie; every path is absolute. */
export interface AppPaths {
  /** Built-in modules, prompts, scripts and the workbench. */
  appRoot: string;
  /** The runtimes that a packaged build carries, and their manifest. */
  resourcesDir: string;
  userDataDir: string;
  piAgentDir: string;
  /** New task directories, unless the user chose another place. */
  scenarioDir: string;
  settingsDir: string;
  logsDir: string;
  /** The histories of conversations. */
  sessionsDir: string;
  cacheDir: string;
  /** Installed modules. */
  modulesDir: string;
}

export function resolveAppPaths(
  environment: NodeJS.ProcessEnv = process.env,
  platform: string = process.platform,
): AppPaths {
  const appRoot = resolve(environment.BRELK_APP_ROOT || '.');
  const userDataDir = resolve(environment.BRELK_USER_DATA_DIR || defaultUserDataDir(platform, environment));
  const piAgentDir = resolve(environment.PI_CODING_AGENT_DIR || userDataDir);
  return {
    appRoot,
    resourcesDir: resolve(environment.BRELK_RESOURCES_DIR || appRoot),
    userDataDir,
    piAgentDir,
    scenarioDir: join(userDataDir, 'scenario'),
    settingsDir: join(userDataDir, 'settings'),
    logsDir: join(userDataDir, 'logs'),
    sessionsDir: resolve(environment.PI_CODING_AGENT_SESSION_DIR || join(piAgentDir, 'sessions')),
    cacheDir: join(userDataDir, 'cache'),
    modulesDir: join(userDataDir, 'modules'),
  };
}

/** Makes the folders that the host writes to, readable by their user alone; existing ones stay as they are. */
export function ensureWritableAppPaths(paths: AppPaths): void {
  const { userDataDir, scenarioDir, settingsDir, logsDir, sessionsDir, cacheDir, modulesDir, piAgentDir } = paths;
  for (const folder of [
    userDataDir,
    scenarioDir,
    settingsDir,
    logsDir,
    sessionsDir,
    cacheDir,
    modulesDir,
    piAgentDir,
  ]) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }
}

/** The host and the command-line client find the same data by it. */
export function defaultUserDataDir(
  platform: string = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string {
  return platformDataRoot(platform, environment, environment.HOME || environment.USERPROFILE || homedir());
}

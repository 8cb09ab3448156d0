import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { platformDataRoot } from './host-platform.ts';

/** Where the application and the user's data are stored. All paths are absolute. */
export interface AppPaths {
  /** The folder with the built-in modules, prompts, scripts and the workbench. */
  appRoot: string;
  /** The folder with the runtimes that a packaged build carries, and their manifest. */
  resourcesDir: string;
  userDataDir: string;
  piAgentDir: string;
  /** Where new task directories are created, unless the user chose another place. */
  scenarioDir: string;
  settingsDir: string;
  logsDir: string;
  /** Conversation histories. */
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

/**
 * Creates the folders that the host writes to, readable by their user alone. Existing folders keep their permissions.
 */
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

/** The host and the command-line client both call this, so they find the same data. */
export function defaultUserDataDir(
  platform: string = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): string {
  return platformDataRoot(platform, environment, environment.HOME || environment.USERPROFILE || homedir());
}

import { existsSync, readFileSync } from 'node:fs';
import { delimiter, dirname, join, resolve } from 'node:path';
import { asRecord } from '../contracts/common.ts';
import { ensureWritableAppPaths, resolveAppPaths } from '../node/app-paths.ts';
import {
  type FfmpegExecutables,
  resolveFfmpegExecutables,
  resolvePiExecutable,
  resolvePythonExecutable,
} from '../node/runtime-resolver.ts';
import {
  type BrelkSettings,
  expandHomeIn,
  parseArgs,
  readBrelkSettings,
  userHome,
  writeBrelkSetting,
} from './settings.ts';

/**
 * The configuration of this process, read once when this module loads. Only `server-main` and the composition of the
 * module platform import it. Everything else gets its values passed in.
 */

export const PLATFORM_VERSION = '3.24.0';

export const ARGS = parseArgs(process.argv.slice(2));
export const USER_HOME = userHome(process.env);
export const DESKTOP_MODE = ARGS.desktop === true || process.env.BRELK_DESKTOP === '1';

export const APP_PATHS = resolveAppPaths();
if (DESKTOP_MODE) ensureWritableAppPaths(APP_PATHS);

// This must be absolute, because agent processes run in the directories of their workspaces.
export const PI_AGENT_DIR = DESKTOP_MODE
  ? APP_PATHS.piAgentDir
  : resolve(process.env.PI_CODING_AGENT_DIR || join(USER_HOME, '.pi', 'agent'));
export const SESSIONS_DIR = DESKTOP_MODE
  ? APP_PATHS.sessionsDir
  : resolve(process.env.PI_CODING_AGENT_SESSION_DIR || join(PI_AGENT_DIR, 'sessions'));

const resolverOptions = { resourcesDir: APP_PATHS.resourcesDir, isDesktop: DESKTOP_MODE };
export const PI_EXECUTABLE = resolvePiExecutable({ ...resolverOptions, appRoot: APP_PATHS.appRoot });
export const PYTHON_EXECUTABLE = resolvePythonExecutable({ ...resolverOptions, appRoot: APP_PATHS.appRoot });
export const FFMPEG_EXECUTABLES = ffmpegExecutables();

export const BRELK_SETTINGS = readSettings();

export const AUTH_CONFIGURED = BRELK_SETTINGS.user !== '' && BRELK_SETTINGS.pass !== '';
export const WEB_CLIENT_DIR = process.env.BRELK_WEB_DIR || findWebClient();
export const PROJECT_SYSTEM_PROMPT_PATH = join(APP_PATHS.appRoot, 'prompts', 'PI_SYSTEM.md');
export const DEFAULT_DOMAIN_ID = process.env.BRELK_DOMAIN_ID || 'com.orbanquel.workbench';

/** In the order in which the module platform loads them. */
export const BUILTIN_MODULE_MANIFESTS = [
  'capabilities/web-bridge',
  'capabilities/tool-activation',
  'capabilities/interaction',
  'capabilities/citation',
  'capabilities/canvas',
  'capabilities/document',
  'capabilities/geo',
  'capabilities/spatial-analysis',
  'capabilities/cad',
  'official/traffic-report',
  'official/urban-rail-vitality',
  'official/module-authoring',
  'official/cli',
  'official/workbench',
].map((path) => moduleSource(join(APP_PATHS.appRoot, 'modules', path, 'manifest.json'), 'builtin'));

export const LOCAL_MODULE_MANIFESTS = (process.env.BRELK_MODULE_MANIFESTS ?? '')
  .split(delimiter)
  .map((path) => expandHome(path.trim()))
  .filter(Boolean)
  .map((path) => moduleSource(path, 'external'));

export function expandHome<T>(value: T): T | string {
  return expandHomeIn(USER_HOME, value);
}

/** Reads the settings as they are now. `BRELK_SETTINGS` has those with which this process started. */
export function readSettings(): BrelkSettings {
  return readBrelkSettings({
    agentDir: PI_AGENT_DIR,
    flags: ARGS,
    environment: process.env,
    isDesktop: DESKTOP_MODE,
    home: USER_HOME,
    scenarioDir: APP_PATHS.scenarioDir,
  });
}

/** Saves the value and returns whether that succeeded. `BRELK_SETTINGS` doesn't change. */
export function saveBrelkSetting(key: Parameters<typeof writeBrelkSetting>[1], value: unknown): boolean {
  return writeBrelkSetting(PI_AGENT_DIR, key, value);
}

function moduleSource<Origin extends 'builtin' | 'external'>(manifestPath: string, origin: Origin) {
  return { manifestPath, packageRoot: dirname(resolve(manifestPath)), origin };
}

/**
 * Only videos need these programs, so the host also starts without them. The video service reports what is missing when
 * it is used.
 */
function ffmpegExecutables(): FfmpegExecutables | undefined {
  try {
    return resolveFfmpegExecutables(resolverOptions);
  } catch {
    return undefined;
  }
}

function findWebClient(): string {
  const roots = [dirname(import.meta.dirname), APP_PATHS.appRoot, process.cwd(), installedPackage(import.meta.dirname)];
  const candidates = roots.filter((root) => root !== undefined).map((root) => join(root, 'dist', 'web'));
  return candidates.find((directory) => existsSync(join(directory, 'index.html'))) ?? candidates[0] ?? '';
}

/** Returns the root of the application package that contains this file. */
function installedPackage(directory: string): string | undefined {
  try {
    const description = asRecord(JSON.parse(readFileSync(join(directory, 'package.json'), 'utf8')));
    if (description?.name === 'orbanquel-agent') return directory;
  } catch {
    // There is no package here, so look further up.
  }
  const parent = dirname(directory);
  return parent === directory ? undefined : installedPackage(parent);
}

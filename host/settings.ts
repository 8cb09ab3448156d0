import { homedir } from 'node:os';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import { assertHostWriter, readJsonObject, writeJsonAtomic } from '../node/json-storage.ts';

/**
 * What a person can set: flags before environment variables before the member "brelk" of the agent directory's
 * `settings.json`, before the defaults. The file is shared with the agent runtime; every other member of it is kept.
 */

const SWITCHES = ['open', 'desktop', 'ready-json', 'remote'];
const DEFAULT_PORT = '3001';
const LOOPBACK_ADDRESS = '127.0.0.1';
const MODULE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,199}$/;

export type Flags = Partial<Record<string, string | true>>;

export interface BrelkSettings {
  /** 0 lets the operating system choose. */
  port: number;
  host: string;
  remoteAccess: boolean;
  user: string;
  pass: string;
  /** Absent means on as soon as there are credentials. */
  authEnabled: boolean | undefined;
  cookieSecret: string;
  /** Parent of new task directories; empty when nobody chose one. */
  projectsDir: string;
  enabledModuleIds: string[];
}

/** A value follows its flag as an argument of its own; `--port=3001` is not a form of this command line. */
export function parseArgs(parameters: readonly string[]): Flags {
  const flags: Flags = Object.create(null);
  for (let index = 0; index < parameters.length; index += 1) {
    const parameter = parameters[index];
    if (!parameter?.startsWith('--')) continue;
    const key = parameter.slice(2);
    const next = parameters[index + 1];
    if (SWITCHES.includes(key)) {
      flags[key] = true;
    } else if (next !== undefined && !next.startsWith('--')) {
      flags[key] = next;
      index += 1;
    }
  }
  return flags;
}

export function userHome(environment: NodeJS.ProcessEnv): string {
  return environment.HOME || environment.USERPROFILE || homedir();
}

/** A leading "~" is the home directory, whatever follows it; any other value stays as it is. */
export function expandHomeIn<T>(home: string, value: T): T | string {
  return typeof value === 'string' && value.startsWith('~') ? join(home, value.slice(1)) : value;
}

export interface SettingsSources {
  agentDir: string;
  flags: Flags;
  environment: NodeJS.ProcessEnv;
  isDesktop: boolean;
  home: string;
  scenarioDir: string;
}

export function readBrelkSettings(sources: SettingsSources): BrelkSettings {
  const { flags, environment, isDesktop } = sources;
  const stored = brelkMember(readJsonObject(settingsFile(sources.agentDir)));
  const port = [flags.port, environment.BRELK_PORT, stored.port].find(Boolean);
  const projectsDir =
    firstSetting(flags['projects-dir'], environment.BRELK_PROJECTS_DIR, stored.projectsDir) ||
    (isDesktop ? sources.scenarioDir : '');
  return {
    port: isDesktop ? 0 : Number.parseInt(String(port ?? DEFAULT_PORT), 10),
    host: isDesktop
      ? LOOPBACK_ADDRESS
      : firstSetting(flags.host, environment.BRELK_HOST, stored.host) || LOOPBACK_ADDRESS,
    remoteAccess: flags.remote === true || environment.BRELK_REMOTE === '1' || stored.remoteAccess === true,
    user: firstSetting(environment.BRELK_USER, stored.user),
    pass: firstSetting(environment.BRELK_PASS, stored.pass),
    authEnabled: typeof stored.authEnabled === 'boolean' ? stored.authEnabled : undefined,
    cookieSecret: firstSetting(environment.BRELK_COOKIE_SECRET, stored.cookieSecret),
    projectsDir: expandHomeIn(sources.home, projectsDir),
    enabledModuleIds: Array.isArray(stored.enabledModuleIds)
      ? stored.enabledModuleIds.filter((id) => typeof id === 'string' && MODULE_ID.test(id))
      : [],
  };
}

/** Whether the value is on disk. Callers keep working with their own copy when it is not. */
export function writeBrelkSetting(agentDir: string, key: keyof BrelkSettings, value: unknown): boolean {
  try {
    assertHostWriter(agentDir);
    const settings = readJsonObject(settingsFile(agentDir));
    writeJsonAtomic(settingsFile(agentDir), { ...settings, brelk: { ...brelkMember(settings), [key]: value } });
    return true;
  } catch {
    return false;
  }
}

export function isLoopbackHost(address: string): boolean {
  return address === '127.0.0.1' || address === '::1';
}

/** Whoever reaches the host can run commands on this machine, so beyond loopback it always asks for a login. */
export function validateHostAccess(settings: BrelkSettings): void {
  if (isLoopbackHost(settings.host)) return;
  if (settings.remoteAccess && settings.user && settings.pass && settings.authEnabled !== false) return;
  throw new Error(
    'Non-loopback listening requires --remote (or BRELK_REMOTE=1), user/password and enabled authentication',
  );
}

function settingsFile(agentDir: string): string {
  return join(agentDir, 'settings.json');
}

function brelkMember(settings: JsonRecord): JsonRecord {
  if (!Object.hasOwn(settings, 'brelk')) return {};
  const member = asRecord(settings.brelk);
  if (!member) throw new Error('Invalid brelk settings');
  return member;
}

/** A number counts as its text: dropping a password written as 1234 would switch the login off. */
function firstSetting(...values: unknown[]): string {
  const found = values.find((value) => (typeof value === 'string' && value !== '') || typeof value === 'number');
  return found === undefined ? '' : String(found);
}

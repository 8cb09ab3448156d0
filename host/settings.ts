import { homedir } from 'node:os';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import { readJsonObject, writeJsonAtomic } from '../node/json-storage.ts';
import { assertHostWriter } from '../node/write-lease.ts';

/**
 * The settings of the host. Flags come first, then environment variables, then the member "brelk" in the agent
 * directory's `settings.json`, then the defaults. The agent runtime uses the same file, so all its other members are
 * kept.
 */

const SWITCHES = ['open', 'desktop', 'ready-json', 'remote'];
const HIGHEST_PORT = 65_535;
const DEFAULT_PORT = '3001';
const LOOPBACK_ADDRESS = '127.0.0.1';
const MODULE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,199}$/;

export type Flags = Partial<Record<string, string | true>>;

export interface BrelkSettings {
  /** With 0, the operating system chooses. */
  port: number;
  host: string;
  remoteAccess: boolean;
  user: string;
  pass: string;
  /** If absent, the login is on as soon as there are credentials. */
  authEnabled: boolean | undefined;
  cookieSecret: string;
  /** The folder for new task directories. Empty if nobody chose one. */
  projectsDir: string;
  enabledModuleIds: string[];
}

/** A value must be a separate argument after its flag; the form `--port=3001` isn't supported. */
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

/**
 * Replaces a "~" at the beginning by the home directory, whatever follows it. Any other value is returned unchanged.
 */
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

/** Writes the value and returns whether it is on the disk. If it isn't, callers continue with their own copy. */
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

/** Behind a proxy, the host listens on this machine only, and other machines reach it all the same. */
export function isOpenToOthers({ host, remoteAccess }: BrelkSettings): boolean {
  return remoteAccess || !isLoopbackHost(host);
}

/**
 * Returns why the host can't do without a login, or nothing if it can. Whoever reaches it can run commands on this
 * machine. `tellsUsers` says whether it can recognise its own user.
 */
export function loginRequirement(settings: BrelkSettings, tellsUsers: boolean): string | undefined {
  if (!isLoopbackHost(settings.host)) return 'Authentication is required for non-loopback listening';
  if (settings.remoteAccess) return 'Authentication is required while --remote opens the host to other machines';
  if (tellsUsers) return undefined;
  return 'Authentication is required, because /proc/net/tcp does not tell which account opens a connection';
}

/** Throws with a sentence for the user if the host can't serve with these settings, or must not. */
export function validateHostAccess(settings: BrelkSettings, tellsUsers = true): void {
  if (!(settings.port >= 0 && settings.port <= HIGHEST_PORT)) {
    throw new Error(`The port must be a number from 1 to ${HIGHEST_PORT}`);
  }
  const hasLogin = settings.user !== '' && settings.pass !== '';
  if (!isLoopbackHost(settings.host) && !(settings.remoteAccess && hasLogin)) {
    throw new Error(
      'Non-loopback listening requires --remote (or BRELK_REMOTE=1), user/password and enabled authentication',
    );
  }
  const requirement = loginRequirement(settings, tellsUsers);
  if (requirement && !hasLogin) throw new Error(`${requirement}. Set BRELK_USER and BRELK_PASS`);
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

/** A number counts as its text, because ignoring a password written as 1234 would switch the login off. */
function firstSetting(...values: unknown[]): string {
  const found = values.find((value) => (typeof value === 'string' && value !== '') || typeof value === 'number');
  return found === undefined ? '' : String(found);
}

import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { childEnvironment } from './child-environment.ts';
import { failureCode } from './failure.ts';
import { programPath } from './search-path.ts';

/** A command that fails to open something says so within this time. */
const OPENING_MS = 3_000;

/** The few things that differ between operating systems. The data is in `host-platform.json`. */
export interface HostProfile {
  /** Programs that report what the system knows about processes; see `process-inspection`. */
  processInspection: {
    workspaceScript: string;
    pythonScript?: string;
    command?: string;
    args?: string[];
    bootCommand: string;
    bootArgs: string[];
  };
  /** The prompt file for this system, used in addition to the common one. */
  systemPrompt: string;
  /** Matches the installer of a release, and its first group is the version. Absent for systems without updates. */
  updateInstallerPattern?: string;
  posixPermissions: boolean;
  /** If present, the desktop shell stores its data here, as its own runtime would. */
  desktopDataRoot?: string;
  /**
   * Whether child processes lead a process group of their own. A signal to the group then reaches all their
   * descendants.
   */
  detached: boolean;
  tree: 'process-group' | 'taskkill';
  treeCommand?: string;
  treeArgs?: string[];
  treeForceArg?: string;
  openCommand: string;
  detachedOpen: boolean;
  utilityHost: boolean;
  insetTitleBar: boolean;
  dataRoot: { env: string | null; fallback: string[]; parts: string[] };
  packaged: { executableParts: string[]; resourcesParts: string[]; executableExtension: string } | null;
}

/** In the file, Python programs are lists of lines, so that people can read them. */
interface StoredProfile extends Omit<HostProfile, 'processInspection'> {
  processInspection: Omit<HostProfile['processInspection'], 'workspaceScript' | 'pythonScript'> & {
    workspaceScript: string[];
    pythonScript?: string[];
  };
}

const PROFILES = new Map<string, StoredProfile>(
  Object.entries(JSON.parse(readFileSync(new URL('./host-platform.json', import.meta.url), 'utf8'))),
);

export function hostOperations(platform: string = process.platform): HostProfile {
  const profile = PROFILES.get(platform);
  if (!profile) throw new Error(`Host operations missing for ${platform}`);
  const { workspaceScript, pythonScript, ...others } = profile.processInspection;
  return {
    ...profile,
    processInspection: {
      ...others,
      workspaceScript: workspaceScript.join('\n'),
      ...(pythonScript ? { pythonScript: pythonScript.join('\n') } : {}),
    },
  };
}

/** The profile of the system on which this program runs. */
export const hostPlatform: HostProfile = hostOperations();

/** Where the user's data is stored if no setting says otherwise. */
export function platformDataRoot(platform: string, environment: NodeJS.ProcessEnv, home: string): string {
  const { env, fallback, parts } = hostOperations(platform).dataRoot;
  const base = (env && environment[env]) || join(home, ...fallback);
  return join(base, ...parts);
}

/**
 * Opens a file, a folder or an address in the user's default program for it. The program belongs to the user: it stays
 * open when the application ends, or when its terminal does.
 */
export function openNativeTarget(target: string): Promise<void> {
  const { openCommand, detachedOpen } = hostPlatform;
  return new Promise((done, fail) => {
    const opener = spawn(programPath(openCommand), [detachedOpen ? quotedForExplorer(target) : target], {
      detached: true,
      windowsVerbatimArguments: detachedOpen,
      stdio: 'ignore',
      env: childEnvironment(),
    });
    opener.unref();
    opener.once('error', (error) => {
      const isMissing = failureCode(error) === 'ENOENT' && openCommand === 'xdg-open';
      fail(isMissing ? new Error('Nothing can be opened from here without xdg-open. Install xdg-utils.') : error);
    });
    if (detachedOpen) {
      opener.once('spawn', done);
      return;
    }
    // Without a known desktop, the command ends only together with the program that it has opened.
    const timer = setTimeout(done, OPENING_MS);
    opener.once('exit', (status, signal) => {
      clearTimeout(timer);
      if (status === 0) done();
      else fail(new Error(`${openCommand} could not open ${target} (${signal ?? status})`));
    });
  });
}

/**
 * For a path with forward slashes, or with a comma outside quotes, the Windows Explorer silently opens another folder.
 */
function quotedForExplorer(target: string): string {
  // Neither an address nor a path can contain a quote.
  return `"${/^https?:/i.test(target) ? new URL(target).href : resolve(target)}"`;
}

import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { childEnvironment } from './child-environment.ts';

/** The few things that differ between operating systems, as data in `host-platform.json`. */
export interface HostProfile {
  /** Programs that tell what the system knows about processes; see `process-inspection`. */
  processInspection: {
    workspaceScript: string;
    pythonScript?: string;
    command?: string;
    args?: string[];
    bootCommand: string;
    bootArgs: string[];
  };
  /** The prompt file of this system, beside the common one. */
  systemPrompt: string;
  /** Picks the installer of a release; its first group is the version. Absent where there are no updates. */
  updateInstallerPattern?: string;
  posixPermissions: boolean;
  /** Where present, the desktop shell keeps its data where its own runtime would. */
  desktopDataRoot?: string;
  /** Whether children lead a process group of their own, through which they are signalled with all theirs. */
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

/** Python programs stand in the file line by line, to be read by people. */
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

/** The profile of the system that this program runs on. */
export const hostPlatform: HostProfile = hostOperations();

/** Where a user's data lies unless somebody says otherwise. */
export function platformDataRoot(platform: string, environment: NodeJS.ProcessEnv, home: string): string {
  const { env, fallback, parts } = hostOperations(platform).dataRoot;
  const base = (env && environment[env]) || join(home, ...fallback);
  return join(base, ...parts);
}

/** Shows a file, a folder or an address in the program that the user chose for it. */
export function openNativeTarget(target: string): Promise<void> {
  const { openCommand, detachedOpen } = hostPlatform;
  return new Promise((done, fail) => {
    const opener = spawn(openCommand, [detachedOpen ? quotedForExplorer(target) : target], {
      detached: detachedOpen,
      windowsVerbatimArguments: detachedOpen,
      stdio: 'ignore',
      env: childEnvironment(),
    });
    opener.once('error', fail);
    if (detachedOpen) {
      opener.once('spawn', () => {
        opener.unref();
        done();
      });
      return;
    }
    opener.once('exit', (status, signal) => {
      if (status === 0) done();
      else fail(new Error(`${openCommand} could not open ${target} (${signal ?? status})`));
    });
  });
}

/** The Windows Explorer shows another folder without a word for a path with plain slashes, or a comma outside of quotes. */
function quotedForExplorer(target: string): string {
  // Neither form can hold a quote of its own.
  return `"${/^https?:/i.test(target) ? new URL(target).href : resolve(target)}"`;
}

import { readFileSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join, resolve } from 'node:path';
import { sha256 } from '../../node/sha256.ts';

/** A script that only starts another program is shorter. */
const LONGEST_SCRIPT = 10_000;

/**
 * Returns the folder in which a browser can keep the window's data: the wanted one or, if the browser came as a snap, as
 * on Ubuntu, one in the only place where such a browser may write.
 */
export function browserDataFolder(executable: string, wanted: string): string {
  const snap = snapOf(executable);
  if (snap === undefined) return wanted;
  return join(homedir(), 'snap', snap, 'common', `orbanquel-${sha256(resolve(wanted)).slice(0, 12)}`);
}

function snapOf(executable: string): string | undefined {
  const program = realpathSync(executable);
  // All commands of snaps are links to one program, which goes by the name of the link.
  if (basename(program) === 'snap') return basename(executable);
  if (statSync(program).size > LONGEST_SCRIPT) return undefined;
  return /\/snap\/bin\/([\w-]+)/.exec(readFileSync(program, 'latin1'))?.[1];
}

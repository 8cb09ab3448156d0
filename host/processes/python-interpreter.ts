import { execFile, execFileSync } from 'node:child_process';
import { promisify } from 'node:util';
import { childEnvironment } from '../../node/child-environment.ts';

/**
 * Goes before the text of a script. Without it Python would import from the working directory first, which may be anybody's
 * folder, and leave compiled files in the application.
 */
export const SCRIPT_TEXT = ['-I', '-B', '-X', 'utf8', '-c'];

/** Python 2 can't answer it, so it counts as missing. */
const QUESTION = [...SCRIPT_TEXT, 'import sys; sys.stdout.buffer.write(sys.executable.encode())'];
const interpreters = new Map<string, string>();

/**
 * The interpreter behind a Python command, or nothing when it doesn't run. The command may be a launcher that replaces
 * itself several times within its first moments: the identity recorded at its start would then match nothing later.
 */
export function pythonInterpreter(command: string): string | undefined {
  const known = interpreters.get(command);
  if (known !== undefined) return known;
  try {
    const path = execFileSync(command, QUESTION, { ...options(), stdio: ['ignore', 'pipe', 'ignore'] });
    if (path) interpreters.set(command, path);
    return path || undefined;
  } catch {
    return undefined;
  }
}

/** Asks ahead of the first need, which then holds nobody up. */
export async function preparePythonInterpreter(command: string): Promise<string | undefined> {
  try {
    const { stdout: path } = await promisify(execFile)(command, QUESTION, options());
    if (path) interpreters.set(command, path);
  } catch {
    // Whoever needs it asks again, and reports what comes of it.
  }
  return interpreters.get(command);
}

function options() {
  return { encoding: 'utf8', env: childEnvironment(), timeout: 5_000, windowsHide: true } as const;
}

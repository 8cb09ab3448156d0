import { execFile, execFileSync } from 'node:child_process';
import { promisify } from 'node:util';
import { childEnvironment } from '../../node/child-environment.ts';
import { programPath } from '../../node/search-path.ts';

/**
 * The options that precede the text of a script. Without them, Python would first import from the working directory,
 * which may be anybody's folder, and would leave compiled files in the application.
 */
export const SCRIPT_TEXT = ['-I', '-B', '-X', 'utf8', '-c'];

/** Python 2 can't run this, so it counts as missing. */
const QUESTION = [...SCRIPT_TEXT, 'import sys; sys.stdout.buffer.write(sys.executable.encode())'];
const interpreters = new Map<string, string>();

/**
 * Returns the interpreter that a Python command starts, or nothing if the command doesn't work. The command may be a
 * launcher that replaces itself several times in its first moments. Its identity, recorded at the start, would then
 * match nothing later.
 */
export function pythonInterpreter(command: string): string | undefined {
  const known = interpreters.get(command);
  if (known !== undefined) return known;
  try {
    const path = execFileSync(programPath(command), QUESTION, { ...options(), stdio: ['ignore', 'pipe', 'ignore'] });
    if (path) interpreters.set(command, path);
    return path || undefined;
  } catch {
    return undefined;
  }
}

/** Asks before the interpreter is first needed, so that nobody has to wait then. */
export async function preparePythonInterpreter(command: string): Promise<string | undefined> {
  try {
    const { stdout: path } = await promisify(execFile)(programPath(command), QUESTION, options());
    if (path) interpreters.set(command, path);
  } catch {
    // Whoever needs the interpreter asks again and reports any failure.
  }
  return interpreters.get(command);
}

function options() {
  return { encoding: 'utf8', env: childEnvironment(), timeout: 5_000, windowsHide: true } as const;
}

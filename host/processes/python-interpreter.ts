import { execFileSync } from 'node:child_process';
import { childEnvironment } from '../util/child-environment.ts';

const interpreters = new Map<string, string>();

/**
 * The interpreter behind a Python command, or nothing when it doesn't run. The command may be a launcher that replaces
 * itself several times within its first moments: the identity recorded at its start would then match nothing later.
 */
export function pythonInterpreter(command: string): string | undefined {
  const known = interpreters.get(command);
  if (known !== undefined) return known;
  try {
    const path = execFileSync(command, ['-c', 'import sys; sys.stdout.buffer.write(sys.executable.encode())'], {
      encoding: 'utf8',
      env: childEnvironment({ PYTHONDONTWRITEBYTECODE: '1', PYTHONUTF8: '1' }),
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 10_000,
      windowsHide: true,
    });
    if (path) interpreters.set(command, path);
    return path || undefined;
  } catch {
    return undefined;
  }
}

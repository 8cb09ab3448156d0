import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import { ProcessRunner, type RunOptions, type RunResult } from './process-runner.ts';
import { pythonInterpreter } from './python-interpreter.ts';

export type PythonRunOptions = Omit<RunOptions, 'timeoutMs' | 'maxBuffer' | 'errorMessage'> &
  Partial<Pick<RunOptions, 'timeoutMs' | 'maxBuffer'>>;

const TIMEOUT_MS = 120_000;
const OUTPUT_LIMIT = 4 * 1024 * 1024;

/**
 * Runs Python scripts within the limits of a `ProcessRunner`. If a script fails, the failure contains what it wrote to
 * standard error.
 */
export class PythonRunner {
  readonly executable: ResolvedExecutable;
  private readonly runner = new ProcessRunner();

  constructor(executable: ResolvedExecutable) {
    this.executable = executable;
  }

  get activeCount(): number {
    return this.runner.activeCount;
  }

  async run(script: string, args: readonly string[], options: PythonRunOptions = {}): Promise<RunResult> {
    const { cwd, env, signal, timeoutMs = TIMEOUT_MS, maxBuffer = OUTPUT_LIMIT } = options;
    const command = pythonInterpreter(this.executable.command) ?? this.executable.command;
    return this.runner.run({ ...this.executable, command }, [script, ...args], {
      cwd,
      env: {
        ...withoutPythonSettings(),
        ...env,
        PYTHONDONTWRITEBYTECODE: '1',
        PYTHONIOENCODING: 'utf-8',
        PYTHONUTF8: '1',
      },
      signal,
      timeoutMs,
      maxBuffer,
    });
  }

  terminateAll(): Promise<void> {
    return this.runner.terminateAll();
  }
}

/** Variables such as `PYTHONPATH`, which many GIS programs set for themselves, would lead the scripts to their libraries. */
function withoutPythonSettings(): NodeJS.ProcessEnv {
  const names = Object.keys(process.env).filter((name) => /^PYTHON/i.test(name));
  return Object.fromEntries(names.map((name) => [name, undefined]));
}

/*
 * Runs one Python script for two purposes, a short health probe and a job described by a request
 * file, and parses what it prints as JSON. Both go through the same runner and the same parser,
 * but they treat failure differently: the probe turns it into a reason, while a job lets it reach
 * the caller. A job's result is handed on as `unknown`, so its shape still has to be checked by
 * whoever receives it.
 */
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import { CAD_ENGINE_PROTOCOL, CAD_ENGINE_VERSION } from '../../contracts/version.ts';
import { messageOf } from '../../node/failure.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import type { CadHealth } from '../health.ts';
import { preparePythonInterpreter } from '../processes/python-interpreter.ts';
import { PythonRunner } from '../processes/python-runner.ts';
import { type CadWorkspace, serviceError, workspaceRoot } from './cad-files.ts';

/**
 * Runs the Python program that reads and writes drawings. Each run is a process of its own and gets its task in a file.
 */

export type CadEngineAction = 'inspect' | 'verify' | 'draw';

/**
 * The limit is 8,388,608 and applies to jobs only, as the health probe passes no `maxBuffer`.
 */
const MAX_ENGINE_OUTPUT = 8 * 1024 * 1024;
const ENGINE_TIMEOUT_MS = 120_000;
const HEALTH_TIMEOUT_MS = 15_000;

export class CadEngine {
  private readonly runner: PythonRunner;
  private readonly scriptPath: string;

  constructor(python: ResolvedExecutable, scriptPath: string) {
    this.runner = new PythonRunner(python);
    this.scriptPath = scriptPath;
  }

  get activeCount(): number {
    return this.runner.activeCount;
  }

  terminateAll(): Promise<void> {
    return this.runner.terminateAll();
  }

  /** Reports whether drawings can be made on this machine. It never throws. */
  async health(): Promise<CadHealth> {
    try {
      await preparePythonInterpreter(this.runner.executable.command);
      const options = { cwd: tmpdir(), timeoutMs: HEALTH_TIMEOUT_MS };
      const { stdout } = await this.runner.run(this.scriptPath, ['--health'], options);
      const { ok, ezdxf, reason } = asRecord(engineOutput(stdout)) ?? {};
      // Only the boolean `true` counts as healthy. Output such as `{"ok": 1}` ends in the line
      // below with the general reason.
      if (ok === true) return { ok, version: typeof ezdxf === 'string' ? ezdxf : undefined };
      return { ok: false, reason: typeof reason === 'string' ? reason : 'CAD runtime unavailable' };
    } catch (error) {
      return { ok: false, reason: messageOf(error) };
    }
  }

  /** Runs the engine and returns its output, which is one JSON value. */
  async run(
    session: CadWorkspace,
    jobDirectory: string,
    action: CadEngineAction,
    request: object,
    signal?: AbortSignal,
  ): Promise<unknown> {
    // The name is fixed, so each run needs a job directory of its own. A second run in the same
    // one would overwrite the request of the first.
    const file = join(jobDirectory, 'request.json');
    const content = {
      protocol: CAD_ENGINE_PROTOCOL,
      version: CAD_ENGINE_VERSION,
      action,
      workspaceRoot: workspaceRoot(session),
      jobDir: jobDirectory,
      request,
    };
    // The file must be complete before the process starts, because the script gets nothing but its
    // path.
    await writeFile(file, `${JSON.stringify(content, null, 2)}\n`, { mode: 0o600 });
    const { stdout } = await this.runner.run(this.scriptPath, ['--request', file], {
      cwd: session.cwd,
      timeoutMs: ENGINE_TIMEOUT_MS,
      maxBuffer: MAX_ENGINE_OUTPUT,
      signal,
    });
    return engineOutput(stdout);
  }
}

function engineOutput(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw serviceError('CAD engine returned invalid JSON.', 502, 'cad.engine_output');
  }
}

import { execFile } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { PI_RUNTIME_MINIMUM } from '../../contracts/version.ts';
import { childEnvironment, PLAIN_SCRIPT_SWITCH } from '../../node/child-environment.ts';
import { Failure, messageOf } from '../../node/failure.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import { programPath } from '../../node/search-path.ts';

/** The agent runtime pi is a separate program. The host works only with versions that it is known to understand. */

export const MAX_PI_VERSION_EXCLUSIVE = '0.85.0';
const PROBE_TIMEOUT_MS = 30_000;
/** The entry script of packages whose resource discovery could run a package manager. */
const GUARDED_ENTRY = /^cli\.[cm]?js$/;
/** This text is in the resource loader of every package in which this application has disabled that. */
const BOUNDARY_MARKER = 'Orbanquel: disabled resource discovery must not execute package-manager commands';

export interface PiVersion {
  major: number;
  minor: number;
  patch: number;
  raw: string;
}

export function parsePiVersion(value: unknown): PiVersion | undefined {
  const raw = String(value ?? '').trim();
  const [, major, minor, patch] = /^(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/.exec(raw) ?? [];
  return patch === undefined ? undefined : { major: Number(major), minor: Number(minor), patch: Number(patch), raw };
}

export function assertSupportedPiVersion(value: unknown): string {
  const version = parsePiVersion(value);
  if (!version) throw new Error(`Cannot parse Pi version: ${String(value ?? '').trim() || '<empty>'}`);
  if (compare(version, PI_RUNTIME_MINIMUM) < 0 || compare(version, MAX_PI_VERSION_EXCLUSIVE) >= 0) {
    throw new Error(
      `Unsupported Pi version ${version.raw}; expected >=${PI_RUNTIME_MINIMUM} <${MAX_PI_VERSION_EXCLUSIVE}`,
    );
  }
  return version.raw;
}

/** Asks pi for its version. Throws if it can't be run or its version isn't supported. */
export async function inspectPiRuntime(pi: ResolvedExecutable): Promise<{ command: string; version: string }> {
  const parameters = [...pi.args, '--version'];
  let output: string;
  try {
    const options = { env: piProcessEnv(), timeout: PROBE_TIMEOUT_MS, killSignal: 'SIGKILL' } as const;
    output = (await promisify(execFile)(programPath(pi.command), parameters, options)).stdout;
  } catch (error) {
    const line = [pi.command, ...parameters].join(' ');
    throw new Error(`Cannot execute Pi CLI '${line}': ${messageOf(error)}`);
  }
  return { command: [pi.command, ...pi.args].join(' '), version: assertSupportedPiVersion(output) };
}

/** Returns the environment of an agent process: the host's own, overlaid with `extra`. */
export function piProcessEnv(extra: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv {
  const isPlainScript = process.env.BRELK_DESKTOP === '1' || process.env[PLAIN_SCRIPT_SWITCH] !== undefined;
  return childEnvironment({ ...(isPlainScript && { [PLAIN_SCRIPT_SWITCH]: '1' }), ...extra });
}

/**
 * Throws if the shipped agent package could run package-manager commands although its resource discovery is switched
 * off. A command without an entry script was chosen by the operator and isn't examined.
 */
export function assertPiResourceBoundary(commandArgs: readonly string[]): void {
  const [entry] = commandArgs;
  if (entry === undefined || !GUARDED_ENTRY.test(basename(entry))) return;
  const loader = join(dirname(entry), 'core', basename(entry).replace('cli', 'resource-loader'));
  if (readFileSync(loader, 'utf8').split(BOUNDARY_MARKER).length !== 3) {
    throw new Failure('Pi resource boundary patch is missing. Rebuild Orbanquel before starting a session.');
  }
}

function compare(version: PiVersion, limit: string): number {
  const [major = 0, minor = 0, patch = 0] = limit.split('.').map(Number);
  return version.major - major || version.minor - minor || version.patch - patch;
}

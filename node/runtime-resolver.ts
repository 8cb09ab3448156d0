/*
 * Turns the name of a runtime into a command with its leading arguments. Each resolver goes
 * through its sources in a fixed order and returns at the first that applies. In a desktop build
 * the way leads through `loadRuntimeManifest` and `checkedEntry`, and a failure there throws
 * instead of falling back to the search path. Nothing is cached here: each packaged lookup reads
 * the manifest and hashes the file again.
 */
import { existsSync, readFileSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import { AGENT_HOST_PROTOCOL_VERSION } from '../contracts/host-protocol.ts';
import { isFile, sha256File } from './asset-integrity.ts';
import { messageOf } from './failure.ts';
import { isWithin } from './path.ts';
import type { ResolvedExecutable } from './resolved-executable.ts';
import { onSearchPath } from './search-path.ts';

/**
 * Finds the external programs that the host runs. An environment variable comes first; then, in a desktop build, the
 * packaged copies that `runtime-manifest.json` describes, each checked against its digest before use; and last the
 * search path.
 */

export const RUNTIME_MANIFEST_VERSION = 1;
/**
 * Must equal `product.name` in the manifest exactly. If it changes here alone, manifests with the
 * former name no longer load.
 */
export const PRODUCT_NAME = 'Orbanquel Agent';
/** The agent runtime that ships with the application, relative to the application's root. */
export const SHIPPED_PI_ENTRY = join('dist', 'agent-runtime', 'main.js');

/**
 * The Python interpreter for which setup installs the libraries of the modules' scripts, relative to the application's
 * root.
 */
const PREPARED_PYTHON = { windows: ['.venv', 'Scripts', 'python.exe'], others: ['.venv', 'bin', 'python'] };

export interface ResolverOptions {
  /**
   * Defaults to the environment of this process. A variable that is set to an empty string counts
   * as not set.
   */
  environment?: NodeJS.ProcessEnv;
  resourcesDir: string;
  isDesktop: boolean;
}

/**
 * Checks only whether the manifest fits this host: its version, then the product name, then the
 * protocol version. The entries of the programs are left to `checkedEntry`.
 */
export function loadRuntimeManifest(resourcesDir: string): JsonRecord {
  const path = join(resourcesDir, 'runtime-manifest.json');
  let manifest: JsonRecord | undefined;
  try {
    manifest = asRecord(JSON.parse(readFileSync(path, 'utf8')));
  } catch (error) {
    throw new Error(`Cannot read runtime manifest '${path}': ${messageOf(error)}`);
  }
  // The comparison is strict, so the string "1" is refused, although the message then reads
  // "version: 1".
  if (manifest?.manifestVersion !== RUNTIME_MANIFEST_VERSION) {
    throw new Error(`Unsupported runtime manifest version: ${manifest?.manifestVersion}`);
  }
  if (asRecord(manifest.product)?.name !== PRODUCT_NAME) throw new Error('Runtime manifest product name mismatch');
  const protocolVersion = asRecord(manifest.agentHost)?.protocolVersion;
  if (protocolVersion !== AGENT_HOST_PROTOCOL_VERSION) {
    throw new Error(`Agent Host protocol mismatch: ${protocolVersion}`);
  }
  return manifest;
}

/** Returns the manifest together with the verified paths of its three main entries. */
export function validateRuntimeManifest(resourcesDir: string, manifest = loadRuntimeManifest(resourcesDir)) {
  // Fails at the first entry that doesn't pass. The ffmpeg entries aren't looked at, and a
  // `manifest` that the caller passes in isn't checked again for its version or product.
  return {
    manifest,
    agentHost: checkedEntry(resourcesDir, 'Agent Host', manifest.agentHost).command,
    pi: checkedEntry(resourcesDir, 'Pi CLI', manifest.pi).command,
    python: checkedEntry(resourcesDir, 'Python', manifest.python).command,
  };
}

export function resolvePiExecutable(options: ResolverOptions & { appRoot: string }): ResolvedExecutable {
  const { environment = process.env, appRoot, resourcesDir, isDesktop } = options;
  if (environment.BRELK_PI_COMMAND) return { command: environment.BRELK_PI_COMMAND, args: [] };
  // A relative entry point counts from the working directory of this host. Made absolute, it still
  // holds when the program is started in another folder.
  if (environment.BRELK_PI_ENTRYPOINT) return script(resolve(environment.BRELK_PI_ENTRYPOINT));
  if (isDesktop) {
    // The packaged Pi is a script, so its checked path becomes an argument of `process.execPath`.
    // `script` knows no version, so the one from the entry is added, and the member is left out if
    // there is none.
    const { command, version } = checkedEntry(resourcesDir, 'Pi CLI', loadRuntimeManifest(resourcesDir).pi);
    return { ...script(command), ...(version === undefined ? {} : { version }) };
  }
  // Outside a desktop build no digest is checked. If the shipped script is absent, the bare name
  // leaves the choice to the search path.
  const shipped = join(appRoot, SHIPPED_PI_ENTRY);
  return existsSync(shipped) ? script(shipped) : { command: 'pi', args: [] };
}

export function resolvePythonExecutable(options: ResolverOptions & { appRoot: string }): ResolvedExecutable {
  const { environment = process.env, appRoot, resourcesDir, isDesktop } = options;
  if (environment.BRELK_PYTHON_COMMAND) return { command: environment.BRELK_PYTHON_COMMAND, args: [] };
  if (isDesktop) return checkedEntry(resourcesDir, 'Python', loadRuntimeManifest(resourcesDir).python);
  const prepared = join(appRoot, ...(process.platform === 'win32' ? PREPARED_PYTHON.windows : PREPARED_PYTHON.others));
  return { command: existsSync(prepared) ? prepared : systemPython(), args: [] };
}

/**
 * Takes no options, so on Windows the launcher is looked up on the PATH of this process, even if
 * the caller passed another environment.
 */
function systemPython(): string {
  if (process.platform !== 'win32') return 'python3';
  // The Windows installer of Python always brings the `py` launcher, but puts Python itself on the search path only on
  // request.
  return onSearchPath('py.exe') ?? 'python';
}

export interface FfmpegExecutables {
  ffmpeg: ResolvedExecutable;
  ffprobe: ResolvedExecutable;
}

export function resolveFfmpegExecutables(options: ResolverOptions): FfmpegExecutables {
  const { environment = process.env, resourcesDir, isDesktop } = options;
  const { BRELK_FFMPEG_COMMAND: ffmpeg, BRELK_FFPROBE_COMMAND: ffprobe } = environment;
  // Both or neither: a single variable is ignored, so that the two programs don't come from
  // different sources.
  if (ffmpeg && ffprobe) return { ffmpeg: { command: ffmpeg, args: [] }, ffprobe: { command: ffprobe, args: [] } };
  if (!isDesktop) return { ffmpeg: { command: 'ffmpeg', args: [] }, ffprobe: { command: 'ffprobe', args: [] } };
  const manifest = loadRuntimeManifest(resourcesDir);
  if (!manifest.ffmpeg || !manifest.ffprobe) throw new Error('Packaged runtime is missing ffmpeg/ffprobe entries');
  return {
    ffmpeg: checkedEntry(resourcesDir, 'ffmpeg', manifest.ffmpeg),
    ffprobe: checkedEntry(resourcesDir, 'ffprobe', manifest.ffprobe),
  };
}

/** A script run by the same program that runs this host. */
function script(path: string): ResolvedExecutable {
  return { command: process.execPath, args: [path] };
}

/**
 * Turns one manifest entry into a command or throws. The path is checked before the file is
 * touched, and the digest comes last because it needs the content. `label` serves only the
 * messages.
 */
function checkedEntry(resourcesDir: string, label: string, value: unknown): ResolvedExecutable {
  const entry = asRecord(value);
  if (typeof entry?.path !== 'string' || entry.path === '' || isAbsolute(entry.path)) {
    throw new Error(`${label} runtime path must be relative`);
  }
  // In `/app/resources`, `bin/python` becomes `/app/resources/bin/python`. `../outside` is
  // relative too and passes the check above, but it becomes `/app/outside` and fails the next one.
  const command = resolve(resourcesDir, entry.path);
  if (!isWithin(resourcesDir, command)) throw new Error(`${label} runtime path escapes resources`);
  if (!isFile(command)) throw new Error(`${label} runtime is missing: ${command}`);
  // A missing or malformed digest becomes `undefined`, which equals no computed digest. Such an
  // entry therefore fails as a mismatch instead of skipping the check.
  const digest = typeof entry.sha256 === 'string' && /^[0-9a-f]{64}$/i.test(entry.sha256) ? entry.sha256 : undefined;
  if (sha256File(command) !== digest?.toLowerCase()) {
    throw new Error(`${label} runtime checksum mismatch: ${command}`);
  }
  return { command, args: [], ...(typeof entry.version === 'string' ? { version: entry.version } : {}) };
}

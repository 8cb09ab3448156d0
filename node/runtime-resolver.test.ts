/*
 * Resolves programs against a small packaged build on disk: an interpreter, a manifest that
 * describes it, and a program outside the resources. `beforeEach` renews the two programs and the
 * manifest object but doesn't write the manifest, so a test calls `writeManifest` before it
 * resolves anything.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { sha256File } from './asset-integrity.ts';
import { resolveFfmpegExecutables, resolvePiExecutable, resolvePythonExecutable } from './runtime-resolver.ts';

const root = temporaryFolder();

const resources = join(root, 'resources');
const python = join(resources, 'bin', 'python');
/**
 * The empty environment keeps variables of the machine that runs the tests out of the result.
 */
const packaged = { environment: {}, resourcesDir: resources, isDesktop: true };
let manifest: Record<string, unknown>;

function write(path: string, text: string): string {
  mkdirSync(join(path, '..'), { recursive: true });
  writeFileSync(path, text);
  return path;
}

/**
 * Replaces whole top-level members. `JSON.stringify` drops a member that is `undefined`, so `{
 * python: undefined }` gives a manifest without that entry.
 */
function writeManifest(changes: Record<string, unknown> = {}): void {
  write(join(resources, 'runtime-manifest.json'), JSON.stringify({ ...manifest, ...changes }));
}

beforeEach(() => {
  write(python, 'an interpreter');
  write(join(root, 'outside'), 'another program');
  // The digest is in capitals because its case must not matter. Pi and ffmpeg have no entry here,
  // which the last test relies on.
  manifest = {
    manifestVersion: 1,
    product: { name: 'Orbanquel Agent' },
    agentHost: { path: 'host', protocolVersion: 2 },
    python: { path: 'bin/python', sha256: sha256File(python).toUpperCase(), version: '3.12.1' },
  };
});

test('a packaged build runs only what its manifest vouches for', () => {
  const entry = manifest.python as { sha256: string };
  // The digest is right, so only the check of the path can refuse this entry.
  const outside = { path: '../outside', sha256: sha256File(join(root, 'outside')) };
  const resolvePython = () => resolvePythonExecutable({ ...packaged, appRoot: root });
  writeManifest();
  expect(resolvePython()).toEqual({ command: python, args: [], version: '3.12.1' });
  for (const [changes, message] of [
    [{ manifestVersion: '1' }, 'Unsupported runtime manifest version: 1'],
    [{ agentHost: { protocolVersion: 1 } }, 'Agent Host protocol mismatch: 1'],
    [{ python: undefined }, 'Python runtime path must be relative'],
    [{ python: { ...entry, path: python } }, 'Python runtime path must be relative'],
    [{ python: outside }, 'Python runtime path escapes resources'],
    [{ python: { ...entry, path: 'bin' } }, 'Python runtime is missing'],
    [{ python: { path: 'bin/python' } }, 'Python runtime checksum mismatch'],
  ] as const) {
    writeManifest(changes);
    expect(resolvePython).toThrow(message);
  }
  writeManifest();
  // The manifest still has the digest taken before this change.
  write(python, 'a changed interpreter');
  expect(resolvePython).toThrow('Python runtime checksum mismatch');
});

test('a program that a person names comes before all others, and half a pair counts for nothing', () => {
  writeManifest();
  const options = { ...packaged, appRoot: root };
  // Without a Pi entry in the manifest, both calls would throw if they got as far as the packaged
  // copy.
  expect(resolvePiExecutable({ ...options, environment: { BRELK_PI_COMMAND: 'my-pi' } }).command).toBe('my-pi');
  expect(resolvePiExecutable({ ...options, environment: { BRELK_PI_ENTRYPOINT: '/pi.js' } })).toEqual({
    command: process.execPath,
    args: ['/pi.js'],
  });
  // One variable alone is ignored, so the lookup goes on to the manifest, which lists neither
  // program.
  expect(() => resolveFfmpegExecutables({ ...packaged, environment: { BRELK_FFMPEG_COMMAND: 'f' } })).toThrow(
    'Packaged runtime is missing ffmpeg/ffprobe entries',
  );
});

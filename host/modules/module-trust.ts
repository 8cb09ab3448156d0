import { existsSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ModuleManifest } from '../../contracts/module.ts';
import type { ModuleTrustRequest } from '../../contracts/module-trust.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { Failure } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { sha256 } from '../../node/sha256.ts';
import { askDesktopShell, desktopMessageChannel } from '../desktop-messages.ts';
import { preferUnpackedPath } from './application-archive.ts';
import { parseManifestFile } from './manifest-file.ts';

/**
 * Code of packages that don't ship with the application runs only after the user has accepted it once, in the desktop
 * application. The permission applies to one directory and one version with its declared entries and dependencies. The
 * user may change the contents of the files.
 */

const CONFIRMATION_TIMEOUT_MS = 120_000;

export class ModuleTrustStore {
  private readonly file: string;
  private readonly confirm: (request: ModuleTrustRequest) => Promise<boolean>;

  constructor(file: string, confirm: (request: ModuleTrustRequest) => Promise<boolean>) {
    this.file = file;
    this.confirm = confirm;
  }

  /** Resolves when every package has a permission. The user is asked about those that don't. */
  async ensure(packageRoots: readonly string[]): Promise<void> {
    for (const packageRoot of new Set(packageRoots)) {
      const { request } = describePackage(packageRoot);
      const key = trustKey(request);
      if (isGrant(readJsonObject(this.file)[key])) continue;
      if ((await this.confirm(request)) !== true) {
        const message = `Module code trust was not accepted: ${request.id}@${request.version}.`;
        throw new Failure(`${message} Enable it in the desktop app to review local code execution.`);
      }
      const current = describePackage(packageRoot).request;
      if (trustKey(current) !== key) {
        throw new Failure('Module declaration changed during trust confirmation; review it again');
      }
      // The file is read again, because other permissions may have been saved while the user was deciding.
      writeJsonAtomic(this.file, { ...readJsonObject(this.file), [key]: grant(current) });
    }
  }

  forget(packageRoots: readonly string[]): void {
    const forgotten = new Set(
      packageRoots.map((path) => toPosixPath(existsSync(path) ? realpathSync(path) : resolve(path))),
    );
    const kept = Object.entries(readJsonObject(this.file)).filter(([, value]) => {
      const packageRoot = asRecord(value)?.packageRoot;
      return !(typeof packageRoot === 'string' && forgotten.has(packageRoot));
    });
    writeJsonAtomic(this.file, Object.fromEntries(kept));
  }
}

/** Asks the person at the desktop application. No answer within two minutes counts as a refusal. */
export async function confirmDesktopModuleTrust(request: ModuleTrustRequest): Promise<boolean> {
  const channel = desktopMessageChannel();
  if (!channel) return false;
  const type = 'orbanquel-module-trust-request';
  const replyType = 'orbanquel-module-trust-response';
  const answer = await askDesktopShell(channel, { type, request }, replyType, CONFIRMATION_TIMEOUT_MS);
  return answer?.accepted === true;
}

/** Runs before every start of an agent, so that even a stored plan can't start code that nobody has accepted. */
export async function ensureSessionModuleTrust(
  plan: ResolvedSessionPlan,
  builtinManifests: readonly string[],
  store: ModuleTrustStore,
): Promise<void> {
  const builtinRoots = new Set(builtinManifests.map((path) => realpathSync(dirname(preferUnpackedPath(path)))));
  const pending: string[] = [];
  for (const module of plan.modules) {
    const { request, files } = describePackage(preferUnpackedPath(module.packageRoot));
    if (request.id !== module.id) throw new Failure('Module identity differs from the session plan');
    if (!module.entrypoints.every(({ path }) => files.has(realpathSync(path)))) {
      throw new Failure(`Undeclared Module entrypoint: ${module.id}`);
    }
    // Only its location proves that a package came with the application. Any package could use a familiar name.
    if (builtinRoots.has(request.packageRoot)) continue;
    if (request.version !== module.version) throw new Failure('Module version differs from the session plan');
    pending.push(request.packageRoot);
  }
  await store.ensure(pending);
}

function describePackage(directory: string): { request: ModuleTrustRequest; files: Set<string> } {
  const packageRoot = realpathSync(directory);
  const { value: manifest } = parseManifestFile(join(packageRoot, 'manifest.json'));
  if (!manifest) throw new Failure('Cannot establish trust for an invalid Module manifest');
  const entrypoints = declaredEntrypoints(manifest);
  const files = entrypoints.map((entry) => realpathSync(preferUnpackedPath(resolve(packageRoot, entry))));
  if (!files.every((file) => isWithin(packageRoot, file))) throw new Failure('Module entrypoint escapes its package');
  const { id, version, name, dependencies } = manifest;
  const request = { id, version, name, packageRoot, entrypoints, dependencies: [...dependencies].sort() };
  return { request, files: new Set(files) };
}

function declaredEntrypoints({ entrypoints }: ModuleManifest): string[] {
  const { piExtensions = [], skills = [], prompts = [] } = entrypoints ?? {};
  return [...piExtensions, ...skills, ...prompts].sort();
}

/** Covers everything except the name, which may change without asking again. */
function trustKey({ id, version, packageRoot, entrypoints, dependencies }: ModuleTrustRequest): string {
  const declaration = { id, version, packageRoot: toPosixPath(packageRoot), entrypoints, dependencies };
  return sha256(JSON.stringify(declaration));
}

function grant({ id, version, name, packageRoot, entrypoints, dependencies }: ModuleTrustRequest): JsonRecord {
  const acceptedAt = new Date().toISOString();
  const root = toPosixPath(packageRoot);
  return { id, version, name, packageRoot: root, entrypoints, dependencies, acceptedAt, entry: 'desktop-native' };
}

function isGrant(value: unknown): boolean {
  return asRecord(value)?.entry === 'desktop-native';
}

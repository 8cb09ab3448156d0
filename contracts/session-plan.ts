/*
 * Turns an unknown value into a session plan and reads the entrypoint paths out of a finished one.
 * The readers at the top each check one record. parseResolvedSessionPlanStructured combines them,
 * gathers the findings of all parts in one pass, and rebuilds the plan from what was accepted. The
 * functions at the end filter entrypoints by kind and keep the order of modules and of
 * entrypoints, so that order must survive any change to a plan.
 */
import { asRecord } from './common.ts';
import type { ParseResult } from './diagnostic.ts';
import type { ModuleAsset, ModuleCanvasView, ModuleExecutable, ModuleNativeRuntime, ModuleType } from './module.ts';
import {
  complete,
  digest,
  fault,
  identified,
  listOf,
  members,
  oneOf,
  parse,
  present,
  record,
  text,
} from './parser-kit.ts';
import { checkSchemaVersion, parseSessionProfileStructured, type SessionProfileV1 } from './session-profile.ts';

/**
 * Everything that a conversation's agent runs with, fixed when the conversation is created: every module version with
 * its files, the data, the runtimes and the directory.
 */

export const RESOLVED_SESSION_PLAN_SCHEMA_VERSION = 3;
/** Both names are accepted; the first one is written. */
export const PLATFORM_NAMES = ['Orbanquel Agent', 'Orbanquel Traffic Agent'] as const;
/**
 * Matches the whole text and lower case only, so a digest written with "A" to "F" does not pass.
 */
export const SHA256_RE = /^[a-f0-9]{64}$/;

export interface ResolvedSessionPlan {
  schemaVersion: 3;
  platform: { name: (typeof PLATFORM_NAMES)[0]; version: string };
  profile: SessionProfileV1;
  domain: { id: string; version: string };
  /** In the order in which the session loads them. */
  modules: ResolvedPlanModule[];
  assets: ResolvedPlanAsset[];
  /** The versions at the time of assembly, if they were known. */
  runtime: { piVersion?: string; pythonVersion?: string };
  /** The directory to which the plan belongs. */
  workspace: string;
  /**
   * Length-limited text; the parser does not check that it is a date.
   */
  createdAt: string;
  /**
   * The modules and data that weren't there when the present session started, so that it does without them. Never
   * stored.
   */
  missing?: string[];
}

/**
 * nativeRuntimes and canvasViews are set even if the parsed value lacks them, because planModule
 * fills in empty lists. Code that uses a parsed plan needs no check for undefined.
 */
export interface ResolvedPlanModule {
  id: string;
  version: string;
  packageRoot: string;
  type: ModuleType;
  origin: 'builtin' | 'installed' | 'external';
  entrypoints: ResolvedEntrypoint[];
  nativeRuntimes: ResolvedNativeRuntime[];
  canvasViews: ModuleCanvasView[];
}

export interface ResolvedEntrypoint {
  kind: 'prompt' | 'skill' | 'extension';
  path: string;
}

/** As declared in the manifest, but with absolute paths and only for the present machine. */
export interface ResolvedNativeRuntime extends Omit<ModuleNativeRuntime, 'executables' | 'notices'> {
  ffmpeg: ModuleExecutable;
  ffprobe: ModuleExecutable;
}

/**
 * The two integrity members are optional whatever integrityStatus says.
 */
export interface ResolvedPlanAsset {
  id: string;
  moduleId: string;
  moduleVersion: string;
  path: string;
  kind: ModuleAsset['kind'];
  integrityStatus: 'verified' | 'unverified';
  integrityFile?: string;
  integrityFileSha256?: string;
}

const word = text(200);
const version = text(100);
const path = text(2_000);

/**
 * The readers here are constants that run while the file loads, so each must stand above the
 * readers built from it.
 */
const executable = members<ModuleExecutable>({ path, sha256: digest });

const nativeRuntime = members<ResolvedNativeRuntime>({
  id: word,
  kind: oneOf(['ffmpeg']),
  platform: oneOf(['darwin', 'win32']),
  arch: oneOf(['arm64', 'x64']),
  version,
  ffmpeg: executable,
  ffprobe: executable,
});

const canvasView = members<ModuleCanvasView>({ adapterId: word, kind: text(80), protocolVersion: text(40) });

/**
 * The first type and argument hold the required members, the second those that may be absent. A
 * new member that stored plans may lack belongs in the second group and needs a default in
 * planModule.
 */
const moduleMembers = members<
  Omit<ResolvedPlanModule, 'nativeRuntimes' | 'canvasViews'>,
  Pick<ResolvedPlanModule, 'nativeRuntimes' | 'canvasViews'>
>(
  {
    id: word,
    version,
    packageRoot: path,
    type: oneOf(['module', 'capability', 'domain']),
    origin: oneOf(['builtin', 'installed', 'external']),
    entrypoints: listOf(members<ResolvedEntrypoint>({ kind: oneOf(['prompt', 'skill', 'extension']), path })),
  },
  { nativeRuntimes: listOf(nativeRuntime), canvasViews: listOf(canvasView) },
);

/**
 * Returns undefined for a module that must be refused; the caller turns that into the finding for
 * the element.
 */
function planModule(value: unknown): ResolvedPlanModule | undefined {
  const module = moduleMembers(value);
  if (!module) return undefined;
  const { nativeRuntimes = [], canvasViews = [], ...others } = module;
  // Each adapterId may occur once per module. Two views that both use "map" give a set of 1
  // against 2 views, so the module is refused; with no views, 0 equals 0 and it passes.
  const adapterIds = new Set(canvasViews.map(({ adapterId }) => adapterId));
  return adapterIds.size === canvasViews.length ? { ...others, nativeRuntimes, canvasViews } : undefined;
}

/**
 * Leaves out the two optional integrity members, which planAsset reads itself.
 */
const assetMembers = members<Omit<ResolvedPlanAsset, 'integrityFile' | 'integrityFileSha256'>>({
  id: word,
  moduleId: word,
  moduleVersion: version,
  path,
  kind: oneOf(['knowledge', 'data', 'template']),
  integrityStatus: oneOf(['verified', 'unverified']),
});

function planAsset(value: unknown): ResolvedPlanAsset | undefined {
  const asset = assetMembers(value);
  // The empty object only keeps the destructuring from throwing when the value is no object; the
  // asset is then refused below because assetMembers found nothing.
  const { integrityFile, integrityFileSha256 } = asRecord(value) ?? {};
  const sha256 = text(64)(integrityFileSha256);
  // A missing digest is fine, but one that was read must fit the pattern: 63 hex digits refuse the
  // whole asset.
  if (!asset || (sha256 !== undefined && !SHA256_RE.test(sha256))) return undefined;
  return { ...asset, ...present({ integrityFile: path(integrityFile), integrityFileSha256: sha256 }) };
}

/**
 * Keeps reading after a bad part, so that one call reports the faults of several parts. Only a
 * value that is no object ends the reading at once.
 */
export function parseResolvedSessionPlanStructured(value: unknown): ParseResult<ResolvedSessionPlan> {
  return parse<ResolvedSessionPlan>((findings) => {
    const plan = record(value, 'plan', findings, fault('invalid_type', 'Resolved session plan must be an object.'));
    if (!plan) return undefined;
    checkSchemaVersion(plan, RESOLVED_SESSION_PLAN_SCHEMA_VERSION, 'Unsupported resolved session plan schemaVersion.');
    // The profile has its own parser; adopting its result adds its findings to those of the plan.
    const profile = findings.adopt(parseSessionProfileStructured(plan.raw('profile')));
    const platform = plan.required(
      'platform',
      members({ name: oneOf(PLATFORM_NAMES), version }),
      fault('invalid_type', 'Invalid platform identity.'),
    );
    const domain = plan.required(
      'domain',
      members<ResolvedSessionPlan['domain']>({ id: word, version }),
      fault('invalid_type', 'Invalid domain identity.'),
    );
    // readOrigin is a constant declared further down. That works because it is looked up when this
    // function runs, not while the file loads.
    const origin = readOrigin(value);
    if (!origin) {
      // The three members are read as one record, so a fault in one or in all of them gives a
      // single finding, placed at the plan itself.
      findings.report(fault('invalid_type', 'runtime, workspace and createdAt are required.'), 'plan', value);
    }
    const modules = identified(plan, 'modules', planModule, {
      list: fault('invalid_type', 'modules must be an array.'),
      element: fault('invalid_type', 'Invalid or duplicate resolved Module.'),
    });
    const assets = identified(plan, 'assets', planAsset, {
      list: fault('invalid_type', 'assets must be an array.'),
      element: fault('invalid_type', 'Invalid or duplicate resolved asset.'),
    });
    const all = complete({ profile, platform, domain, origin, modules, assets });
    // Members that are not listed here are dropped, among them a "missing" list in the input.
    return (
      all && {
        schemaVersion: RESOLVED_SESSION_PLAN_SCHEMA_VERSION,
        platform: { name: PLATFORM_NAMES[0], version: all.platform.version },
        profile: all.profile,
        domain: all.domain,
        modules: all.modules,
        assets: all.assets,
        ...all.origin,
      }
    );
  });
}

/** Where, when and with which versions the plan was made. */
const readOrigin = members<Pick<ResolvedSessionPlan, 'runtime' | 'workspace' | 'createdAt'>>({
  runtime(value) {
    const runtime = asRecord(value);
    // An object with neither version is accepted, but a runtime that is no object makes readOrigin
    // fail.
    return runtime && present({ piVersion: version(runtime.piVersion), pythonVersion: version(runtime.pythonVersion) });
  },
  workspace: path,
  createdAt: text(80),
});

/** Returns the extension files in loading order: by module, and within a module as it lists them. */
export function planExtensions(plan: ResolvedSessionPlan): string[] {
  return entrypoints(plan, 'extension');
}

/**
 * Keeps the same order as planExtensions.
 */
export function planSkills(plan: ResolvedSessionPlan): string[] {
  return entrypoints(plan, 'skill');
}

/** Returns the path of the domain's prompt template. */
export function planPromptPath(plan: ResolvedSessionPlan): string | undefined {
  // Takes the first prompt in module order. If the first module lists only skills and the next two
  // list a prompt each, the second module's prompt is returned; without any prompt the result is
  // undefined.
  return entrypoints(plan, 'prompt')[0];
}

function entrypoints({ modules }: ResolvedSessionPlan, kind: ResolvedEntrypoint['kind']): string[] {
  return modules.flatMap((module) => moduleEntrypoints(module, kind));
}

export function moduleEntrypoints(module: ResolvedPlanModule, kind: ResolvedEntrypoint['kind']): string[] {
  // The path in the last step is the entrypoint's own and hides the reader of the same name above.
  return module.entrypoints.filter((entrypoint) => entrypoint.kind === kind).map(({ path }) => path);
}

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import {
  moduleEntrypoints,
  planExtensions,
  planSkills,
  type ResolvedPlanAsset,
  type ResolvedPlanModule,
  type ResolvedSessionPlan,
} from '../../contracts/session-plan.ts';
import { Failure } from '../../node/failure.ts';
import { SHIPPED_PI_ENTRY } from '../../node/runtime-resolver.ts';
import { assertPiResourceBoundary, piProcessEnv } from './pi-runtime.ts';
import { SERVICE_DEFINITIONS, SESSION_SERVICES, type SessionService } from './session-services.ts';
import { loadProjectPrompt, loadSystemPrompt, missingPartsNote, type PromptSettings } from './system-prompts.ts';

/** Determines the arguments and the environment with which a conversation's agent process is started. */

export interface SessionLaunchInput {
  /** Aborted when nobody is waiting for this start any more. */
  signal: AbortSignal;
  cwd: string;
  sessionId: string;
  /** The path at which the history is or will be. */
  sessionFile: string;
  modelSpec: string;
  appendSystemPrompt: string;
  resolvedSessionPlan: ResolvedSessionPlan;
  serviceTokens: Readonly<Record<SessionService, string>>;
  endpoints: Readonly<Record<SessionService, string>>;
}

export interface PiLaunch {
  args: string[];
  env: NodeJS.ProcessEnv;
  /** Sent to the agent before anything else. */
  firstCommand?: object;
}

export interface SessionLaunchSettings extends PromptSettings {
  /** These come before the agent's own arguments: its entry script, unless it is an executable. */
  piCommandArgs: readonly string[];
  agentDirectory: string;
  sessionsDirectory: string;
  cacheDirectory: string;
  /** Extensions of this product, which every agent loads first. */
  projectExtensions: readonly string[];
  /** Returns the paths of the contract files for a module's tools. Throws if one of them is invalid. */
  toolContractFiles(packageRoot: string, moduleId: string): string[];
}

/** The agent looks for nothing by itself. Everything that it loads is in its conversation's plan. */
const FIXED_ARGS = [
  '--mode',
  'rpc',
  '--offline',
  '--no-extensions',
  '--no-skills',
  '--no-prompt-templates',
  '--no-themes',
  '--no-approve',
];
const MAXIMUM_FRONT_MATTER = 16_000;

/** Only reads files and starts nothing. */
export function buildSessionPiLaunch(input: SessionLaunchInput, settings: SessionLaunchSettings): PiLaunch {
  const { cwd, resolvedSessionPlan: plan, sessionFile, modelSpec } = input;
  const { piCommandArgs, projectExtensions } = settings;
  assertPiResourceBoundary(piCommandArgs);
  const contractFiles = new Map(
    plan.modules.map(({ id, packageRoot }) => [id, settings.toolContractFiles(packageRoot, id)]),
  );
  const systemPrompt = loadSystemPrompt(settings);
  const appendedPrompt = [
    loadProjectPrompt(settings, cwd, plan),
    missingPartsNote(plan),
    input.appendSystemPrompt.trim(),
  ]
    .filter(Boolean)
    .join('\n\n');
  // Every account of the machine can read the arguments of a process, and their length is limited. Other runtimes than
  // our own take the prompts only there.
  const isShipped = piCommandArgs[0]?.endsWith(SHIPPED_PI_ENTRY) ?? false;
  const args = [
    ...piCommandArgs,
    ...FIXED_ARGS,
    ...(isShipped ? [] : ['--system-prompt', systemPrompt]),
    ...files('--extension', projectExtensions, 'Project extension'),
    ...files('--extension', planExtensions(plan), 'Built-in extension'),
    ...files('--skill', planSkills(plan), 'Built-in skill'),
    ...(isShipped ? [] : ['--append-system-prompt', appendedPrompt]),
    ...(sessionFile ? ['--session', sessionFile] : []),
    ...(modelSpec ? ['--model', modelSpec] : []),
  ];
  const modules = plan.modules.map((module) => describeModule(module, contractFiles.get(module.id) ?? []));
  const env = piProcessEnv({
    PI_CODING_AGENT_DIR: settings.agentDirectory,
    PI_CODING_AGENT_SESSION_DIR: settings.sessionsDirectory,
    BRELK_DISABLED: '1',
    BRELK_PYTHON_COMMAND: settings.pythonCommand,
    ORBANQUEL_SESSION_MODULES_JSON: JSON.stringify(modules),
    ...serviceEnvironment(input),
    MPLCONFIGDIR: join(settings.cacheDirectory, 'matplotlib'),
    PYTHONPYCACHEPREFIX: join(settings.cacheDirectory, 'python'),
    ...assetMap('ORBANQUEL_KNOWLEDGE_ASSETS_JSON', plan, 'knowledge'),
    ...assetMap('ORBANQUEL_DATA_ASSETS_JSON', plan, 'data'),
  });
  return { args, env, ...(isShipped && { firstCommand: { type: 'set_prompts', systemPrompt, appendedPrompt } }) };
}

function files(flag: string, paths: readonly string[], kind: string): string[] {
  return paths.flatMap((path) => {
    if (!existsSync(path)) throw new Failure(`${kind} not found: ${path}`);
    return [flag, path];
  });
}

function serviceEnvironment({ endpoints, sessionId, serviceTokens }: SessionLaunchInput): Record<string, string> {
  return Object.fromEntries(
    SESSION_SERVICES.flatMap((service) => {
      const prefix = SERVICE_DEFINITIONS[service].environmentPrefix;
      return [
        [`${prefix}_ENDPOINT`, endpoints[service]],
        [`${prefix}_SESSION_ID`, sessionId],
        [`${prefix}_TOKEN`, serviceTokens[service]],
      ];
    }),
  );
}

function assetMap(variable: string, { assets }: ResolvedSessionPlan, kind: ResolvedPlanAsset['kind']) {
  const paths = assets.filter((asset) => asset.kind === kind).map(({ id, path }) => [id, path]);
  return paths.length > 0 ? { [variable]: JSON.stringify(Object.fromEntries(paths)) } : {};
}

/** Returns what the agent can learn about a module without loading it. */
function describeModule(module: ResolvedPlanModule, contractFiles: string[]) {
  const { id, version, packageRoot } = module;
  const manifest = asRecord(JSON.parse(readFileSync(join(packageRoot, 'manifest.json'), 'utf8'))) ?? {};
  const skills = moduleEntrypoints(module, 'skill');
  return {
    id,
    version,
    name: manifest.name,
    description: manifest.description || presentedDescription(manifest),
    searchText: [JSON.stringify(manifest.presentation ?? {}), ...skills.map(frontMatter)].join(' '),
    extensions: moduleEntrypoints(module, 'extension'),
    skills,
    contractFiles,
  };
}

function presentedDescription({ presentation }: JsonRecord): unknown {
  const { defaultLocale, locales } = asRecord(presentation) ?? {};
  return asRecord(asRecord(locales)?.[String(defaultLocale ?? 'zh-CN')])?.description ?? '';
}

function frontMatter(file: string): string {
  const text = readFileSync(file, 'utf8');
  if (!text.startsWith('---')) return '';
  const end = text.indexOf('\n---', 3);
  return text.slice(0, end < 0 ? 3 : Math.min(end + 4, MAXIMUM_FRONT_MATTER));
}

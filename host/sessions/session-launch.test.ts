/*
 * Checks the arguments and environment that `buildSessionPiLaunch` derives from a session plan,
 * and the faults that make it throw. Each test gets a new folder with real prompt, skill,
 * extension and manifest files, because the launch depends on what is on disk. The failing cases
 * start from the same valid input and damage one thing in it.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import type { ResolvedPlanModule, ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { buildSessionPiLaunch, type SessionLaunchInput, type SessionLaunchSettings } from './session-launch.ts';
import { forEachService } from './session-services.ts';

let folder: string;

/**
 * Creates missing parent folders and returns the full path, so that a plan entry can be declared
 * together with its file.
 */
function write(path: string, text: string): string {
  const file = join(folder, path);
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, text);
  return file;
}

function module(id: string, entrypoints: ResolvedPlanModule['entrypoints']): ResolvedPlanModule {
  write(
    `${id}/manifest.json`,
    JSON.stringify({ name: id, presentation: { locales: { 'zh-CN': { description: '路' } } } }),
  );
  const packageRoot = join(folder, id);
  const type = 'module' as const;
  return {
    id,
    version: '1.0.0',
    packageRoot,
    type,
    origin: 'builtin',
    entrypoints,
    nativeRuntimes: [],
    canvasViews: [],
  };
}

let settings: SessionLaunchSettings;
let input: SessionLaunchInput;
let prompt: string;
beforeEach(() => {
  folder = temporaryFolder();
  const skill = { kind: 'skill' as const, path: write('roads/SKILL.md', '---\nname: roads\n---\n# Roads') };
  const extension = { kind: 'extension' as const, path: write('tools/tool.mjs', '') };
  // The upper-case placeholders are filled in. `{{name}}` is in lower case and must stay in the
  // prompt as it is.
  prompt = write('roads/prompt.md', ' In {{TASK_WORKING_DIRECTORY}}: {{DATA_ROOT}}, {{KNOWLEDGE_ROOT}}. {{name}}\n');
  const plan: ResolvedSessionPlan = {
    schemaVersion: 3,
    platform: { name: 'Orbanquel Agent', version: '3.24.0' },
    profile: defaultSessionProfile(),
    domain: { id: 'roads', version: '1.0.0' },
    modules: [module('roads', [{ kind: 'prompt', path: prompt }, skill]), module('tools', [extension])],
    assets: [
      {
        id: 'counts',
        moduleId: 'tools',
        moduleVersion: '1.0.0',
        path: '/data',
        kind: 'data',
        integrityStatus: 'verified',
      },
    ],
    runtime: {},
    workspace: '/work/$&',
    createdAt: '',
  };
  // The two system prompts below have the same text, so the expected result doesn't depend on the
  // platform that runs the test.
  settings = {
    appRoot: folder,
    systemPromptFile: write('prompts/PI_SYSTEM.md', 'You help.\n'),
    pythonCommand: 'python3',
    piCommandArgs: ['main.js'],
    agentDirectory: '/agent',
    sessionsDirectory: '/sessions',
    cacheDirectory: '/cache',
    projectExtensions: [],
    toolContractFiles: (_, id) => (id === 'tools' ? ['/contract.json'] : []),
  };
  for (const system of ['POSIX', 'WINDOWS']) write(`prompts/PI_SYSTEM_${system}.md`, 'This system.');
  // In a replacement string, `$&` stands for the matched text. A folder with these characters in
  // its name shows whether the path reaches the prompt literally.
  input = {
    signal: new AbortController().signal,
    cwd: '/work/$&',
    sessionId: 'brelk_1',
    sessionFile: '/sessions/a.jsonl',
    modelSpec: 'test/scripted:high',
    appendSystemPrompt: ' Be brief. ',
    resolvedSessionPlan: plan,
    serviceTokens: forEachService(() => 'secret'),
    endpoints: forEachService(() => 'http://127.0.0.1:1'),
  };
});

it('gives an agent exactly what is in its plan', () => {
  // A variable in the host's own environment that no plan mentions. It must not reach the agent.
  vi.stubEnv('BRELK_PASS', 'door');
  const { args, env } = buildSessionPiLaunch(input, settings);
  // Restored before the first expectation, so a failing one can't leave the variable behind for
  // other tests.
  vi.unstubAllEnvs();
  // Collects each argument that directly follows the flag, so a flag that is given twice yields
  // two values.
  const valuesOf = (flag: string) => args.flatMap((arg, index) => (args[index - 1] === flag ? [arg] : []));
  expect(args.slice(0, 3)).toEqual(['main.js', '--mode', 'rpc']);
  expect(valuesOf('--system-prompt')).toEqual(['You help.\n\nThis system.']);
  expect(valuesOf('--extension')).toEqual([join(folder, 'tools/tool.mjs')]);
  expect(valuesOf('--skill')).toEqual([join(folder, 'roads/SKILL.md')]);
  // The plan has one data asset and none for knowledge, hence `counts=/data` and `<not
  // installed>`. Both texts lose their outer spaces and are joined by a blank line.
  expect(valuesOf('--append-system-prompt')).toEqual([
    'In /work/$&: counts=/data, <not installed>. {{name}}\n\nBe brief.',
  ]);
  expect(valuesOf('--model')).toEqual(['test/scripted:high']);
  expect(env).toMatchObject({ BRELK_MODULE_TOKEN: 'secret', ORBANQUEL_DATA_ASSETS_JSON: '{"counts":"/data"}' });
  expect(env).not.toHaveProperty('BRELK_PASS');
  // The search text combines the manifest's presentation with the front matter of the skill. The
  // pattern ends at the closing `---`, so the body `# Roads` must not follow.
  expect(JSON.parse(env.ORBANQUEL_SESSION_MODULES_JSON ?? '')).toMatchObject([
    { id: 'roads', description: '路', searchText: expect.stringMatching(/^\{"locales".* ---\nname: roads\n---$/s) },
    { id: 'tools', extensions: [join(folder, 'tools/tool.mjs')], contractFiles: ['/contract.json'] },
  ]);
});

// The damage is a function because the paths and settings exist only after `beforeEach` has run.
// In the first case `{{HOME}}` occurs twice but is reported once.
it.each<[string, () => void]>([
  [
    'Unknown project prompt placeholders: {{HOME}}, {{USER}}',
    () => writeFileSync(prompt, '{{HOME}} {{USER}} {{HOME}}'),
  ],
  ['Project prompt not found', () => rmSync(prompt)],
  ['Built-in skill not found', () => rmSync(join(folder, 'roads/SKILL.md'))],
  ['System prompt is empty', () => writeFileSync(settings.systemPromptFile, ' \n')],
  [
    'Pi resource boundary patch is missing',
    () => {
      // The loader file exists here, so its presence alone doesn't satisfy the check.
      write('core/resource-loader.js', '// One note is not enough');
      settings.piCommandArgs = [join(folder, 'cli.js')];
    },
  ],
])('starts nothing: %s', (message, damage) => {
  damage();
  expect(() => buildSessionPiLaunch(input, settings)).toThrow(message);
});

/*
 * Gives fixed answers to the settings commands, laid over those of frame-answers.ts. Tables hold
 * the models, providers, archive and migration data, and `settingsCommands` passes functions that
 * read them to `answering`. Two things let a page vary the result: `?empty` takes the models out
 * of some answers, and `pretendDesktop` puts a desktop bridge on `window`.
 */
import type { UpdateState } from '../../../contracts/desktop-bridge.ts';
import type { AvailableModel, ProviderSummary } from '../../../contracts/model.ts';
import type { ModuleArchiveInspection } from '../../../contracts/platform-overview.ts';
import { answering, frameCommands, OVERVIEW } from './frame-answers.ts';

/** The host's answers about models, the login, archives and earlier data on trial pages. */

const MODELS: AvailableModel[] = [
  model('anvil', 'anvil-4-sonata-20260514', 'Anvil 4 Sonata', 200_000, true, true),
  model('anvil', 'anvil-4-etude', 'Anvil 4 Etude', 200_000, false, true),
  model('local-0b51cd5e8f21', 'model-32b-instruct-q4', 'Model 32B', 0, true, false),
  model(
    'local-0b51cd5e8f21',
    'a-model/with-an-identifier-that-is-a-good-deal-longer-than-anybody-would-wish-for:latest',
    'A model with a name that is a good deal longer than anybody would wish for',
    1_048_576,
    false,
    false,
  ),
  model('mesa', 'mesa-large', 'Mesa Large', 131_072, false, false),
];

/**
 * For the connected providers, `modelCount` agrees with the entries in `MODELS`: two for `anvil`,
 * two for the local one and one for `mesa`. Change both together. `cedar` is not connected, and
 * its 14 models are not listed.
 */
const PROVIDERS: ProviderSummary[] = [
  provider('anvil', 'Anvil', { connected: true, credentialStored: true, modelCount: 2 }),
  provider('cedar', 'Cedar AI', { modelCount: 14 }),
  provider('local-0b51cd5e8f21', 'Local · 127.0.0.1:11434', {
    connected: true,
    credentialStored: true,
    custom: true,
    baseUrl: 'http://127.0.0.1:11434/v1',
    api: 'openai-completions',
    modelCount: 2,
  }),
  provider('mesa', 'Mesa', { connected: true, modelCount: 1 }),
];

/**
 * Holds one module for each status, tied together by the index. `conflict` comes third, so its id
 * ends in 2, as its message says, and its name is `Maps`. Another order of statuses needs other
 * names and another message.
 */
const ARCHIVE: ModuleArchiveInspection = {
  importId: 'import',
  sourceName: 'signal-modules-2026.zip',
  compressedBytes: 1,
  uncompressedBytes: 12_400_000,
  modules: (['ready', 'installed', 'conflict', 'invalid'] as const).map((status, index) => ({
    id: `com.example.signal-${index}`,
    name: ['Signal timing', 'Ring road data', 'Maps', 'Broken'][index] ?? '',
    version: '1.2.0',
    type: 'module',
    dependencies: [],
    skills: 2,
    extensions: 1,
    assets: 3,
    nativeRuntimes: 0,
    uncompressedBytes: 1,
    status,
    ...(status === 'conflict' && { message: 'A built-in module has this id: com.example.signal-2' }),
    ...(status === 'invalid' && { message: 'manifest.json: skills[0] must be a relative path inside the package' }),
  })),
};

/**
 * Serves both in the list and in the detail answer. Its `id` also forms the path of that detail in
 * `MIGRATION`.
 */
const ITEM = {
  id: 'mig_0b51cd5e-8f21-4c11-9f44-8b3f0c7a1e22',
  kind: 'workspace',
  path: '/home/someone/projects/解放路改善',
  workspaceId: 'w1',
  state: 'needs-review',
  stage: 'inventory',
  revision: 3,
  error: { code: 'private_state_ambiguous', message: 'Review unproven private-state associations before conversion.' },
};

/**
 * Keyed by the path that is asked for. Only the first item has a detail, so the path of `mig_2`
 * gives `undefined`. The three issues have one candidate, two candidates and none.
 */
const MIGRATION: Record<string, object> = {
  '/api/migration': {
    dataState: 'ready',
    phase: 'needs-attention',
    pending: 0,
    blocked: 1,
    report: '/home/someone/.local/share/orbanquel/migration/inventory.json',
    inventory: { items: [ITEM, { ...ITEM, id: 'mig_2', workspaceId: 'w2', state: 'ready', error: null }] },
  },
  [`/api/migration/items/${ITEM.id}`]: {
    item: ITEM,
    reportDigest: '9f2c'.repeat(16),
    sources: [{ path: 'sessions/2026-05.jsonl', bytes: 81_220, sha256: '77ab'.repeat(16) }],
    observations: [],
    prepared: {
      sourceDigest: '1e22'.repeat(16),
      notes: [],
      issues: [['conv_1'], ['conv_1', 'conv_2'], []].map((candidates, index) => ({
        sourceId: `source_${index}`,
        file: 'attachments.json',
        key: `detector_${index}.csv`,
        reason: 'No unique complete message/resource association can be proven.',
        candidates,
      })),
    },
    reportError: null,
  },
  '/api/workspaces/w1/runtime-diagnostics': {
    phase: 'running',
    generation: 'gen-12',
    conversationId: 'c1',
    directory: '/home/someone/projects/解放路改善',
    processes: [{ pid: 4812, state: 'running', observation: { state: 'running' } }],
  },
};

const { platform, session } = frameCommands;
/**
 * The presence of `?empty` counts, whatever its value, and it is read once as the module loads. It
 * empties the available and the discovered models, while `refreshModels` still answers with
 * `MODELS`.
 */
const isEmpty = new URLSearchParams(location.search).has('empty');

/**
 * The spreads come first, so an answer written here replaces one of the same name from
 * frame-answers.ts. `STORAGE` is declared further down, so the function that reads it must not run
 * before the module has loaded. The agent's model, `gone/model`, is not among `MODELS`.
 */
export const settingsCommands = {
  session: {
    ...session,
    close: answering('close', () => undefined),
    migration: answering('migration', (path?: string) => MIGRATION[path ?? '/api/migration']),
  },
  agent: {
    getState: answering('getState', () => ({
      model: { provider: 'gone', id: 'model' },
      thinkingLevel: 'high',
      autoCompactionEnabled: true,
    })),
    setModel: answering('setModel', () => undefined),
    setThinkingLevel: answering('setThinkingLevel', () => undefined),
    setAutoCompaction: answering('setAutoCompaction', () => undefined),
  },
  platform: {
    ...platform,
    getAvailableModels: answering('getAvailableModels', () => (isEmpty ? [] : MODELS)),
    getModelProviders: answering('getModelProviders', () => PROVIDERS),
    refreshModels: answering('refreshModels', () => ({
      models: MODELS,
      errors: [{ provider: 'mesa', message: 'HTTP 503' }, { message: 'The catalog could not be read.' }],
    })),
    discoverLocalModels: answering('discoverLocalModels', ({ baseUrl }: { baseUrl: string }) => {
      // The digits `1234` anywhere in the address make the search fail, so a test can choose the
      // outcome. Port 11434 does not contain them and succeeds.
      if (baseUrl.includes('1234')) throw { message: '无法连接本地模型服务，请确认服务已启动且地址可访问' };
      // Positions 2 and 3 are the two local models. A model inserted before them in `MODELS` would
      // shift this range.
      const models = MODELS.slice(2, 4).map(({ id }) => ({ id, name: id }));
      return { baseUrl, models: isEmpty ? [] : models };
    }),
    getAuth: answering('getAuth', () => ({ configured: true, enabled: true })),
    setAuth: answering('setAuth', (enabled: boolean) => ({ enabled })),
    getOverview: answering('getOverview', () => ({ ...OVERVIEW, storage: STORAGE })),
    openLogsDirectory: answering('openLogsDirectory', () => undefined),
    inspectModuleArchive: answering('inspectModuleArchive', () => ARCHIVE),
    discardModuleArchive: answering('discardModuleArchive', () => undefined),
  },
};

const STORAGE = {
  root: '/home/someone/.local/share/orbanquel',
  scenario: '/home/someone/.local/share/orbanquel/a-folder-with-a-long-name/another-folder-with-a-long-name/scenario',
  models: '/home/someone/.local/share/orbanquel/agent/models.json',
  settings: '/home/someone/.local/share/orbanquel/settings.json',
  modules: '/home/someone/.local/share/orbanquel/modules',
  logs: '/home/someone/.local/share/orbanquel/logs',
};

/** Pretends that the page is in a desktop application with this update. */
export function pretendDesktop(update: Partial<UpdateState>): void {
  // Fields in `update` win over the two defaults. Because of the cast, the compiler won't report a
  // required field that the caller left out.
  const state = { currentVersion: '3.24.0', phase: 'idle', ...update } as UpdateState;
  // The four update calls resolve to this same state, and `subscribe` never calls its listener, so
  // the phase stays as given, even after a download or an install.
  const answer = async () => state;
  const none = async () => undefined;
  document.documentElement.dataset.desktopPlatform = 'linux';
  Object.assign(window, {
    orbanquelDesktop: {
      update: { getState: answer, check: answer, download: answer, install: answer, subscribe: () => () => undefined },
      window: { minimize: none, toggleMaximize: none, isMaximized: async () => false, close: none },
      // Ignores which file was chosen. The file name agrees with `sourceName` in `ARCHIVE`.
      filePath: () => '/home/someone/signal-modules-2026.zip',
    },
  });
}

/**
 * A function declaration is hoisted, so `MODELS` can call it while the module loads. An arrow
 * function in a `const` down here would not be ready yet. The same holds for `provider`.
 */
function model(
  provider: string,
  id: string,
  name: string,
  contextWindow: number,
  thinking: boolean,
  images: boolean,
): AvailableModel {
  return { provider, id, name, contextWindow, maxOutput: 16_384, thinking, images };
}

/**
 * Starts from a provider that is not connected and has no stored credential, then lets `change`
 * override. `cedar` changes only `modelCount` and keeps the rest.
 */
function provider(id: string, name: string, change: Partial<ProviderSummary>): ProviderSummary {
  return {
    id,
    name,
    connected: false,
    credentialStored: false,
    custom: false,
    authMethods: ['api_key'],
    modelCount: 0,
    ...change,
  };
}

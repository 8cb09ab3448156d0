import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, it } from 'vitest';
import { startModelServer } from '../tests/model-server/model-server.ts';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { ModelRuntime } from './model-library.ts';

let folder: string;
let files: { authPath: string; modelsPath: string };
beforeEach(() => {
  folder = temporaryFolder();
  files = { authPath: join(folder, 'auth.json'), modelsPath: join(folder, 'models.json') };
});

const configure = (providers: object) => writeFileSync(files.modelsPath, JSON.stringify({ providers }));
const login = (runtime: ModelRuntime, provider: string, key: string) =>
  runtime.login(provider, 'api_key', { prompt: () => key, notify: () => {} });

it('offers the models of configured providers, with the user’s own and changed ones', async () => {
  configure({
    openai: { modelOverrides: { 'gpt-4o': { name: 'Mine', maxTokens: 100 } }, models: [{ id: 'gpt-5', name: 'Own' }] },
    local: {
      baseUrl: 'http://localhost:1/v1',
      api: 'openai-completions',
      apiKey: 'dummy-credential',
      models: [{ id: 'a/b:c' }],
    },
    closed: { baseUrl: 'http://localhost:2/v1', api: 'openai-completions', models: [{ id: 'x' }] },
    foreign: { baseUrl: 'http://localhost:3', api: 'spoken-nowhere', apiKey: 'k', models: [{ id: 'y' }] },
  });
  const runtime = await ModelRuntime.create(files);
  expect(runtime.getAvailable()).toEqual([
    {
      provider: 'local',
      id: 'a/b:c',
      name: 'a/b:c',
      api: 'openai-completions',
      baseUrl: 'http://localhost:1/v1',
      contextWindow: 128_000,
      reasoning: false,
      input: ['text'],
    },
  ]);

  await login(runtime, 'openai', 'k');
  await login(runtime, 'closed', 'k');
  const names = new Map(runtime.getAvailable().map((model) => [`${model.provider}/${model.id}`, model.name]));
  expect(names.get('openai/gpt-4o')).toBe('Mine');
  expect(names.get('openai/gpt-5')).toBe('Own');
  expect(names.get('closed/x')).toBe('x');
  expect(runtime.getProviderAuthStatus('closed')).toEqual({ configured: true, source: 'stored' });
});

it('leaves no trace of a key after a logout, and keeps the other keys', async () => {
  const runtime = await ModelRuntime.create(files);
  await login(runtime, 'openai', 'secret-one');
  writeFileSync(
    files.authPath,
    JSON.stringify({ ...JSON.parse(readFileSync(files.authPath, 'utf8')), other: { key: 'two' } }),
  );
  await runtime.logout('openai');
  expect(runtime.listCredentials()).toEqual([{ providerId: 'other' }]);
  expect(readdirSync(folder)).toEqual(['auth.json']);
  expect(statSync(files.authPath).mode & 0o777).toBe(0o600);
  expect(readFileSync(files.authPath, 'utf8')).not.toContain('secret-one');
});

it('reports a damaged configuration until it is repaired', async () => {
  const runtime = await ModelRuntime.create(files);
  writeFileSync(files.modelsPath, '{"providers":');
  await runtime.reloadConfig();
  expect(runtime.getError()).toContain('models.json');
  configure({});
  await runtime.reloadConfig();
  expect(runtime.getError()).toBeUndefined();
});

it('fetches the lists of built-in providers, and keeps the old one when that fails', async () => {
  const server = await startModelServer([], {
    apiKey: 'right',
    models: ['gpt-9', 'gpt-5', 'text-embedding-3', 'gpt-9-audio', 'claude-9', 'gemini-9-pro', 'gemini-9-tts'],
  });
  try {
    const [openai, anthropic, google] = Array(3).fill({ baseUrl: server.baseUrl });
    configure({ openai, anthropic, google });
    const runtime = await ModelRuntime.create(files);
    const ids = () => runtime.getModels('openai').map(({ id }) => id);
    for (const provider of ['openai', 'anthropic', 'google']) await login(runtime, provider, 'right');
    expect(await runtime.refresh({ allowNetwork: true })).toEqual({ errors: new Map(), aborted: false });
    expect(ids()).toEqual(['gpt-5', 'gpt-9']);
    expect(runtime.getModels('anthropic')).toMatchObject([{ id: 'claude-9', contextWindow: 200_000 }]);
    expect(runtime.getModels('google').map(({ id }) => id)).toEqual(['gemini-9-pro']);
    await login(runtime, 'openai', 'wrong');
    const { errors } = await runtime.refresh({ allowNetwork: true });
    expect(errors.get('openai')?.message).toBe('HTTP 401 Unauthorized');
    expect(ids()).toEqual(['gpt-5', 'gpt-9']);
    const { aborted } = await runtime.refresh({ allowNetwork: true, signal: AbortSignal.abort() });
    expect(aborted).toBe(true);
  } finally {
    await server.close();
  }
});

it('stores what the providers’ lists say about their models, and reads lists that contain only ids', async () => {
  const kind = (supported: boolean) => ({ supported });
  const types = { adaptive: kind(true), enabled: kind(false), disabled: kind(true) };
  const server = await startModelServer([], {
    models: [
      {
        id: 'claude-9',
        display_name: 'Claude 9',
        max_input_tokens: 1_000_000,
        max_tokens: 128_000,
        capabilities: { image_input: kind(true), thinking: { supported: true, types } },
      },
      {
        name: 'models/gemini-9-pro',
        displayName: 'Gemini 9 Pro',
        inputTokenLimit: 2_000_000,
        outputTokenLimit: 99_000,
      },
    ],
  });
  try {
    writeFileSync(join(folder, 'fetched-models.json'), JSON.stringify({ openai: ['gpt-4.2', 'gpt-5', 'gpt-9'] }));
    configure({ anthropic: { baseUrl: server.baseUrl }, google: { baseUrl: server.baseUrl } });
    const runtime = await ModelRuntime.create(files);
    for (const provider of ['anthropic', 'google']) await login(runtime, provider, 'key');
    expect((await runtime.refresh({ allowNetwork: true })).errors).toEqual(new Map());
    expect([...runtime.getModels('anthropic'), ...runtime.getModels('google')]).toMatchObject([
      {
        id: 'claude-9',
        name: 'Claude 9',
        contextWindow: 1_000_000,
        maxTokens: 128_000,
        thinkingKinds: ['adaptive', 'disabled'],
      },
      { id: 'gemini-9-pro', name: 'Gemini 9 Pro', contextWindow: 2_000_000, maxTokens: 99_000, reasoning: true },
    ]);
    expect(runtime.getModels('openai')).toMatchObject([
      { id: 'gpt-5', name: 'GPT-5', reasoning: true, lowestThinking: 'minimal' },
      { id: 'gpt-4.2', reasoning: false },
      { id: 'gpt-9', name: 'gpt-9', reasoning: true, lowestThinking: 'none' },
    ]);
  } finally {
    await server.close();
  }
});

it('speaks the newer protocol with OpenAI only, and not with servers that take its place', async () => {
  const apiOf = async (openai: object) => {
    configure({ openai });
    const [model] = (await ModelRuntime.create(files)).getModels('openai');
    return { api: model?.api, lowestThinking: model?.lowestThinking };
  };
  expect(await apiOf({ modelOverrides: {} })).toEqual({ api: 'openai-responses', lowestThinking: 'none' });
  expect(await apiOf({ baseUrl: 'http://localhost:1/v1' })).toEqual({ api: 'openai-completions' });
  expect(await apiOf({ baseUrl: 'http://localhost:1/v1', api: 'openai-responses' })).toEqual({
    api: 'openai-responses',
  });
});

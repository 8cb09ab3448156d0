import { once } from 'node:events';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { PiModelConfig } from './pi-model-config.ts';
import { PiModelRuntime } from './pi-model-runtime.ts';
import { PiModels } from './pi-models.ts';

const libraryFile = join(import.meta.dirname, '../../agent-runtime/model-library.ts');
const baseUrl = 'http://127.0.0.1:1/v1';

let agentDirectory: string;
let models: PiModels;
let config: PiModelConfig;

beforeEach(() => {
  agentDirectory = temporaryFolder();
  models = new PiModels(agentDirectory, new PiModelRuntime({ agentDirectory, libraryFile }));
  config = new PiModelConfig(agentDirectory, models);
});

const file = (name: string) => join(agentDirectory, name);
const readProviders = () => JSON.parse(readFileSync(file('models.json'), 'utf8')).providers;
const provider = async (id: string) => (await models.listPiModelProviders()).find((summary) => summary.id === id);

test('a key is stored for its provider and nowhere else, not even after it was removed', async () => {
  const added = {
    provider: 'Own',
    modelId: 'a/b',
    api: 'openai-completions',
    baseUrl: `${baseUrl}/`,
    apiKey: 'sk-one',
  };
  expect(await config.addPiModel(added)).toEqual({ provider: 'own', modelId: 'a/b', reference: 'own/a/b' });
  const summary = await models.connectPiModelProvider('own', ' sk-two ');
  expect(summary).toMatchObject({ connected: true, credentialStored: true, custom: true, baseUrl, modelCount: 1 });
  const answers = JSON.stringify([await models.listPiModelProviders(), await models.listAvailablePiModels()]);
  const holders = () =>
    readdirSync(agentDirectory).filter((name) => /sk-(one|two)/.test(readFileSync(file(name), 'utf8')));
  expect([answers.includes('sk-'), holders()]).toEqual([false, ['auth.json']]);

  await models.disconnectPiModelProvider('own');
  expect(holders()).toEqual([]);
  await expect(models.disconnectPiModelProvider('own')).rejects.toThrow('无法在工作台中移除');
});

test('a key that no header can carry is refused, because later failures would quote it', async () => {
  await expect(models.connectPiModelProvider('openai', 'sk-a\nsk-b')).rejects.toThrow('API Key 无效');
  await expect(models.connectPiModelProvider('openai', ' ')).rejects.toThrow('API Key 不能为空');
  await expect(models.connectPiModelProvider('nobody', 'sk-a')).rejects.toThrow('未知模型供应商：nobody');
  expect(readdirSync(agentDirectory)).toEqual([]);
});

test("a provider whose models were only renamed doesn't become the user’s own", async () => {
  await config.updatePiModel({
    provider: 'openai',
    modelId: 'gpt-5',
    name: 'Mine',
    contextWindow: '1000',
    images: true,
  });
  expect(await provider('openai')).toMatchObject({ custom: false });
  expect(readProviders()).toEqual({
    openai: {
      modelOverrides: { 'gpt-5': { name: 'Mine', contextWindow: 1000, reasoning: false, input: ['text', 'image'] } },
    },
  });
  await config.updatePiModel({ provider: 'openai', modelId: 'gpt-5', contextWindow: null, images: true });
  expect(readProviders()).toEqual({
    openai: { modelOverrides: { 'gpt-5': { name: 'Mine', reasoning: false, input: ['text', 'image'] } } },
  });
  await config.deletePiModel('openai', 'gpt-5');
  expect(readProviders()).toEqual({ openai: {} });
});

test('edits keep what others wrote into the file', async () => {
  const foreign = { id: 'm', name: 'Old', cost: 1 };
  const own = { apiKey: 'own', headers: { a: 'b' }, models: [foreign, { id: 'n' }] };
  writeFileSync(file('models.json'), JSON.stringify({ theme: 'x', providers: { own, other: {} } }));
  await config.addPiModel({ provider: 'own', modelId: 'm', api: 'openai-completions', baseUrl });
  const { theme, providers } = JSON.parse(readFileSync(file('models.json'), 'utf8'));
  const changed = { ...foreign, reasoning: false, input: ['text'] };
  expect({ theme, providers }).toEqual({
    theme: 'x',
    providers: { own: { ...own, baseUrl, api: 'openai-completions', models: [{ id: 'n' }, changed] }, other: {} },
  });
  await config.deletePiModelProvider('own');
  expect(readProviders()).toEqual({ other: {} });
  await expect(config.deletePiModel('own', 'm')).rejects.toThrow('模型供应商不存在');
});

test('a local server is identified by its address, with a key or without', async () => {
  const input = { baseUrl: 'http://LOCALHOST:80', modelId: 'm' };
  const { provider: id } = await config.addLocalPiModel({ ...input, apiKey: 'sk-local' });
  expect(readProviders()[id]).not.toHaveProperty('apiKey');
  expect(await provider(id)).toMatchObject({ name: 'Local · localhost', credentialStored: true });
  expect(await config.addLocalPiModel({ ...input, baseUrl: 'http://localhost/v1/' })).toMatchObject({ provider: id });
  expect(await provider(id)).toMatchObject({ connected: true, credentialStored: false });
  expect(await models.listAvailablePiModels()).toMatchObject([{ provider: id, id: 'm', images: false }]);
  await config.addLocalPiModel({ ...input, contextWindow: 16_384 });
  const found = { baseUrl: 'http://localhost/v1', models: ['m', 'n'].map((name) => ({ id: name, name })) };
  expect(config.withWindows(found).models.map(({ contextWindow }) => contextWindow)).toEqual([16_384, undefined]);
});

test('changes made by others between two uses are noticed, and damaged files are refused until they are repaired', async () => {
  expect(await models.listAvailablePiModels()).toEqual([]);
  writeFileSync(file('auth.json'), JSON.stringify({ openai: { type: 'api_key', key: 'sk-a' } }));
  expect(await models.listAvailablePiModels()).not.toEqual([]);
  writeFileSync(file('auth.json'), '{');
  await expect(models.listAvailablePiModels()).rejects.toMatchObject({ code: 'metadata_corrupt', status: 409 });
  writeFileSync(file('auth.json'), '{}');
  expect(await models.listAvailablePiModels()).toEqual([]);
});

const valid = { provider: 'own', modelId: 'm', api: 'openai-completions', baseUrl };
test.each([
  [{ provider: '-own' }, 'Provider ID'],
  [{ modelId: 'a\nb' }, 'Model ID 无效'],
  [{ api: 'other' }, '不支持的 Pi API 类型'],
  [{ baseUrl: 'localhost' }, 'API Base URL 无效'],
  [{ baseUrl: 'ftp://localhost' }, '必须使用 HTTP'],
  [{ baseUrl: 'https://user:password@localhost' }, 'API Base URL 无效'],
  [{ name: 'x'.repeat(201) }, '显示名称过长'],
  [{ contextWindow: '1.5' }, '上下文窗口必须是正整数'],
  [{ contextWindow: 10, maxTokens: 11 }, '最大输出必须是正整数且不能超过上下文窗口'],
])('a model with %j is refused before anything is written', async (change, message) => {
  await expect(config.addPiModel({ ...valid, ...change })).rejects.toThrow(message);
  expect(readdirSync(agentDirectory)).toEqual([]);
});

test('nobody waits for a provider that never says which models it has', async () => {
  const server = createServer();
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  writeFileSync(
    file('models.json'),
    JSON.stringify({ providers: { openai: { baseUrl: `http://127.0.0.1:${port}` } } }),
  );
  await models.connectPiModelProvider('openai', 'key');

  const refreshed = models.refreshPiModels();
  await once(server, 'request');
  expect(await models.listAvailablePiModels()).not.toEqual([]);
  server.closeAllConnections();
  expect(await refreshed).toMatchObject({ errors: [{ provider: 'openai' }] });
});

import { randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { MESSAGES_EN_US, MESSAGES_ZH_CN } from '../../web/i18n/messages.ts';
import { startModelServer } from '../model-server/model-server.ts';
import { createConversation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { answerTrustQuestions, eventually, startHost, type TestHost } from '../support/host.ts';
import { enable, type ToolUse, toolResults, using } from '../support/tool-use.ts';

const profileWith = (id: string) => defaultSessionProfile([{ id, version: '1.0.0' }]);

const SKILL = '---\nname: audit\ndescription: Audits\n---\n# Audit\n';

function manifestOf(members: JsonRecord): string {
  const manifest = { manifestVersion: 2, id: 'audit', name: 'Audit', type: 'module', platformVersion: '>=3 <4' };
  return JSON.stringify({ ...manifest, dependencies: [], entrypoints: { skills: ['SKILL.md'] }, ...members });
}

function writeModule(directory: string, version = '1.0.0', members: JsonRecord = {}): void {
  mkdirSync(directory);
  writeFileSync(join(directory, 'SKILL.md'), SKILL);
  writeFileSync(join(directory, 'manifest.json'), manifestOf({ version, ...members }));
}

function command(host: TestHost, type: string, members: JsonRecord = {}) {
  return succeed(host, 'POST', '/api/rpc', { type, ...members });
}

test('a module made in a conversation is installed if the user agrees, and works in the next one', async () => {
  const server = await startModelServer([]);
  const host = await startHost({ isDesktop: true });
  let isAccepted = false;
  const questions: JsonRecord[] = [];
  answerTrustQuestions(host, (question) => {
    questions.push(question);
    return isAccepted;
  });
  useModel(host, server.baseUrl);
  await host.isReady();

  const talk = await openConversation(
    host,
    await createConversation(host, { profile: profileWith('com.orbanquel.module-authoring') }),
  );
  writeModule(join(talk.directory, 'audit'));
  const packaging = (action: string): ToolUse => ['brelk_module_package', { packagePath: 'audit', action }];
  server.play([
    using(enable('com.orbanquel.module-authoring'), packaging('inspect'), packaging('install')),
    { text: 'You refused.' },
    using(packaging('install')),
    { text: 'Installed.' },
  ]);
  await talk.say('Make a module');
  await talk.settled();
  isAccepted = true;
  await talk.say('Try again');
  await talk.settled(2);
  const [, ...results] = toolResults(talk);
  const menuItem = `"${MESSAGES_EN_US['workspaceFlow.editDefaults']}" (${MESSAGES_ZH_CN['workspaceFlow.editDefaults']})`;
  expect(results).toMatchObject([
    { details: { action: 'inspect', id: 'audit', codeExecuted: false } },
    {
      details: { kind: 'brelk-module-package-error', error: { code: 'module_package_failed', commit: 'not_started' } },
    },
    { details: { action: 'install', id: 'audit', installed: true, next: expect.stringContaining(menuItem) } },
  ]);
  expect(questions).toMatchObject([{ id: 'audit' }, { id: 'audit', entrypoints: ['SKILL.md'] }]);

  const { modules } = await succeed(host, 'GET', '/api/platform/session-options');
  expect(modules[0]).toMatchObject({ id: 'audit', origin: 'installed', selectedByDefault: true });
  const next = await openConversation(host, await createConversation(host, { profile: profileWith('audit') }));
  server.play([{ text: 'Ready.' }]);
  await next.say('Audit');
  await next.settled();
  expect(server.requests.at(-1)?.messages[0]?.content).toContain('audit: Audits');

  const removal = { moduleId: 'audit' };
  expect(await command(host, 'uninstall_module', removal)).toMatchObject({
    success: false,
    error: 'Close active tasks that use this module before uninstalling it',
  });
  await succeed(host, 'POST', `${next.path}/close`, {});
  const { data } = await command(host, 'uninstall_module', removal);
  expect(data.overview.modules.map(({ id }: JsonRecord) => id)).not.toContain('audit');

  const ask = async () => {
    const { runtime } = await succeed(host, 'POST', `${next.path}/activate`, {});
    server.play([{ text: 'Ready.' }]);
    const count = server.requests.length;
    await command(host, 'prompt', { sessionId: runtime.id, message: 'Audit', clientCommandId: randomUUID() });
    await eventually('the request', () => server.requests.length > count);
    return { missing: runtime.resolvedSessionPlan.missing, prompt: server.requests.at(-1)?.messages[0]?.content };
  };
  expect(await ask()).toEqual({ missing: ['audit'], prompt: expect.stringContaining('本次启动不包含它们：`audit`') });
  await succeed(host, 'POST', `${next.path}/close`, { stopCurrent: true });
  writeModule(join(host.home, 'audit'), '1.2.0');
  await command(host, 'install_module', { sourcePath: join(host.home, 'audit') });
  expect(await ask()).toEqual({ missing: undefined, prompt: expect.stringContaining('audit: Audits') });

  // An update that this version can't run leaves the working one as it is.
  const archive = join(host.home, 'update.zip');
  const update = { 'manifest.json': manifestOf({ version: '2.0.0', platformVersion: '>=4' }), 'SKILL.md': SKILL };
  const entries = Object.entries(update).map(([name, text]) => [`audit/2.0.0/${name}`, strToU8(text)]);
  writeFileSync(archive, zipSync(Object.fromEntries(entries)));
  const { inspection } = (await command(host, 'inspect_module_archive', { sourcePath: archive })).data;
  const selections = [{ id: 'audit', version: '2.0.0' }];
  expect(await command(host, 'install_module_archive', { importId: inspection.importId, selections })).toMatchObject({
    success: false,
    error: expect.stringContaining('audit 2.0.0 is incompatible'),
  });

  // Neither does one that takes the asset id of another module, because no new workspace could be created.
  const taken = { contributes: { assets: [{ id: 'template:traffic-report', kind: 'template', path: 'SKILL.md' }] } };
  writeModule(join(host.home, 'templates'), '1.3.0', taken);
  expect(await command(host, 'install_module', { sourcePath: join(host.home, 'templates') })).toMatchObject({
    success: false,
    error: 'Duplicate asset id: template:traffic-report (com.orbanquel.traffic-report, audit)',
  });

  // Whoever enables a module is told why it stays disabled.
  writeModule(join(host.home, 'surveys'), '1.0.0', { id: 'surveys', dependencies: ['counters'] });
  const { overview } = (await command(host, 'install_module', { sourcePath: join(host.home, 'surveys') })).data;
  expect(overview.modules).toContainEqual(expect.objectContaining({ id: 'audit', version: '1.2.0', enabled: true }));
  expect(await command(host, 'set_module_enabled', { moduleId: 'surveys', enabled: true })).toMatchObject({
    success: false,
    error: 'Missing or disabled dependency: counters',
  });

  // And whoever opens a conversation, what didn't load.
  writeModule(join(host.home, 'licensed'), '1.0.0', { id: 'licensed', entrypoints: { piExtensions: ['licence.mjs'] } });
  writeFileSync(join(host.home, 'licensed', 'licence.mjs'), 'throw new Error("No licence")');
  await command(host, 'install_module', { sourcePath: join(host.home, 'licensed') });
  const { id } = await createConversation(host, { profile: profileWith('licensed') });
  const { runtime } = await succeed(host, 'POST', `/api/conversations/${id}/activate`, {});
  expect(runtime.resolvedSessionPlan.missing).toEqual(['licensed: No licence']);
  await server.close();
});

test('without the desktop application nothing is installed, and a module without permission starts no agent', async () => {
  const host = await startHost();
  await host.isReady();
  writeModule(join(host.home, 'audit'));
  expect(await command(host, 'install_module', { sourcePath: join(host.home, 'audit') })).toMatchObject({
    error: 'Module installation is only available in the desktop app',
  });
  await host.stop();

  const server = await startModelServer([]);
  const other = await startHost({
    home: host.home,
    env: { BRELK_MODULE_MANIFESTS: join(host.home, 'audit', 'manifest.json') },
  });
  useModel(other, server.baseUrl);
  await other.isReady();
  const conversation = await createConversation(other, { profile: profileWith('audit') });
  const answer = await other.request(`/api/conversations/${conversation.id}/activate`, { method: 'POST', body: {} });
  expect(await answer.text()).toContain('Module code trust was not accepted: audit@1.0.0');
  expect(await succeed(other, 'GET', '/api/health')).toMatchObject({ liveSessionCount: 0 });
  await server.close();
});

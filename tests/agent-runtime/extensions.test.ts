import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { agentFolder, messagesOf, startAgent } from './agent-process.ts';

let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer([]);
});
afterAll(() => server.close());

const EXTENSION = `
  export default (host) => {
    console.log('printed by an extension');
    host.registerTool({
      name: 'count', description: 'Counts', promptGuidelines: ['Count twice.'],
      parameters: { type: 'object', properties: { n: { type: 'integer' } }, required: ['n'] },
      async run({ id, input }) {
        const answer = await host.ui.select({ title: 'Sure?', options: ['yes', 'no'] });
        return { content: [{ type: 'text', text: input.n + 1 + ' ' + answer }], details: { kind: 'count', id } };
      },
    });
    host.registerTool({ name: 'bash', description: 'Not me', parameters: { type: 'object' }, run() {} });
    const report = () => host.appendCustom('report', { tools: host.tools(), model: host.model(), level: host.thinkingLevel() });
    host.onStart(report);
    host.onChange(report);
    host.registerCommand('reload', {
      description: 'Reloads',
      async run(token) {
        await host.reloadModels();
        host.ui.setStatus('sync', token);
      },
    });
    host.registerCommand('only', { description: 'Leaves one tool', run: (name) => host.setActiveTools([name]) });
  };`;

it('lets extensions add tools, commands, rows and dialogs, and keeps a broken one away from the others', async () => {
  const folder = agentFolder();
  const extension = join(folder, 'extension.mjs');
  const broken = join(folder, 'broken.mjs');
  const skill = join(folder, 'SKILL.md');
  writeFileSync(extension, EXTENSION);
  writeFileSync(broken, 'throw new Error("broken on purpose")');
  writeFileSync(skill, '---\nname: counting\ndescription: >\n  How to\n  count\n---\n# Counting\n');
  const unquoted = join(folder, 'unquoted.md');
  writeFileSync(unquoted, '---\nname: crossings\ndescription: Checks crossings: times, widths\n---\n# Crossings\n');
  const skills = ['--skill', skill, '--skill', unquoted];
  const agent = startAgent({
    folder,
    baseUrl: server.baseUrl,
    parameters: ['--extension', broken, '--extension', extension, ...skills, '--system-prompt', '--Be brief.'],
  });

  // The first report comes before the first answer, although the file is only created with the first message.
  await agent.request({ type: 'get_state' });
  const [failure, first] = agent.lines;
  expect(failure).toMatchObject({ type: 'extension_error', error: expect.stringContaining('broken on purpose') });
  expect(first).toMatchObject({ type: 'entry_appended', entry: { type: 'custom', customType: 'report' } });
  expect(JSON.stringify(first)).toContain(`"sourcePath":"${extension}"`);
  await expect.poll(agent.errors).toMatch(/broken on purpose.*printed by an extension/s);
  expect(await agent.request({ type: 'get_commands' })).toMatchObject({
    data: {
      commands: [
        { name: 'reload', source: 'extension', sourceInfo: { path: extension } },
        { name: 'only', source: 'extension' },
        { name: 'counting', source: 'skill', description: 'How to count', sourceInfo: { path: skill } },
        { name: 'crossings', source: 'skill', description: 'Checks crossings: times, widths' },
      ],
    },
  });

  // Small models write numbers as texts, which are converted. A text that isn't a number doesn't reach the tool.
  server.play([
    {
      toolCalls: [
        { name: 'count', arguments: { n: '41' } },
        { name: 'count', arguments: { n: 'many' } },
      ],
    },
    { text: '42.' },
  ]);
  await agent.request({ type: 'prompt', message: 'Count' });
  const dialog = await agent.event('extension_ui_request');
  expect(dialog).toMatchObject({ method: 'select', options: ['yes', 'no'] });
  agent.child.stdin.write(`${JSON.stringify({ type: 'extension_ui_response', id: dialog.id, value: 'yes' })}\n`);
  await agent.event('agent_settled');
  const results = messagesOf(agent.history()).filter(({ role }) => role === 'toolResult');
  expect(results).toMatchObject([
    { content: [{ text: '42 yes' }], details: { kind: 'count', id: results[0]?.toolCallId }, isError: false },
    { content: [{ text: expect.stringContaining('must be integer') }], isError: true },
  ]);
  expect(server.requests[0]?.messages[0]?.content).toMatch(
    /^--Be brief\..*Count twice\..*counting: How to count.*broken on purpose/s,
  );

  // The status arrives before the command is answered, and the new model can be chosen at once.
  const models = join(folder, 'agent', 'models.json');
  writeFileSync(models, readFileSync(models, 'utf8').replace('{"id":"scripted"}', '{"id":"scripted"},{"id":"new"}'));
  expect(await agent.request({ type: 'prompt', message: '/reload 77' })).toMatchObject({ success: true });
  expect(agent.lines.at(-2)).toMatchObject({ method: 'setStatus', statusKey: 'sync', statusText: '77' });
  const start = agent.lines.length;
  expect(await agent.request({ type: 'set_model', provider: 'test', modelId: 'new' })).toMatchObject({
    data: { model: { provider: 'test', id: 'new' } },
  });
  expect(await agent.event('entry_appended', start)).toMatchObject({ entry: { data: { model: { id: 'new' } } } });

  await agent.request({ type: 'prompt', message: '/only read' });
  await agent.run('/only\nread');
  expect(server.requests.at(-1)).toMatchObject({ model: 'new', tools: [{ function: { name: 'read' } }] });
});

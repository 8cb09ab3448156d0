import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type ChatRequest, type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { type Said, SERVICES } from '../model-server/strict-rules.ts';
import { pngOf } from '../support/png.ts';
import { agentFolder, messagesOf, startAgent } from './agent-process.ts';

/**
 * Long conversations that change between services, each with its own rules and a filter, in the middle of everything
 * that users do. Whatever a service refuses, the next message is answered, and nothing harmless is forgotten.
 */

/** Its tools have schemas of every kind. */
const MAPS = fileURLToPath(
  new URL('../../modules/capabilities/geo/extensions/vo-ror-erodizirizize.mjs', import.meta.url),
);
const parameters = ['--extension', MAPS];

type Name = keyof typeof SERVICES;
const NAMES = Object.keys(SERVICES) as Name[];
/** Each filter refuses requests with a word of its own. */
const refusedBy = (name: Name) => `禁${NAMES.indexOf(name)};`;

const servers = new Map<Name, ModelServer>();
/**
 * What the services say as long as the mark isn't in the request. They can't say everything once, because some requests
 * only find out what they refuse.
 */
let script: (Said & { mark: string })[] = [];
/** Whether answers stop after their first words. Only one of the protocols is sent in pieces. */
let isHeld = false;
const log: string[] = [];

beforeAll(async () => {
  for (const name of NAMES) {
    const service = SERVICES[name];
    const play = (request: ChatRequest) => {
      const { model: _, ...sent } = request;
      const refusal =
        service.refusal(request) ?? (JSON.stringify(sent).includes(refusedBy(name)) ? service.filtered : undefined);
      if (refusal) log.push(`${name} refuses: ${JSON.stringify(refusal).slice(0, 150)}`);
      const next = script.find(({ mark }) => !JSON.stringify(sent).includes(mark));
      const answer = refusal ?? service.answer(next ?? { text: 'Done.' });
      return { ...answer, ...(isHeld ? { heldAfter: 4, pieceLength: 3 } : {}) };
    };
    servers.set(name, await startModelServer(play));
  }
});
afterAll(() => Promise.all([...servers.values()].map((server) => server.close())));

const bash = (command: string) => ({ name: 'bash', arguments: { command } });

/** For a longer trial, set this variable to the number of conversations. */
const COUNT = Number(process.env.ORBANQUEL_CONVERSATIONS ?? 1);

it.each(Array.from({ length: COUNT }, (_, index) => index + 1))(
  'answers every message, whichever service comes next (%i)',
  async (seed) => {
    let state = seed;
    const random = (below: number) => {
      state = (state * 48_271) % 2_147_483_647;
      return state % below;
    };
    const folder = agentFolder();
    const providers = Object.fromEntries(
      NAMES.map((name) => {
        const { api, model } = SERVICES[name];
        const models = [{ id: name, input: ['text', 'image'], ...model }];
        return [name, { api, apiKey: 'key', baseUrl: servers.get(name)?.baseUrl, models }];
      }),
    );
    writeFileSync(join(folder, 'agent', 'models.json'), JSON.stringify({ providers }));
    writeFileSync(join(folder, 'workspace', 'dot.png'), pngOf(2, 2));
    let agent = startAgent({ folder, parameters });
    await agent.request({ type: 'set_thinking_level', level: seed % 2 === 0 ? 'off' : 'high' });
    /** What every request must contain, unless the filter of its service refuses it. */
    let said: string[] = [];
    log.length = 0;

    const ask = async (name: Name, what: string) => {
      said.push(what);
      await agent.run(what);
      const last = messagesOf(agent.history()).at(-1);
      const context = `${log.slice(-25).join('\n')}\n${JSON.stringify(last).slice(0, 600)}`;
      expect([last?.stopReason, JSON.stringify(last?.content).split('Done.').length], context).toEqual(['stop', 2]);
      const request = JSON.stringify(servers.get(name)?.requests.at(-1));
      const isMissing = (text: string) => !request.includes(text) && !text.includes(refusedBy(name));
      expect(said.filter(isMissing), context).toEqual([]);
    };
    /** Sends a message, does something at the event, and waits for the end of the run. */
    const interrupt = async (message: string, event: string, act: () => Promise<unknown>, members = {}) => {
      said.push(message);
      const start = agent.lines.length;
      await agent.request({ type: 'prompt', message, ...members });
      await agent.event(event, start);
      await act();
      await agent.event('agent_settled', start);
    };
    const stop = () => agent.request({ type: 'abort' });

    /** `mark` is different in each step. */
    const actions: Record<string, (name: Name, mark: string) => Promise<unknown>> = {
      async 'uses tools'(name, mark) {
        said.push(`${mark}-out`);
        const read = { name: 'read', arguments: { path: 'dot.png' } };
        script = [
          { mark: `${mark}-out`, text: 'I look.', calls: [bash(`printf '${mark}-out\\0'`), read] },
          { mark: `true ${mark}`, calls: [bash(`true ${mark}`)] },
        ];
        await ask(name, `Look ${mark}`);
      },
      async 'is steered while a tool runs'(_, mark) {
        script = [{ mark: `go-${mark}`, calls: [bash(`until [ -e go-${mark} ]; do sleep 0.02; done`), bash('true')] }];
        await interrupt(`Wait ${mark}`, 'tool_execution_start', async () => {
          await agent.request({ type: 'steer', message: `Steered ${mark}` });
          writeFileSync(join(folder, 'workspace', `go-${mark}`), '');
        });
      },
      async 'is stopped while a tool runs'(_, mark) {
        script = [{ mark: `sleep ${mark}`, text: 'I look.', calls: [bash(`sleep ${mark}00`), bash('true')] }];
        await interrupt(`Sleep ${mark}`, 'tool_execution_start', stop);
      },
      async 'is stopped in the middle of an answer'(name, mark) {
        if (SERVICES[name].api !== 'openai-completions') return;
        isHeld = true;
        await interrupt(`Talk ${mark}`, 'message_update', stop);
        isHeld = false;
        servers.get(name)?.hurry();
      },
      async 'sees a picture'(_, mark) {
        const images = [{ type: 'image', mimeType: 'image/png', data: pngOf(3, 3).toString('base64') }];
        await interrupt(`See ${mark}`, 'agent_end', async () => {}, { images });
      },
      async 'is opened again'() {
        await agent.stop();
        agent = startAgent({ folder, parameters });
      },
      async 'is compacted'() {
        const { success, error } = await agent.request({ type: 'compact' });
        if (success) said = [];
        else expect(error, log.slice(-25).join('\n')).toBe('Nothing to compact');
      },
      async 'hears what the filter refuses'(name, mark) {
        said.push(`${mark} ${refusedBy(name)}`);
        await agent.run(`${mark} ${refusedBy(name)}`);
      },
      async 'reads what the filter refuses'(name, mark) {
        said.push(`${mark}-one`, `${mark}-three`);
        const print = `printf '%b' '\\u7981${NAMES.indexOf(name)};'`;
        script = [{ mark: `${mark}-one`, calls: [bash(`echo ${mark}-one`), bash(print), bash(`echo ${mark}-three`)] }];
        await ask(name, `Read ${mark}`);
      },
      async 'writes what the filter refuses'(name, mark) {
        const report = { path: `report-${mark}.md`, content: `# Report\n${refusedBy(name)}` };
        said.push(report.path);
        script = [{ mark: report.path, text: 'I write.', calls: [{ name: 'write', arguments: report }] }];
        await ask(name, `Write ${mark}`);
      },
    };

    for (let step = 10; step < 35; step += 1) {
      const name = NAMES[random(NAMES.length)] as Name;
      const choice = { type: 'set_model', provider: name, modelId: SERVICES[name].model.id ?? name };
      expect(await agent.request(choice)).toMatchObject({ success: true });
      const [what = '', act] = Object.entries(actions)[random(Object.keys(actions).length)] ?? [];
      log.push(`--- ${step}: ${name} ${what}`);
      await act?.(name, String(step));
      script = [];
      await agent.request(choice);
      await ask(name, `Next ${step}`);
    }
  },
  120_000,
);

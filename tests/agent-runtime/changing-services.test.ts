import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type ChatRequest, type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { type Said, SERVICES } from '../model-server/strict-rules.ts';
import { pngOf } from '../support/png.ts';
import { agentFolder, messagesOf, startAgent } from './agent-process.ts';

/**
 * Long conversations that change between services, each with its own rules and a filter, in the middle of everything
 * that users do. Whatever a service refuses, the next message is answered, and nothing harmless is forgotten.
 */

type Name = keyof typeof SERVICES;
const NAMES = Object.keys(SERVICES) as Name[];
/** Every filter refuses requests with this. */
const REFUSED = '禁语';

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
        service.refusal(request) ?? (JSON.stringify(sent).includes(REFUSED) ? service.filtered : undefined);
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
    let agent = startAgent({ folder });
    let said: string[] = [];
    log.length = 0;

    const askAndCheck = async (name: Name, what: string) => {
      said.push(what);
      const lines = await agent.run(what);
      const last = messagesOf(agent.history()).at(-1);
      const context = `${log.slice(-25).join('\n')}\n${JSON.stringify(last).slice(0, 600)}`;
      expect([last?.stopReason, JSON.stringify(last?.content).includes('Done.')], context).toEqual(['stop', true]);
      const request = JSON.stringify(servers.get(name)?.requests.at(-1));
      expect(
        said.filter((text) => !request.includes(text)),
        context,
      ).toEqual([]);
      return lines;
    };

    for (let step = 0; step < 25; step += 1) {
      const name = NAMES[random(NAMES.length)] as Name;
      const choice = { type: 'set_model', provider: name, modelId: SERVICES[name].model.id ?? name };
      const marker = `Harmless${step}.`;
      expect(await agent.request(choice)).toMatchObject({ success: true });
      const action = random(11);
      log.push(`--- ${step}: ${name}, action ${action}`);
      script = [];
      if (action === 0) {
        await askAndCheck(name, marker);
      } else if (action === 1) {
        said.push(`${step}-out`);
        script = [
          {
            mark: `${step}-out`,
            text: 'I look.',
            calls: [bash(`echo ${step}-out`), { name: 'read', arguments: { path: 'dot.png' } }],
          },
          { mark: `true ${step}`, calls: [bash(`true ${step}`)] },
        ];
        await askAndCheck(name, marker);
      } else if (action === 2 || action === 3) {
        // The user speaks, or stops the agent, while a tool is running.
        const go = `go-${step}`;
        script = [
          { mark: go, text: 'I look.', calls: [bash(`until [ -e ${go} ]; do sleep 0.02; done`), bash('true')] },
        ];
        said.push(marker);
        const start = agent.lines.length;
        await agent.request({ type: 'prompt', message: marker });
        await agent.event('tool_execution_start', start);
        if (action === 2) {
          await agent.request({ type: 'steer', message: `${marker}Steered.` });
          writeFileSync(join(folder, 'workspace', go), '');
        } else {
          await agent.request({ type: 'abort' });
        }
        await agent.event('agent_settled', start);
      } else if (action === 4) {
        await agent.stop();
        agent = startAgent({ folder });
        await agent.request(choice);
      } else if (action === 5) {
        const answer = await agent.request({ type: 'compact' });
        if (answer.success) said = [];
        else expect(answer.error, log.slice(-25).join('\n')).toBe('Nothing to compact');
      } else if (action === 6) {
        // The user's own words are refused.
        await agent.run(`${step} ${REFUSED}`);
      } else if (action === 7) {
        said.push(`${step}-one`, `${step}-three`);
        script = [
          {
            mark: `${step}-one`,
            calls: [bash(`echo ${step}-one`), bash(`printf '%b' '\\u7981\\u8bed'`), bash(`echo ${step}-three`)],
          },
        ];
        await askAndCheck(name, marker);
      } else if (action === 8) {
        const images = [{ type: 'image', mimeType: 'image/png', data: pngOf(3, 3).toString('base64') }];
        const start = agent.lines.length;
        said.push(marker);
        await agent.request({ type: 'prompt', message: marker, images });
        await agent.event('agent_settled', start);
      } else if (action === 9 && SERVICES[name].api === 'openai-completions') {
        isHeld = true;
        said.push(marker);
        const start = agent.lines.length;
        await agent.request({ type: 'prompt', message: marker });
        await agent.event('message_update', start);
        await agent.request({ type: 'abort' });
        await agent.event('agent_settled', start);
        isHeld = false;
        servers.get(name)?.hurry();
      } else {
        const report = { path: `report-${step}.md`, content: `# Report\n${REFUSED}` };
        script = [{ mark: report.path, text: `${step}-report`, calls: [{ name: 'write', arguments: report }] }];
        said.push(`${step}-report`);
        await askAndCheck(name, marker);
      }
      script = [];
      await askAndCheck(name, `${marker}Next.`);
    }
  },
  120_000,
);

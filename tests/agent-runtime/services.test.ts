/*
 * Plays a whole exchange with an agent for each strict service and checks the requests twice.
 * While the agent runs, the local server passes each request to the service's `check` and answers
 * with the next prepared events, or with status 400 if the check throws. Afterwards the TypeScript
 * compiler checks the accepted requests against the types of the client library.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { type ChatRequest, startModelServer } from '../model-server/model-server.ts';
import { STRICT_SERVICES } from '../model-server/strict-services.ts';
import { agentFolder, startAgent } from './agent-process.ts';

const ROOT = join(import.meta.dirname, '../..');
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGNgYGBgAAAABQABpfZFQAAAAABJRU5ErkJggg==';

/**
 * Returns the compiler's messages about the requests, checked against the types of the service's own client library.
 */
function compile(typed: string, requests: object[]) {
  // The folder lies inside the project, so that imports in the generated file resolve to its
  // `node_modules`.
  const folder = mkdtempSync(join(ROOT, 'dist', 'requests-'));
  try {
    const file = join(folder, 'requests.mts');
    // `typed` is the source text up to the equals sign and must declare `requests`. The requests
    // are written as literals, so the compiler also reports properties that the types do not know.
    writeFileSync(file, `${typed} = ${JSON.stringify(requests, null, 2)};\nexport default requests;\n`);
    const compiler = join(ROOT, 'node_modules/typescript/bin/tsc');
    const options = [
      '--ignoreConfig',
      '--noEmit',
      '--strict',
      '--skipLibCheck',
      '--module',
      'NodeNext',
      '--target',
      'ES2023',
    ];
    // The compiler prints its messages to stdout, so success means status 0 and empty text.
    const { status, stdout } = spawnSync(process.execPath, [compiler, ...options, file], { encoding: 'utf8' });
    return { status, stdout };
  } finally {
    rmSync(folder, { recursive: true });
  }
}

it.each(STRICT_SERVICES)(
  '$api: a complete exchange matches what the service and its types require',
  async (service) => {
    const accepted: object[] = [];
    const refusals: string[] = [];
    const server = await startModelServer(({ path, ...request }: ChatRequest) => {
      try {
        // The number of accepted requests tells the check which step of the exchange this is.
        service.check({ path, ...request } as ChatRequest, accepted.length);
        // `push` returns the new length, so the first request gets `answers[0]`. The path is
        // checked but not stored, because the types describe the body.
        return { events: service.answers[accepted.push(request) - 1] ?? [] };
      } catch (error) {
        refusals.push(String(error));
        return { status: 400, error: String(error) };
      }
    });
    try {
      const folder = agentFolder();
      writeFileSync(join(folder, 'workspace', 'dot.png'), Buffer.from(DOT, 'base64'));
      const model = { id: 'gemini-4', reasoning: true, input: ['text', 'image'], thinkingKinds: ['adaptive'] };
      const provider = { baseUrl: server.baseUrl, apiKey: 'key', api: service.api, models: [model] };
      writeFileSync(join(folder, 'agent', 'models.json'), JSON.stringify({ providers: { test: provider } }));
      const agent = startAgent({ folder, parameters: ['--model', 'test/gemini-4:high'] });

      const images = [{ type: 'image', data: DOT, mimeType: 'image/png' }];
      await agent.request({ type: 'prompt', message: 'Is this the picture in dot.png?', images });
      await agent.event('agent_settled');
      await agent.run('Thank you.');
      // Comes before the count, so that a failure shows the reason for a refusal and not just a
      // wrong number.
      expect(refusals).toEqual([]);
      expect(accepted).toHaveLength(3);
      expect(compile(service.typed, accepted)).toEqual({ status: 0, stdout: '' });
    } finally {
      await server.close();
    }
  },
);

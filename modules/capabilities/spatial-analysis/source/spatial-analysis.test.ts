import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { ExtensionHost, ToolDefinition } from '../../../../contracts/extension.ts';
import activate from './spatial-analysis.ts';

test('an analysis whose connection breaks can be asked for by its operation', async () => {
  const server = createServer((request, response) => {
    if (request.url?.endsWith('/prepare')) response.end('{"operationId": "spatial_1", "state": "prepared"}');
    else request.resume().on('end', () => response.destroy());
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  process.env.BRELK_SPATIAL_ENDPOINT = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const tools: ToolDefinition[] = [];
  const path = fileURLToPath(new URL('../extensions/spatial-analysis.mjs', import.meta.url));
  activate({ path, registerTool: (tool: ToolDefinition) => void tools.push(tool) } as ExtensionHost);

  const { signal } = new AbortController();
  const call = { id: 'call_1', input: { operation: 'buffer' }, signal, progress() {} };
  const error = { code: 'spatial_result_unknown', commit: 'unknown', operationId: 'spatial_1' };
  expect(await tools[0]?.run(call)).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('operationId: spatial_1') }],
    details: { kind: 'brelk-spatial-analysis-error', error },
  });
  server.close();
});

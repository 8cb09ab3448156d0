/*
 * Runs real tool modules against a throwaway HTTP server and checks the result that reaches the
 * agent. `callTool` points both modules' endpoint variables at the server, activates one module
 * with a stub that only collects tools, then runs the tool with the given name. The answers are
 * keyed by exact request path, so a missing key is how a test simulates a broken connection.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { ActivateExtension, ExtensionHost, ToolDefinition, ToolOutput } from '../../contracts/extension.ts';
import analysis from '../capabilities/spatial-analysis/source/spatial-analysis.ts';
import vitality from '../official/urban-rail-vitality/source/pi-urban-rail-vitality.ts';

/**
 * Calls a tool of the package while a host gives these answers by route. For any other route, it closes the connection.
 */
async function callTool(
  packagePath: string,
  activate: ActivateExtension,
  name: string,
  answers: Record<string, object>,
): Promise<ToolOutput | undefined> {
  const host = createServer((request, response) => {
    const answer = answers[request.url ?? ''];
    // Without `resume` the unread body would keep 'end' from firing, and the call would hang.
    request.resume().on('end', () => (answer ? response.end(JSON.stringify(answer)) : response.destroy()));
  });
  await new Promise<void>((resolve) => host.listen(0, '127.0.0.1', resolve));
  const endpoint = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  process.env.BRELK_SPATIAL_ENDPOINT = endpoint;
  process.env.BRELK_URBAN_RAIL_VITALITY_ENDPOINT = endpoint;
  const tools: ToolDefinition[] = [];
  // `any.mjs` need not exist: `readContract` takes the folder of this path and goes one up, to the
  // package's root.
  const path = fileURLToPath(new URL(`../${packagePath}/extensions/any.mjs`, import.meta.url));
  activate({ path, registerTool: (tool: ToolDefinition) => void tools.push(tool) } as ExtensionHost);
  const call = { id: 'call_1', input: {}, signal: new AbortController().signal, progress() {} };
  const output = await tools.find((tool) => tool.name === name)?.run(call);
  host.close();
  return output;
}

test('an analysis whose connection breaks can be looked up by its operation', async () => {
  // Only the preparing call is answered, so the one after it loses its connection. The
  // `operationId` can therefore come only from the prepared body.
  const reserved = { '/api/internal/spatial/prepare': { operationId: 'spatial_1', state: 'prepared' } };
  const output = await callTool('capabilities/spatial-analysis', analysis, 'brelk_spatial_analyze', reserved);
  const error = { code: 'spatial_result_unknown', commit: 'unknown', operationId: 'spatial_1' };
  expect(output).toMatchObject({
    isError: true,
    content: [{ text: expect.stringContaining('operationId: spatial_1') }],
    details: { kind: 'brelk-spatial-analysis-error', error },
  });
});

test('a finished run leaves the model room to think: its map stays in its file', async () => {
  const run = { runId: 'r', results: { stations: [{ stationId: 'S01' }] } };
  const citations = { protocol: 're-zuriziza', version: '3.0', sources: [], evidence: [] };
  // `mapLayers` must be missing from text and details alike, while the full citations remain in
  // the details only. `toolCallId` is dropped from both.
  const answer = { run: { ...run, mapLayers: { features: [] } }, citations, toolCallId: 'call_1' };
  const answers = { '/api/internal/urban-rail-vitality/query': answer };
  expect(await callTool('official/urban-rail-vitality', vitality, 'urban_query_analysis_run', answers)).toEqual({
    content: [{ type: 'text', text: JSON.stringify({ run, citations: { sources: [] } }) }],
    details: { kind: 'brelk-urban-rail-vitality', run, citations },
  });
});

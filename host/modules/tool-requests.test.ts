/*
 * Exercises the last check of a tool call against the contracts in the application's own folder:
 * which calls come back as the tool's bare input, and which are rejected and with what failure.
 * All tests share one `ToolRequests`, so a contract or validator prepared for an earlier call is
 * reused later. Rows of both tables hold module, body, tool id and expected outcome, and an
 * undefined tool id selects the module's primary contract.
 */
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { CORE_TOOL_BINDINGS } from './tool-bindings.ts';
import { ToolRequests } from './tool-requests.ts';

const requests = new ToolRequests(fileURLToPath(new URL('../..', import.meta.url)));
const cad = 'com.orbanquel.cad';
const spatial = 'com.orbanquel.spatial-analysis';
const citation = 'com.orbanquel.citation';
/**
 * Sixteen times `0a` makes the 32 hexadecimal digits that the id patterns require, so the spatial
 * and CAD ids differ only in their prefix.
 */
const operationId = (kind: string) => `${kind}_${'0a'.repeat(16)}`;

test('every built-in tool has a contract that requests can be checked against', async () => {
  for (const [moduleId, bindings] of CORE_TOOL_BINDINGS) {
    for (const { toolId } of bindings) {
      const check = requests.validateToolRequest(moduleId, { contractVersion: '1.0.0', unheardOf: 1 }, toolId);
      // A contract may accept the unknown member, so success passes too. A missing contract or a
      // schema that can't be compiled fails here, because such an error lacks this code and the
      // empty path, which stands for the input as a whole.
      await check.catch((error) => expect(error).toMatchObject({ code: 'tool_input_invalid', field: '' }));
    }
  }
});

// Version 1.9.0 passes because only the major number is compared. The operation id is checked in
// both execution rows, but stays in the input only for `cad.execution`, where it is part of what
// the tool receives.
test.each<[string, object, string | undefined, object]>([
  [
    citation,
    { sessionId: 's', token: 't', toolCallId: 'c', contractVersion: '1.9.0', webUrls: [] },
    undefined,
    { webUrls: [] },
  ],
  // The service itself refuses calls with both lists, or with empty ones, because it can explain that better.
  [citation, { sources: [], webUrls: [] }, undefined, { sources: [], webUrls: [] }],
  [spatial, { operation: 'buffer', operationId: operationId('spatial') }, undefined, { operation: 'buffer' }],
  [
    cad,
    { action: 'query', operationId: operationId('cad') },
    'cad.execution',
    { action: 'query', operationId: operationId('cad') },
  ],
  // If the user attached a selection, the service finds out to which drawing it belongs.
  [cad, { kind: 'edit', contextId: 'x', operations: [] }, 'cad.draw', { kind: 'edit', contextId: 'x', operations: [] }],
])('a call passes the tool its own input (%#)', async (moduleId, body, toolId, input) => {
  expect(await requests.validateToolRequest(moduleId, body, toolId)).toEqual(input);
});

// Ids and version are checked before the schema, so the first rows get their specific message
// although their input is incomplete as well. `cad.draw` has no id form of its own and the CAD
// module has no general one, so even a well-formed `cad_` id is refused. Version 1.2 lacks its
// third number, so it yields no major version at all.
test.each<[string, object, string | undefined, object]>([
  [citation, { toolCallId: '' }, undefined, { message: 'Invalid toolCallId', status: 400 }],
  [citation, { operationId: operationId('spatial') }, undefined, { message: 'Invalid operationId' }],
  [cad, { kind: 'import', operationId: operationId('cad') }, 'cad.draw', { message: 'Invalid operationId' }],
  [citation, { contractVersion: '2.0.0' }, undefined, { code: 'tool_contract_incompatible', status: 409 }],
  [citation, { contractVersion: '1.2' }, undefined, { code: 'tool_contract_incompatible', status: 409 }],
  [
    citation,
    { sources: [{ path: 'a', contentKind: 'excerpt', locator: { kind: 'page' } }] },
    undefined,
    {
      message: 'Input does not match citation.resolve@1.0.0: must be equal to one of the allowed values',
      field: '/sources/0/locator/kind',
      commit: 'not_started',
    },
  ],
  // The service would treat any other word as an installation.
  [
    'com.orbanquel.module-authoring',
    { packagePath: 'a', action: 'look' },
    undefined,
    { code: 'tool_input_invalid', field: '/action' },
  ],
])("a call that doesn't fit is refused before any work (%#)", async (moduleId, body, toolId, refusal) => {
  await expect(requests.validateToolRequest(moduleId, body, toolId)).rejects.toMatchObject(refusal);
});

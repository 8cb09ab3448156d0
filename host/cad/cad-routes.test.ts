/*
 * Sends one draw call through the real router, routes and tool validation, with the execution
 * record of that same call already on disk. The record and the call must agree on owner, tool call
 * id and request, because CadInvocations has to recognise the call. The stubbed services hold no
 * drawing service and no job runner, so a draw that was started anew could not produce the
 * expected answer.
 */
import { EventEmitter } from 'node:events';
import { writeFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { type HttpServices, ServerRouter } from '../http/router.ts';
import { ToolRequests } from '../modules/tool-requests.ts';
import { CadInvocations } from './cad-invocations.ts';
import { type CadRouteServices, registerCadRoutes } from './cad-routes.ts';
import { CadService } from './cad-service.ts';

/**
 * One value links three places: the name of the record's file, the operationId inside it and the
 * entry of the tool call that points to it.
 */
const OPERATION_ID = 'cad_f85b2c94e6bf676fce97f7d19ca7b9f2';
/** The record that the call below left on users' disks, in the folder of its conversation. */
const LEDGER = {
  [OPERATION_ID]: {
    schemaVersion: 1,
    operationId: OPERATION_ID,
    owner: { historyKey: 'history.jsonl', piSessionId: 'talk' },
    toolCallId: 'one',
    requestHash: '5fd44ebcc9818eab3af6de8558b8b6758605227670e97b7f63494a7115d14563',
    request: {
      protocol: 'brelk-cad',
      version: '1.0',
      kind: 'import',
      sourcePath: 'site.dxf',
      fileId: 'plan',
      dryRun: true,
    },
    inputSha256: 'dbe5b40b94cf35d2cc68ed38da28662278bbe628fc46b57c3b7a6b7b7df70e22',
    state: 'succeeded',
    result: { ok: true, dryRun: true },
  },
  call_49e9fcfb5617aad332d56d58ffd0c7020d29ec1d0d0a03b7d7c47f268820acf3: { operationId: OPERATION_ID },
};
/**
 * Written out instead of computed, so the test fails if the host comes to look for this owner's
 * records in another folder.
 */
const OWNER_FOLDER = 'aba3217c33feaf1a87738302193a4e323406fee998d175bd4ef5a49cbd295eac';

test('a draw recorded by an earlier version is answered from its record', async () => {
  const home = temporaryFolder();
  const executions = join(home, 'executions');
  // Writes two files: the record itself and the small entry that leads from the tool call to it.
  for (const [name, content] of Object.entries(LEDGER)) {
    writeJsonAtomic(join(executions, OWNER_FOLDER, `${name}.json`), content);
  }
  // The file name and the id in this header line match historyKey and piSessionId of the recorded
  // owner. The live session's own id differs from both.
  const sessionFile = join(home, 'history.jsonl');
  writeFileSync(sessionFile, `${JSON.stringify({ type: 'session', id: 'talk', cwd: home })}\n`);
  const session = {
    id: 'live',
    cwd: home,
    sessionFile,
    serviceTokens: { cad: 'secret' },
    resolvedSessionPlan: { workspace: home, modules: [{ id: 'com.orbanquel.cad' }] },
    lifecycle: { isCurrent: () => true },
  };
  const call = { sessionId: 'live', token: 'secret', toolCallId: 'one', contractVersion: '1.0.0' };
  // These are the recorded request's members without protocol and version, which requestBody adds.
  // No site.dxf is written to the folder, so the answer can't come from reading it.
  const input = { kind: 'import', sourcePath: 'site.dxf', fileId: 'plan', dryRun: true };
  const answers: unknown[] = [];
  const services = {
    beginOperation: () => undefined,
    readBody: async () => ({ ...call, ...input }),
    json: (_: ServerResponse, status: number, body: unknown) => answers.push([status, body]),
    errorStatus: () => 500,
    errorMessage: String,
    sessions: { get: () => session },
    workspaces: { reach: async () => {}, target: () => ({ manifest: {} }) },
    validateToolRequest: new ToolRequests(fileURLToPath(new URL('../..', import.meta.url))).validateToolRequest,
    cadInvocations: new CadInvocations(executions, home, new CadService({ command: 'no-engine', args: [] }, '')),
  } as unknown as HttpServices & CadRouteServices;

  const router = new ServerRouter(services);
  registerCadRoutes(router);
  const request = Object.assign(new EventEmitter(), { method: 'POST' }) as IncomingMessage;
  const url = new URL('http://host/api/internal/cad/draw');
  await router.dispatch(request, new EventEmitter() as ServerResponse, url);
  const { result } = LEDGER[OPERATION_ID];
  // The outer array has one element, so the call must be answered exactly once, with the stored
  // result marked as reused.
  expect(answers).toEqual([[200, { result, operationId: OPERATION_ID, reused: true, toolCallId: 'one' }]]);
});

/*
 * Runs the diagnosis of one tool against small variations of a case in which contract, plan and
 * observation agree. Each row changes one input and names the state and reason that must follow.
 * Because the first failed check decides, a row also shows that all checks before its own have
 * passed.
 */
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { runtimeCapabilities } from '../../contracts/capabilities.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ResolvedPlanModule } from '../../contracts/session-plan.ts';
import type { ToolInterfaceContract } from '../../contracts/tool-interface.ts';
import type { ToolObservation } from '../sessions/session-capability-tracker.ts';
import { diagnoseTool } from './tool-diagnosis.ts';

/**
 * This test file plays the part of the extension. It is a real file, and both the plan and the
 * observed tool name it, so the source matches unless a row changes it.
 */
const own = fileURLToPath(import.meta.url);
const input = { type: 'object' as const, properties: { action: { type: 'string' } } };
const contract: ToolInterfaceContract = {
  moduleId: 'com.orbanquel.module-authoring',
  toolId: 'module.package',
  piName: 'brelk_module_package',
  semanticVersion: '1',
  contractVersion: '1.2.3',
  input,
  output: { protocol: '', detailsKind: 'package', version: 1 },
};
const plan = { entrypoints: [{ kind: 'extension', path: own }] } as ResolvedPlanModule;
const tool = { name: contract.piName, description: '', active: true, parameters: input, sourceInfo: { path: own } };

/**
 * The change replaces fields of the matching tool, so a row states only what differs. With no
 * arguments, the result passes every check up to the proof of execution.
 */
function observe(change: object = {}, live = true): ToolObservation {
  const tools = [{ ...tool, ...change }];
  const envelope = { schemaVersion: 1, revision: 7, model: null, thinkingLevel: 'off', tools };
  return { live, envelope: { ...envelope, capabilities: runtimeCapabilities() } };
}

/**
 * Builds a session entry for a finished call of the tool, with success as the default.
 */
function result(details: JsonRecord, isError = false): JsonRecord {
  return { message: { role: 'toolResult', toolName: contract.piName, isError, details } };
}

// The host's version 2.0.0 differs from 1.2.3 in its major number and makes the tool unavailable,
// while another semantic version only leaves it unverified. Node's own executable serves as a real
// file that isn't in the plan. Of the three rows with entries, only the successful "inspect"
// counts as proof: a failed one and an "install" leave the tool unverified.
test.each<[string, { observation?: ToolObservation; entries?: JsonRecord[]; host?: Partial<ToolInterfaceContract> }]>([
  ['unverified no_live_observation', { observation: observe({}, false) }],
  ['unavailable host_contract_incompatible', { host: { contractVersion: '2.0.0' } }],
  ['unverified host_contract_drift', { host: { semanticVersion: '2' } }],
  ['unavailable missing_tool', { observation: observe({ name: 'other' }) }],
  ['unverified source_unverified', { observation: observe({ sourceInfo: { path: '<builtin>' } }) }],
  ['unavailable name_conflict', { observation: observe({ sourceInfo: { path: process.execPath } }) }],
  ['unverified schema_drift', { observation: observe({ parameters: { type: 'object' } }) }],
  ['unverified inactive', { observation: observe({ active: false }) }],
  // Descriptions aren't part of the interface.
  ['unverified host_not_verified', { observation: observe({ parameters: { ...input, description: 'More' } }) }],
  ['unverified host_not_verified', { entries: [result({ kind: 'package', action: 'inspect' }, true)] }],
  ['unverified host_not_verified', { entries: [result({ kind: 'package', action: 'install' })] }],
  ['available observed_and_executed', { entries: [result({ kind: 'package', action: 'inspect' })] }],
])('a tool is %s (%#)', (expected, { observation = observe(), entries = [], host = {} }) => {
  // The changed copy is passed as the host's contract, while the package's contract stays the same
  // in all rows.
  const { state, reason } = diagnoseTool(contract, plan, observation, entries, 'session', { ...contract, ...host });
  expect(`${state} ${reason}`).toBe(expected);
});

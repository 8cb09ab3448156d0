import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelServer, ScriptedAnswer } from '../model-server/model-server.ts';
import type { Talk } from './conversations.ts';

/**
 * What an agent does with its tools when a scripted model tells it to.
 *
 *     const [, shown] = await useTools(server, talk, [enable('com.orbanquel.canvas'), ['canvas_present', { viewId }]]);
 *     server.play([using(['bash', { command: 'ls' }]), { text: 'Done.' }]);
 */

export type ToolUse = [name: string, input: JsonRecord];

export interface ToolResult {
  details: JsonRecord;
  content: [{ text: string }];
}

/** Returns a model's answer that calls all these tools at once. */
export function using(...uses: ToolUse[]): ScriptedAnswer {
  return { toolCalls: uses.map(([name, input]) => ({ name, arguments: input })) };
}

/** Without this call, the agent has none of the module's tools. */
export function enable(moduleId: string): ToolUse {
  return ['manage_capabilities', { action: 'enable', moduleId }];
}

/** Calls one tool after the other, in a single run of the agent. */
export async function useTools(
  server: ModelServer,
  talk: Talk,
  uses: readonly ToolUse[],
  message: JsonRecord = {},
): Promise<ToolResult[]> {
  const before = toolResults(talk).length;
  const runs = talk.events().filter(({ type }) => type === 'agent_settled').length;
  server.play([...uses.map((use) => using(use)), { text: 'Done.' }]);
  await talk.say('Go on', message);
  await talk.settled(runs + 1);
  return toolResults(talk).slice(before);
}

/** Returns the results of all tools that have ended since the conversation was opened. */
export function toolResults(talk: Talk): ToolResult[] {
  const ends = talk.events().filter(({ type }) => type === 'tool_execution_end');
  return ends.map(({ result }) => result as ToolResult);
}

export function toolDetails(talk: Talk): JsonRecord[] {
  return toolResults(talk).map(({ details }) => details);
}

/** Returns the id by which a map finds the features. */
export async function publishFeatures(server: ModelServer, talk: Talk, features: object[]): Promise<string> {
  writeFileSync(join(talk.directory, 'stops.geojson'), JSON.stringify({ type: 'FeatureCollection', features }));
  const publish: ToolUse = ['publish_geodata', { path: 'stops.geojson' }];
  const [, published] = await useTools(server, talk, [enable('com.orbanquel.geo'), publish]);
  return String((published?.details.resource as JsonRecord | undefined)?.resourceId);
}

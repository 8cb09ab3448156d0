import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ExtensionHost, ToolDefinition } from '../../contracts/extension.ts';
import { parseToolInterfaceContract, type ToolInterfaceContract } from '../../contracts/tool-interface.ts';

/** Reads a contract of the extension's own package. Extensions are in a folder directly below the package's root. */
export function readContract(host: ExtensionHost, file: string): ToolInterfaceContract {
  const path = join(dirname(host.path), '..', file);
  const contract = parseToolInterfaceContract(JSON.parse(readFileSync(path, 'utf8')));
  if (!contract) throw new Error(`Not a tool contract: ${path}`);
  return contract;
}

/** Registers the tool exactly as its contract describes it, because the host compares the two. */
export function registerTool(host: ExtensionHost, contract: ToolInterfaceContract, run: ToolDefinition['run']): void {
  const { piName, description, promptGuidelines, input } = contract;
  host.registerTool({
    name: piName,
    description: typeof description === 'string' ? description : piName,
    parameters: input,
    ...(Array.isArray(promptGuidelines) && { promptGuidelines: promptGuidelines.map(String) }),
    run,
  });
}
